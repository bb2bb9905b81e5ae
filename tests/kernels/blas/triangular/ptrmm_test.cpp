/*
 * Checks xptrmm, which multiplies a matrix in place by a triangle in packed storage, against a
 * triple loop over the same triangle. The first test goes through sides, triangles, transposition
 * and unit diagonals for a small and a larger order. The second gives a zero alpha, for which
 * neither operand may have any effect.
 */
#include <gtest/gtest.h>

#include <limits>
#include <string>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"
#include "support/switches.hpp"

namespace nuq {
namespace {

template <class T>
class PackedTrmm : public testing::Test {};
using real_types = testing::Types<float, double>;
TYPED_TEST_SUITE(PackedTrmm, real_types);

TYPED_TEST(PackedTrmm, MultipliesLikeTheUnpackedTriangle) {
  using T = TypeParam;
  const T alpha = 2;
  for (const char side : {'L', 'R'})
    for (const index_t order : {9, 270}) {
      const index_t m = side == 'L' ? order : 6, n = side == 'L' ? 6 : order, ldb = m + 2;
      const auto packed = test::whole_numbers<T>(order * (order + 1) / 2, 1), before = test::whole_numbers<T>(ldb * n, 2);
      for (const char uplo : {'U', 'L'})
        for (const char trans : {'N', 'T'})
          for (const char diag : {'U', 'N'}) {
            SCOPED_TRACE(side + std::string(1, uplo) + trans + diag + " of order " + std::to_string(order));
            const auto triangle = [&](index_t i, index_t j) -> T {
              if (trans == 'T') std::swap(i, j);
              if (uplo == 'U' ? i > j : i < j) return 0;
              if (i == j && diag == 'U') return 1;
              // Packed columns follow each other without gaps. With order 9, the lower element (1,
              // 1) is at 1 + 1 * 16 / 2 = 9, right behind the nine elements of column 0.
              return packed[uplo == 'U' ? i + j * (j + 1) / 2 : i + j * (2 * order - j - 1) / 2];
            };
            // A copy of the input, so the two rows between m and ldb must come back unchanged.
            auto expected = before;
            for (index_t j = 0; j < n; ++j)
              for (index_t i = 0; i < m; ++i) {
                T sum = 0;
                for (index_t p = 0; p < order; ++p)
                  sum += side == 'L' ? triangle(i, p) * before[p + j * ldb] : before[i + p * ldb] * triangle(p, j);
                expected[i + j * ldb] = alpha * sum;
              }
            test::with_each_allocation_failing([&] {
              // The kernel overwrites its argument, so each run of this body needs a fresh copy.
              auto b = before;
              xptrmm(&side, &uplo, &trans, &diag, &m, &n, &alpha, packed.data(), b.data(), &ldb);
              EXPECT_EQ(b, expected);
            });
          }
    }
}

TYPED_TEST(PackedTrmm, ZeroAlphaReadsNothing) {
  using T = TypeParam;
  const index_t m = 3, n = 2;
  const T alpha = 0, *const packed = nullptr;
  std::vector<T> b(m * n, std::numeric_limits<T>::quiet_NaN());
  xptrmm("L", "U", "N", "N", &m, &n, &alpha, packed, b.data(), &m);
  EXPECT_EQ(b, std::vector<T>(m * n));
}

}  // namespace
}  // namespace nuq
