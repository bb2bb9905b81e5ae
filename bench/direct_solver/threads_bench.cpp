// Factorisation and solution through the public entry on 1 to 8 threads, beside open solvers whose dense kernels may use all
// cores. "side" is that of a grid in space, "columns" are right-hand sides; 0: the factorisation.

#include <nuq/direct_solver.h>

#include <memory>

#include "direct_solver/references.hpp"

namespace nuq::bench {
namespace {

real_matrix grid(std::int64_t side, int kind) {
  real_matrix a = test::make_matrix<double, std::int32_t>(test::grid_pattern(side, side, side), kind == 11 ? 11 : 2);
  for (std::int32_t i = 0; kind == 11 && i < a.n; ++i) {
    for (std::int32_t p = a.row_start[i]; p < a.row_start[i + 1]; ++p) a.values[p] += a.columns[p] == i ? 8 : 0;
  }
  a.kind = kind;
  return a;
}

class our_solver {
 public:
  explicit our_solver(const real_matrix& a) : a_(a.one_based()) { run(NUQ_PDS_ANALYSE, 0, nullptr, nullptr); }
  ~our_solver() { run(NUQ_PDS_RELEASE, 0, nullptr, nullptr); }
  our_solver(const our_solver&) = delete;
  our_solver& operator=(const our_solver&) = delete;

  void factor() { run(NUQ_PDS_FACTOR, 0, nullptr, nullptr); }
  void solve(std::vector<double>& b, std::vector<double>& x) { run(NUQ_PDS_SOLVE, b.size() / a_.n, b.data(), x.data()); }

 private:
  void run(std::int32_t phase, std::int32_t columns, double* b, double* x) {
    const std::int32_t one = 1, silent = 0;
    std::int32_t error, parameters[64] = {1};  // the references don't refine either
    parameters[NUQ_PDS_PIVOTING] = 0;
    nuq_pds_lp64_zarelo(handle_, &one, &one, &a_.kind, &phase, &a_.n, a_.values.data(), a_.row_start.data(), a_.columns.data(),
                        nullptr, &columns, parameters, &silent, b, x, &error);
    if (error != NUQ_PDS_DONE) std::fprintf(stderr, "phase %d failed with %d\n", phase, error);
  }

  void* handle_[64] = {};
  real_matrix a_;
};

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
  our_solver ours(a);
  ours.factor();
  const auto own_call = [&] { columns > 0 ? ours.solve(b, x) : ours.factor(); };
  std::vector<double> own, theirs;
  for (auto _ : state) {
    own.push_back(burst(own_call));
    state.SetIterationTime(own.back());
    settle();
    theirs.push_back(reference.turn());
  }
  state.counters["ms"] = median(own) * 1e3;
  state.counters["reference_ms"] = median(theirs) * 1e3;
  state.counters["times_reference"] = median(theirs) / median(own);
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
