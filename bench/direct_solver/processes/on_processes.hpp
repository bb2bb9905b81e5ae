/*
 * Gives a program with several processes its frame, from the start of MPI to its end, and a common
 * way to time calls. The body gets the group of all processes and hands it to median_ms(), which
 * every process must enter, because each of its seven rounds begins with a barrier. view() lends a
 * matrix's arrays to the analysis without copying, so the matrix must outlive the result.
 */
#pragma once

#include <mpi.h>

#include "platform/core/processes/group.hpp"
#include "platform/core/solver/analysis/analyse.hpp"
#include "tests/direct_solver/matrices.hpp"

// What benchmarks with several processes have in common.
namespace nuq::bench {

using I = std::int64_t;

// The whole program of each process: body(all of them).
template <class Body>
int run_on_processes(int argc, char** argv, const Body& body) {
  int allowed;
  MPI_Init_thread(&argc, &argv, MPI_THREAD_FUNNELED, &allowed);
  body(distributed::group(MPI_COMM_WORLD));
  MPI_Finalize();
  return 0;
}

template <class Call>
double median_ms(const distributed::group& all, const Call& call) {
  std::vector<double> taken;
  for (int i = 0; i < 7; ++i) {
    MPI_Barrier(MPI_COMM_WORLD);
    const double start = MPI_Wtime();
    call();
    all.wait_for(0);
    taken.push_back(1e3 * (MPI_Wtime() - start));
  }
  std::nth_element(taken.begin(), taken.begin() + 3, taken.end());
  return taken[3];
}

inline solver::matrix_pattern<I> view(const test::sparse_matrix<double, I>& a) {
  solver::matrix_pattern<I> result;
  result.kind = static_cast<solver::matrix_kind>(a.kind);
  result.order = a.n;
  result.start = a.row_start.data();
  result.columns = a.columns.data();
  return result;
}

}  // namespace nuq::bench
