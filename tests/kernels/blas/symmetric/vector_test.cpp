/*
 * Checks products of a symmetric or Hermitian matrix with a vector. A plain loop rebuilds the
 * whole matrix from one stored triangle, forms the product once and collects the packed copy on
 * the way. Each beta then reuses that product. The packed kernels run for all four element types,
 * the full ones for the complex types.
 */
#include <gtest/gtest.h>

#include <limits>

#include "blas/kernels/stubs.hpp"
#include "blas/shared_kernels.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

constexpr detail::kernel_family<nuq_blas_chemv, nuq_blas_zhemv> hermitian;
constexpr detail::kernel_family<nuq_blas_sspmv, nuq_blas_dspmv, nuq_blas_chpmv, nuq_blas_zhpmv> packed_product;

template <class T>
class SymmetricProducts : public testing::Test {};
TYPED_TEST_SUITE(SymmetricProducts, test::all_types);

// Whole numbers, so that every order of the sums gives the same. The imaginary parts on the diagonal don't count.
TYPED_TEST(SymmetricProducts, FullAndPackedAgreeWithPlainLoops) {
  using T = TypeParam;
  const T alpha = test::make_value<T>(2, 1);
  const index_t unit = 1;
  for (const index_t n : {1, 3, 4, 9, 38}) {
    for (const char uplo : {'U', 'l'}) {
      const index_t ld = n + 2;
      const auto a = test::whole_numbers<T>(ld * n, 1), x = test::whole_numbers<T>(n, 2);
      const auto is_stored = [&](index_t i, index_t j) { return uplo == 'U' ? i <= j : i >= j; };
      std::vector<T> packed, product(n);
      for (index_t j = 0; j < n; ++j) {
        for (index_t i = 0; i < n; ++i) {
          if (is_stored(i, j)) packed.push_back(a[i + j * ld]);
          // An element outside the stored triangle is the conjugate of its mirror image: with 'U',
          // element (2, 0) comes from a[0 + 2 * ld].
          const T element = is_stored(i, j) ? a[i + j * ld] : conjugate(a[j + i * ld]);
          product[i] += (i == j ? T(std::real(element)) : element) * x[j];
        }
      }
      for (const double beta : {0, 1, 3}) {
        SCOPED_TRACE(testing::Message() << uplo << ", order " << n << ", beta " << beta);
        // With beta 0 the old y is NaN and must not be read. Otherwise it is 5, so beta 3 adds 15
        // to the scaled product.
        const T scale = T(beta), before = beta == 0 ? T(std::numeric_limits<real_of<T>>::quiet_NaN()) : T(5);
        std::vector<T> expected(n);
        for (index_t i = 0; i < n; ++i) expected[i] = alpha * product[i] + T(5 * beta);
        std::vector<T> y(n, before);
        packed_product(&uplo, &n, &alpha, packed.data(), x.data(), &unit, &scale, y.data(), &unit);
        EXPECT_EQ(y, expected);
        if constexpr (is_complex<T>) {
          // y holds the packed kernel's result by now and must be reset, or beta would scale that.
          y.assign(n, before);
          hermitian(&uplo, &n, &alpha, a.data(), &ld, x.data(), &unit, &scale, y.data(), &unit);
          EXPECT_EQ(y, expected);
        }
      }
    }
  }
}

}  // namespace
}  // namespace nuq
