/*
 * Tests the CGS exports at two levels. The first test calls the step functions and does the
 * caller's part between them: it multiplies by the matrix and updates the residual. The others run
 * the whole iteration on a system whose values were changed after its factorisation, so that the
 * old factor only approximates the matrix. The test of the reasons for ending keeps one system and
 * changes its settings from case to case, so the order of its cases matters.
 */
#include "direct_solver/exports/refinement/exports.hpp"
#include "direct_solver/handles.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// start takes no thread count, while the other two take it as their last argument, which is why
// there are two function types.
template <class T, class I>
struct cgs_steps {
  solver::refined::first_step<T, I>* start;
  solver::refined::next_step<T, I>*next_direction, *correct;
};
#define NUQ_CGS_STEPS(name) {name##_i, name##_a, name##_b}

// Three columns, one with the solution 0 and one that the first iteration solves, and the identity in place of a factor.
template <class T, class I>
void expect_solution_by(const cgs_steps<T, I>& steps) {
  const I n = 24, columns = 3;
  const auto multiply = [&](const std::vector<T>& from) {
    std::vector<T> to(n * columns);
    for (I c = 0; c < columns; ++c) {
      const T* const x = from.data() + c * n;
      // The diagonal is 2, 2, 4, 2, 3, 4 and so on, with 0.5 beside it from row 3 down. Unknown 0
      // is tied to no other, so a column with only that entry is just multiplied by 2.
      for (I i = 0; i < n; ++i)
        to[c * n + i] = x[i] * real_of<T>(i < 2 ? 2 : 2 + i % 3) + (i > 2 ? x[i - 1] * real_of<T>(0.5) : T(0));
    }
    return to;
  };
  std::vector<T> b(n * columns), x(b.size()), q = b, p = b, v = b, scalars(7 * columns);
  for (I i = 0; i < n; ++i) b[i] = T(static_cast<real_of<T>>(1 + i % 4));
  if constexpr (is_complex<T>) b[5] = {1, -2};
  b[n] = 4;  // an eigenvector
  std::vector<T> r = b;
  for (I threads : {1, 3}) {
    // With x = 0 the residual is b itself. Both are set again for the second thread count, while
    // q, p, v and the scalars keep what the first one left.
    std::fill(x.begin(), x.end(), T(0));
    r = b;
    I status = 77, number = 77;
    steps.start(&columns, &n, r.data(), x.data(), q.data(), p.data(), v.data(), b.data(), &status, &number, scalars.data(),
                nullptr, nullptr, nullptr);
    double size = 1;
    for (int i = 1; i <= 30 && size > 1e-5; ++i) {
      steps.next_direction(&columns, &n, r.data(), x.data(), q.data(), p.data(), v.data(), b.data(), &status, &number,
                           scalars.data(), nullptr, nullptr, nullptr, &threads);
      ASSERT_EQ(status, 0) << number;
      ASSERT_EQ(number, i);
      // With the identity as factor, the direction needs no solve before it is multiplied.
      v = multiply(p);
      steps.correct(&columns, &n, r.data(), x.data(), q.data(), p.data(), v.data(), b.data(), &status, &number, scalars.data(),
                    nullptr, nullptr, nullptr, &threads);
      ASSERT_EQ(status, 0) << number;
      // After the correction v holds the vector whose product with the matrix is taken off the
      // residual, so the caller has to multiply once more.
      v = multiply(v);
      size = 0;
      // Updates the residual and finds its largest element over all columns in one pass. The loop
      // ends when that is at most 1e-5.
      for (std::size_t k = 0; k < r.size(); ++k) size = std::max<double>(size, std::abs(r[k] -= v[k]));
    }
    const std::vector<T> product = multiply(x);
    // Checks the true residual. The limit is wider than that of the loop, because the updated
    // residual drifts from the true one through rounding.
    for (std::size_t k = 0; k < b.size(); ++k) ASSERT_LT(std::abs(product[k] - b[k]), 1e-4) << k;
    // 4 / 2, exact in each type. The first column needs more iterations, and they must not disturb
    // this one.
    EXPECT_EQ(x[n], T(2));
    // A zero column makes quotients of the form 0 / 0, which would put NaN into x if they were
    // used.
    EXPECT_TRUE(std::all_of(x.begin() + 2 * n, x.end(), [](const T& value) { return value == T(0); }));
  }
}

TEST(Cgs, StepsSolveEachColumnAndLeaveSolvedOnesAlone) {
  expect_solution_by<double, std::int64_t>(NUQ_CGS_STEPS(nuq_pds_cgs));
  expect_solution_by<float, std::int64_t>(NUQ_CGS_STEPS(nuq_pds_sp_cgs));
  expect_solution_by<double, std::int32_t>(NUQ_CGS_STEPS(nuq_pds_lp64_cgs));
  expect_solution_by<float, std::int32_t>(NUQ_CGS_STEPS(nuq_pds_lp64_sp_cgs));
  expect_solution_by<cdouble, std::int64_t>(NUQ_CGS_STEPS(nuq_pds_c_cgs));
  expect_solution_by<cfloat, std::int64_t>(NUQ_CGS_STEPS(nuq_pds_sp_c_cgs));
  expect_solution_by<cdouble, std::int32_t>(NUQ_CGS_STEPS(nuq_pds_lp64_c_cgs));
  expect_solution_by<cfloat, std::int32_t>(NUQ_CGS_STEPS(nuq_pds_lp64_sp_c_cgs));
}

// A system with new values, whose factor is that of the old ones.
template <class R, class I>
class changed_system {
  using T = std::complex<R>;

