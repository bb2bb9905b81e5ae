#include <limits>

#include "blas/kernels.hpp"
#include "support/matrix.hpp"

namespace nuq::test {
namespace {

template <class T>
class TinyProduct : public testing::Test {};
TYPED_TEST_SUITE(TinyProduct, all_types);

// Orders around the widths of vectors. What stands between the columns of C, and behind A and B, belongs to the caller.
TYPED_TEST(TinyProduct, AgreesWithPlainLoops) {
  using T = TypeParam;
  for (const index_t m : {1, 3, 7, 8, 9, 15, 16, 17}) {
    for (const index_t n : {1, 2, 3, 5, 8, 15}) {
      for (const index_t k : {1, 2, 16}) {
        for (const T beta : {T(0), T(1), T(-2)}) {
          const T alpha = make_value<T>(2, -1);
          matrix<T> a(m, k, 1), b(k, n, 2), c(m, n, 3), wanted = c;
          for (index_t j = 0; j < n; ++j) {
            for (index_t i = 0; i < m; ++i) {
              T sum{};
              for (index_t l = 0; l < k; ++l) sum += a(i, l) * b(l, j);
              wanted(i, j) = alpha * sum + (beta == T{} ? T{} : beta * c(i, j));
              if (beta == T{}) c(i, j) = std::numeric_limits<real_of<T>>::quiet_NaN();
            }
          }
          xgemm("N", "N", &m, &n, &k, &alpha, a.data(), a.ld(), b.data(), b.ld(), &beta, c.data(), c.ld());
          EXPECT_EQ(c, wanted) << m << " x " << n << " x " << k << ", beta " << beta;
        }
      }
    }
  }
}

}  // namespace
}  // namespace nuq::test
