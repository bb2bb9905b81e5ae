// A threaded driver's blocks, one after the other, give the whole result.

#include <gtest/gtest.h>

#include <string>

#include "blas/kernels.hpp"
#include "blas/split.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

constexpr index_t n = 37, ld = 40;
// Start and length of each block. Together they cover 0 to 36 once, and the empty one at 16 must
// change nothing.
constexpr range blocks[] = {{0, 16}, {16, 0}, {16, 8}, {24, 13}};

// Finds element i through part_of, the same function that places the kernels' arguments, so
// expectations and calls agree on where a negative step begins.
template <class T>
T& element(std::vector<T>& x, index_t i, index_t step) {
  return *part_of(x.data(), n, {i, 1}, step);
}

template <class T>
class Level2Pieces : public testing::Test {
 protected:
  const std::vector<T> a = test::whole_numbers<T>(ld * n, 1);
  // Three times n elements leave room for steps up to 3 in either direction.
  std::vector<T> x = test::whole_numbers<T>(3 * n, 2), y = test::whole_numbers<T>(3 * n, 3);
};
TYPED_TEST_SUITE(Level2Pieces, test::all_types);

TYPED_TEST(Level2Pieces, TriangularProduct) {
  using T = TypeParam;
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T', 'C'})
      for (const char diag : {'U', 'N'})
        for (const index_t step : {1, -2}) {
          SCOPED_TRACE(uplo + std::string(1, trans) + diag + std::to_string(step));
          const auto v = test::whole_numbers<T>(n, 4);
          auto result = this->x, expected = this->x;
          for (index_t i = 0; i < n; ++i) {
            // The product replaces x, so the sum starts from 0; v holds the factor separately,
            // without a step.
            T& sum = element(expected, i, step) = 0;
            for (index_t p = 0; p < n; ++p) {
              // Element (i, p) of op(A) is stored at (p, i) when A is transposed, and the triangle
              // test below applies to the stored place.
              const index_t row = trans == 'N' ? i : p, column = trans == 'N' ? p : i;
              if (uplo == 'U' ? row > column : row < column) continue;
              // A unit diagonal is taken as 1 whatever the matrix holds there.
              const T stored = row == column && diag == 'U' ? T{1} : this->a[row + column * ld];
              sum += (trans == 'C' ? conjugate(stored) : stored) * v[p];
            }
          }
          for (const range& block : blocks) {
            // If op(A) is upper triangular, a block of rows needs v from its own start to the end,
            // otherwise from 0 to the block's end. Block {16, 8} therefore takes 37 - 16 = 21
            // elements from v[16], or 24 from v[0].
            const bool trailing = (uplo == 'U') == (trans == 'N');
            const index_t length = trailing ? n - block.start : block.end();
            // First stored element the block needs. Trailing blocks begin on the diagonal; leading
            // ones begin at column 0 of their first row, or at row 0 of their first column when A
            // is transposed.
            const index_t row = trailing || trans == 'N' ? block.start : 0, column = trailing || trans != 'N' ? block.start : 0;
            xtrmv_in_thread(&uplo, &trans, &diag, &length, &this->a[row + column * ld], &ld,
                            part_of(result.data(), n, block, step), &step, &block.length, &v[trailing ? block.start : 0]);
          }
          EXPECT_EQ(result, expected);
        }
}

TYPED_TEST(Level2Pieces, OuterProductWithLetters) {
  using T = TypeParam;
  const index_t rows = 600, columns = 5;  // more rows than the kernel takes at a time
  const auto x = test::whole_numbers<T>(2 * rows, 1), y = test::whole_numbers<T>(3 * columns, 2);
  const auto before = test::whole_numbers<T>(rows * columns, 3);
  const T alpha = test::make_value<T>(2, 1);
  for (const char transa : {'N', 'C'})
    for (const char transb : {'T', 'C'})
      for (const T beta : {T{0}, T{1}, T{3}})
        for (const index_t step : {1, -2}) {
          SCOPED_TRACE(transa + std::string(1, transb) + std::to_string(step));
          auto c = before, expected = before;
          for (index_t j = 0; j < columns; ++j)
            for (index_t i = 0; i < rows; ++i) {
              const T from_x = *part_of(x.data(), rows, {i, 1}, step), from_y = *part_of(y.data(), columns, {j, 1}, 3);
              // Still holds the old value, which beta multiplies in the same statement.
              T& target = expected[i + j * rows];
              target = alpha * (transa == 'C' ? conjugate(from_x) : from_x) * (transb == 'C' ? conjugate(from_y) : from_y) +
                       beta * target;
            }
          // Differs from the step of x, so mixing up the two would show.
          const index_t step_y = 3;
          xgemmger(&transa, &transb, &rows, &columns, &alpha, x.data(), &step, y.data(), &step_y, &beta, c.data(), &rows);
          EXPECT_EQ(c, expected);
        }
}

