/*
 * Reduces pairs of complex matrices to Hessenberg and triangular form, runs the QZ iteration on
 * them and checks what comes out. A problem keeps the given pair beside its working matrices;
 * reduce and then iterate change these in place, and expect_form multiplies them back to compare
 * with the given pair. expect_solved takes a problem that is already reduced, and solves copies of
 * it for values alone and on one thread to compare the eigenvalues. Tuning answers send even small
 * orders through the blocked way.
 */
#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct GeneralizedProblems : testing::Test {};
using complex_types = testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(GeneralizedProblems, complex_types);

template <class T>
struct pair {
  matrix<T> a, b;
};

// A pair whose rows and columns outside ilo to ihi are triangular already.
template <class T>
pair<T> random_pair(index_t n, index_t ilo, index_t ihi) {
  const matrix<T> a(n, n, fractions<T>(n * n, 1)), b(n, n, fractions<T>(n * n, 2));
  // ilo and ihi count from 1, i and j from 0. With ilo = 3 and ihi = 8 the square of rows and
  // columns 3 to 8 is full, while the element at i = 2, j = 1 lies in column 2 and is 0.
  const auto is_full = [&](index_t i, index_t j) { return i <= j || (j + 1 >= ilo && i + 1 <= ihi); };
  return {filled<T>(n, n, [&](index_t i, index_t j) { return is_full(i, j) ? a(i, j) : T{}; }),
          filled<T>(n, n, [&](index_t i, index_t j) { return i <= j ? b(i, j) + T(i == j) : T{}; })};
}

template <class T>
struct problem {
  // Members are set in the order of their declaration, so n is ready when q and z need it. Their
  // 9s must vanish, because reduce asks for both to start from the identity.
  problem(const pair<T>& given, index_t first, index_t last)
      : original(given),
        n(*given.a.rows()),
        ilo(first),
        ihi(last),
        h(given.a),
        t(given.b),
        q(n, n, 9),
        z(n, n, 9),
        alpha(n),
        beta(n) {}

  void reduce() {
    index_t info = 7;
    driver::gghrd("I", "I", &n, &ilo, &ihi, h.data(), h.ld(), t.data(), t.ld(), q.data(), q.ld(), z.data(), z.ld(), &info);
    EXPECT_EQ(info, 0);
  }
  // S asks for the whole triangular form and E for eigenvalues alone. The letter in vectors goes
  // for both q and z: V carries on from what they hold, N leaves them out. With V after reduce, q
  // h z^H therefore stays equal to the given matrix.
  index_t iterate(const char* job, const char* vectors) {
    index_t info = 7;
    std::vector<T> work(n);
    std::vector<real_of<T>> rwork(n);
    driver::hgeqz(job, vectors, vectors, &n, &ilo, &ihi, h.data(), h.ld(), t.data(), t.ld(), alpha.data(), beta.data(),
                  q.data(), q.ld(), z.data(), z.ld(), work.data(), &n, rwork.data(), &info);
    return info;
  }

  // H and T are A and B in other bases, and have nothing below this diagonal and the main one.
  void expect_form(index_t diagonal) const {
    EXPECT_LT(orthogonality_error(q), sound);
    EXPECT_LT(orthogonality_error(z), sound);
    EXPECT_LT(error(q * h * adjoint(z), original.a), sound);
    EXPECT_LT(error(q * t * adjoint(z), original.b), sound);
    // Compared exactly, so elements below must be true zeros, not small numbers. diagonal is 1
    // after reduce, which allows one diagonal below the main one, and 0 after iterate.
    EXPECT_EQ(upper_part(h, -diagonal), h_without_guards());
    EXPECT_EQ(upper_part(t), filled<T>(n, n, [&](index_t i, index_t j) { return t(i, j); }));
  }
  // Built anew from the elements, so that the comparison is about these alone.
  matrix<T> h_without_guards() const {
    return filled<T>(n, n, [&](index_t i, index_t j) { return h(i, j); });
  }

