// The same grid solved by MUMPS, with rows spread over processes. Its parallel library stands on another message-passing
// library than ours, so this is a program of its own, which the build leaves out:
// mpicxx.openmpi -std=c++20 -O2 -I. -Isrc -Iinclude bench/direct_solver/processes/mumps_on_processes.cpp -ldmumps -o mumps
// OMP_NUM_THREADS=2 mpirun.openmpi -n 4 ./mumps [side]

#include <dmumps_c.h>
#include <mpi.h>

#include <cstdio>

#include "tests/direct_solver/matrices.hpp"

namespace {

using I = std::int64_t;

struct solver {
  DMUMPS_STRUC_C data{};
  std::vector<int> rows, columns;
  std::vector<double> values, b;
  int rank, size;

  explicit solver(const nuq::test::sparse_matrix<double, I>& a) {
    MPI_Comm_rank(MPI_COMM_WORLD, &rank);
    MPI_Comm_size(MPI_COMM_WORLD, &size);
    for (I i = a.n * rank / size; i < a.n * (rank + 1) / size; ++i) {
      for (I e = a.row_start[i]; e < a.row_start[i + 1]; ++e) {
        rows.push_back(static_cast<int>(i + 1));
        columns.push_back(static_cast<int>(a.columns[e] + 1));
        values.push_back(a.values[e]);
      }
    }
    data.comm_fortran = static_cast<int>(MPI_Comm_c2f(MPI_COMM_WORLD));
    data.par = 1;
    data.sym = a.kind == 2 ? 1 : 0;
    run(-1);
    for (int unit = 0; unit < 4; ++unit) data.icntl[unit] = 0;
    data.icntl[17] = 3;  // rows on all processes
    data.icntl[6] = 5;   // METIS
    data.n = static_cast<int>(a.n);
    data.nnz_loc = static_cast<std::int64_t>(values.size());
    data.irn_loc = rows.data();
    data.jcn_loc = columns.data();
    data.a_loc = values.data();
    b.resize(a.n);
    data.rhs = b.data();
  }
  ~solver() { run(-2); }

  void run(int job) {
    data.job = job;
    dmumps_c(&data);
    if (data.infog[0] < 0) MPI_Abort(MPI_COMM_WORLD, -data.infog[0]);
  }
  double median_ms(int job) {
    std::vector<double> taken;
    for (int i = 0; i < 5; ++i) {
      if (job == 3) std::fill(b.begin(), b.end(), 1.0);
      MPI_Barrier(MPI_COMM_WORLD);
      const double start = MPI_Wtime();
      run(job);
      taken.push_back(1e3 * (MPI_Wtime() - start));
    }
    std::nth_element(taken.begin(), taken.begin() + 2, taken.end());
    return taken[2];
  }
};

}  // namespace

int main(int argc, char** argv) {
  MPI_Init(&argc, &argv);
  const I side = argc > 1 ? std::atoi(argv[1]) : 40;
  for (const int kind : {2, 11}) {
    const auto a =
        nuq::test::with_strong_diagonal(nuq::test::make_matrix<double, I>(nuq::test::grid_pattern(side, side, side), kind));
    solver s(a);
    const double analysis = s.median_ms(1), factorisation = s.median_ms(2), solve = s.median_ms(3);
    if (s.rank == 0)
      std::printf("MUMPS, %d processes, side %ld, kind %2d: analysis %6.1f ms, factorisation %6.1f ms, solve %5.1f ms\n",
                  s.size, static_cast<long>(side), kind, analysis, factorisation, solve);
  }
  MPI_Finalize();
}
