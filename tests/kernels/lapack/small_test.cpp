// Kernels for small matrices that no driver calls.

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>

#include "blas/split.hpp"
#include "lapack/kernels.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

#define SMALL_KERNELS(name) NUQ_LAPACK_KERNELS_SDCZ(name, , name)
SMALL_KERNELS(getrfnp_small)
SMALL_KERNELS(getrinp_small)
SMALL_KERNELS(getri_small)
SMALL_KERNELS(getrs_small)
SMALL_KERNELS(dtsvb)
NUQ_LAPACK_KERNELS(her2k_nb, ssyr2k_nb, dsyr2k_nb, cher2k_nb, zher2k_nb)

template <class T>
class SmallMatrices : public testing::Test {
 protected:
  // Two rows more than the order, so a kernel that mistakes n for the leading dimension reads the
  // wrong elements.
  static constexpr index_t n = 12, ld = 14;
  static constexpr real_of<T> rounding = 100 * std::numeric_limits<real_of<T>>::epsilon();

  // The heavy diagonal lets the factorization without row exchanges succeed, and keeps the errors
  // of the inverses small enough for the fixed bound.
  std::vector<T> dominant() const {
    std::vector<T> a = test::fractions<T>(ld * n, 1);
    for (index_t i = 0; i < n; ++i) a[i + i * ld] += 10;
    return a;
  }
  // Of a * x - b, all of order n.
  static real_of<T> largest_error(const std::vector<T>& a, const std::vector<T>& x, const std::vector<T>& b) {
    real_of<T> largest = 0;
    for (index_t j = 0; j < n; ++j)
      for (index_t i = 0; i < n; ++i) {
        // Starting from -b leaves the residual itself in the sum. Only the leading n rows count,
        // not the padding up to ld.
        T sum = -b[i + j * ld];
        for (index_t k = 0; k < n; ++k) sum += a[i + k * ld] * x[k + j * ld];
        largest = test::larger(largest, std::abs(sum));
      }
    return largest;
  }
};
TYPED_TEST_SUITE(SmallMatrices, test::all_types);

