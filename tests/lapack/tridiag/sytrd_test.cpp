/*
 * Reduces Hermitian and symmetric matrices to tridiagonal form and multiplies the factors back
 * together. A reduction_case fixes size and tuning, tuning_of() puts the tuning in force, the
 * reduced constructor runs the driver, and expect_reduction_of() checks whatever ended up in a
 * reduced object, also when a packed or column-wise routine filled it. The tuning has to be in
 * place before the driver is called and stay until it returns. Other tests cover repeatability,
 * failing allocations, refused arguments and the workspace query.
 */
#include "lapack/drivers.hpp"
#include "lapack/tridiag/reduced.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Tridiagonal : testing::Test {};
TYPED_TEST_SUITE(Tridiagonal, all_types);

struct reduction_case {
  const char* name;
  // nb is the width of a panel; least_rest is the crossover to reducing single columns.
  index_t n, nb, least_rest;  // columns that are reduced one by one
  index_t unthreaded_rest;
  // Ample for full panels in these cases: 45 rows times 8 columns need 360.
  index_t lwork = 10000;
};

// Answers for both the SY and the HE names, so that one case serves real and complex types. The
// caller has to hold the returned object for as long as the answers should apply.
with_tuning tuning_of(const reduction_case& c) {
  std::vector<tuning_answer> answers;
  for (const std::string type : {"SY", "HE"}) {
    answers.push_back({type + "TRD", query::crossover, c.least_rest});
    answers.push_back({type + "TRD", query::block, c.nb});
    answers.push_back({type.substr(0, 1) + "PTRD", query::crossover, 0});
    answers.push_back({type + "TD2", query::crossover, c.unthreaded_rest});
  }
  return with_tuning(answers);
}

template <class T>
struct reduced {
  reduced(const matrix<T>& a, const reduction_case& c, bool is_upper) : reduced(*a.rows(), is_upper) {
    // The driver gets only the triangle it is told about, so the check can't profit from the other
    // half.
    factors = is_upper ? upper_part(a) : lower_part(a);
    std::vector<T> work(c.lwork);
    index_t info = 7;
    driver::hetrd(is_upper ? "U" : "L", a.rows(), factors.data(), factors.ld(), d.data(), e.data(), tau.data(), work.data(),
                  &c.lwork, &info);
    EXPECT_EQ(info, 0);
  }
  // Allocates without reducing anything, for tests that call another routine. The other
  // constructor delegates to it and then replaces the factors.
  reduced(index_t n, bool is_upper) : is_upper(is_upper), d(n), e(n), tau(n), factors(n, n) {}

  bool is_upper;
  std::vector<real_of<T>> d, e;
  std::vector<T> tau;
  matrix<T> factors;
};

// Rebuilds q from the reflectors and t from d and e, then asks that q is unitary and that q t q*
// gives back a. Both are needed: the product alone could fit with a q that isn't unitary.
template <class T>
void expect_reduction_of(const matrix<T>& a, const reduced<T>& r) {
  const matrix<T> q = reflectors_of(r.factors, r.tau, r.is_upper), t = tridiagonal<T>(r.d, r.e);
  EXPECT_LT(orthogonality_error(q), sound);
  EXPECT_LT(error(q * t * adjoint(q), a), sound);
  for (index_t i = 0; i < *a.rows(); ++i) {
    // The tridiagonal part is stored twice, in the triangle and in d and e, and both copies have
    // to be the same to the last bit.
    EXPECT_EQ(r.factors(i, i), t(i, i));
    if (i > 0) EXPECT_EQ(r.is_upper ? r.factors(i - 1, i) : r.factors(i, i - 1), t(i, i - 1));
  }
}

TYPED_TEST(Tridiagonal, FormHasTheSameSpectrum) {
  for (const reduction_case& c : {reduction_case{"one element", 1, 4, 0, 1},
                                  {"two", 2, 4, 0, 1},
                                  {"one panel and one column", 9, 8, 1, 1},
                                  {"column by column", 21, 1, 1, 1},
                                  {"panels, columns, and an unthreaded rest", 45, 8, 17, 5},
                                  {"work for narrower panels", 30, 12, 10, 5, 30 * 4 + 3},
                                  {"work for no panel", 30, 12, 10, 5, 30}}) {
    SCOPED_TRACE(c.name);
    const with_tuning answers = tuning_of(c);
    const auto a = hermitian_matrix<TypeParam>(c.n, 3);
    in_every_team([&] {
      for (const bool is_upper : {false, true}) expect_reduction_of(a, reduced<TypeParam>(a, c, is_upper));
    });
  }
}

// Columns that need no reflector, and one that is zero.
TYPED_TEST(Tridiagonal, MatrixStaysAsItIs) {
  const index_t n = 30;
  const auto a = filled<TypeParam>(n, n, [](index_t i, index_t j) {
    // The indices 12 and 13 are the only neighbours that add up to 25, so that one pair is 0 and
    // the matrix falls into blocks of 13 and 17 rows.
    return i == j ? TypeParam(real_of<TypeParam>(i)) : TypeParam(std::abs(i - j) == 1 && i + j != 25);
  });
  const with_threads count(3);
  for (const index_t nb : {1, 7}) {
    const reduction_case c{"", n, nb, 4, 2};
    const with_tuning answers = tuning_of(c);
    for (const bool is_upper : {false, true}) {
      const reduced<TypeParam> r(a, c, is_upper);
      // The matrix is tridiagonal already, so each reflector has to be the identity, which a tau
      // of 0 stands for. Nothing is rounded, hence the exact comparisons.
      EXPECT_EQ(r.tau, std::vector<TypeParam>(n));
      EXPECT_EQ(tridiagonal<TypeParam>(r.d, r.e), a);
    }
  }
}

