/*
 * Compares xgemmt with a plain triple loop for both triangles and orders from 1 to 100. The
 * expected matrix starts as a copy of C and changes in the chosen triangle only, so the final
 * comparison also catches writes anywhere else.
 */
#include <gtest/gtest.h>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

template <class T>
class GemmtKernel : public testing::Test {};
TYPED_TEST_SUITE(GemmtKernel, test::all_types);

TYPED_TEST(GemmtKernel, WritesItsTriangleOnly) {
  using T = TypeParam;
  for (const char uplo : {'L', 'U'})
    for (const char trans : {'N', 'T', 'C'})
      for (const index_t n : {1, 32, 33, 100}) {
        SCOPED_TRACE(uplo + std::string(1, trans) + std::to_string(n));
        const index_t k = 5, ld = 101;
        const auto a = test::whole_numbers<T>(ld * ld, 1), b = test::whole_numbers<T>(ld * ld, 2);
        const auto before = test::whole_numbers<T>(ld * ld, 3);
        auto c = before;
        const T alpha = 2, beta = 3;
        // One factor is always transposed: 'N' computes A times B transposed, while 'T' and 'C'
        // compute op(A) times plain B.
        const char other = trans == 'N' ? 'T' : 'N';
        xgemmt(&uplo, &trans, &other, &n, &k, &alpha, a.data(), &ld, b.data(), &ld, &beta, c.data(), &ld);

        auto expected = before;
        for (index_t j = 0; j < n; ++j)
          for (index_t i = uplo == 'L' ? j : 0; i < (uplo == 'L' ? n : j + 1); ++i) {
            T sum{};
            for (index_t p = 0; p < k; ++p) {
              const T from_a = trans == 'N' ? a[i + p * ld] : trans == 'T' ? a[p + i * ld] : conjugate(a[p + i * ld]);
              sum += from_a * (other == 'N' ? b[p + j * ld] : b[j + p * ld]);
            }
            expected[i + j * ld] = alpha * sum + beta * before[i + j * ld];
          }
        // All 101 by 101 elements count, so rows past n must keep their old values too.
        EXPECT_EQ(c, expected);
      }
}

}  // namespace
}  // namespace nuq
