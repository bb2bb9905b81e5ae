/*
 * Checks how the solver pairs the rows of a sparse matrix with its columns so that the product of
 * the chosen entries is large, and which scaling factors it returns with them. match_rows writes
 * into row_at the one-based row for each column, and into scaling the columns' factors followed by
 * the rows'. match_pairs takes symmetric kinds and gives each unknown one partner and one factor.
 * The result is the number of rows that found a column, or else wants_pairs or -1 for missing
 * memory. The tests compare this with a search through all pairings, with bounds on the scaled
 * entries, or with processor times at two sizes.
 */
#include "platform/core/solver/analysis/matching.hpp"

#include <gtest/gtest.h>

#include <ctime>

#include "direct_solver/matrices.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using enum solver::matrix_kind;

template <class T>
using matrix = sparse_matrix<T, std::int64_t>;

// Rows and columns on very different scales, which the factors must undo. Unsymmetric kinds get two for each unknown.
template <class T>
matrix<T> badly_scaled(const pattern& rows, int kind) {
  matrix<T> a = make_matrix<T, std::int64_t>(rows, kind).one_based();
  // Exponents run from -15 to 15 out of order: i = 0 gives 2^-15, i = 1 gives 2^-8 and i = 5 gives
  // 2^-11. Where one triangle is stored, the column below counts from zero, so row and column of
  // an unknown share a factor and the matrix stays symmetric. Otherwise the column keeps its
  // one-based number, and column i gets the factor of row i + 1.
  const auto scale = [](std::int64_t i) { return static_cast<real_of<T>>(std::exp2(i * 7 % 31 - 15)); };
  for (std::int64_t i = 0; i < a.n; ++i)
    for (std::int64_t p = a.row_start[i] - 1; p < a.row_start[i + 1] - 1; ++p)
      a.values[p] *= scale(i) * scale(a.columns[p] - stores_upper_triangle(kind));
  return a;
}

// The largest sum of logarithms over all ways to pair rows and columns, by trying them all.
double best_product(const matrix<double>& a) {
  // Places without an entry stay zero here, which the logarithm below turns into minus infinity.
  std::vector<double> full(a.n * a.n);
  for (std::int64_t i = 0; i < a.n; ++i)
    for (std::int64_t p = a.row_start[i] - 1; p < a.row_start[i + 1] - 1; ++p) full[i * a.n + a.columns[p] - 1] = a.values[p];
  // next_permutation goes through all orders only if it starts from the ascending one. That makes
  // n! rounds, 720 for the six rows used here, so this suits tiny matrices alone.
  std::vector<std::int64_t> order(a.n);
  std::iota(order.begin(), order.end(), 0);
  // A pairing that uses an absent entry sums to minus infinity and can't beat this value. It comes
  // back unchanged if no pairing avoids the zeros.
  double best = -1e300;
  do {
    double sum = 0;
    for (std::int64_t i = 0; i < a.n; ++i) sum += std::log2(std::abs(full[i * a.n + order[i]]));
    best = std::max(best, sum);
  } while (std::next_permutation(order.begin(), order.end()));
  return best;
}