  pair<T> original;
  index_t n, ilo, ihi;
  matrix<T> h, t, q, z;
  std::vector<T> alpha, beta;
};

// Every problem takes the threads' way, in blocks of this size.
std::vector<tuning_answer> in_blocks(index_t size) {
  return {{"GGHRD", query::crossover, 0},
          {"HGEQZ", query::crossover, 0},
          {"GGHRD", query::block, size},
          {"HGEQZ", query::block, size}};
}

// Each quotient alpha / beta of one is among those of the other; beta may be 0.
template <class T>
void expect_same_eigenvalues(const problem<T>& p, const problem<T>& other) {
  // Grows with the order: about 2.2e-12 for ten rows of cdouble.
  const double tolerance = 1000 * std::numeric_limits<real_of<T>>::epsilon() * static_cast<double>(p.n);
  for (index_t i = 0; i < p.n; ++i) {
    // The distance measured below lies between 0 and 1, so this is the farthest.
    double nearest = 1;
    for (index_t j = 0; j < p.n; ++j) {
      const double lengths =
          std::hypot(std::abs(p.alpha[i]), std::abs(p.beta[i])) * std::hypot(std::abs(other.alpha[j]), std::abs(other.beta[j]));
      // Cross products avoid dividing by beta. The pairs (2, 1) and (4, 2) give 2 * 2 - 1 * 4 = 0,
      // and so do (1, 0) and (5, 0), which are both infinite. Dividing by the lengths takes out
      // the scale of each pair.
      nearest = std::min<double>(nearest, std::abs(p.alpha[i] * other.beta[j] - p.beta[i] * other.alpha[j]) / lengths);
    }
    EXPECT_LT(nearest, tolerance) << i;
  }
}

template <class T>
void expect_solved(problem<T> p) {
  // The problem must come in with q h z^H and q t z^H equal to the given pair. It is solved in
  // place, so the other two runs need this copy.
  const problem<T> start = p;
  ASSERT_EQ(p.iterate("S", "V"), 0);
  p.expect_form(0);
  for (index_t i = 0; i < p.n; ++i) {
    // That is, real and not negative.
    EXPECT_EQ(p.t(i, i), std::abs(p.t(i, i)));
    EXPECT_EQ(p.alpha[i], p.h(i, i));
    EXPECT_EQ(p.beta[i], p.t(i, i));
  }
  problem<T> values_alone = start, on_one_thread = start;
  ASSERT_EQ(values_alone.iterate("E", "N"), 0);
  expect_same_eigenvalues(p, values_alone);
  // One thread from here to the end of the function; the runs above used the caller's team.
  const with_threads alone(1);
  ASSERT_EQ(on_one_thread.iterate("S", "N"), 0);
  expect_same_eigenvalues(p, on_one_thread);
}

TYPED_TEST(GeneralizedProblems, IsReducedAndSolved) {
  // In the last case the work is on the 25 rows from 4 to 28, in blocks of 5. The first has a
  // single row and nothing to reduce.
  struct {
    index_t n, ilo, ihi, block;
  } const cases[] = {{1, 1, 1, 4}, {2, 1, 2, 1}, {10, 1, 10, 1}, {10, 3, 8, 2}, {33, 4, 28, 5}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "n = " << c.n << ", " << c.ilo << " to " << c.ihi << " in blocks of " << c.block);
    const with_tuning tuning(in_blocks(c.block));
    in_every_team([&] {
      problem<TypeParam> p(random_pair<TypeParam>(c.n, c.ilo, c.ihi), c.ilo, c.ihi);
      p.reduce();
      p.expect_form(1);
      expect_solved(p);
    });
  }
}