// The reciprocals of such pivots are infinite.
TYPED_TEST(SmallMatrices, SolutionsWithSmallestPivots) {
  using T = TypeParam;
  using R = real_of<T>;
  const index_t n = 3, columns = 2, ld = 3;
  // For float this is 2^-145, so the reciprocals of the pivots 2, 4 and 1 units overflow. Whole
  // multiples of it are still exact, which allows the comparison for equality below.
  const R unit = 16 * std::numeric_limits<R>::denorm_min();
  // L U with L = 1 2 4 below the diagonal, and the first two rows exchanged.
  const std::vector<T> factor = {T(2 * unit), T{2}, T{4}, T(unit), T(4 * unit), T{1}, T(3 * unit), T(unit), T(unit)};
  // Counted from one: row 1 changes places with row 2, and the other two stay.
  const std::vector<index_t> pivots = {2, 2, 3};
  const std::vector<T> x = {1, 2, 3, -1, 0, 2};
  for (const char trans : {'N', 'T'}) {
    // (P L U) by rows, in units.
    const R a[3][3] = {{4, 6, 7}, {2, 1, 3}, {8, 8, 14}};
    std::vector<T> b(6);
    // The first column without transposition is 37, 13 and 66 units. After the exchange, 13, 37 -
    // 2 * 13 = 11 and 66 - 4 * 13 - 11 = 3 remain. Going back, x is 3 / 1 = 3, (11 - 3) / 4 = 2
    // and (13 - 2 - 3 * 3) / 2 = 1.
    for (index_t j = 0; j < columns; ++j)
      for (index_t i = 0; i < n; ++i)
        for (index_t k = 0; k < n; ++k) b[i + j * ld] += (trans == 'N' ? a[i][k] : a[k][i]) * unit * x[k + j * ld];
    // Any value but zero will do: the kernel has to write info itself for the check to hold.
    index_t info = 7;
    getrs_small(&trans, &n, &columns, factor.data(), &ld, pivots.data(), b.data(), &ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(b, x) << trans;
  }
}

// Factors one matrix with and without row exchanges and judges inverses and solutions by their
// residuals, then does the same for the tridiagonal part. Each call overwrites its input with what
// the next one needs, so the order of calls matters.
TYPED_TEST(SmallMatrices, InversesAndSolutions) {
  using T = TypeParam;
  const index_t n = this->n, ld = this->ld, length = n * n, asks = -1;
  const std::vector<T> a = this->dominant();
  std::vector<T> identity(ld * n), work(length);
  for (index_t i = 0; i < n; ++i) identity[i + i * ld] = 1;
  std::vector<index_t> pivots(n);
  index_t info = 7;

  auto inverse = a;
  getrfnp_small(&n, &n, inverse.data(), &ld, &info);
  EXPECT_EQ(info, 0);
  // A length of -1 only asks for the size of the workspace, which comes back in work[0]. The
  // factors must survive the question, as the next call inverts them.
  getrinp_small(&n, inverse.data(), &ld, work.data(), &asks, &info);
  EXPECT_EQ(std::real(work[0]), n);
  getrinp_small(&n, inverse.data(), &ld, work.data(), &length, &info);
  EXPECT_EQ(info, 0);
  EXPECT_LT(this->largest_error(a, inverse, identity), this->rounding);

  auto factor = a;
  getrf_small(&n, &n, factor.data(), &ld, pivots.data(), &info);
  // The solution has to come before getri_small, which replaces the factors by the inverse.
  auto x = identity;
  getrs_small("N", &n, &n, factor.data(), &ld, pivots.data(), x.data(), &ld, &info);
  EXPECT_LT(this->largest_error(a, x, identity), this->rounding);
  getri_small(&n, factor.data(), &ld, pivots.data(), work.data(), &length, &info);
  EXPECT_EQ(info, 0);
  EXPECT_LT(this->largest_error(a, factor, identity), this->rounding);
  const index_t none = 0;
  // Even for an empty matrix the answer is 1, not 0.
  getri_small(&none, factor.data(), &ld, pivots.data(), work.data(), &asks, &info);
  EXPECT_EQ(std::real(work[0]), 1);

  // The three diagonals go to the solver as separate vectors, while band holds them as a full
  // matrix that no kernel touches, for the residual.
  std::vector<T> band(ld * n), below(n), diagonal(n), above(n);
  for (index_t i = 0; i < n; ++i) {
    band[i + i * ld] = diagonal[i] = a[i + i * ld];
    // The last row has a diagonal element but no neighbour below or to the right.
    if (i + 1 == n) break;
    band[i + 1 + i * ld] = below[i] = a[i + 1 + i * ld];
    band[i + (i + 1) * ld] = above[i] = a[i + (i + 1) * ld];
  }
  x = identity;
  dtsvb(&n, &n, below.data(), diagonal.data(), above.data(), x.data(), &ld, &info);
  EXPECT_EQ(info, 0);
  EXPECT_LT(this->largest_error(band, x, identity), this->rounding);

  const index_t one = 1;  // the factors have the pivots' reciprocals, and that of this one doesn't fit
  T pivot = std::numeric_limits<real_of<T>>::denorm_min();
  dtsvb(&one, &one, below.data(), &pivot, above.data(), x.data(), &ld, &info);
  EXPECT_EQ(info, 1);
}

// her2k_nb updates only some columns of a triangle, not all of it. The expected result starts as a
// copy of C, so a write outside these columns, in the other triangle or in the padding shows as a
// difference.
TYPED_TEST(SmallMatrices, UpdateOfColumnsByTwoMatrices) {
  using T = TypeParam;
  using R = real_of<T>;
  const index_t n = this->n, ld = this->ld, k = 5, columns = 7;
  const R beta = 3;
  const T alpha = test::make_value<T>(2, 1);
  const auto a = test::whole_numbers<T>(ld * n, 1), b = test::whole_numbers<T>(ld * n, 2);
  auto c = test::whole_numbers<T>(ld * n, 3);
  // A Hermitian matrix has a real diagonal. The two products in the sum are conjugates of each
  // other there and beta is real, so it stays real.
  for (index_t i = 0; i < n; ++i) c[i + i * ld] = std::real(c[i + i * ld]);
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', is_complex<T> ? 'C' : 'T'}) {
      SCOPED_TRACE(uplo + std::string(1, trans));
      auto result = c, expected = c;
      const auto row = [&](const std::vector<T>& x, index_t i, index_t p) {
        return trans == 'N' ? x[i + p * ld] : conjugate(x[p + i * ld]);
      };
      // With n = 12 and 7 columns, the upper triangle gets columns 5 to 11 from row 0 to the
      // diagonal, and the lower one columns 0 to 6 from the diagonal to row 11.
      const range block = uplo == 'U' ? range{n - columns, columns} : range{0, columns};
      for (index_t j = block.start; j < block.end(); ++j)
        for (index_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i) {
          T sum = beta * c[i + j * ld];
          for (index_t p = 0; p < k; ++p)
            sum += alpha * row(a, i, p) * conjugate(row(b, j, p)) + conjugate(alpha) * row(b, i, p) * conjugate(row(a, j, p));
          expected[i + j * ld] = sum;
        }
      her2k_nb(&uplo, &trans, &n, &columns, &k, &alpha, a.data(), &ld, b.data(), &ld, &beta, result.data(), &ld);
      EXPECT_EQ(result, expected);
    }
}

