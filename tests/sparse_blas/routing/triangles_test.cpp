/*
 * Checks triangular solves and symmetric or antisymmetric products of sparse matrices with 32-bit
 * indices, for four element types. The struct `triangle` builds the sparse arrays together with a
 * dense matrix of what they mean, and the dense reference turns the latter into the expected
 * numbers. For solves the solution is chosen first and multiplied to get the right-hand side, so
 * that solving has to return it exactly. all_cases() supplies the triangles, diagonals, layouts
 * and numbers of columns.
 */
#include <gtest/gtest.h>
#include <nuq/sparse_blas_lp64.h>

#include <cmath>

#include "sparse_blas/reference.hpp"
#include "support/teams.hpp"

// Sorted triangles have ways of their own, which a few rows leave: those in another order, with a diagonal in two parts, with
// entries on its other side, with one that has no reciprocal, and without the ones that a unit diagonal needn't store. All
// numbers are whole or powers of two, so that results are exact.
namespace nuq::test {
namespace {

template <class T>
struct routines;
// Pastes the letter of an element type into the routine names, so that typed tests reach them by
// routines<T>.
#define NUQ_ROUTINES(t, T)                                        \
  template <>                                                     \
  struct routines<T> {                                            \
    static constexpr auto csrmm = nuq_spblas_lp64_nuq_##t##csrmm; \
    static constexpr auto csrsm = nuq_spblas_lp64_nuq_##t##csrsm; \
  };
NUQ_ROUTINES(s, float)
NUQ_ROUTINES(d, double)
NUQ_ROUTINES(c, nuq_cfloat)
NUQ_ROUTINES(z, nuq_cdouble)

constexpr int order = 120;

// Rows 80, 81, 82, 90 and 91 are the unusual ones. `values`, `columns` and `starts` are what a
// routine gets, `dense` what it should make of them, before the letters for triangle and diagonal
// are applied.
template <class T>
struct triangle {
  std::vector<T> values;
  std::vector<int> columns, starts;
  matrix<T> dense{order, order};

  triangle(bool upper, bool unit, int base) {
    // The fixed seed makes each construction with the same arguments give the same matrix.
    std::mt19937 engine(3);
    const T values_here[] = {T(1), T(-2), make_value<T>(3, 1)};
    for (int i = 0; i < order; ++i) {
      starts.push_back(static_cast<int>(values.size()) + base);
      // Repeated columns add up in `dense`. An entry with `counts` false is stored but left out of
      // it, since a routine has to ignore it.
      const auto add = [&](int column, T value, bool counts = true) {
        values.push_back(value), columns.push_back(column + base);
        if (counts) dense(i, column) += value;
      };
      // Without the added -1, the real types would have 0 in every third row, by which no solve
      // can divide.
      const T diagonal = i % 3 ? T(2) : make_value<T>(0, 2) + (is_complex<T> ? T{} : T(-1));
      // This diagonal is below the smallest normal number, and its reciprocal overflows. Nothing
      // else counts in row or column 90, because a whole number added to so small a product would
      // round it away and the solution couldn't be found again.
      if (i == 90) {
        add(i, T(std::numeric_limits<real_of<T>>::min() / 16));
        continue;
      }
      std::vector<int> others;
      // Distances from the diagonal start at 1 to 4 and grow by 1 to 7 while below 40. Row 91
      // starts with 0, so the loop ends at once and only its diagonal is left.
      for (int distance = i == 91 ? 0 : 1 + static_cast<int>(engine() % 4); distance > 0 && distance < 40;
           distance += 1 + static_cast<int>(engine() % 7))
        if (const int column = upper ? i + distance : i - distance; column >= 0 && column < order && column != 90)
          others.push_back(column);
      // Left unsorted: in a lower triangle the diagonal comes first and the columns then fall.
      if (i == 80) {
        add(i, diagonal);
        for (const int column : others) add(column, values_here[column % 3]);
        continue;
      }
      std::sort(others.begin(), others.end());
      // In unit triangles, rows 0, 4, 8 and so on leave their ones out, the others store a
      // diagonal that mustn't be used.
      const bool is_stored = !unit || i % 4 != 0;
      if (upper && is_stored) add(i, i == 81 ? diagonal - T(1) : diagonal);
      // The second part of the diagonal in row 81: for real types -2 and 1 make -1. In a lower
      // triangle the other entries stand between the two.
      if (i == 81) add(i, T(1));
      // On the wrong side of the diagonal: column 81 for an upper triangle, 83 for a lower one.
      if (i == 82) add(upper ? i - 1 : i + 1, T(5), false);
      for (const int column : others) add(column, values_here[column % 3]);
      if (!upper && is_stored) add(i, i == 81 ? diagonal - T(1) : diagonal);
    }
    starts.push_back(static_cast<int>(values.size()) + base);
  }
};

template <class T>
class Triangles : public testing::Test {};
using element_types = testing::Types<float, double, nuq_cfloat, nuq_cdouble>;
TYPED_TEST_SUITE(Triangles, element_types);

struct triangle_case {
  bool upper, unit, by_rows;
  int columns;