TEST(Matching, FindsTheLargestProduct) {
  for (unsigned seed = 0; seed < 60; ++seed) {
    std::mt19937 engine(seed);
    pattern rows = diagonal_pattern(6);
    // Twelve more entries at random places, which may fall on one another or on the diagonal.
    for (int k = 0; k < 12; ++k) rows[engine() % 6].push_back(engine() % 6);
    // The entries of the old diagonal move off it but still give each row a column of its own, so
    // a full matching exists for each seed.
    std::rotate(rows.begin(), rows.begin() + seed % 6, rows.end());
    auto a = make_matrix<double, std::int64_t>(sorted(rows), 11, seed).one_based();
    // Factors from 1 to 2^19 make the pairings differ clearly in their products.
    for (double& value : a.values) value *= std::exp2(engine() % 20);
    solver::own_diagonal own(a.n, a.row_start.data(), a.columns.data(), a.values.data());
    ASSERT_TRUE(own.read());
    // For a sound diagonal the rows are kept even if another pairing has a larger product, so
    // comparing with the best one would be wrong.
    if (own.is_sound()) continue;  // its rows stay
    std::vector<std::int64_t> row_at(a.n);
    std::vector<double> scaling(2 * a.n);
    ASSERT_EQ(solver::match_rows(a.n, a.row_start.data(), a.columns.data(), a.values.data(), row_at.data(), scaling.data()),
              a.n);
    // row_at[q] counts from one: the entries of row r stand from row_start[r - 1] - 1 up to, but
    // without, row_start[r] - 1. The product itself is compared, as several pairings may reach the
    // same one.
    double sum = 0;
    for (std::int64_t q = 0; q < a.n; ++q)
      for (std::int64_t p = a.row_start[row_at[q] - 1] - 1; p < a.row_start[row_at[q]] - 1; ++p)
        if (a.columns[p] == q + 1) sum += std::log2(std::abs(a.values[p]));
    EXPECT_NEAR(sum, best_product(a), 1e-9) << "seed " << seed;
  }
}

// One element of a slow flow, whose entries are nearly the same: rounding errors decide which way is the shortest.
TEST(Matching, RoundingLeavesNoRowWithoutAColumn) {
  // Upper triangle of eight unknowns. Rows 5 to 8 store nothing and have no diagonal; their
  // entries are known only from the columns of rows 1 to 4. So each of them needs a partner among
  // the first four, for example 7 with 1, 5 with 2, 8 with 3 and 6 with 4.
  const std::int64_t start[] = {1, 5, 9, 12, 14, 14, 14, 14, 14}, columns[] = {1, 5, 7, 8, 2, 5, 6, 7, 5, 6, 8, 4, 6};
  const double diagonal = 0.2442890204087306, tie = -0.22222222222222221, strong = -0.27777777777777773;
  // The two calls of nextafter give entries one unit in the last place larger in size than tie and
  // strong. Sums of such costs differ by no more than rounding, so a search that trusts exact
  // comparisons may lose its way.
  const double values[] = {diagonal, tie,    -0.22,  std::nextafter(-tie, 1),    diagonal, tie, tie,
                           0.1,      -0.056, strong, std::nextafter(strong, -1), 1,        0.1};
  std::int64_t partner[8];
  double scaling[8];
  EXPECT_EQ(solver::match_pairs<double>(std::int64_t{8}, start, columns, values, real_indefinite, partner, scaling), 8);
}

// The scaling tests run in single precision and with complex values too, since the factors have
// the real type that belongs to T.
template <class T>
class MatchingTypes : public testing::Test {};
using types = testing::Types<float, cdouble>;
TYPED_TEST_SUITE(MatchingTypes, types);

TYPED_TEST(MatchingTypes, MakesTheDiagonalOneAndNothingLarger) {
  using T = TypeParam;
  for (const pattern_case& c : patterns()) {
    SCOPED_TRACE(c.name);
    const matrix<T> a = badly_scaled<T>(c.make(), 11);
    std::vector<std::int64_t> row_at(a.n);
    std::vector<real_of<T>> scaling(2 * a.n);
    ASSERT_EQ(solver::match_rows(a.n, a.row_start.data(), a.columns.data(), a.values.data(), row_at.data(), scaling.data()),
              a.n);
    // Turns row_at round, from the row of each column to the column of each row. at() throws on a
    // row number out of range, and a row that was never named keeps -1, which matches no column
    // below.
    std::vector<std::int64_t> place_of(a.n, -1);
    for (std::int64_t q = 0; q < a.n; ++q) place_of.at(row_at[q] - 1) = q;
    std::int64_t large = 0;
    for (std::int64_t i = 0; i < a.n; ++i)
      for (std::int64_t p = a.row_start[i] - 1; p < a.row_start[i + 1] - 1; ++p) {
        const std::int64_t j = a.columns[p] - 1;
        // Factors of columns stand first in scaling, those of rows from a.n on.
        const double size = std::abs(a.values[p]) * scaling[a.n + i] * scaling[j];
        // Chosen entries should come out near one, and no entry much above them. The bounds 0.499
        // and 2.001 allow a factor of two either way and a little rounding.
        ASSERT_LE(size, 2.001);
        large += place_of[i] == j && size > 0.499;
      }
    // Each row may add one to the count, for its chosen entry. A row named twice in row_at would
    // leave another without a place, and the count would fall short.
    EXPECT_EQ(large, a.n);
  }
}

