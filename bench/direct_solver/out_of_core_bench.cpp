// Factors on disk: time and memory beside the same in memory, and beside MUMPS. The buffers get a quarter of the factor. Each
// row has a process of its own, whose peak it tells; "threads" 0 is the factor in memory on one thread.

#include <sys/resource.h>

#include <memory>

#include "direct_solver/public_solver.hpp"

namespace nuq::bench {
namespace {

struct measured {
  double factor, solve, solve_32;  // seconds; one column and 32
  double peak;                     // megabytes, before the 32
};

// prepare(matrix) makes a solver with factor() and solve(b), which has analysed the matrix.
template <class Prepare>
measured in_a_process(std::int64_t side, int kind, const Prepare& prepare) {
  int ends[2];
  if (pipe(ends) != 0) std::perror("pipe"), std::exit(1);
  const pid_t child = fork();
  if (child == 0) {
    const real_matrix a = grid(side, kind);
    auto solver = prepare(a);
    std::vector<double> b(a.n, 1), factor, solve, solve_32;
    const auto time = [](const auto& call) {
      const auto start = std::chrono::steady_clock::now();
      call();
      return seconds(std::chrono::steady_clock::now() - start).count();
    };
    for (int i = 0; i < 5; ++i) {
      factor.push_back(time([&] { solver->factor(); }));
      solve.push_back(time([&] { solver->solve(b); }));
    }
    rusage use;
    getrusage(RUSAGE_SELF, &use);
    b.resize(32 * b.size(), 1);
    for (int i = 0; i < 5; ++i) solve_32.push_back(time([&] { solver->solve(b); }));
    const measured result{median(factor), median(solve), median(solve_32), use.ru_maxrss / 1024.0};
    std::_Exit(write(ends[1], &result, sizeof result) != sizeof result);
  }
  close(ends[1]);
  measured result{};
  if (read(ends[0], &result, sizeof result) != sizeof result) std::fprintf(stderr, "the measured process failed\n");
  close(ends[0]);
  waitpid(child, nullptr, 0);
  return result;
}

template <class Prepare>
void measure(benchmark::State& state, int kind, const Prepare& prepare) {
  measured m{};
  for (auto _ : state) {
    m = in_a_process(state.range(0), kind, prepare);
    state.SetIterationTime(m.factor);
  }
  state.counters["factor_ms"] = m.factor * 1e3;
  state.counters["solve_ms"] = m.solve * 1e3;
  state.counters["solve_32_ms"] = m.solve_32 * 1e3;
  state.counters["peak_MB"] = m.peak;
}

struct own_solver {
  own_solver(const real_matrix& a, int threads) : solver(a) {
    solver.is_on_disk = threads > 0;
    nuq_serv_set_num_threads(std::max(threads, 1));
    solver.run(NUQ_PDS_ANALYSE);
  }
  void factor() { solver.run(NUQ_PDS_FACTOR); }
  void solve(std::vector<double>& b) {
    x.resize(b.size());
    solver.run(NUQ_PDS_SOLVE, static_cast<std::int32_t>(b.size()) / solver.matrix.n, b.data(), x.data());
  }
  public_solver solver;
  std::vector<double> x;
};

void ours(benchmark::State& state, int kind) {
  const std::int64_t side = state.range(0), threads = state.range(1);
  // The factor of the largest grid has 173 MB, twice that for LU.
  setenv("NUQ_SOLVER_MEMORY", std::to_string((kind == 11 ? 87 : 43) * side * side * side / 64000).c_str(), 1);
  measure(state, kind, [&](const real_matrix& a) { return std::make_unique<own_solver>(a, static_cast<int>(threads)); });
}

void rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond)->ArgNames({"side", "threads"});
  for (int threads : {0, 1, 2, 4, 8}) benchmark->Args({40, threads});
}
BENCHMARK_CAPTURE(ours, positive_definite, 2)->Apply(rows);
BENCHMARK_CAPTURE(ours, symmetric_indefinite, -2)->Apply(rows);
BENCHMARK_CAPTURE(ours, unsymmetric, 11)->Apply(rows);

#ifdef NUQ_HAS_MUMPS
void mumps(benchmark::State& state, int kind) {
  measure(state, kind, [](const real_matrix& a) { return std::make_unique<mumps_reference>(a, true); });
}
BENCHMARK_CAPTURE(mumps, positive_definite, 2)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond)->Arg(40);
BENCHMARK_CAPTURE(mumps, unsymmetric, 11)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond)->Arg(40);
#endif

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