TYPED_TEST(Level2Pieces, SymmetricProduct) {
  using T = TypeParam;
  if constexpr (!is_complex<T>) {
    const T alpha = 2;
    // Values of the kernel's flag: 0 adds to the result vector, 1 replaces what it holds.
    const index_t add = 0, overwrite = 1;
    for (const char uplo : {'U', 'L'}) {
      SCOPED_TRACE(uplo);
      auto sum = this->y, expected = this->y;
      for (index_t i = 0; i < n; ++i)
        for (index_t j = 0; j < n; ++j) {
          const bool stored = uplo == 'U' ? i <= j : i >= j;
          // An element outside the stored triangle is read from its mirror place, never from the
          // other half of A.
          expected[i] += alpha * (stored ? this->a[i + j * ld] : this->a[j + i * ld]) * this->x[j];
        }
      for (const range& block : blocks) {
        // The kernel takes its columns counted from 1 with both ends included: block {16, 8} is 17
        // to 24, and the empty block is 17 to 16.
        const index_t first = block.start + 1, last = block.end();
        // The same block runs twice, once adding to zeros and once overwriting a filler of -9 that
        // shows which elements were written.
        std::vector<T> added(n, T{0}), written(n, T{-9});
        xsymv_kernel(&uplo, &n, &first, &last, &alpha, this->a.data(), &ld, this->x.data(), &add, added.data());
        xsymv_kernel(&uplo, &n, &first, &last, &alpha, this->a.data(), &ld, this->x.data(), &overwrite, written.data());
        for (index_t i = 0; i < n; ++i) {
          sum[i] += added[i];
          // Columns of the upper triangle reach rows 0 to last - 1, those of the lower one rows
          // from the block's start to the end. Other rows must keep -9, and an empty block reaches
          // none.
          const bool reached = block.length > 0 && (uplo == 'U' ? i < last : i >= block.start);
          EXPECT_EQ(written[i], reached ? added[i] : T{-9}) << i;
        }
      }
      // The sum began as y, so y plus the blocks' contributions must equal the whole product.
      EXPECT_EQ(sum, expected);
    }
  }
}

TYPED_TEST(Level2Pieces, SymmetricUpdates) {
  using T = TypeParam;
  if constexpr (!is_complex<T>) {
    const T alpha = 2;
    for (const char uplo : {'U', 'L'})
      for (const index_t incx : {1, -2}) {
        SCOPED_TRACE(uplo + std::to_string(incx));
        const index_t incy = 3;
        auto rank1 = this->a, rank2 = this->a, expected1 = this->a, expected2 = this->a;
        for (index_t j = 0; j < n; ++j)
          for (index_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i) {
            const T xi = element(this->x, i, incx), xj = element(this->x, j, incx);
            expected1[i + j * ld] += alpha * xi * xj;
            expected2[i + j * ld] += alpha * (xi * element(this->y, j, incy) + element(this->y, i, incy) * xj);
          }
        for (const range& block : blocks) {
          // For block {16, 8} the offset is 16 columns before it for 'U' and 37 - 24 = 13 columns
          // after it for 'L'.
          const index_t offset = uplo == 'U' ? block.start : n - block.end();
          // The part of x and y that the block's columns touch: everything down to its last
          // diagonal element for 'U', everything from its first one for 'L'.
          const range used = uplo == 'U' ? range{0, block.end()} : range{block.start, n - block.start};
          // 'U' starts at the top of the block's first column, 16 * 40 = 640; 'L' starts on the
          // diagonal, 16 * 41 = 656.
          const index_t corner = uplo == 'U' ? block.start * ld : block.start * (ld + 1);
          const T *x = part_of(this->x.data(), n, used, incx), *y = part_of(this->y.data(), n, used, incy);
          xsyr_in_thread(&uplo, &block.length, &alpha, x, &incx, &rank1[corner], &ld, &offset);
          xsyr2_in_thread(&uplo, &block.length, &alpha, x, &incx, y, &incy, &rank2[corner], &ld, &offset);
        }
        // Whole matrices are compared, so the opposite triangle and the rows between n and ld must
        // be unchanged.
        EXPECT_EQ(rank1, expected1);
        EXPECT_EQ(rank2, expected2);
      }
  }
}

}  // namespace
}  // namespace nuq
