/*
 * Factors the leading columns of symmetric matrices in packed storage as L D L^T, without
 * exchanging rows, and updates what remains. Two families of routines do this and store the factor
 * differently; product undoes either layout and multiplies back, for comparison with the given
 * matrix. Further tests repeat one factorization to see that its result is exactly the same, and
 * try pivots that are zero or as small as can be.
 */
#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Fronts : testing::Test {};
TYPED_TEST_SUITE(Fronts, all_types);

// This family leaves the reciprocal of the pivot on the diagonal and the column below it
// undivided; the next one leaves the pivot itself and the column of L. A pivot 4 with a 2 below it
// becomes 0.25 and 2 here, but 4 and 0.5 there.
constexpr driver::family<nuq_lapack_sspffrt2, nuq_lapack_dspffrt2, nuq_lapack_cspffrt2, nuq_lapack_zspffrt2> with_reciprocals;
constexpr driver::family<nuq_lapack_sspffrtx, nuq_lapack_dspffrtx, nuq_lapack_cspffrtx, nuq_lapack_zspffrtx> with_unit_factor;

template <class T>
matrix<T> unpacked(index_t n, const std::vector<T>& ap) {
  // The lower triangle is packed by columns. Each call of the lambda on or below the diagonal
  // takes the next number, so filled has to go column by column and visit each element once.
  auto next = ap.begin();
  return filled<T>(n, n, [&](index_t i, index_t j) { return i < j ? T{} : *next++; });
}

// L D L^T of the factored columns, and what remains.
template <class T>
matrix<T> product(const matrix<T>& f, index_t factored, bool has_unit_factor) {
  const index_t n = *f.rows();
  const auto pivot = [&](index_t j) { return has_unit_factor ? f(j, j) : T(1) / f(j, j); };
  const auto l = filled<T>(n, n, [&](index_t i, index_t j) {
    // Columns from factored on are those of the identity, since nothing was eliminated with them.
    if (i <= j || j >= factored) return T(i == j);
    return has_unit_factor ? f(i, j) : f(i, j) * f(j, j);
  });
  // The pivots come first on the diagonal, then the updated rest. Just its lower half is stored,
  // so it is mirrored here.
  const auto middle = filled<T>(n, n, [&](index_t i, index_t j) {
    if (i < factored || j < factored) return i == j ? pivot(i) : T{};
    return f(std::max(i, j), std::min(i, j));
  });
  // Transposed but not conjugated: complex matrices are symmetric here, not Hermitian.
  return l * middle * filled<T>(n, n, [&](index_t i, index_t j) { return l(j, i); });
}

TYPED_TEST(Fronts, AreFactoredAndUpdated) {
  for (const int granted : {1, 3, 8}) {
    const with_threads count(8);
    const with_granted cap(granted);
    for (const index_t n : {1, 100, 101, 190}) {
      const matrix<TypeParam> values(n, n, fractions<TypeParam>(n * n, 1));
      const auto a = filled<TypeParam>(n, n, [&](index_t i, index_t j) {
        // The heavy diagonal keeps pivots away from 0, which matters as no rows are exchanged.
        return values(std::max(i, j), std::min(i, j)) + TypeParam(i == j ? static_cast<real_of<TypeParam>>(2 * n) : 0);
      });
      std::vector<TypeParam> given;
      for (index_t j = 0; j < n; ++j) {
        for (index_t i = j; i < n; ++i) given.push_back(a(i, j));
      }
      // From one column to all of them: for n = 101 these are 1, 16, 51 and 101. With all
      // factored, no rest remains.
      for (const index_t factored : {index_t{1}, std::min<index_t>(n, 16), (n + 1) / 2, n}) {
        SCOPED_TRACE(testing::Message() << factored << " of " << n << " on " << granted);
        std::vector<TypeParam> two = given, unit = given;
        TypeParam* const none = nullptr;
        EXPECT_EQ(with_reciprocals(two.data(), &n, &factored, none, none), 0);
        EXPECT_EQ(with_unit_factor(unit.data(), &n, &factored, none, none), 0);
        EXPECT_LT(error(product(unpacked(n, two), factored, false), a), sound);
        EXPECT_LT(error(product(unpacked(n, unit), factored, true), a), sound);
      }
    }
  }
}

// The order in which tasks run differs from time to time.
TEST(Fronts, ManyTilesGiveTheSameEveryTime) {
  const with_threads count(8);
  const index_t n = 450, factored = 200;
  std::vector<double> given(n * (n + 1) / 2, 0.5), first;
  // Column j holds n - j numbers, so the diagonal elements stand at 0, 450, 899 and so on. They
  // are at least 450 against 449 times 0.5 beside them, so no pivot comes near 0.
  for (index_t j = 0, diagonal = 0; j < n; diagonal += n - j, ++j) given[diagonal] = static_cast<double>(n + j);
  double* const none = nullptr;
  for (int i = 0; i < 50; ++i) {
    std::vector<double> ap = given;
    with_reciprocals(ap.data(), &n, &factored, none, none);
    if (i == 0) first = ap;
    ASSERT_EQ(ap, first) << i;
  }
  const auto a = unpacked(n, given);
  const auto whole = filled<double>(n, n, [&](index_t i, index_t j) { return a(std::max(i, j), std::min(i, j)); });
  EXPECT_LT(error(product(unpacked(n, first), factored, false), whole), sound);
}

TEST(Fronts, ZeroPivotsChangeNoLaterColumn) {
  const with_threads count(4);
  const index_t n = 120, factored = 40;
  std::vector<double> ap(n * (n + 1) / 2, 1);
  // A zero pivot must be passed over. The second pivot, 1, then takes 1 * 1 / 1 from the ones
  // after it and leaves 0, so the pivots that follow are 0 as well and change nothing.
  ap[0] = 0;
  double* const none = nullptr;
  with_reciprocals(ap.data(), &n, &factored, none, none);
  EXPECT_EQ(ap[0], 0);
  EXPECT_EQ(ap[n], 1);      // the second pivot
  EXPECT_EQ(ap.back(), 0);  // which alone changes the rest
}

// Their reciprocals are infinite, but what is left of the matrix isn't.
TYPED_TEST(Fronts, TinyPivotsLeaveTheRestFinite) {
  using R = real_of<TypeParam>;
  const with_threads count(4);
  const TypeParam tiny = std::numeric_limits<R>::denorm_min();
  TypeParam* const none = nullptr;
  for (const index_t n : {5, 120}) {
    SCOPED_TRACE(n);
    const index_t factored = n / 2;
    std::vector<TypeParam> given(n * (n + 1) / 2);
    for (index_t j = 0, diagonal = 0; j < n; diagonal += n - j, ++j) given[diagonal] = 1;
    // The first pivot is tiny and so is the element below it. They take tiny * tiny / tiny = tiny
    // from the next diagonal element, and 1 - tiny rounds to 1. Multiplying by the infinite
    // reciprocal would give infinity instead.
    given[0] = given[1] = tiny;
    std::vector<TypeParam> two = given, unit = given;
    with_reciprocals(two.data(), &n, &factored, none, none);
    EXPECT_TRUE(std::isinf(std::real(two[0])));
    // With the infinite element put back, all others must be as they were.
    two[0] = tiny;
    EXPECT_EQ(two, given);
    with_unit_factor(unit.data(), &n, &factored, none, none);
    // This is tiny / tiny, which is exactly 1 although 1 / tiny is infinite.
    EXPECT_EQ(unit[1], TypeParam(1));
    unit[1] = tiny;
    EXPECT_EQ(unit, given);
  }
}

}  // namespace
}  // namespace nuq::test