TEST(Tridiagonal, ResultsRepeatAndNeedNoMemory) {
  const reduction_case c{"", 24, 5, 10, 3};
  const with_tuning answers = tuning_of(c);
  const with_threads count(8);
  const auto a = hermitian_matrix<cdouble>(c.n, 3);
  for (const bool is_upper : {false, true}) {
    const reduced<cdouble> first(a, c, is_upper);
    // Equal to the last bit, although 8 threads share the work.
    for (int repeat = 0; repeat < 3; ++repeat) ASSERT_EQ(reduced<cdouble>(a, c, is_upper).factors, first.factors);
    // A failed allocation must not turn into an error: the constructor still expects info 0, and
    // the result has to be a valid reduction.
    with_each_allocation_failing([&] { expect_reduction_of(a, reduced<cdouble>(a, c, is_upper)); });
  }
}

TYPED_TEST(Tridiagonal, PackedTrianglesToo) {
  const index_t n = 45, one = 1;
  const reduction_case c{"", n, 8, 17, 5};
  const with_tuning answers = tuning_of(c);
  const auto a = hermitian_matrix<TypeParam>(n, 3);
  for (const int threads : {1, 3}) {
    const with_threads count(threads);
    for (const bool is_upper : {false, true}) {
      const char* const uplo = is_upper ? "u" : "l";
      reduced<TypeParam> r(n, is_upper);
      std::vector<TypeParam> ap(n * (n + 1) / 2);
      index_t info = 7;
      // Packs the triangle, reduces it in packed form and unpacks the reflectors again, so that
      // the check for full storage applies unchanged.
      core::pppack(uplo, ap.data(), &n, &one, &one, &n, &n, a.data(), a.ld());
      driver::hptrd(uplo, &n, ap.data(), r.d.data(), r.e.data(), r.tau.data(), &info);
      EXPECT_EQ(info, 0);
      core::ppunpack(uplo, ap.data(), &n, &one, &one, &n, &n, r.factors.data(), r.factors.ld());
      expect_reduction_of(a, r);
    }
  }
}

// Before anything is touched, and on any number of threads.
TYPED_TEST(Tridiagonal, RefusesWrongArguments) {
  using T = TypeParam;
  const with_reports reports;
  const reduction_case c{"", 24, 5, 10, 3};
  const with_tuning answers = tuning_of(c);
  // Reports carry the full routine name, such as ZHETRD or DSYTRD.
  const std::string name =
      std::string(1, static_cast<char>(std::toupper(type_letter<T>))) + (is_complex<T> ? "HETRD" : "SYTRD");
  // One wrong argument in each row, with its position in the call: lda is the fourth and lwork the
  // ninth. The report gives the position as it is, info gives it negated.
  const struct {
    const char* uplo;
    index_t n, lda, lwork, wrong;
  } cases[] = {{"X", 24, 24, 1000, 1}, {"U", -1, 24, 1000, 2}, {"L", 24, 23, 1000, 4}, {"U", 24, 24, 0, 9}};
  for (const int threads : {1, 3}) {
    const with_threads count(threads);
    for (const auto& each : cases) {
      const auto a = hermitian_matrix<T>(c.n, 3);
      reduced<T> r(c.n, true);
      // The whole matrix goes in, not just one triangle, so that a write to either half shows.
      r.factors = a;
      std::vector<T> work(1000);
      index_t info = 7;
      driver::hetrd(each.uplo, &each.n, r.factors.data(), &each.lda, r.d.data(), r.e.data(), r.tau.data(), work.data(),
                    &each.lwork, &info);
      EXPECT_EQ(info, -each.wrong);
      EXPECT_EQ(reports.take(), name + " " + std::to_string(each.wrong) + ";");
      EXPECT_EQ(r.factors, a);
    }
  }
}

// The routine that reduces column by column takes any letter but U for a lower triangle, also where it calls another one.
TYPED_TEST(Tridiagonal, ColumnsOfAnyOtherLetterAreLower) {
  using T = TypeParam;
  const reduction_case c{"", 24, 1, 1, 3};
  const with_tuning answers = tuning_of(c);
  const auto a = hermitian_matrix<T>(c.n, 3);
  for (const int threads : {1, 3}) {
    const with_threads count(threads);
    reduced<T> r(c.n, false);
    r.factors = lower_part(a);
    index_t info = 7;
    // The same letter makes hetrd return -1, while here it has to give a complete lower reduction.
    driver::hetd3("X", &c.n, r.factors.data(), r.factors.ld(), r.d.data(), r.e.data(), r.tau.data(), &info);
    EXPECT_EQ(info, 0);
    expect_reduction_of(a, r);
  }
}

TEST(Tridiagonal, WorkIsAnswered) {
  const with_threads count(2);
  const index_t n = 1000, question = -1;
  index_t info = 7;
  cfloat work{};
  // A workspace length of -1 asks for the best length. The arrays are null because a question may
  // not touch them.
  driver::hetrd("L", &n, static_cast<cfloat*>(nullptr), &n, nullptr, nullptr, nullptr, &work, &question, &info);
  EXPECT_EQ(info, 0);
  // 32 columns of 1000 rows, without any tuning set by the test.
  EXPECT_EQ(work, cfloat(32 * 1000));
}

}  // namespace
}  // namespace nuq::test
