// Solves with a factor that processes share, beside one thread that has the whole factor. Run by hand:
// mpiexec.mpich -n 4 build/release/bin/direct_solver.processes.panel_solve_processes_bench 2 [side of the grid]
// with 2 threads for each process.

#include <cstdio>

#include "direct_solver/call/shared_panels.hpp"
#include "direct_solver/processes/on_processes.hpp"
#include "direct_solver/solve/team.hpp"
#include "tests/direct_solver/one_thread.hpp"

namespace {

using namespace nuq;
using namespace nuq::bench;

// Needs the complete factor in the record on process 0. The others return from the call at once
// and are there only for the barrier in median_ms(), so their empty record and vector are never
// read.
double alone_ms(const distributed::group& all, solver::solver_record<I>& record, std::vector<double>& x, I columns) {
  return median_ms(all, [&] {
    if (all.rank() != 0) return;
    // Built anew in each round over the same x, which is not set back to ones between rounds.
    solver::solve_call<double, I> call{record.factor<double>(record.factored),
                                       solver::solve_rules(record.kind, solver::pivoting::diagonal),
                                       {x.data(), record.scalar_order, columns}};
    call.take_steps(solver::step::all, {1, record.supernode_count});
    solver::solve_on_team(call, 1);
  });
}

void compare(const distributed::group& all, int kind, I side, int threads) {
  const bool is_root = all.rank() == 0;
  const auto a = test::make_matrix<double, I>(test::grid_pattern(side, side, side), kind).one_based();
  // Two analyses of one matrix: the first with settings for sharing the factor between processes,
  // the second with the defaults for the factor that process 0 keeps whole.
  solver::solver_record<I> record, alone;
  if (is_root) {
    solver::analyse(record, view(a), solver::settings_for_processes(all.size(), threads));
    solver::analyse(alone, view(a), {});
    test::factor_all(alone, a.values.data(), solver::pivoting::diagonal);
  }
  solver::shared_panels<double, I> shared(all);
  solver::pivot_counts counts;
  // The order matters: the panels have to be prepared before they are factorised, and a failed
  // preparation skips the factorisation.
  if (shared.prepare(is_root ? &record : nullptr) != 0 ||
      shared.factorise(is_root ? a.values.data() : nullptr, solver::pivoting::diagonal, threads, false, counts) != 0) {
    return;
  }
  for (const I columns : {1, 64}) {
    // Only process 0 has the right-hand sides; elsewhere the vector is empty. For side 40 and 64
    // columns it holds 64000 * 64 = 4096000 numbers.
    std::vector<double> x(is_root ? a.n * columns : 0, 1.0);
    const double together = median_ms(all, [&] { shared.solve(x.data(), columns, solver::step::all, false, false, threads); });
    // The shared solves worked in x, so it is filled with ones again to let the single thread
    // begin with the same right-hand sides.
    std::fill(x.begin(), x.end(), 1.0);
    const double one = alone_ms(all, alone, x, columns);
    // Comes after both measurements, so that all processes have taken part in the same joint calls
    // before the next number of columns.
    if (!is_root) continue;
    std::printf("side %ld, kind %2d, %2ld columns, %d processes with %d threads: %6.1f ms, one thread %6.1f ms, times %.2f\n",
                static_cast<long>(side), kind, static_cast<long>(columns), all.size(), threads, together, one, together / one);
  }
}

}  // namespace

int main(int argc, char** argv) {
  return run_on_processes(argc, argv, [&](const distributed::group& all) {
    const int threads = argc > 1 ? std::atoi(argv[1]) : 1;
    const I side = argc > 2 ? std::atoi(argv[2]) : 40;
    for (const int kind : {2, 11}) compare(all, kind, side, threads);
  });
}