TYPED_TEST(MatchingTypes, PairsRowsWhoseCommonEntryIsLarge) {
  using T = TypeParam;
  for (const pattern_case& c : patterns()) {
    if (!c.is_symmetric) continue;
    SCOPED_TRACE(c.name);
    const matrix<T> a = badly_scaled<T>(c.make(), 6);
    std::vector<std::int64_t> partner(a.n);
    std::vector<real_of<T>> scaling(a.n);
    ASSERT_EQ(solver::match_pairs(a.n, a.row_start.data(), a.columns.data(), a.values.data(), complex_symmetric, partner.data(),
                                  scaling.data()),
              a.n);
    // Scaled size of the entry that joins a row to its partner. It stays zero if the matrix has no
    // such entry, which the last check then finds.
    std::vector<double> common(a.n);
    for (std::int64_t i = 0; i < a.n; ++i)
      for (std::int64_t p = a.row_start[i] - 1; p < a.row_start[i + 1] - 1; ++p) {
        const std::int64_t j = a.columns[p] - 1;
        // One factor for each unknown serves its row and its column, as two different ones would
        // spoil the symmetry.
        const double size = std::abs(a.values[p]) * scaling[i] * scaling[j];
        ASSERT_LE(size, 2.9);
        // With one triangle stored, the entry between two partners turns up in one of their rows
        // only, so it is noted for both.
        if (partner[i] == j + 1) common[i] = common[j] = size;
      }
    for (std::int64_t i = 0; i < a.n; ++i) {
      // Partners must name each other: if row 2 has partner 5, row 5 has partner 2. A row that
      // stays alone names itself.
      ASSERT_EQ(partner[partner[i] - 1], i + 1);
      // A row left alone may have a small diagonal entry, so its size is not asked for. Patterns
      // without a full diagonal are checked in every row, because there a lone row might have no
      // entry at all to stand on.
      if (partner[i] != i + 1 || !c.has_diagonal) EXPECT_GT(common[i], 0.3) << "row " << i;
    }
  }
}

TEST(Matching, WeakTiesStayWeakInBothDirections) {
  // Row 1 holds weak and 1, row 2 holds 3 and weak, so the best pairs lie off the diagonal.
  const std::int64_t start[] = {1, 3, 5}, columns[] = {1, 2, 1, 2};
  const double weak = 1e-15, values[] = {weak, 1, 3, weak};
  std::int64_t row_at[2];
  double scaling[4];
  ASSERT_EQ(solver::match_rows<double>(std::int64_t{2}, start, columns, values, row_at, scaling), 2);
  // The chosen entries fix only two products of factors. Multiplying column 1's factor by 1e15 and
  // dividing row 2's by it would leave both chosen entries as they are, yet lift the first weak
  // entry to about one, still within the usual bound. Both must stay tiny, so the factors have to
  // be balanced.
  for (int i = 0; i < 2; ++i) EXPECT_LT(weak * scaling[i] * scaling[2 + i], 1e-12) << i;
}

