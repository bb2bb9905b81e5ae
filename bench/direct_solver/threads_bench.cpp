// Factorisation and solution through the public entry on 1 to 8 threads, beside open solvers whose dense kernels may use all
// cores. "side" is that of a grid in space, "columns" are right-hand sides; 0: the factorisation.

#include <memory>

#include "direct_solver/public_solver.hpp"

namespace nuq::bench {
namespace {

template <class Reference>
void beside(benchmark::State& state, int kind) {
  const real_matrix a = grid(state.range(0), kind);
  const std::int64_t columns = state.range(1);
  const int threads = static_cast<int>(state.range(2));
  std::vector<double> b(a.n * columns, 1), x(b.size());
  spin_briefly();
  reference_process reference([&] {
    auto other = std::make_shared<Reference>(a);
    other->factor();
    return [other, columns, rhs = std::make_shared<std::vector<double>>(b)] {
      columns > 0 ? other->solve(*rhs) : other->factor();
    };
  });
  nuq_serv_set_num_threads(threads);
  public_solver ours(a);
  ours.run(NUQ_PDS_ANALYSE_AND_FACTOR);
  const auto own_call = [&] {
    ours.run(columns > 0 ? NUQ_PDS_SOLVE : NUQ_PDS_FACTOR, static_cast<std::int32_t>(columns), b.data(), x.data());
  };
  take_turns(state, own_call, reference);
}

void rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond)->ArgNames({"side", "columns", "threads"});
  for (int side : {8, 16, 40}) {
    for (int columns : {0, 1, 16}) {
      for (int threads : {1, 2, 4, 8}) benchmark->Args({side, columns, threads});
    }
  }
}

#ifdef NUQ_HAS_SUITESPARSE
constexpr auto* beside_cholmod = beside<cholmod_reference>;
BENCHMARK_CAPTURE(beside_cholmod, positive_definite, 2)->Apply(rows);
#endif
#ifdef NUQ_HAS_MUMPS
constexpr auto* beside_mumps = beside<mumps_reference>;
BENCHMARK_CAPTURE(beside_mumps, positive_definite, 2)->Apply(rows);
BENCHMARK_CAPTURE(beside_mumps, symmetric_indefinite, -2)->Apply(rows);
BENCHMARK_CAPTURE(beside_mumps, unsymmetric, 11)->Apply(rows);
#endif

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
