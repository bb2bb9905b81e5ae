// One thread: analysis, factorisation and solve of a grid in space, beside open solvers. Run it with OMP_NUM_THREADS=1, which
// holds for their dense kernels too.

#include "direct_solver/references.hpp"
#include "platform/core/solver/analysis/analyse.hpp"
#include "tests/direct_solver/one_thread.hpp"

namespace nuq::bench {
namespace {

// The constructor analyses, so factor() can follow at once; solve() needs a factor() before it, as
// both work on record_.
class our_solver {
 public:
  explicit our_solver(const real_matrix& a) : a_(a.one_based()) { analyse(record_); }
  // The pattern only points into a_, which has to stay as it is while the analysis reads it. The
  // record is a parameter so that steps() can time an analysis into a fresh one and leave the
  // factor in record_ alone.
  void analyse(solver::solver_record<std::int32_t>& record) {
    solver::matrix_pattern<std::int32_t> matrix;
    matrix.kind = static_cast<solver::matrix_kind>(a_.kind);
    matrix.order = a_.n;
    matrix.start = a_.row_start.data();
    matrix.columns = a_.columns.data();
    solver::analyse(record, matrix, {});
  }
  void factor() { test::factor_all(record_, a_.values.data(), solver::pivoting::diagonal); }
  void solve(std::vector<double>& x) {
    // The length of x tells the number of columns: 4096 values for a matrix of order 4096 are one.
    test::solve_all(record_, solver::solve_rules(record_.kind, solver::pivoting::diagonal), x.data(), x.size() / a_.n);
  }

 private:
  real_matrix a_;
  solver::solver_record<std::int32_t> record_;
};

template <class Reference>
void factor(benchmark::State& state, int kind) {
  const real_matrix a = grid(state.range(0), kind);
  spin_briefly();
  // The outer function prepares the other solver and returns one that only factors, to match
  // own_call below, whose analysis is done in the constructor. The shared pointer keeps the solver
  // alive as long as the returned function.
  reference_process reference([&] {
    auto other = std::make_shared<Reference>(a);
    return [other] { other->factor(); };
  });
  our_solver ours(a);
  const auto own_call = [&] { ours.factor(); };
  take_turns(state, own_call, reference);
}

void steps(benchmark::State& state, int kind) {
  our_solver ours(grid(state.range(0), kind));
  std::vector<double> x(state.range(0) * state.range(0) * state.range(0), 1.0);
  // Made once and outside the timing, because each solve below needs the factor.
  ours.factor();
  std::vector<double> analysis, solve;
  for (auto _ : state) {
    analysis.push_back(burst([&] {
      solver::solver_record<std::int32_t> record;
      ours.analyse(record);
    }));
    // Only the analysis is the row's own time. The solve is told by its counter alone, and x is
    // not reset between rounds, so a later solve starts from what the last one left there.
    state.SetIterationTime(analysis.back());
    solve.push_back(burst([&] { ours.solve(x); }));
  }
  state.counters["analysis_ms"] = median(analysis) * 1e3;
  state.counters["solve_ms"] = median(solve) * 1e3;
}

void rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond)->ArgName("side")->Arg(16)->Arg(40);
}

#ifdef NUQ_HAS_SUITESPARSE
// The macro makes the row's name from its first argument, so the pointer gives a plain name to an
// instance of the template.
constexpr auto* beside_cholmod = factor<cholmod_reference>;
constexpr auto* beside_umfpack = factor<umfpack_reference>;
BENCHMARK_CAPTURE(beside_cholmod, positive_definite, 2)->Apply(rows);
BENCHMARK_CAPTURE(beside_umfpack, unsymmetric, 11)->Apply(rows);
#endif
#ifdef NUQ_HAS_MUMPS
constexpr auto* beside_mumps = factor<mumps_reference>;
BENCHMARK_CAPTURE(beside_mumps, positive_definite, 2)->Apply(rows);
BENCHMARK_CAPTURE(beside_mumps, symmetric_indefinite, -2)->Apply(rows);
BENCHMARK_CAPTURE(beside_mumps, unsymmetric, 11)->Apply(rows);
#endif
BENCHMARK_CAPTURE(steps, positive_definite, 2)->Apply(rows);
BENCHMARK_CAPTURE(steps, unsymmetric, 11)->Apply(rows);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