// A current through a row of cells, 100 times as strong as the mixing between them. With equal signs pivots would cancel. Each
// row's entries may stand in any order.
TEST(Matching, RowsStayWhereACurrentIsStrong) {
  // Eliminating with back = -100 gives the pivots 1, then 1 + 100 * 100 / 1 = 10001, then 1 +
  // 10000 / 10001, about 2: none falls below one. With back = 300 the second is 1 - 30000, and
  // later terms have changing signs.
  for (const auto& [back, is_reversed] : {std::pair(-100.0, false), {-100.0, true}, {300.0, false}, {300.0, true}}) {
    pattern rows = diagonal_pattern(12);
    for (std::int64_t i = 0; i < 12; ++i) {
      if (i > 0) rows[i].push_back(i - 1);
      if (i < 11) rows[i].push_back(i + 1);
    }
    auto a = make_matrix<double, std::int64_t>(sorted(rows), 11).one_based();
    for (std::int64_t i = 0; i < a.n; ++i)
      for (std::int64_t p = a.row_start[i] - 1; p < a.row_start[i + 1] - 1; ++p) {
        // Distance from the diagonal: 1 is the next cell, which gets 100, and -1 the one before,
        // which gets back.
        const std::int64_t way = a.columns[p] - 1 - i;
        a.values[p] = way == 0 ? 1 : way > 0 ? 100 : back;
      }
    // Columns and values are turned round together, so the matrix is the same and just the order
    // within its rows changes. If is_reversed is false the loop ends at once.
    for (std::int64_t i = 0; i < a.n && is_reversed; ++i) {
      std::reverse(a.columns.data() + a.row_start[i] - 1, a.columns.data() + a.row_start[i + 1] - 1);
      std::reverse(a.values.data() + a.row_start[i] - 1, a.values.data() + a.row_start[i + 1] - 1);
    }
    std::vector<std::int64_t> row_at(a.n), own(a.n);
    std::iota(own.begin(), own.end(), 1);
    std::vector<double> scaling(2 * a.n);
    ASSERT_EQ(solver::match_rows(a.n, a.row_start.data(), a.columns.data(), a.values.data(), row_at.data(), scaling.data()),
              a.n);
    // The rows must keep their places for the opposite signs, and must not for the equal ones,
    // whatever the order of entries.
    EXPECT_EQ(row_at == own, back < 0) << back << (is_reversed ? ", reversed" : "");
  }
}

// Neighbours are tied more strongly than each atom to its place.
TEST(Matching, CrystalsGetPairsUnlessTheirTiesAreOneSided) {
  // last_diagonal, last_tie and last_unit change the last row alone. last_tie has no counterpart
  // in the neighbour's row, whose tie back stays -1: a ratio of 1.9 still gets pairs, 2.1 does
  // not.
  struct crystal {
    const char* name;
    double diagonal, last_diagonal, last_tie;
    bool wants_pairs;
    double last_unit = 1;
  };
  for (const crystal& c : {crystal{"alike", 0.3, 0.3, -1, true}, crystal{"nearly alike", 0.3, 0.3, -1.9, true},
                           crystal{"one-sided", 0.3, 0.3, -2.1, false}, crystal{"a gap", 0.3, 0, -1, true},
                           crystal{"held firmly", 5, 5, -1, false}, crystal{"but for one place", 5, 0.3, -1, true},
                           crystal{"a row in another unit", 0.3, 0.3, -1, true, 1e100},
                           crystal{"a unit that no factor can hold", 0.3, 0.3, -1, false, 1e200}}) {
    SCOPED_TRACE(c.name);
    matrix<double> a = make_matrix<double, std::int64_t>(grid_pattern(8, 8), 11).one_based();
    for (std::int64_t i = 0; i < a.n; ++i)
      for (std::int64_t p = a.row_start[i] - 1; p < a.row_start[i + 1] - 1; ++p)
        a.values[p] = a.columns[p] == i + 1 ? c.diagonal : -1;
    // With columns in ascending order, the last value is the diagonal of the last row and the one
    // before it a tie to a neighbour.
    a.values.end()[-1] = c.last_diagonal, a.values.end()[-2] = c.last_tie;
    // The last row belongs to a corner of the grid: two ties and the diagonal, so these three
    // values are the whole row.
    for (auto p = a.values.end() - 3; p != a.values.end(); ++p) *p *= c.last_unit;
    std::vector<std::int64_t> row_at(a.n);
    std::vector<double> scaling(2 * a.n);
    // wants_pairs takes the place of the count, so a caller must look for it before using the
    // result as a number of rows.
    EXPECT_EQ(solver::match_rows(a.n, a.row_start.data(), a.columns.data(), a.values.data(), row_at.data(), scaling.data()),
              c.wants_pairs ? solver::wants_pairs : a.n);
  }
}

