/*
 * Runs classic sparse products and triangular solves whose results are sums of 200000 terms, and
 * accepts them only if the small terms survive. The fixture holds the summands and a few index
 * arrays, which the tests read as one long row, as many rows of one entry, as diagonals or as
 * blocks, so that the same total is expected throughout. In the solves the long sum is subtracted,
 * which turns the sign. A separate test checks which places frequent_places finds.
 */
#include <gtest/gtest.h>
#include <nuq/sparse_blas.h>

#include <cmath>
#include <numeric>
#include <random>
#include <string>

#include "sparse_blas/frequent_places.hpp"
#include "sparse_blas/sparse_sparse/routines.hpp"
#include "support/numbers.hpp"
#include "support/switches.hpp"

// Sums of many terms, the first of which are so large that single precision has no digits for the others, if they join the sum
// one by one.
namespace nuq::test {
namespace {

using integer = std::int64_t;
using numbers = std::vector<float>;
using integers = std::vector<integer>;

constexpr integer terms = 200000, large_terms = 16, one = 1, two = 2;
// Sixteen times 2^24 is 2^28, where neighbouring floats lie 32 apart, so a single 1 added there is
// rounded away. The other 199984 terms bring the total to 268635440.
constexpr double large = 1 << 24, total = large_terms * large + terms - large_terms;
constexpr float alpha = 1, beta = 0;

struct LongClassicSums : testing::Test {
  const with_threads on_one{1};  // the others would have sums of their own
  // There are two ones per term because the products with two columns and those with blocks of
  // order 2 read that many.
  numbers ones = numbers(2 * terms, 1), values = numbers(terms, 1), y = numbers(terms);
  // Element i of counts is i: it gives the column indices of one long row or, with its extra last
  // element, the pointers of rows with one entry each. The pair in all bounds a single row of
  // 200000 entries.
  integers zeros = integers(terms), counts = integers(terms + 1), all{0, terms};

