// New values for an analysed matrix, and a solution with them in the same call, as in a loop of time steps: beside the
// factorisation alone of open solvers, and after changes in few rows beside a complete one. "side" is that of a grid in space.

#include <memory>

#include "direct_solver/public_solver.hpp"

namespace nuq::bench {
namespace {

class time_steps {
 public:
  explicit time_steps(const real_matrix& a) : solver_(a), b_(a.n, 1), x_(a.n) { run(NUQ_PDS_ALL); }

  void factor_and_solve() { run(NUQ_PDS_FACTOR_AND_SOLVE); }
  // Rows far from each other, with another value each time.
  void change_and_factor(std::int32_t rows) {
    real_matrix& a = solver_.matrix;
    std::vector<std::int32_t> list{rows};
    for (std::int32_t i = 0; i < rows; ++i) {
      list.insert(list.end(), {a.n / rows * i + a.n / rows / 2, 0});
      a.values[a.row_start[list[1 + 2 * i]] - 1] *= 1.0001;
    }
    run(NUQ_PDS_FACTOR, list.data());
  }

 private:
  void run(std::int32_t phase, std::int32_t* changes = nullptr) { solver_.run(phase, 1, b_.data(), x_.data(), changes); }

  public_solver solver_;
  std::vector<double> b_, x_;
};

template <class Reference>
void beside(benchmark::State& state, int kind) {
  const real_matrix a = grid(state.range(0), kind);
  const int threads = static_cast<int>(state.range(1));
  spin_briefly();
  reference_process reference([&] {
    auto other = std::make_shared<Reference>(a);
    return [other] { other->factor(); };
  });
  nuq_serv_set_num_threads(threads);
  time_steps ours(a);
  take_turns(state, [&] { ours.factor_and_solve(); }, reference);
}

void changed_rows(benchmark::State& state) {
  spin_briefly();
  nuq_serv_set_num_threads(static_cast<int>(state.range(2)));
  time_steps ours(grid(state.range(0), 2));
  std::vector<double> few, all;
  for (auto _ : state) {
    few.push_back(burst([&] { ours.change_and_factor(static_cast<std::int32_t>(state.range(1))); }));
    state.SetIterationTime(few.back());
    all.push_back(burst([&] { ours.factor_and_solve(); }));
  }
  state.counters["ms"] = median(few) * 1e3;
  state.counters["of_complete"] = median(few) / median(all);
}

void grids(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond)->ArgNames({"side", "threads"});
  for (int side : {10, 16, 40}) {
    for (int threads : {1, 8}) benchmark->Args({side, threads});
  }
}
BENCHMARK(changed_rows)
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond)
    ->ArgNames({"side", "rows", "threads"})
    ->ArgsProduct({{40}, {1, 10}, {1, 8}});

#ifdef NUQ_HAS_SUITESPARSE
constexpr auto* beside_cholmod = beside<cholmod_reference>;
constexpr auto* beside_umfpack = beside<umfpack_reference>;
BENCHMARK_CAPTURE(beside_cholmod, positive_definite, 2)->Apply(grids);
BENCHMARK_CAPTURE(beside_umfpack, unsymmetric, 11)->Apply(grids);
#endif
#ifdef NUQ_HAS_MUMPS
constexpr auto* beside_mumps = beside<mumps_reference>;
BENCHMARK_CAPTURE(beside_mumps, symmetric_indefinite, -2)->Apply(grids);
#endif

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