// An entry between two different unknowns, counted from zero. first must be the smaller one for
// the entry to fall into the upper triangle.
struct tie {
  std::int64_t first, second;
  cdouble value;
};
// One triangle of it, or all.
matrix<cdouble> with_ties(solver::matrix_kind kind, const std::vector<cdouble>& pivots, const std::vector<tie>& ties) {
  // row_start begins with 1 and gets one more number after each row, so each row starts where the
  // one before has ended.
  matrix<cdouble> a{static_cast<int>(kind), std::ssize(pivots), {1}, {}, {}};
  for (std::int64_t i = 0; i < a.n; ++i) {
    const auto add = [&](std::int64_t j, cdouble value) { a.columns.push_back(j + 1), a.values.push_back(value); };
    add(i, pivots[i]);
    for (const tie& t : ties) {
      if (t.first == i) add(t.second, t.value);
      // The mirrored entry gets the same value, not its conjugate. The full form therefore matches
      // a complex symmetric triangle but not a Hermitian one.
      if (t.second == i && is_unsymmetric(kind)) add(t.first, t.value);
    }
    a.row_start.push_back(std::ssize(a.columns) + 1);
  }
  return a;
}

// The last row is a multiplier, with a small pivot of its own. Where each row has one, pairs save time.
TEST(Matching, PairsNobodyWhereTheDiagonalIsFirm) {
  struct diagonal {
    const char* name;
    bool is_firm;
    std::vector<cdouble> pivots;
    std::vector<tie> ties;
    solver::matrix_kind kind = complex_symmetric;
  };
  constexpr cdouble i(0, 1);
  // Eliminating the first unknown subtracts tie * tie / pivot from the second: -0.1 - 1 = -1.1
  // grows, while 0.1 - 1 = -0.9 loses part of itself. For the Hermitian cases i times its
  // conjugate is 1 as well. In the last two cases the ties of the first row sum to 0.5 + 0.5 = 1,
  // as much as its pivot, or to 0.8, which leaves 0.2.
  for (const diagonal& c : {
           diagonal{"adds", true, {1, -0.1}, {{0, 1, 1}}},
           diagonal{"takes away", false, {1, 0.1}, {{0, 1, 1}}},
           diagonal{"hides", false, {1, -1e-7}, {{0, 1, 1}}},
           diagonal{"hides by imaginary parts", false, {1, 1e-7 * i}, {{0, 1, 1}}},
           diagonal{"two by two",
                    false,
                    {1, -0.1, 1, -0.1, 1, -0.1, 1, -0.1, 1, -0.1},
                    {{0, 1, 1}, {2, 3, 1}, {4, 5, 1}, {6, 7, 1}, {8, 9, 1}}},
           diagonal{"Hermitian, adds", true, {1, -0.1}, {{0, 1, i}}, hermitian_indefinite},
           diagonal{"Hermitian, takes away", false, {1, 0.1}, {{0, 1, i}}, hermitian_indefinite},
           diagonal{"ties that add up", false, {1, 1, 1, -0.1}, {{0, 1, 0.5}, {0, 2, 0.5}, {2, 3, 1}}},
           diagonal{"and leave something", true, {1, 1, 1, -0.1}, {{0, 1, 0.4}, {0, 2, 0.4}, {2, 3, 1}}},
       }) {
    SCOPED_TRACE(c.name);
    const matrix<cdouble> a = with_ties(c.kind, c.pivots, c.ties);
    std::vector<std::int64_t> own(a.n), place(a.n);
    std::iota(own.begin(), own.end(), 1);
    // Room for the factors of rows and columns, as match_rows below uses the same vector; the
    // checks after match_pairs read the first a.n.
    std::vector<double> scaling(2 * a.n);
    EXPECT_EQ(
        solver::match_pairs(a.n, a.row_start.data(), a.columns.data(), a.values.data(), c.kind, place.data(), scaling.data()),
        a.n);
    EXPECT_EQ(place == own, c.is_firm);
    // The factor for the other side is passed in, because match_pairs has one for each unknown and
    // match_rows keeps the rows' own from a.n on.
    const auto scaled_pivot = [&](std::int64_t i, double other) { return std::abs(c.pivots[i]) * scaling[i] * other; };
    // 1.25 give or take 0.75 means from 0.5 to 2. Pivots that stay in place are scaled to about
    // one, even the small -0.1.
    for (std::int64_t i = 0; i < a.n && c.is_firm; ++i) EXPECT_NEAR(scaled_pivot(i, scaling[i]), 1.25, 0.75);
    // with_ties copies ties without conjugating them, so the full form of a Hermitian case would
    // be another matrix.
    if (c.kind == hermitian_indefinite) continue;
    const matrix<cdouble> all = with_ties(complex_unsymmetric, c.pivots, c.ties);
    EXPECT_EQ(
        solver::match_rows(all.n, all.row_start.data(), all.columns.data(), all.values.data(), place.data(), scaling.data()),
        c.is_firm ? a.n : solver::wants_pairs);
    for (std::int64_t i = 0; i < a.n && c.is_firm; ++i) EXPECT_NEAR(scaled_pivot(i, scaling[a.n + i]), 1.25, 0.75);
  }
}

