/*
 * Calls the classic sparse routines with 64-bit integers on small matrices of unusual shape or
 * content: taller than wide or the reverse, with a number of columns that doesn't fit the entries,
 * with blocks of size 0, without entries, or with subnormal values. The expected numbers stand as
 * literals, except for skylines, where loops derive them entry by entry. In the first two tests
 * output() supplies y and check() compares all of it, the scaled part as well as the rest, so
 * calls there must pass a beta of 2.
 */
#include <gtest/gtest.h>
#include <nuq/sparse_blas.h>

#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "support/teams.hpp"

// Kinds that are square by themselves, in matrices of other shapes: all of the result is scaled, nothing behind it is touched.
namespace nuq::test {
namespace {

// The two sides of the oblong matrices. output() has three values more than `longest`, so a write
// just behind the result lands inside the vector, where check() sees it.
constexpr int64_t longest = 5, order = 3;

// Adding 0 to -0 makes 0 of it.
std::vector<double> output() { return {1, 2, 3, 4, 5, -0.0, -0.0, -0.0}; }

// Needs y to come from output() and `product` to have `order` numbers. With length 5 and the
// product {12, 121, 210}, y has to be {14, 125, 216, 8, 10}: the last two are merely doubled. With
// length 3, the 4 and 5 have to stay as they were.
void check(const std::vector<double>& y, int64_t length, const double* product) {
  const std::vector<double> before = output();
  for (int64_t i = 0; i < length; ++i) EXPECT_EQ(y[i], 2 * before[i] + (i < order ? product[i] : 0)) << i;
  // Comparing values alone would take 0 for -0, so the sign bit is compared too. That finds a
  // routine that adds 0 behind its result.
  for (std::size_t i = length; i < y.size(); ++i)
    EXPECT_TRUE(y[i] == before[i] && std::signbit(y[i]) == std::signbit(before[i])) << i << " behind the result";
}

// 2 on the diagonal and 1 below it.
TEST(ClassicSparseShapes, SquareKindsInOtherShapes) {
  const std::vector<double> values = {2, 1, 2, 1, 2}, x = {1, 10, 100, 1000, 10000};
  // One-based. Rows 4 and 5 are empty, which the repeated 6 says, so the same arrays serve a
  // matrix of five rows and, by the first four starts, one of three.
  const std::vector<int64_t> columns = {1, 1, 2, 2, 3}, rows = {1, 2, 2, 3, 3}, starts = {1, 2, 4, 6, 6, 6};
  const double alpha = 1, beta = 2;
  const int64_t one = 1, ld = 8, count = 5;
  struct kind {
    const char* descriptor;
    // For alpha = 1 and operation N. The symmetric row 2 gives 1 * 1 + 2 * 10 + 1 * 100 = 121; the
    // antisymmetric one has no diagonal and a negated upper part, so 1 - 100.
    double product[order];
  };
  in_every_team([&] {
    for (const kind& a : {kind{"SLNF", {12, 121, 210}}, {"ALNF", {-10, 1 - 100, 10}}, {"DLNF", {2, 20, 200}}})
      for (const bool is_tall : {false, true})
        for (const std::string operation : {"N", "T"}) {
          SCOPED_TRACE(a.descriptor + operation + (is_tall ? " tall" : " wide"));
          // The result is as long as op(A) has rows: a tall matrix gives 5 numbers for N and 3 for
          // T, a wide one 3 and 5.
          const int64_t m = is_tall ? longest : order, k = is_tall ? order : longest, length = operation == "N" ? m : k;
          // Transposing changes the sign of an antisymmetric matrix and leaves symmetric and
          // diagonal ones as they are.
          double product[order];
          for (int i = 0; i < order; ++i)
            product[i] = a.descriptor[0] == 'A' && operation == "T" ? -a.product[i] : a.product[i];
          // Each call scales y in place, so each one needs a new copy of the start values.
          std::vector<double> y = output();
          nuq_spblas_nuq_dcsrmv(operation.data(), &m, &k, &alpha, a.descriptor, values.data(), columns.data(), starts.data(),
                                &starts[1], x.data(), &beta, y.data());
          check(y, length, product);
          y = output();
          nuq_spblas_nuq_dcsrmm(operation.data(), &m, &one, &k, &alpha, a.descriptor, values.data(), columns.data(),
                                starts.data(), &starts[1], x.data(), &ld, &beta, y.data(), &ld);
          check(y, length, product);
          y = output();
          nuq_spblas_nuq_dcoomv(operation.data(), &m, &k, &alpha, a.descriptor, values.data(), rows.data(), columns.data(),
                                &count, x.data(), &beta, y.data());
          check(y, length, product);
          y = output();
          nuq_spblas_nuq_dcoomm(operation.data(), &m, &one, &k, &alpha, a.descriptor, values.data(), rows.data(),
                                columns.data(), &count, x.data(), &ld, &beta, y.data(), &ld);
          check(y, length, product);
        }
  });
}

// Entries outside of the square that the diagonal spans don't count.
TEST(ClassicSparseShapes, DiagonalsOfTallMatrices) {
  // The two 7s stand at (4, 1) and (5, 3), below the square of 3 by 3. If (4, 1) counted, it would
  // add 7 * 1000 to the first result.
  const std::vector<double> values = {2, 2, 2, 7, 7}, x = {1, 10, 100, 1000, 10000};
  const std::vector<int64_t> rows = {1, 2, 3, 4, 5}, columns = {1, 2, 3, 1, 3};
  const double alpha = 1, beta = 2, product[order] = {2, 20, 200};
  const int64_t m = longest, k = order, one = 1, ld = 8, count = 5;
  // 0 isn't passed to a routine: it chooses the one for vectors, and 1 the one for matrices, here
  // with a single column.
  for (const int64_t columns_of_c : {1, 0}) {
    std::vector<double> y = output();
    if (columns_of_c == 0)
      nuq_spblas_nuq_dcoomv("T", &m, &k, &alpha, "DLNF", values.data(), rows.data(), columns.data(), &count, x.data(), &beta,
                            y.data());
    else
      nuq_spblas_nuq_dcoomm("T", &m, &one, &k, &alpha, "DLNF", values.data(), rows.data(), columns.data(), &count, x.data(),
                            &ld, &beta, y.data(), &ld);
    check(y, k, product);
  }
}

// k is 0, 1 or 9 although the entries reach column 3. The result has to be the same for each, {1 *
// 4, 2 * 5, 3 * 6}, and x has three numbers only, so k = 9 mustn't lead to reads behind them.
TEST(ClassicSparseShapes, StoredDiagonalsCountWhateverTheNumberOfColumns) {
  const double values[] = {4, 5, 6}, x[] = {1, 2, 3}, one = 1, zero = 0;
  const int64_t columns[] = {1, 2, 3}, starts[] = {1, 2, 3, 4}, m = 3;
  for (const char* descriptor : {"DLNF", "TLNF", "SLNF"})
    for (const int64_t k : {0, 1, 9}) {
      // The inner parentheses make a std::string first, since two plain character pointers can't
      // be added.
      SCOPED_TRACE(descriptor + (" with k = " + std::to_string(k)));
      std::vector<double> y(m, 7);
      nuq_spblas_nuq_dcsrmv("N", &m, &k, &one, descriptor, values, columns, starts, &starts[1], x, &zero, y.data());
      EXPECT_EQ(y, (std::vector<double>{4, 10, 18}));
    }
}

// The last lines of a triangle reach behind the shorter side of its matrix. What stands there isn't read, nor is c written.
TEST(ClassicSparseShapes, SkylinesEndWithTheirMatrix) {
  // `pointers` are one-based starts of five lines with 1 to 5 values, 15 in all. The line with
  // index 2 starts at 4 and holds 4, 5 and 6, with the diagonal last.
  constexpr int64_t sides[] = {3, 5}, ld = 7, n = 2, pointers[] = {1, 2, 4, 7, 11, 16};
  std::vector<double> values(15);
  for (int i = 0; i < 15; ++i) values[i] = i + 1;
  const double alpha = 2, beta = 3;
  for (const std::string kind : {"TL", "TU", "SL", "SU", "AL", "AU"})
    for (const std::string diagonal : {"N", "U"})
      for (const std::string operation : {"N", "T"})
        for (const int64_t m : sides) {
          const std::string descriptor = kind + diagonal + "F";
          SCOPED_TRACE(descriptor + operation + " with " + std::to_string(m) + " rows");
          const bool is_plain = operation == "N";
          // The sides add up to 8, so k is 5 for m = 3 and the reverse. `rows` and `others` are
          // the sides of op(A): the lengths of the columns of c and b.
          const int64_t k = sides[0] + sides[1] - m, rows = is_plain ? m : k, others = is_plain ? k : m;
          // Only the first `others` numbers of each column of b are set below. The rest stay NaN,
          // so that a read behind them spoils the result, and c keeps its 5 behind `rows`.
          std::vector<double> b(n * ld, std::nan("")), c(n * ld, 5), expected = c;
          for (int64_t j = 0; j < n; ++j) {
            for (int64_t i = 0; i < others; ++i) b[i + j * ld] = 1 + i + 10 * j;
            for (int64_t i = 0; i < rows; ++i) expected[i + j * ld] *= beta;
          }
          // Takes places in the stored matrix, swaps them for T and drops those outside of op(A).
          // This is how the last lines of a triangle lose their effect.
          const auto add = [&](int64_t row, int64_t column, double value) {
            if (!is_plain) std::swap(row, column);
            for (int64_t j = 0; j < n && row < rows && column < others; ++j)
              expected[row + j * ld] += alpha * value * b[column + j * ld];
          };
          // A triangle may use all five lines, the other kinds only the three of the shorter side.
          // For SL, N and m = 3 the first result is 3 * 5 + 2 * (1 * 1 + 2 * 2 + 4 * 3) = 49.
          for (int64_t line = 0; line < (kind[0] == 'T' ? sides[1] : sides[0]); ++line)
            for (int64_t i = 0; i <= line; ++i) {
              const int64_t row = kind[1] == 'L' ? line : i, column = kind[1] == 'L' ? i : line;
              const double value = values[pointers[line] - 1 + i];
              if (i < line) {
                add(row, column, value);
                if (kind[0] != 'T') add(column, row, kind[0] == 'S' ? value : -value);
              } else if (kind[0] != 'A') {
                add(row, column, diagonal == "U" ? 1 : value);
              }
            }
          // Has to be copied before the call for matrices overwrites c.
          std::vector<double> y = c;
          nuq_spblas_nuq_dskymm(operation.data(), &m, &n, &k, &alpha, descriptor.data(), values.data(), pointers, b.data(), &ld,
                                &beta, c.data(), &ld);
          EXPECT_EQ(c, expected);
          nuq_spblas_nuq_dskymv(operation.data(), &m, &k, &alpha, descriptor.data(), values.data(), pointers, b.data(), &beta,
                                y.data());
          // The routine for vectors computes the first column only, so the second one is expected
          // to keep its 5s.
          std::fill_n(expected.begin() + ld, ld, 5);
          EXPECT_EQ(y, expected);
        }
}

// Blocks of 0 by 0 make a result without numbers, whatever m says. Even beta = 0 mustn't clear y
// then, which keeps its 7 through all calls.
TEST(ClassicSparseShapes, BlocksWithoutElementsWriteNothing) {
  const double value = 1, x = 1, one = 1, zero = 0;
  const int64_t m = 3, size = 0, columns[] = {1, 2, 3}, starts[] = {1, 2, 3, 4};
  double y = 7;
  for (const std::string operation : {"N", "T"})
    for (const char* descriptor : {"GLNF", "SLNF", "TUNF", "DLNF"})
      nuq_spblas_nuq_dbsrmv(operation.data(), &m, &m, &size, &one, descriptor, &value, columns, starts, &starts[1], &x, &zero,
                            &y);
  nuq_spblas_nuq_dbsrgemv("N", &m, &size, &value, starts, columns, &x, &y);
  nuq_spblas_nuq_cspblas_dbsrgemv("N", &m, &size, &value, starts, columns, &x, &y);
  for (const char* triangle : {"L", "U"}) nuq_spblas_nuq_dbsrsymv(triangle, &m, &size, &value, starts, columns, &x, &y);
  EXPECT_EQ(y, 7);
}

TEST(ClassicSparseShapes, OnesAreAddedOnceWhateverTheTeam) {
  const double one = 1, zero = 0, value = 3;
  const int64_t n = 40, row = 2, column = 1;
  const std::vector<double> x(n, 1);
  in_every_team([&] {
    for (const int64_t count : {0, 1}) {
      std::vector<double> y(n), expected(n, 1);
      // The entry at (2, 1) adds 3 * 1 to the implied one of row 2. Were the ones added by each
      // thread, the results would grow with the team.
      if (count == 1) expected[1] = 4;
      nuq_spblas_nuq_dcoomv("N", &n, &n, &one, "TLUF", &value, &row, &column, &count, x.data(), &zero, y.data());
      EXPECT_EQ(y, expected) << count << " entries";
    }
  });
}

// The reciprocals of such numbers are infinite.
TEST(ClassicSparseSolves, DivideBySmallestNumbers) {
  const double smallest = 64 * std::numeric_limits<double>::denorm_min();
  // By rows: 4si at (1, 1), then s + si and 2s in row 2, with s for `smallest`. So x[0] = -4s /
  // 4si = i, and x[1] = (3s + si - (s + si) * i) / 2s = 4s / 2s = 2. All steps are whole multiples
  // of the smallest subnormal number and thus exact.
  const nuq_cdouble values[] = {{0, 4 * smallest}, {smallest, smallest}, {2 * smallest, 0}}, one = 1;
  const nuq_cdouble b[] = {{-4 * smallest, 0}, {3 * smallest, smallest}};  // of (i, 1)
  const int64_t columns[] = {1, 1, 2}, starts[] = {1, 2, 4}, n = 2;
  nuq_cdouble x[2];
  nuq_spblas_nuq_zcsrsv("N", &n, &one, "TLNF", values, columns, starts, &starts[1], b, x);
  EXPECT_EQ(x[0], nuq_cdouble(0, 1));
  EXPECT_EQ(x[1], nuq_cdouble(2, 0));
}

}  // namespace
}  // namespace nuq::test
