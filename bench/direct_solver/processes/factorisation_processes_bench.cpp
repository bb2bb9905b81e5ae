// A factorisation shared by processes, beside the same one on process 0 with as many threads as all have together. Run by hand:
// mpiexec.mpich -n 4 build/release/bin/direct_solver.processes.factorisation_processes_bench 2 [side of the grid]
// with 2 threads for each process.

#include <cstdio>

#include "direct_solver/call/shared_panels.hpp"
#include "direct_solver/factor/dynamic_loop.hpp"
#include "direct_solver/processes/on_processes.hpp"

namespace {

using namespace nuq;
using namespace nuq::bench;

// Process 0 does the work. The others still have to enter median_ms(), whose barrier waits for all
// of them, but their call returns at once.
double alone_ms(const distributed::group& all, const test::sparse_matrix<double, I>& a, int threads) {
  solver::solver_record<I> record;
  solver::factor_set<I> set;
  if (all.rank() == 0) {
    if (solver::analyse(record, view(a), {}) != 0 || !allocate_factor<double>(record, set)) return 0;
  }
  return median_ms(all, [&] {
    if (all.rank() != 0) return;
    // Made and allocated anew in each round, so that the time includes this storage; the analysis
    // and the factor's own arrays are made once, before.
    solver::record_factorisation<double, I> own(record, set, threads);
    solver::pivot_counts counts;
    if (own.allocate()) solver::dynamic_loop<double, I>(own.call(a.values.data(), 1, false)).run(threads, counts);
  });
}

// Of the factor's numbers, the most that a process has against an even share.
double largest_share(const distributed::group& all, const solver::kept_panels<double, I>& kept) {
  std::int64_t own = 0;
  for (I s = 1; s <= kept.all.count; ++s) {
    // Supernodes count from 1, hence the bound is included. A panel with a negative level adds
    // nothing to this process's numbers.
    if (kept.level_of(s) >= 0) own += kept.at(s).height * kept.at(s).width;
  }
  std::int64_t sum = own;
  all.sum(&sum, 1);
  // The group's least value of the negated counts is the greatest count, negated. With 40, 20, 20
  // and 20 numbers on 4 processes this is 40 * 4 / 100 = 1.6; an even spread gives 1.
  return -static_cast<double>(all.least(-own)) * all.size() / static_cast<double>(sum);
}

// Only process 0 analyses, with settings for this number of processes and threads, and only it
// hands over a record and values; the others pass null. The preparation comes first and is not
// timed. An early return leaves share as the caller set it.
double shared_ms(const distributed::group& all, const test::sparse_matrix<double, I>& a, int threads, double& share) {
  solver::solver_record<I> record;
  const bool is_root = all.rank() == 0;
  if (is_root && solver::analyse(record, view(a), solver::settings_for_processes(all.size(), threads)) != 0) return 0;
  solver::shared_panels<double, I> shared(all);
  if (shared.prepare(is_root ? &record : nullptr) != 0) return 0;
  const double taken = median_ms(all, [&] {
    solver::pivot_counts counts;
    shared.factorise(is_root ? a.values.data() : nullptr, 1, threads, false, counts);
  });
  share = largest_share(all, shared.kept());
  return taken;
}

}  // namespace

int main(int argc, char** argv) {
  return run_on_processes(argc, argv, [&](const distributed::group& all) {
    const int threads = argc > 1 ? std::atoi(argv[1]) : 1;
    const I side = argc > 2 ? std::atoi(argv[2]) : 40;
    for (const int kind : {2, 11}) {
      const auto a = test::make_matrix<double, I>(test::grid_pattern(side, side, side), kind).one_based();
      double share = 0;
      // Both functions contain joint waits, so every process calls both, in this order. With 4
      // processes of 2 threads, the second one gets 8 threads.
      const double shared = shared_ms(all, a, threads, share), alone = alone_ms(all, a, threads * all.size());
      if (all.rank() == 0) {
        std::printf(
            "side %ld, kind %2d, %d processes with %d threads: %6.1f ms, one process %6.1f ms, times %.2f; largest share "
            "%.2f\n",
            static_cast<long>(side), kind, all.size(), threads, shared, alone, shared / alone, share);
      }
    }
  });
}