 public:
  changed_system(int kind, solver::refined::whole_cgs<T, I>* run) : run_(run), s_(grid_pattern(8, 9, 10), kind, 8) {
    for (const member<T, I>& m : members<T, I>())
      if (m.kind == kind && m.columns == 2 && m.solved == solver::transposition::none) function = m;
    EXPECT_EQ(s_.call(function, 12), 0);
    // The factors run from 1.00 to 1.10, so the old factor stays close but isn't a mere multiple
    // of the new one. This has to follow the call above, which makes that factor.
    for (std::size_t i = 0; i < s_.given.values.size(); ++i) s_.given.values[i] *= R(1) + R(i % 11) * R(0.01);
    state.matrix_type = kind;
    state.threads = 3;
  }

  void solve(solver::transposition solved) {
    // Keeps the kind and the pivoting chosen before and changes only how the system is transposed.
    for (const member<T, I>& m : members<T, I>())
      if (m.kind == function.kind && m.pivoting == function.pivoting && m.columns == 2 && m.solved == solved) function = m;
    const I n = s_.matrix.n, two = 2;
    ASSERT_EQ(s_.call(function, 33), 0);
    // Copied after the direct solve, so that shadow and x start out equal.
    std::vector<T> shadow = s_.x;
    // For n = 720 and 3 threads this is 14460 numbers. An extra_work of -1 makes it one too short.
    std::vector<R> work(20 * n + 36 + 8 * state.threads + extra_work);
    const I length = static_cast<I>(work.size());
    std::vector<double> tolerances(13, tolerance);
    state.operation = static_cast<int>(solved);
    run_(&n, &two, s_.given.values.data(), s_.given.row_start.data(), s_.given.columns.data(), shadow.data(), s_.x.data(),
         s_.handle, &factor, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &status,
         &state, tolerances.data(), nullptr, work.data(), &length, &iterations, &copies, nullptr, nullptr, nullptr, nullptr,
         nullptr, nullptr, nullptr);
  }
  double error() const { return s_.error_of_x(function); }
  std::vector<T>& b() { return s_.b; }
  const std::vector<T>& x() const { return s_.x; }

  // Kept from one solve to the next, so a limit set for one case also holds for later ones.
  solver::refined::cgs_state state;
  I status = 77, iterations = 0, factor = 1, copies = 0;
  double tolerance = sizeof(R) == 8 ? 1e-12 : 1e-5;
  int extra_work = 0;
  member<T, I> function{};

 private:
  solver::refined::whole_cgs<T, I>* run_;
  analysed<T, I> s_;
};

template <class R, class I>
void expect_solution(solver::refined::whole_cgs<std::complex<R>, I>* run) {
  using solver::transposition;
  for (const auto& [kind, solved] : {std::pair{13, transposition::none},
                                     {13, transposition::transposed},
                                     {13, transposition::conjugate_transposed},
                                     {4, transposition::transposed}}) {
    changed_system<R, I> s(kind, run);
    s.solve(solved);
    SCOPED_TRACE(testing::Message() << "kind " << kind << ", transposed " << static_cast<int>(solved));
    EXPECT_EQ(s.status, 0);
    EXPECT_EQ(s.state.failed, 0);
    EXPECT_LE(s.iterations, 20);
    EXPECT_LT(s.error(), 1e3);
  }
}

TEST(Cgs, SolvesWithTheFactorOfAnOlderMatrix) {
  expect_solution<double, std::int64_t>(nuq_pds_c_pre_cgs_zarelo);
  expect_solution<float, std::int64_t>(nuq_pds_sp_c_pre_cgs_zarelo);
  expect_solution<double, std::int32_t>(nuq_pds_lp64_c_pre_cgs_zarelo);
  expect_solution<float, std::int32_t>(nuq_pds_lp64_sp_c_pre_cgs_zarelo);
}

TEST(Cgs, SaysWhyItEnds) {
  changed_system<double, std::int64_t> s(4, nuq_pds_c_pre_cgs_zarelo);
  const auto expect_end = [&](const char* name, int status, int error, int failed) {
    s.solve(solver::transposition::none);
    EXPECT_EQ(std::tuple(s.status, s.state.error, s.state.failed), std::tuple(status, error, failed)) << name;
    // failed stays in the state, so it is reset before the next case.
    s.state.failed = 0;
  };
  const std::vector<cdouble> b = s.b();
  // The first half of b is the first of the two columns.
  std::fill(s.b().begin(), s.b().begin() + s.b().size() / 2, cdouble(0));
  expect_end("a column of zeros", 0, 0, 0);
  EXPECT_EQ(s.x()[0], cdouble(0));
  s.b() = b;
  s.extra_work = -1;
  expect_end("work too short", -4, -2, 1);
  s.extra_work = 0;
  s.factor = 2;
  // The status is 0 here although the run fails, so a caller has to look at failed as well.
  expect_end("no such factor", 0, -3, 1);
  s.factor = 1;
  s.state.most_iterations = 2;
  expect_end("two iterations aren't enough", -3, 0, 1);
  // most_iterations is still 2, so this also shows that standing still is reported ahead of the
  // iteration limit.
  s.state.stagnates_from = 1;
  expect_end("stands still", -2, 0, 1);
  // The two earlier limits still hold, and divergence is reported ahead of both.
  s.state.most_growth = 0;
  expect_end("diverges", -1, 0, 1);
  s.b()[3] = NAN;
  // Wide limits leave the NaN as the only reason to end, and the run has to notice it in its first
  // iteration.
  s.state.most_growth = s.state.most_iterations = s.state.stagnates_from = 100;
  expect_end("not a number", -1, 0, 1);
  EXPECT_EQ(s.iterations, 1);
}

}  // namespace
}  // namespace nuq::test
