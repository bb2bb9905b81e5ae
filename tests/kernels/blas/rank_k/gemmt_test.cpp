/*
 * Checks the product that updates one triangle of C. The first test compares all of C with plain
 * loops, so the other triangle and the spare rows must stay as they were. The second places NaN,
 * infinity or zero where an operand or the old C must be ignored or kept, and looks at the stored
 * triangle.
 */
#include <gtest/gtest.h>

#include <limits>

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
      for (const auto [n, k] : {std::pair<index_t, index_t>{1, 5}, {32, 5}, {33, 5}, {100, 5}, {20, 2601}}) {
        SCOPED_TRACE(uplo + std::string(1, trans) + std::to_string(n));
        const index_t ld = 101, size = ld * std::max(k, ld);
        const auto a = test::whole_numbers<T>(size, 1), b = test::whole_numbers<T>(size, 2);
        const auto before = test::whole_numbers<T>(ld * ld, 3);
        auto c = before;
        const T alpha = 2, beta = 3;
        const char other = trans == 'N' ? 'T' : 'N';
        // A and B always have the same shape: n x k if A isn't transposed, else k x n. The leading
        // dimension must cover n or k rows, so for k = 2601 it is 101 in the first case and 2601
        // in the second.
        const index_t lda = trans == 'N' ? ld : std::max(k, ld), ldb = other == 'T' ? ld : std::max(k, ld);
        xgemmt(&uplo, &trans, &other, &n, &k, &alpha, a.data(), &lda, b.data(), &ldb, &beta, c.data(), &ld);

        auto expected = before;
        for (index_t j = 0; j < n; ++j)
          for (index_t i = uplo == 'L' ? j : 0; i < (uplo == 'L' ? n : j + 1); ++i) {
            T sum{};
            for (index_t p = 0; p < k; ++p) {
              const T from_a = trans == 'N' ? a[i + p * lda] : trans == 'T' ? a[p + i * lda] : conjugate(a[p + i * lda]);
              sum += from_a * (other == 'N' ? b[p + j * ldb] : b[j + p * ldb]);
            }
            expected[i + j * ld] = alpha * sum + beta * before[i + j * ld];
          }
        EXPECT_EQ(c, expected);
      }
}

TYPED_TEST(GemmtKernel, ReadsNothingThatDoesntCount) {
  using T = TypeParam;
  // In the first three cases one NaN read from the factors or the old C would spread into the
  // result. In the last, multiplying a complex infinity by 1+0i would give a NaN imaginary part,
  // so beta = 1 must leave C alone.
  constexpr real_of<T> nan = std::numeric_limits<real_of<T>>::quiet_NaN(),
                       infinite = std::numeric_limits<real_of<T>>::infinity();
  const index_t n = 100;
  struct scaling {
    const char* name;
    T alpha, beta, element, factor;
    index_t k;
  };
  for (const scaling& s : {scaling{"alpha = 0", 0, 3, 5, nan, n},
                           {"no depth", 2, 3, 5, nan, 0},
                           {"beta = 0", 0, 0, nan, nan, n},
                           {"one isn't multiplied by", 2, 1, infinite, 0, n}}) {
    SCOPED_TRACE(s.name);
    const std::vector<T> factor(n * n, s.factor);
    std::vector<T> c(n * n, s.element);
    xgemmt("L", "N", "N", &n, &s.k, &s.alpha, factor.data(), &n, factor.data(), &n, &s.beta, c.data(), &n);
    // beta = 0 is asked first because 0 * NaN is NaN. The first two cases expect 3 * 5 = 15.
    const T expected = s.beta == T{} ? T{} : s.beta == T{1} ? s.element : s.beta * s.element;
    index_t wrong = 0;
    // Wrong elements are counted, so a failure gives one message instead of up to 5050. NaN
    // differs from any number and counts as wrong.
    for (index_t j = 0; j < n; ++j)
      for (index_t i = j; i < n; ++i) wrong += c[i + j * n] != expected;
    EXPECT_EQ(wrong, 0);
  }
}

}  // namespace
}  // namespace nuq