// Each rotation turns the planes of two rows: neighbours, or the first or the last with another.
TYPED_TEST(SmallMatrices, SequencesOfRotations) {
  using T = TypeParam;
  using R = real_of<T>;
  const index_t n = 3, m = 4;
  // These aren't true cosines and sines. Whole numbers keep every step exact, so the results can
  // be compared for equality.
  const std::vector<R> c = {2, 3, 1}, s = {1, -1, 2};
  const auto a = test::whole_numbers<T>(m * n, 1);
  const auto expect_rotated = [&](const auto& kernel, char pivot, bool forward) {
    SCOPED_TRACE(pivot + std::string(forward ? " forward" : " backward"));
    auto result = a, expected = a;
    for (index_t step = 0; step < m - 1; ++step) {
      // Successive rotations share rows, so their order changes the result. Backward, k runs 2, 1,
      // 0.
      const index_t k = forward ? step : m - 2 - step;
      // For k = 1 of four rows, 'V' turns rows 1 and 2, 'T' rows 0 and 2, and 'B' rows 1 and 3.
      const index_t upper = pivot == 'T' ? 0 : k, lower = pivot == 'B' ? m - 1 : k + 1;
      for (index_t j = 0; j < n; ++j) {
        T &x = expected[upper + j * m], &y = expected[lower + j * m];
        // The second line below needs the old x, which the first has already replaced.
        const T before = x;
        x = c[k] * before + s[k] * y;
        y = c[k] * y - s[k] * before;
      }
    }
    kernel(&m, &n, c.data(), s.data(), result.data(), &m);
    EXPECT_EQ(result, expected);
  };
// The names of the four typed kernels are pasted together from the variant, which a function
// argument could not do.
#define VARIANT(name, pivot, forward)                                                                                      \
  expect_rotated(                                                                                                          \
      detail::kernel_family<nuq_lapack_ps_s##name, nuq_lapack_ps_d##name, nuq_lapack_ps_c##name, nuq_lapack_ps_z##name>(), \
      pivot, forward);
  VARIANT(lasr_lvf, 'V', true)
  VARIANT(lasr_lvb, 'V', false)
  VARIANT(lasr_ltf, 'T', true)
  VARIANT(lasr_ltb, 'T', false)
  VARIANT(lasr_lbf, 'B', true)
  VARIANT(lasr_lbb, 'B', false)
}

}  // namespace
}  // namespace nuq