  // `by_rows` gives the base as well: C goes with indices from 0, F with those from 1, which is
  // why the tests build the triangle with !c.by_rows.
  std::string letters(char kind) const { return {kind, upper ? 'U' : 'L', unit ? 'U' : 'N', by_rows ? 'C' : 'F'}; }
};
std::vector<triangle_case> all_cases() {
  std::vector<triangle_case> all;
  for (const int columns : {1, 3, 45})
    for (const bool upper : {false, true})
      for (const bool unit : {false, true})
        for (const bool by_rows : {false, true}) all.push_back({upper, unit, by_rows, columns});
  return all;
}

TYPED_TEST(Triangles, SolvesBearUnusualRows) {
  using T = TypeParam;
  for (const triangle_case& c : all_cases())
    for (const char operation : {'N', 'T', 'C'}) {
      SCOPED_TRACE(testing::Message() << operation << ' ' << c.letters('T') << ", " << c.columns << " columns");
      const triangle<T> a(c.upper, c.unit, !c.by_rows);
      const char layout = c.by_rows ? 'c' : 'f';
      const operand<T> solution(order, c.columns, layout, 5);
      // `expected` starts as a copy of `before` and takes over just the solution, so that anything
      // else x holds has to survive the solve.
      operand<T> b(order, c.columns, layout, 7), before(order, c.columns, layout, 8), expected = before;
      for (int j = 0; j < c.columns; ++j)
        for (int i = 0; i < order; ++i) expected(i, j) = solution(i, j);
      add_product(T{1},
                  meant<T>({0,
                            operation == 'N'   ? 'n'
                            : operation == 'T' ? 't'
                                               : 'c',
                            't', c.upper, c.unit},
                           a.dense),
                  solution, T{}, b);
      const T one{1};
      const int m = order, n = c.columns, ldb = static_cast<int>(b.ld());
      in_every_team([&] {
        operand<T> x = before;
        routines<T>::csrsm(&operation, &m, &n, &one, c.letters('T').data(), a.values.data(), a.columns.data(), a.starts.data(),
                           &a.starts[1], b.data(), &ldb, x.data(), &ldb);
        EXPECT_EQ(x, expected);
      });
    }
}

TYPED_TEST(Triangles, UnitDiagonalsLeaveInfinitePartsAlone) {
  using T = TypeParam;
  // The matrix has one row and no entries, only its implied one. Multiplying a complex infinity +
  // i by 1 + 0i the plain way gives infinity * 0, a NaN, so x has to be b itself.
  const T one{1}, infinite = make_value<T>(std::numeric_limits<real_of<T>>::infinity(), 1);
  const int m = 1, base = 0, starts[] = {0, 0};
  for (const int n : {1, 2, 45}) {
    SCOPED_TRACE(n);
    const std::vector<T> b(n, infinite);
    std::vector<T> x(n);
    routines<T>::csrsm("N", &m, &n, &one, "TLUC", &one, &base, starts, &starts[1], b.data(), &n, x.data(), &n);
    EXPECT_EQ(x, b);
  }
}

TYPED_TEST(Triangles, SymmetricProductsBearUnusualRows) {
  using T = TypeParam;
  for (const triangle_case& c : all_cases())
    for (const char kind : {'S', 'A'}) {
      SCOPED_TRACE(testing::Message() << c.letters(kind) << ", " << c.columns << " columns");
      const triangle<T> a(c.upper, c.unit, !c.by_rows);
      const char layout = c.by_rows ? 'c' : 'f';
      const operand<T> b(order, c.columns, layout, 5), before(order, c.columns, layout, 6);
      operand<T> expected = before;
      const T alpha = T(2), beta = T(-1);
      // An antisymmetric matrix has a zero diagonal, so the reference isn't told of a unit one,
      // even where the letters passed to the routine have U.
      add_product(alpha, meant<T>({0, 'n', kind == 'A' ? 'a' : 's', c.upper, kind != 'A' && c.unit}, a.dense), b, beta,
                  expected);
      const int m = order, n = c.columns, ldb = static_cast<int>(b.ld());
      in_every_team([&] {
        // Made anew for each run, since beta = -1 brings the old numbers into the result.
        operand<T> y = before;
        routines<T>::csrmm("N", &m, &n, &m, &alpha, c.letters(kind).data(), a.values.data(), a.columns.data(), a.starts.data(),
                           &a.starts[1], b.data(), &ldb, &beta, y.data(), &ldb);
        EXPECT_EQ(y, expected);
      });
    }
}

}  // namespace
}  // namespace nuq::test
