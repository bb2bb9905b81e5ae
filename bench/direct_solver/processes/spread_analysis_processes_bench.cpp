// The steps of the analysis of a matrix whose rows are spread over processes. Run by hand, for 1, 2 and 4 processes:
// mpiexec.mpich -n 4 build/release/bin/direct_solver.processes.spread_analysis_processes_bench [threads of each] [side]

#include <mpi.h>

#include <cstdio>

#include "direct_solver/processes/analysis/steps.hpp"
#include "direct_solver/processes/on_processes.hpp"

namespace {

using namespace nuq;
using I = std::int64_t;
using record = solver::distributed_record<I>;

struct step {
  const char* name;
  std::int32_t (*run)(record*);
};
// The order here is the order of the run: every step works on the record that the earlier ones
// left, so a step can't be moved or timed alone. The lambda captures nothing and so converts to
// the plain function pointer; it only fills in the second argument of the ordering.
constexpr step steps[] = {{"pattern", nuq_cpds_create_pattern_for_metis_omp},
                          {"ordering", [](record* r) { return nuq_cpds_my_metis_omp(r, nullptr); }},
                          {"tree", nuq_cpds_parent_omp},
                          {"counts", nuq_cpds_nnz_count_omp},
                          {"panels", nuq_cpds_symfct_omp},
                          {"number of updates", nuq_cpds_nmod_omp},
                          {"updates", nuq_cpds_for_parallel_fct_omp},
                          {"own columns", nuq_cpds_create_full_ja_omp},
                          {"route", nuq_cpds_matrix2factor_omp},
                          {"values", nuq_cpds_copy_a2l_value_real}};
constexpr int repeats = 3;

}  // namespace

int main(int argc, char** argv) {
  return bench::run_on_processes(argc, argv, [&](const distributed::group& all) {
    const I side = argc > 2 ? std::atoi(argv[2]) : 40;
    const auto a = test::make_matrix<double, I>(test::grid_pattern(side, side, side), 2);
    // Rows from `first` up to but without `end` are this process's own. With side 40 and 4
    // processes, rank 1 has rows 16000 to 31999. One rank's `end` is the next one's `first`, so no
    // row is lost or doubled.
    const I first = a.n * all.rank() / all.size(), end = a.n * (all.rank() + 1) / all.size(), skipped = a.row_start[first];
    std::vector<I> start(a.row_start.begin() + first, a.row_start.begin() + end + 1);
    // The row starts count from 0 again, to fit the columns and values, whose pointers are moved
    // on by `skipped` below.
    for (I& s : start) s -= skipped;

    std::vector<double> ms[std::size(steps)];
    for (int repeat = 0; repeat < repeats; ++repeat) {
      // A new record for each repeat, so that no step finds results of the last round. It points
      // into `start` and `a`, which have to outlive it.
      record r;
      r.processes = distributed::group(MPI_COMM_WORLD);
      r.threads = argc > 1 ? std::atoi(argv[1]) : 1;
      r.settings.leaf_domains = 8;
      r.order = a.n;
      r.whole.kind = static_cast<solver::matrix_kind>(a.kind);
      r.own = {first + 1, end - first, start.data(), a.columns.data() + skipped, 0, a.values.data() + skipped};
      for (std::size_t s = 0; s < std::size(steps); ++s) {
        // With a barrier before and after, the time is that of the slowest process, so the times
        // of process 0 suffice for the table.
        MPI_Barrier(MPI_COMM_WORLD);
        const double begin = MPI_Wtime();
        // Returning instead would leave the other processes waiting in the barrier.
        if (steps[s].run(&r) != 0) MPI_Abort(MPI_COMM_WORLD, 1);
        MPI_Barrier(MPI_COMM_WORLD);
        ms[s].push_back(1e3 * (MPI_Wtime() - begin));
      }
    }
    for (std::size_t s = 0; s < std::size(steps) && all.rank() == 0; ++s) {
      std::nth_element(ms[s].begin(), ms[s].begin() + repeats / 2, ms[s].end());
      std::printf("%d processes, %-18s %7.1f ms\n", all.size(), steps[s].name, ms[s][repeats / 2]);
    }
  });
}
