// The Schur complement of a grid's middle plane, and what its way through the solver costs callers who choose no rows or who
// keep the factor on disk. Through the public entry, on 1 and 8 threads.

#include <memory>

#include "direct_solver/public_solver.hpp"

namespace nuq::bench {
namespace {

#ifdef NUQ_HAS_MUMPS
// Factors the grid with the middle plane left over as a dense Schur complement, in turns with
// MUMPS. Both get the same rows, MUMPS as a list of numbers and ours as a mark for each row of the
// matrix.
void beside_mumps(benchmark::State& state, int kind) {
  const std::int64_t side = state.range(0), plane = side * side;
  const real_matrix a = grid(side, kind);
  std::vector<std::int32_t> rows(plane);
  // Rows count from 1 here. For side 40 a plane has 1600 rows, and the middle one goes from 32001
  // to 33600.
  std::iota(rows.begin(), rows.end(), static_cast<std::int32_t>(side / 2 * plane + 1));
  spin_briefly();
  // The outer function builds and analyses the solver; the inner one is what gets timed. The
  // shared pointer keeps the solver alive as long as the inner function and lets that be copied.
  reference_process reference([&] {
    auto other = std::make_shared<mumps_reference>(a, false, rows);
    return [other] { other->factor(); };
  });
  nuq_serv_set_num_threads(static_cast<int>(state.range(1)));
  public_solver ours(a);
  ours.chosen.resize(a.n);
  for (std::int32_t row : rows) ours.chosen[row - 1] = 1;
  // Dense, so it grows with the fourth power of the side: 1600 * 1600 doubles or about 20 MB for
  // side 40.
  std::vector<double> complement(plane * plane);
  // Only after `chosen` is filled, since run() asks for the Schur complement by whether that is
  // empty.
  ours.run(NUQ_PDS_ANALYSE);
  take_turns(state, [&] { ours.run(NUQ_PDS_FACTOR, 0, nullptr, complement.data()); }, reference);
}

void rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond)->ArgNames({"side", "threads"});
  benchmark->Args({40, 1})->Args({40, 8});
}
BENCHMARK_CAPTURE(beside_mumps, positive_definite, 2)->Apply(rows);
BENCHMARK_CAPTURE(beside_mumps, unsymmetric, 11)->Apply(rows);
#endif

// Two solvers for one grid, factored once. Without rows to choose the first one still goes the way of Schur complements.
struct both_ways {
  both_ways(std::int64_t side, int kind, int threads, int megabytes = 0) : chooses(grid(side, kind)), plain(grid(side, kind)) {
    nuq_serv_set_num_threads(threads);
    // Before the first run of either solver. It holds for the whole process, so `plain` sees the
    // limit too, although only `chooses` goes to disk.
    setenv("NUQ_SOLVER_MEMORY", std::to_string(megabytes).c_str(), 1);
    chooses.is_on_disk = megabytes > 0;
    // All marks are 0, but the vector isn't empty, and that alone makes run() ask for a Schur
    // complement.
    chooses.chosen.resize(chooses.matrix.n);
    for (public_solver* solver : {&chooses, &plain}) {
      solver->run(NUQ_PDS_ANALYSE);
      solver->run(NUQ_PDS_FACTOR);
    }
  }
  void compare(benchmark::State& state, std::int32_t phase, std::int32_t columns) {
    // For a factorisation `columns` is 0 and both vectors are empty.
    std::vector<double> b(std::size_t(plain.matrix.n) * columns, 1), x(b.size());
    const auto call = [&](public_solver& solver) { return [&] { solver.run(phase, columns, b.data(), x.data()); }; };
    compare_with_twin(state, call(chooses), call(plain));
  }
  public_solver chooses, plain;
};

void no_rows(benchmark::State& state, int kind, std::int32_t phase, std::int32_t columns) {
  // The pair is a temporary that lives to the end of this statement, so both solvers are released
  // only after the comparison.
  both_ways(40, kind, static_cast<int>(state.range(0))).compare(state, phase, columns);
}
void no_rows_rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond)->ArgName("threads")->Arg(1)->Arg(8);
}
BENCHMARK_CAPTURE(no_rows, factor, 2, NUQ_PDS_FACTOR, 0)->Apply(no_rows_rows);
BENCHMARK_CAPTURE(no_rows, factor_lu, 11, NUQ_PDS_FACTOR, 0)->Apply(no_rows_rows);
BENCHMARK_CAPTURE(no_rows, solve, 2, NUQ_PDS_SOLVE, 1)->Apply(no_rows_rows);
BENCHMARK_CAPTURE(no_rows, solve_32, 2, NUQ_PDS_SOLVE, 32)->Apply(no_rows_rows);

// The factor has 173 MB.
void on_disk(benchmark::State& state, std::int32_t phase) {
  both_ways(40, 2, static_cast<int>(state.range(0)), static_cast<int>(state.range(1))).compare(state, phase, 1);
}
void disk_rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond)->ArgNames({"threads", "megabytes"});
  // Against a factor of 173 MB, 4 and 16 are small parts, 43 is about a quarter, and with 400 all
  // of it would fit.
  for (int megabytes : {4, 16, 43, 400}) benchmark->Args({1, megabytes})->Args({8, megabytes});
}
BENCHMARK_CAPTURE(on_disk, factor, NUQ_PDS_FACTOR)->Apply(disk_rows);
BENCHMARK_CAPTURE(on_disk, solve, NUQ_PDS_SOLVE)->Apply(disk_rows);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