TEST(Matching, TellsSingularMatricesAndMissingMemory) {
  // Rows 1 and 3 have entries in column 2 only; row 2's is not a number.
  const std::int64_t start[] = {1, 2, 4, 5}, columns[] = {2, 1, 3, 2};
  const double values[] = {1, NAN, 5, 2};
  std::int64_t row_at[3];
  double scaling[6];
  // Rows 1 and 3 compete for column 2 and one of them loses; row 2 can still take column 3 by its
  // entry 5. That makes two.
  EXPECT_EQ(solver::match_rows<double>(std::int64_t{3}, start, columns, values, row_at, scaling), 2);
  std::sort(row_at, row_at + 3);
  // Even for a singular matrix row_at must be a permutation: the row that is left over goes to the
  // column that is left over.
  EXPECT_EQ(std::vector(row_at, row_at + 3), (std::vector<std::int64_t>{1, 2, 3}));
  // A factor that is not a number fails s > 0, so this also shows that NAN has not spread into the
  // scaling.
  EXPECT_TRUE(std::all_of(scaling, scaling + 6, [](double s) { return s > 0 && s < 1e300; }));

  int failures = 0;
  with_each_allocation_failing([&] {
    const auto found = solver::match_rows<double>(std::int64_t{3}, start, columns, values, row_at, scaling);
    EXPECT_TRUE(found == -1 || found == 2);
    failures += found == -1;
  });
  // Guards the loop itself: unless at least four calls ended for want of memory, the failures
  // would not have reached the work that is tested.
  EXPECT_GE(failures, 4);
}

// Rows that are left without a column look for one everywhere. Where one has been, the next ones needn't go: or else it takes a
// quarter of an hour.
TEST(Matching, LeavesOutEmptyColumnsAtOnce) {
  // 160000 rows. One column in five holds nothing but stored zeros, which count as no entry, so
  // 32000 rows stay without a column and 128000 is the right answer.
  matrix<double> a = make_matrix<double, std::int64_t>(grid_pattern(400, 400), 11).one_based();
  for (std::size_t p = 0; p < a.columns.size(); ++p)
    if (a.columns[p] % 5 == 0) a.values[p] = 0;
  std::vector<std::int64_t> row_at(a.n);
  std::vector<double> scaling(2 * a.n);
  EXPECT_EQ(solver::match_rows(a.n, a.row_start.data(), a.columns.data(), a.values.data(), row_at.data(), scaling.data()),
            a.n / 5 * 4);
}

