// With the factor of a matrix whose values have changed since: what a correction costs against a solve, and how long conjugate
// gradients squared take against a new factorisation. "side" is that of a grid in space.

#include <nuq/direct_solver.h>

#include "direct_solver/exports/refinement/exports.hpp"
#include "support/turns.hpp"
#include "tests/direct_solver/matrices.hpp"

namespace nuq::bench {
namespace {

// Holds a factor of the old values beside a matrix with new ones. The constructor factors first
// and changes the values after, so solve() and solve_by_gradients() work with a factor that is
// slightly off, until factor_and_solve() replaces it.
template <class T>
class changed_system {
 public:
  changed_system(std::int64_t side, int kind, double change)
      : a_(test::make_matrix<T, std::int64_t>(test::grid_pattern(side, side, side), test::is_definite(kind) ? kind : 2)) {
    a_.kind = kind;
    a_ = a_.one_based();
    b_.assign(a_.n, T(1));
    x_ = shadow_ = b_;
    // Has to come before the loop below: with the new values already in place the factor would be
    // exact, and there would be nothing to correct.
    run(NUQ_PDS_ANALYSE_AND_FACTOR, 0);
    // Scales the entries by factors from 1 to 1 + change, in a cycle of 11. With change = 0.1,
    // entry 5 grows by 5 % and entry 10 by 10 %, while entries 0 and 11 stay.
    for (std::size_t i = 0; i < a_.values.size(); ++i) a_.values[i] *= 1 + change * static_cast<double>(i % 11) / 10;
  }
  ~changed_system() { run(NUQ_PDS_RELEASE, 0); }
  changed_system(const changed_system&) = delete;
  changed_system& operator=(const changed_system&) = delete;

  // After this the factor fits the changed values, so whatever is to be measured with the old one
  // must be done before.
  void factor_and_solve() { run(NUQ_PDS_FACTOR_AND_SOLVE, 0); }
  // Answers with the corrections that it took.
  std::int64_t solve(std::int64_t corrections) {
    run(NUQ_PDS_SOLVE, corrections);
    return parameters_[NUQ_PDS_REFINEMENT_DONE];
  }
  std::int64_t solve_by_gradients(int threads) {
    solver::refined::cgs_state state;
    state.matrix_type = a_.kind;
    state.threads = threads;
    const std::int64_t vectors = 1, factor = 1, none = 0;
    // Room for the iteration, counted in doubles: for side 24 and 8 threads 10 * 13824 + 18 + 32 =
    // 138290. The length is passed along and must be that of the vector.
    std::vector<double> work(10 * a_.n + 18 + 4 * threads), tolerances(13, 1e-12);
    const std::int64_t length = static_cast<std::int64_t>(work.size());
    std::int64_t status, iterations;
    // A plain solve with the old factor, without corrections. Its result is the start of the
    // iteration, in `x_` as well as in `shadow_`, and `handle_` then brings the same factor to the
    // gradients.
    run(NUQ_PDS_SOLVE, 0);
    shadow_ = x_;
    nuq_pds_c_pre_cgs_zarelo(&a_.n, &vectors, a_.values.data(), a_.row_start.data(), a_.columns.data(), shadow_.data(),
                             x_.data(), handle_, &factor, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr, nullptr, nullptr, &status, &state, tolerances.data(), nullptr, work.data(), &length,
                             &iterations, &none, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    if (status != 0 || state.failed != 0) std::fprintf(stderr, "status %ld\n", static_cast<long>(status));
    return iterations;
  }

 private:
  // Every phase goes through here with the same handle, matrix and vectors. `parameters_` is a
  // member rather than a local array because solve() reads the number of corrections from it after
  // the call.
  void run(std::int64_t phase, std::int64_t corrections) {
    const std::int64_t one = 1, silent = 0, kind = a_.kind;
    std::int64_t error;
    parameters_[NUQ_PDS_ARE_SET] = 1;
    parameters_[NUQ_PDS_REFINEMENT_ALLOWED] = corrections;
    nuq_pds_zarelo(handle_, &one, &one, &kind, &phase, &a_.n, a_.values.data(), a_.row_start.data(), a_.columns.data(), nullptr,
                   &one, parameters_, &silent, b_.data(), x_.data(), &error);
    if (error != NUQ_PDS_DONE)
      std::fprintf(stderr, "phase %ld failed with %ld\n", static_cast<long>(phase), static_cast<long>(error));
  }

  test::sparse_matrix<T, std::int64_t> a_;
  void* handle_[64] = {};
  std::int64_t parameters_[64] = {};
  std::vector<T> b_, x_, shadow_;
};

// Times solves with 0, 1 and 5 corrections in each round, so that slow changes of the machine's
// speed meet all three alike. The time reported is that of the plain solve; the corrections appear
// as counters.
void correction(benchmark::State& state, int kind) {
  spin_briefly();
  nuq_serv_set_num_threads(static_cast<int>(state.range(1)));
  changed_system<double> system(state.range(0), kind, 0.1);
  std::vector<double> solve, one, five;
  for (auto _ : state) {
    solve.push_back(burst([&] { system.solve(0); }));
    one.push_back(burst([&] { system.solve(1); }));
    five.push_back(burst([&] { system.solve(5); }));
    state.SetIterationTime(solve.back());
  }
  // Five corrections are four more than one, so the solve itself and the cost of starting to
  // refine drop out. With medians of 50 and 30 ms a correction takes 5 ms. This holds if the
  // solver takes as many as it is allowed.
  const double step = (median(five) - median(one)) / 4;
  state.counters["solve_ms"] = median(solve) * 1e3;
  state.counters["correction_ms"] = step * 1e3;
  state.counters["of_solve"] = step / median(solve);
}
BENCHMARK_CAPTURE(correction, positive_definite, 2)
    ->UseManualTime()
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond)
    ->ArgNames({"side", "threads"})
    ->ArgsProduct({{40}, {1, 8}});
BENCHMARK_CAPTURE(correction, unsymmetric, 11)
    ->UseManualTime()
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond)
    ->ArgNames({"side", "threads"})
    ->ArgsProduct({{40}, {1, 8}});

// Compares the gradients, which keep the old factor, with a new factorisation and solve. The order
// of the three measurements matters, since the last one replaces the factor that the others depend
// on.
void gradients(benchmark::State& state) {
  const int threads = static_cast<int>(state.range(1));
  spin_briefly();
  nuq_serv_set_num_threads(threads);
  changed_system<cdouble> system(state.range(0), 4, 0.1);
  std::vector<double> own, factorisation;
  std::int64_t iterations = 0;
  for (auto _ : state) {
    own.push_back(burst([&] { iterations = system.solve_by_gradients(threads); }));
    state.SetIterationTime(own.back());
  }
  // Before the new factorisations below, after which hardly any correction would be needed. 100 is
  // only the limit; the counter shows how many were taken.
  state.counters["corrections"] = static_cast<double>(system.solve(100));  // as many as it takes without gradients
  for (int i = 0; i < 3; ++i) factorisation.push_back(burst([&] { system.factor_and_solve(); }));
  state.counters["iterations"] = static_cast<double>(iterations);
  // Below 1 it pays to keep the old factor and iterate.
  state.counters["of_new_factor"] = median(own) / median(factorisation);
}
BENCHMARK(gradients)
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond)
    ->ArgNames({"side", "threads"})
    ->ArgsProduct({{24, 40}, {1, 8}});

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
