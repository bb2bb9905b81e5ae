// The Schur complement of a grid's middle plane, through the public entry on 1 and 8 threads.

#include <memory>

#include "direct_solver/public_solver.hpp"

namespace nuq::bench {
namespace {

#ifdef NUQ_HAS_MUMPS
void beside_mumps(benchmark::State& state, int kind) {
  const std::int64_t side = state.range(0), plane = side * side;
  const real_matrix a = grid(side, kind);
  std::vector<std::int32_t> rows(plane);
  std::iota(rows.begin(), rows.end(), static_cast<std::int32_t>(side / 2 * plane + 1));
  spin_briefly();
  reference_process reference([&] {
    auto other = std::make_shared<mumps_reference>(a, false, rows);
    return [other] { other->factor(); };
  });
  nuq_serv_set_num_threads(static_cast<int>(state.range(1)));
  public_solver ours(a);
  ours.chosen.resize(a.n);
  for (std::int32_t row : rows) ours.chosen[row - 1] = 1;
  std::vector<double> complement(plane * plane);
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

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
