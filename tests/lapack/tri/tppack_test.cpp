/*
 * Copies rectangular windows between a full matrix and a triangle in packed storage, in both
 * directions, and compares whole arrays with a copy made element by element. Because the expected
 * arrays start as the originals, an element written outside the stored part of the window fails
 * the comparison as well. A second test passes one wrong argument at a time and expects its
 * position, negated.
 */
#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Tppack : testing::Test {};
TYPED_TEST_SUITE(Tppack, all_types);

// A window into the triangle of order n; i and j count from 1. Some reach across the diagonal,
// where only a part is stored.
struct window {
  const char* name;
  const char* uplo;
  index_t i, j, rows, columns;
};
constexpr index_t n = 90;
constexpr window windows[] = {{"all of the upper triangle", "U", 1, 1, 90, 90},
                              {"all of the lower triangle", "l", 1, 1, 90, 90},
                              {"across the upper diagonal", "u", 10, 30, 61, 49},
                              {"across the lower diagonal", "L", 30, 10, 49, 61},
                              {"one column", "L", 3, 2, 80, 1},
                              {"nothing", "U", 3, 5, 0, 7}};

// Where the triangle stores an element.
index_t place(const char* uplo, index_t i, index_t j) {
  // Columns follow each other without gaps. Upper (2, 3) is at 1 + 3 = 4; lower (3, 2) with n = 90
  // is at 2 + 89 = 91, after the 90 elements of column 1 and the element (2, 2).
  return same_letter(uplo, 'U') ? i - 1 + j * (j - 1) / 2 : i - 1 + (j - 1) * (2 * n - j) / 2;
}

TYPED_TEST(Tppack, CopiesWhatTheTriangleStores) {
  const with_threads count(5);
  for (const window& w : windows) {
    for (const char* trans : {"N", "t", "C"}) {
      SCOPED_TRACE(testing::Message() << w.name << " " << trans);
      const bool is_plain = *trans == 'N';
      // The full side of a transposed copy has rows and columns exchanged.
      const index_t height = is_plain ? w.rows : w.columns, width = is_plain ? w.columns : w.rows;
      const matrix<TypeParam> a(height, width, fractions<TypeParam>(height * width, 1));
      const std::vector<TypeParam> ap = fractions<TypeParam>(n * (n + 1) / 2, 2);
      std::vector<TypeParam> packed = ap, expected_packed = ap;
      matrix<TypeParam> full = a, expected_full = a;
      for (index_t r = 0; r < w.rows; ++r) {
        for (index_t c = 0; c < w.columns; ++c) {
          const index_t i = w.i + r, j = w.j + c;
          // Neither direction may touch these elements, so both expected arrays keep their old
          // values here.
          if (same_letter(w.uplo, 'U') ? i > j : i < j) continue;
          const auto changed = [&](TypeParam x) { return *trans == 'C' ? conjugate(x) : x; };
          const index_t row = is_plain ? r : c, column = is_plain ? c : r;
          expected_packed[place(w.uplo, i, j)] = changed(a(row, column));
          expected_full(row, column) = changed(ap[place(w.uplo, i, j)]);
        }
      }
      index_t info = 7;
      driver::tppack(w.uplo, trans, &n, packed.data(), &w.i, &w.j, &w.rows, &w.columns, a.data(), a.ld(), &info);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(packed, expected_packed);
      driver::tpunpack(w.uplo, trans, &n, ap.data(), &w.i, &w.j, &w.rows, &w.columns, full.data(), full.ld(), &info);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(full, expected_full);
    }
  }
}

TEST(Tppack, NamesWrongArguments) {
  const auto info = [](const char* uplo, const char* trans, index_t order, index_t i, index_t j, index_t rows, index_t columns,
                       index_t lda) {
    index_t result = 7;
    // Both arrays are null, so the arguments have to be refused before an element is read.
    nuq_lapack_dtppack(uplo, trans, &order, nullptr, &i, &j, &rows, &columns, nullptr, &lda, &result);
    return result;
  };
  EXPECT_EQ(info("X", "N", 5, 1, 1, 1, 1, 1), -1);
  EXPECT_EQ(info("U", "X", 5, 1, 1, 1, 1, 1), -2);
  EXPECT_EQ(info("U", "N", -1, 1, 1, 1, 1, 1), -3);
  // In a triangle of order 0 no first row is valid, even for an empty window.
  EXPECT_EQ(info("U", "N", 0, 1, 1, 0, 0, 1), -5);
  // The window has to start inside the triangle: (3, 2) lies below the diagonal of an upper one.
  EXPECT_EQ(info("U", "N", 5, 3, 2, 1, 1, 1), -6);
  EXPECT_EQ(info("L", "N", 5, 2, 3, 1, 1, 1), -6);
  // Rows 3 to 6 would leave a triangle of order 5.
  EXPECT_EQ(info("U", "N", 5, 3, 3, 4, 1, 4), -7);
  EXPECT_EQ(info("U", "N", 5, 3, 3, 1, 4, 4), -8);
  EXPECT_EQ(info("U", "N", 5, 1, 1, 3, 1, 2), -10);
  // Transposed, the full side has 3 rows, one for each column of the window, so a leading
  // dimension of 2 is too small.
  EXPECT_EQ(info("U", "T", 5, 1, 1, 1, 3, 2), -10);
}

}  // namespace
}  // namespace nuq::test