  LongClassicSums() {
    std::fill_n(values.begin(), large_terms, static_cast<float>(large));
    std::iota(counts.begin(), counts.end(), 0);
  }
  // The small terms are 7e-4 of it.
  static void expect_total(double sum, const char* name) { EXPECT_NEAR(sum / total, 1, 1e-4) << name; }
};

TEST_F(LongClassicSums, Products) {
  const auto check = [&](const char* name, const auto& call) {
    call();
    expect_total(y[0], name);
  };
  const float *const a = values.data(), *const x = ones.data();
  const integer *const wide = all.data(), *const tall = counts.data(), *const columns = counts.data();
  check("csrmv",
        [&] { nuq_spblas_nuq_scsrmv("N", &one, &terms, &alpha, "GLNC", a, columns, wide, wide + 1, x, &beta, y.data()); });
  check("transposed csrmv",
        [&] { nuq_spblas_nuq_scsrmv("T", &terms, &one, &alpha, "GLNC", a, zeros.data(), tall, tall + 1, x, &beta, y.data()); });
  check("csrmm", [&] {
    nuq_spblas_nuq_scsrmm("N", &one, &two, &terms, &alpha, "GLNC", a, columns, wide, wide + 1, x, &two, &beta, y.data(), &two);
  });
  check("transposed csrmm", [&] {
    nuq_spblas_nuq_scsrmm("T", &terms, &two, &one, &alpha, "GLNC", a, zeros.data(), tall, tall + 1, x, &two, &beta, y.data(),
                          &two);
  });
  check("cscmv",
        [&] { nuq_spblas_nuq_scscmv("N", &one, &terms, &alpha, "GLNC", a, zeros.data(), tall, tall + 1, x, &beta, y.data()); });
  check("coomv", [&] {
    nuq_spblas_nuq_scoomv("N", &one, &terms, &alpha, "GLNC", a, zeros.data(), columns, &terms, x, &beta, y.data());
  });
  check("coomm", [&] {
    nuq_spblas_nuq_scoomm("N", &one, &two, &terms, &alpha, "GLNC", a, zeros.data(), columns, &terms, x, &two, &beta, y.data(),
                          &two);
  });
  // In row 0 the diagonal at distance d meets column d, so counts also gives the distances. With a
  // leading dimension of 1, each diagonal has one value.
  check("diamv",
        [&] { nuq_spblas_nuq_sdiamv("N", &one, &terms, &alpha, "GLNF", a, &one, columns, &terms, x, &beta, y.data()); });

  numbers blocks(4 * terms);
  // The top left element comes first in a block by rows as well as by columns; the other three
  // stay zero and add nothing to y[0].
  for (integer i = 0; i < terms; ++i) blocks[4 * i] = values[i];
  check("bsrmv", [&] {
    nuq_spblas_nuq_sbsrmv("N", &one, &terms, &two, &alpha, "GLNC", blocks.data(), columns, wide, wide + 1, x, &beta, y.data());
  });
  check("transposed bsrmv", [&] {
    nuq_spblas_nuq_sbsrmv("T", &terms, &one, &two, &alpha, "GLNC", blocks.data(), zeros.data(), tall, tall + 1, x, &beta,
                          y.data());
  });
}

// Ones on the diagonal, and a full last row.
TEST_F(LongClassicSums, TrianglesWithAFullRow) {
  numbers stored(terms - 1, 1), b(terms, 1);
  integers columns(terms - 1), starts(terms);
  std::iota(columns.begin(), columns.end(), 0);
  std::iota(starts.begin(), starts.end(), 0);
  stored.insert(stored.end(), values.begin(), values.end());
  columns.insert(columns.end(), counts.begin(), counts.end() - 1);
  starts.push_back(2 * terms - 1);
  // The last unknown is 0 minus the first 199999 values, that is 1 - total, divided by
  // values.back(), which is the diagonal entry and equals 1.
  b.back() = 0;
  nuq_spblas_nuq_scsrmv("N", &terms, &terms, &alpha, "TLNC", stored.data(), columns.data(), starts.data(), &starts[1],
                        ones.data(), &beta, y.data());
  expect_total(y.back(), "csrmv");
  nuq_spblas_nuq_scsrsv("N", &terms, &alpha, "TLNC", stored.data(), columns.data(), starts.data(), &starts[1], b.data(),
                        y.data());
  expect_total(-y.back(), "csrsv");
  // The values already form a skyline, as each row runs without holes from its first entry to the
  // diagonal. Only the pointers have to move to base 1, for the letter F.
  for (integer& start : starts) ++start;
  nuq_spblas_nuq_sskymv("N", &terms, &terms, &alpha, "TLNF", stored.data(), starts.data(), ones.data(), &beta, y.data());
  expect_total(y.back(), "skymv");
  nuq_spblas_nuq_sskysv("N", &terms, &alpha, "TLNF", stored.data(), starts.data(), b.data(), y.data());
  expect_total(-y.back(), "skysv");
}

// A few of them share a pass over the matrix, but no sums.
TEST_F(LongClassicSums, OfManyColumns) {
  constexpr integer width = 7, last = terms - 1;
  for (const bool by_rows : {true, false}) {
    const integer base = by_rows ? 0 : 1, ld = by_rows ? width : terms;
    const auto at = [&](integer i, integer j) { return by_rows ? i * width + j : i + j * terms; };
    numbers b(width * terms), x(width * terms);
    // Column j must sum up to (j + 1) * total. Terms that slip into another column's sum would
    // shift the ratio that check forms.
    for (integer i = 0; i < terms; ++i)
      for (integer j = 0; j < width; ++j) b[at(i, j)] = static_cast<float>(j + 1);
    const auto check = [&](const char* name, integer row, int sign) {
      SCOPED_TRACE(by_rows ? "by rows" : "by columns");
      for (integer j = 0; j < width; ++j) expect_total(sign * x[at(row, j)] / static_cast<double>(j + 1), name);
    };
    integers starts(terms + 1), columns(terms, base);
    std::iota(starts.begin(), starts.end(), base);
    nuq_spblas_nuq_scsrmm("T", &terms, &width, &one, &alpha, by_rows ? "GLNC" : "GLNF", values.data(), columns.data(),
                          starts.data(), &starts[1], b.data(), &ld, &beta, x.data(), &ld);
    check("csrmm", 0, 1);

    // Ones on the diagonal, and a full line beside it.
    struct system {
      const char *name, *operation, *triangle;
      // A full_row of -1 matches no row and asks for the full first column instead; unknown is the
      // row of the solution that takes the long sum.
      integer full_row, unknown;
    };
    for (const system& c : {system{"full last row", "N", "TL", last, last}, system{"full first row", "N", "TU", 0, 0},
                            system{"full first column, transposed", "T", "TL", -1, 0}}) {
      numbers stored;
      columns.clear();
      const auto add = [&](integer column, float value) { columns.push_back(column + base), stored.push_back(value); };
      for (integer i = 0; i < terms; ++i) {
        starts[i] = static_cast<integer>(stored.size()) + base;
        add(i, 1);
        // A transposed lower system is solved from the last unknown back, so the large values go
        // to the last 16 rows: row last gets values[0], row last - 15 gets values[15].
        if (c.full_row < 0 && i > 0) add(0, values[last - i]);
        // In the first row the columns run from last down to 1, again to pair the large values
        // with the unknowns that are solved first.
        for (integer p = 0; i == c.full_row && p < last; ++p) add(i == 0 ? last - p : p, values[p]);
      }
      starts[terms] = static_cast<integer>(stored.size()) + base;
      nuq_spblas_nuq_scsrsm(c.operation, &terms, &width, &alpha, (c.triangle + std::string(by_rows ? "NC" : "NF")).c_str(),
                            stored.data(), columns.data(), starts.data(), &starts[1], b.data(), &ld, x.data(), &ld);
      // The unknown is (j + 1) * (2 - total), so the negated ratio misses 1 by only 2 / total.
      check(c.name, c.unknown, -1);
    }
  }
}

TEST(FrequentPlaces, AreMetByManyLines) {
  constexpr index_t lines = 1 << 16;
  const auto found = [](const auto& for_each_place) {
    const frequent_places often({0, lines}, for_each_place);
    std::vector<index_t> places;
    for (index_t i = 0; i < often.count(); ++i) places.push_back(often[i]);
    return places;
  };
  const auto some_by_chance = [](index_t line, const auto& note) {
    std::mt19937 random(static_cast<unsigned>(line));
    for (int i = 0; i < 5; ++i) note(1000 + random() % 2000);
  };
  // Each of the 2000 places gets about 65536 * 5 / 2000 = 164 notes, too few to be frequent.
  EXPECT_EQ(found(some_by_chance), std::vector<index_t>());
  EXPECT_EQ(found([&](index_t line, const auto& note) {
              some_by_chance(line, note);
              note(line % 3 == 0 ? 9 : 4);
            }),
            (std::vector<index_t>{4, 9}));
  // Ten notes from the same line don't make a place frequent, since no other line meets it.
  EXPECT_EQ(found([](index_t line, const auto& note) {
              for (int i = 0; i < 10; ++i) note(line);
            }),
            std::vector<index_t>());
}

TEST_F(LongClassicSums, SparseTimesSparse) {
  const integers ones_of_base(terms, 1);
  integers starts(terms + 1);
  std::iota(starts.begin(), starts.end(), 1);
  numbers roots = values;
  // The column of roots times itself gives the summands back: 4096 * 4096 is 2^24, and 1 * 1 is 1.
  for (float& value : roots) value = std::sqrt(value);
  float c = 0;
  nuq_spblas_nuq_scsrmultd("T", &terms, &one, &one, roots.data(), ones_of_base.data(), starts.data(), roots.data(),
                           ones_of_base.data(), starts.data(), &c, &one);
  expect_total(c, "csrmultd");
  const integer request = 0, sort = 0;
  // One row with one entry needs two pointers. The status starts at -1, so that a 0 must come from
  // the routine.
  integer column = 0, pointers[2] = {}, status = -1;
  integers a_columns = ones_of_base, b_columns = ones_of_base;
  numbers b = roots;
  nuq_spblas_nuq_scsrmultcsr("T", &request, &sort, &terms, &one, &one, roots.data(), a_columns.data(), starts.data(), b.data(),
                             b_columns.data(), starts.data(), &c, &column, pointers, &one, &status);
  EXPECT_EQ(status, 0);
  expect_total(c, "csrmultcsr");
}

}  // namespace
}  // namespace nuq::test