// Each state follows from the one before and a force, which may act on the next step too, and costs a little less. Whoever
// looks for the cheapest one of all, again for each force, takes minutes.
TEST(Matching, NearlyEqualEntriesAreNotAllCompared) {
  // Unknowns stand in three blocks: steps + 1 states from 0, the forces from force on, and the
  // equations from step on, 300001 in all.
  constexpr std::int64_t steps = 100'000, force = steps + 1, step = force + steps;
  for (const bool acts_twice : {false, true}) {
    pattern rows(step + steps);
    // Only the states have a diagonal. Forces have entries with equations alone and use up all
    // 100000 of these, so in a full matching each state must stay on its own diagonal.
    for (std::int64_t k = 0; k <= steps; ++k) rows[k].push_back(k);
    for (std::int64_t k = 0; k < steps; ++k) {
      for (std::int64_t tied : {k, k + 1, force + k}) join(rows, step + k, tied);
      if (acts_twice && k > 0) join(rows, step + k, force + k - 1);
    }
    matrix<double> a = make_matrix<double, std::int64_t>(sorted(rows), -2).one_based();
    std::fill(a.values.begin(), a.values.end(), 1);
    // The first entry of a state's row in the upper triangle is its diagonal. It falls from 0.16
    // to about 7e-6 in steps of one part in 10000, so neighbours are nearly equal.
    for (std::int64_t k = 0; k <= steps; ++k) a.values[a.row_start[k] - 1] = 0.16 * std::exp(-10.0 * k / steps);
    std::vector<std::int64_t> partner(a.n);
    std::vector<double> scaling(a.n);
    EXPECT_EQ(solver::match_pairs(a.n, a.row_start.data(), a.columns.data(), a.values.data(), real_indefinite, partner.data(),
                                  scaling.data()),
              a.n);
  }
}

std::clock_t time_to_match(const matrix<double>& a) {
  std::vector<std::int64_t> row_at(a.n);
  std::vector<double> scaling(2 * a.n);
  // Processor time, which other programs on the machine disturb less than the time of day. The
  // vectors are made before the clock starts.
  const std::clock_t begin = std::clock();
  EXPECT_EQ(solver::match_rows(a.n, a.row_start.data(), a.columns.data(), a.values.data(), row_at.data(), scaling.data()), a.n);
  return std::clock() - begin;
}

// Each state follows from the three before, in units of its own. Searched in their order, the last rows would find free columns
// only at the other end: four times as many rows took 16 times as long.
TEST(Matching, LongRecursionsTakeLinearTime) {
  const auto time = [](std::int64_t n) {
    std::mt19937 engine(1);
    std::uniform_real_distribution<double> exponent(-10, 10);
    pattern rows(n);
    for (std::int64_t i = 0; i < n; ++i)
      for (std::int64_t j = std::max<std::int64_t>(i - 3, 0); j <= i; ++j) rows[i].push_back(j);
    // Lower triangular, so the diagonal is the one full matching. Yet after the first row it is
    // the smallest entry of each row, and a row's first choice is usually wrong.
    matrix<double> a = make_matrix<double, std::int64_t>(rows, 11).one_based();
    for (std::int64_t i = 0; i < n; ++i) {
      const double unit = std::exp2(exponent(engine));
      // Fills the row up to its last entry, which the end of the range leaves out; that one is the
      // diagonal and gets half as much.
      std::fill(&a.values[a.row_start[i] - 1], &a.values[a.row_start[i + 1] - 2], unit);
      a.values[a.row_start[i + 1] - 2] = unit / 2;
    }
    return time_to_match(a);
  };
  // Four times the rows should take about four times as long, and would take 16 times if the work
  // were quadratic. The limit of 10 lies between, with room for noise.
  EXPECT_LT(time(240'000), 10 * time(60'000));
}