// Zeros on T's diagonal are infinite eigenvalues; zeros below H's split the problem.
TYPED_TEST(GeneralizedProblems, WithZeros) {
  using T = TypeParam;
  constexpr index_t n = 24;
  const with_tuning tuning(in_blocks(4));
  const with_threads count(3);
  const std::vector<index_t> none;
  struct {
    const char* name;
    std::vector<index_t> in_t, in_h;
  } const cases[] = {{"first in T", {0}, none},         {"within T", {11}, none},
                     {"last in T", {n - 1}, none},      {"several in T", {0, 1, 7, 8, 20}, none},
                     {"in H", none, {1, 9, n - 1}},     {"in both", {9, 10}, {9, 12}},
                     {"the block's top in T", {9}, {9}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    problem<T> p(random_pair<T>(n, 1, n), 1, n);
    p.reduce();
    for (const index_t i : c.in_t) p.t(i, i) = T{};
    // i is the row of an element below the diagonal, so the lists for h start at 1 or later.
    for (const index_t i : c.in_h) p.h(i, i - 1) = T{};
    // The zeros are put in after the reduction, so h and t no longer belong to the random pair.
    // The pair they do belong to takes its place, or expect_form would compare with the wrong
    // matrices.
    p.original = {p.q * p.h * adjoint(p.z), p.q * p.t * adjoint(p.z)};
    expect_solved(p);
  }
}

// With H and T of very different size, shifts must have that of their quotient. The cyclic matrix needs an exceptional one.
TYPED_TEST(GeneralizedProblems, WhereUsualShiftsDontHelp) {
  using T = TypeParam;
  constexpr index_t n = 12;
  const with_tuning tuning(in_blocks(4));
  const with_threads count(2);
  for (const double size : {1e-12, 1.0, 1e12}) {
    SCOPED_TRACE(size);
    // Ones just below the diagonal and one in the top right corner. This is Hessenberg already, so
    // reduce is left out and q and z become the identity by hand. The eigenvalues are size times
    // the twelfth roots of unity, all equal in absolute value.
    problem<T> p({filled<T>(n, n, [&](index_t i, index_t j) { return T(i == (j + 1) % n) * static_cast<real_of<T>>(size); }),
                  identity<T>(n)},
                 1, n);
    p.q = p.z = identity<T>(n);
    expect_solved(p);
  }
}

TEST(GeneralizedProblem, ResultsDontDependOnTiming) {
  const with_tuning tuning(in_blocks(8));
  const with_threads count(4);
  const pair<cdouble> given = random_pair<cdouble>(40, 1, 40);
  const auto solved = [&] {
    problem<cdouble> p(given, 1, 40);
    p.reduce();
    EXPECT_EQ(p.iterate("S", "V"), 0);
    return p;
  };
  const problem<cdouble> first = solved();
  // Equality is exact here, so sums taken in another order from run to run would show.
  for (int repeat = 0; repeat < 10; ++repeat) {
    const problem<cdouble> again = solved();
    ASSERT_EQ(again.h, first.h);
    ASSERT_EQ(again.t, first.t);
    ASSERT_EQ(again.q, first.q);
    ASSERT_EQ(again.z, first.z);
  }
}

TEST(GeneralizedProblem, WithoutMemoryAndWithWrongArguments) {
  const with_tuning tuning(in_blocks(4));
  const with_threads count(2);
  // Failing allocations must not change the outcome: info is still 0 and both forms hold.
  with_each_allocation_failing([] {
    problem<cdouble> p(random_pair<cdouble>(10, 1, 10), 1, 10);
    p.reduce();
    p.expect_form(1);
    EXPECT_EQ(p.iterate("S", "V"), 0);
    p.expect_form(0);
  });
  const with_reports reports;
  // This pair is not reduced, which doesn't matter as each call is refused.
  problem<cdouble> p(random_pair<cdouble>(10, 1, 10), 0, 10);
  EXPECT_EQ(p.iterate("S", "V"), -5);
  p.ilo = 1;
  EXPECT_EQ(p.iterate("X", "V"), -1);
  // X goes to both arguments for vectors, and the first of them, number 2, is named.
  EXPECT_EQ(p.iterate("S", "X"), -2);
  EXPECT_EQ(reports.take(), "ZHGEQZ 5;ZHGEQZ 1;ZHGEQZ 2;");
}

}  // namespace
}  // namespace nuq::test
