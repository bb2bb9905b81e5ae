// New values for an analysed matrix, and a solution with them in the same call, as in a loop of time steps: beside the
// factorisation alone of open solvers, and after changes in few rows beside a complete one. "side" is that of a grid in space.

#include <nuq/direct_solver.h>

#include <memory>

#include "direct_solver/references.hpp"

namespace nuq::bench {
namespace {

real_matrix grid(std::int64_t side, int kind) {
  // A dominant diagonal for all: the references then need no pivots either.
  real_matrix a = test::make_matrix<double, std::int32_t>(test::grid_pattern(side, side, side), kind == 11 ? 11 : 2);
  for (std::int32_t i = 0; kind == 11 && i < a.n; ++i) {
    for (std::int32_t p = a.row_start[i]; p < a.row_start[i + 1]; ++p) a.values[p] += a.columns[p] == i ? 8 : 0;
  }
  a.kind = kind;
  return a;
}

class our_solver {
 public:
  explicit our_solver(const real_matrix& a) : a_(a.one_based()), b_(a.n, 1), x_(a.n) { run(NUQ_PDS_ALL); }
  ~our_solver() { run(NUQ_PDS_RELEASE); }
  our_solver(const our_solver&) = delete;
  our_solver& operator=(const our_solver&) = delete;

  void factor_and_solve() { run(NUQ_PDS_FACTOR_AND_SOLVE); }
  // Rows far from each other, with another value each time.
  void change_and_factor(std::int32_t rows) {
    std::vector<std::int32_t> list{rows};
    for (std::int32_t i = 0; i < rows; ++i) {
      list.insert(list.end(), {a_.n / rows * i + a_.n / rows / 2, 0});
      a_.values[a_.row_start[list[1 + 2 * i]] - 1] *= 1.0001;
    }
    run(NUQ_PDS_FACTOR, list.data());
  }

 private:
  void run(std::int32_t phase, std::int32_t* changes = nullptr) {
    const std::int32_t one = 1, silent = 0;
    std::int32_t error, parameters[64] = {1};  // the references don't refine either
    parameters[NUQ_PDS_CHANGED_ROWS] = changes != nullptr;
    nuq_pds_lp64_zarelo(handle_, &one, &one, &a_.kind, &phase, &a_.n, a_.values.data(), a_.row_start.data(), a_.columns.data(),
                        changes, &one, parameters, &silent, b_.data(), x_.data(), &error);
    if (error != NUQ_PDS_DONE) std::fprintf(stderr, "phase %d failed with %d\n", phase, error);
  }

  void* handle_[64] = {};
  real_matrix a_;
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
  our_solver ours(a);
  std::vector<double> own, theirs;
  for (auto _ : state) {
    own.push_back(burst([&] { ours.factor_and_solve(); }));
    state.SetIterationTime(own.back());
    settle();
    theirs.push_back(reference.turn());
  }
  state.counters["ms"] = median(own) * 1e3;
  state.counters["reference_ms"] = median(theirs) * 1e3;
  state.counters["times_reference"] = median(theirs) / median(own);
}

void changed_rows(benchmark::State& state) {
  spin_briefly();
  nuq_serv_set_num_threads(static_cast<int>(state.range(2)));
  our_solver ours(grid(state.range(0), 2));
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