// y' = z and z' = 10^6 y + 10^5 cos(3x) z, by parabolas that hold at two points of each interval. There four times as many took
// 16 times as long.
TEST(Matching, CollocationTakesLinearTime) {
  const auto time = [](std::int64_t intervals) {
    // Six coefficients for each interval and the two values at the far end. The rows agree: one
    // condition at the start, four equations and two joints for each interval, and one condition
    // at the end.
    matrix<double> a{11, 6 * intervals + 2, {1}, {}, {}};
    const auto add = [&](std::int64_t column, double value) { a.columns.push_back(column), a.values.push_back(value); };
    const auto end_row = [&] { a.row_start.push_back(std::ssize(a.columns) + 1); };
    add(1, 1), end_row();
    for (std::int64_t k = 0; k < intervals; ++k) {
      const std::int64_t y = 6 * k + 1, z = y + 1;  // the first of three coefficients, which take turns
      for (const double x : {0.21, 0.79}) {
        const double damping = 1e5 * std::cos(3 * (k + x) / intervals);
        // x runs from 0 to 1 within an interval of length 1 / intervals, hence the factor in the
        // slopes. The constant term has slope zero, which is stored as an entry.
        const double power[] = {1, x, x * x}, slope[] = {0, 1.0 * intervals, 2 * x * intervals};
        for (int c = 0; c < 3; ++c) add(y + 2 * c, slope[c]), add(z + 2 * c, -power[c]);
        end_row();
        for (int c = 0; c < 3; ++c) add(y + 2 * c, -1e6 * power[c]), add(z + 2 * c, slope[c] - damping * power[c]);
        end_row();
      }
      // At x = 1 a parabola is the sum of its three coefficients, and must equal the constant
      // coefficient of the next interval, six columns on.
      for (const std::int64_t first : {y, z}) {
        for (int c = 0; c < 3; ++c) add(first + 2 * c, 1);
        add(first + 6, -1), end_row();
      }
    }
    // Column n - 1 is y at the far end. With the first row, y is given at both ends and z at
    // neither.
    add(a.n - 1, 1), end_row();
    return time_to_match(a);
  };
  EXPECT_LT(time(32'000), 8 * time(8'000));
}

// Neighbours are tied more strongly than each atom to its place: whatever units rows and columns have, they are the best pairs.
// To find these takes about as long with units as without, not 15 times.
TEST(Matching, UnitsChangeNeitherPairsNorTheirTimeMuch) {
  std::mt19937 engine(1);
  std::uniform_real_distribution<double> place(-0.4, 0.4), exponent(-10, 10);
  matrix<double> a = make_matrix<double, std::int64_t>(grid_pattern(60, 1000), 11).one_based();
  const auto each_entry = [&](const auto& visit) {
    for (std::int64_t i = 0; i < a.n; ++i)
      for (std::int64_t p = a.row_start[i] - 1; p < a.row_start[i + 1] - 1; ++p) visit(i, a.columns[p] - 1, a.values[p]);
  };
  const auto time = [&] {
    // The search is run without match_rows around it, and costs are read before the clock starts,
    // so the time is that of the search alone.
    solver::cost_matrix<std::int64_t> costs;
    solver::assignment<std::int64_t> pairs(costs);
    EXPECT_TRUE(costs.read(a.n, a.row_start.data(), a.columns.data(), a.values.data(), false) && pairs.allocate());
    const std::clock_t begin = std::clock();
    EXPECT_EQ(pairs.run(), a.n);
    const std::clock_t end = std::clock();
    // A row on its own column would be alone. As ties are 1 in size and diagonals at most 0.4, the
    // best pairing has none.
    std::int64_t alone = 0;
    for (std::int64_t i = 0; i < a.n; ++i) alone += pairs.column_of(i) == i;
    EXPECT_EQ(alone, 0);
    return end - begin;
  };
  each_entry([&](std::int64_t i, std::int64_t j, double& value) { value = i == j ? place(engine) : -1; });
  const std::clock_t without_units = time();
  std::vector<double> unit(a.n);
  for (double& u : unit) u = std::exp2(exponent(engine));
  // A full matching takes one entry from each row, so units of rows multiply all products by the
  // same number and the best pairing stays the best. The same holds for columns.
  each_entry([&](std::int64_t i, std::int64_t, double& value) { value *= unit[i]; });
  EXPECT_LT(time(), 5 * without_units) << "units of rows";
  // The columns get the same units in another order, on top of those the rows already have.
  std::shuffle(unit.begin(), unit.end(), engine);
  each_entry([&](std::int64_t, std::int64_t j, double& value) { value *= unit[j]; });
  EXPECT_LT(time(), 5 * without_units) << "units of both";
}

}  // namespace
}  // namespace nuq::test
