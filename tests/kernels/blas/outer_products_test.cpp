/*
 * Checks rank-1 and rank-2 updates of symmetric and Hermitian matrices, in full and in packed
 * storage. Each kernel family stands for the routines of the four element types and is called like
 * one function. The first test builds both expected triangles in one pass over the stored elements
 * and collects the packed copies along the way, so full and packed results are held to the same
 * numbers. The second follows infinity and zero through a rank-1 update.
 */
#include <gtest/gtest.h>

#include <limits>

#include "blas/kernels/stubs.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

constexpr detail::kernel_family<nuq_blas_xssyr, nuq_blas_xdsyr, nuq_blas_cher, nuq_blas_zher> rank_1;
constexpr detail::kernel_family<nuq_blas_xssyr2, nuq_blas_xdsyr2, nuq_blas_cher2, nuq_blas_zher2> rank_2;
constexpr detail::kernel_family<nuq_blas_sspr, nuq_blas_dspr, nuq_blas_chpr, nuq_blas_zhpr> packed_rank_1;
constexpr detail::kernel_family<nuq_blas_sspr2, nuq_blas_dspr2, nuq_blas_chpr2, nuq_blas_zhpr2> packed_rank_2;

template <class T>
class OuterProducts : public testing::Test {};
TYPED_TEST_SUITE(OuterProducts, test::all_types);

// Whole numbers, so that every order of the sums gives the same. 1100 rows are copied in parts where steps aren't one.
TYPED_TEST(OuterProducts, FullAndPackedAgreeWithPlainLoops) {
  using T = TypeParam;
  struct steps {
    index_t x, y;
  };
  const T alpha = test::make_value<T>(2, 1);
  const real_of<T> real_alpha = 3;
  for (const index_t n : {1, 3, 4, 9, 38, 1100})
    for (const char uplo : {'U', 'l'})
      for (const auto [incx, incy] : {steps{1, 1}, steps{-2, 3}}) {
        SCOPED_TRACE(testing::Message() << uplo << ", order " << n << ", steps " << incx << " and " << incy);
        // Two spare rows below the matrix are compared as well, as is the triangle that isn't
        // named, so a write to either shows up.
        const index_t ld = n + 2;
        const auto a = test::whole_numbers<T>(ld * n, 1), x = test::whole_numbers<T>(2 * n, 2),
                   y = test::whole_numbers<T>(3 * n, 3);
        auto one = a, two = a;
        std::vector<T> packed, packed_one, packed_two;
        for (index_t j = 0; j < n; ++j)
          for (index_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i) {
            // With a negative step BLAS starts at the far end: for n = 3 and step -2, element 0 is
            // x[4] and element 2 is x[0].
            const T xi = *part_of(x.data(), n, {i, 1}, incx), xj = *part_of(x.data(), n, {j, 1}, incx);
            const T yi = *part_of(y.data(), n, {i, 1}, incy), yj = *part_of(y.data(), n, {j, 1}, incy);
            // The diagonal of a Hermitian matrix is real, so an imaginary part stored there is
            // dropped before the update.
            const T before = i == j ? T(std::real(a[i + j * ld])) : a[i + j * ld];
            one[i + j * ld] = before + real_alpha * xi * conjugate(xj);
            two[i + j * ld] = before + alpha * xi * conjugate(yj) + conjugate(alpha) * yi * conjugate(xj);
            // Columns follow each other without gaps. This pushes the original element, imaginary
            // part included, so the packed kernels must drop that part themselves.
            packed.push_back(a[i + j * ld]);
            packed_one.push_back(one[i + j * ld]);
            packed_two.push_back(two[i + j * ld]);
          }
        auto got = a, got_packed = packed;
        rank_1(&uplo, &n, &real_alpha, x.data(), &incx, got.data(), &ld);
        packed_rank_1(&uplo, &n, &real_alpha, x.data(), &incx, got_packed.data());
        EXPECT_EQ(got, one);
        EXPECT_EQ(got_packed, packed_one);
        got = a, got_packed = packed;
        rank_2(&uplo, &n, &alpha, x.data(), &incx, y.data(), &incy, got.data(), &ld);
        packed_rank_2(&uplo, &n, &alpha, x.data(), &incx, y.data(), &incy, got_packed.data());
        EXPECT_EQ(got, two);
        EXPECT_EQ(got_packed, packed_two);
      }
}

// The scale is real: it makes no NaN of the part beside an infinite one. Columns that a 0 belongs to are left out of real
// updates.
TYPED_TEST(OuterProducts, InfiniteNumbersStayInTheirRowAndColumn) {
  using T = TypeParam;
  constexpr real_of<T> infinity = std::numeric_limits<real_of<T>>::infinity(), half = 0.5;
  const index_t n = 6, unit = 1;
  std::vector<T> x(n, T(2)), a(n * n);
  x[3] = infinity;
  // Element (3, 1) would be infinity * 0 = NaN if column 1 weren't left out. The complex types
  // keep x[1] = 2.
  if constexpr (!is_complex<T>) x[1] = 0;
  rank_1("L", &n, &half, x.data(), &unit, a.data(), &n);
  for (index_t j = 0; j < n; ++j)
    for (index_t i = j; i < n; ++i) {
      const real_of<T> reached = i == 3 || j == 3 ? infinity : std::real(half * x[i] * x[j]);
      // Imaginary parts aren't compared, as infinity times a zero imaginary part can make them
      // NaN. Without infinity or zero an element is 0.5 * 2 * 2 = 2.
      EXPECT_EQ(std::real(a[i + j * n]), x[j] == T{} ? 0 : reached) << i << ' ' << j;
    }
}

}  // namespace
}  // namespace nuq
