// What the analysis promises to all later phases, and what becomes of bad input.

#include <numeric>

#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "platform/core/solver/analysis/graph.hpp"
#include "platform/core/solver/analysis/separator_tree.hpp"
#include "platform/core/solver/ordering/approximate_degree.hpp"
#include "support/switches.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

using wide = std::int64_t;
using record = solver::solver_record<wide>;

// The range of the dissection in which a supernode stands: its level and first thread, threads counting leaves from the right.
struct node {
  wide thread, level;
};

// Looks from the leaves upwards. At each level the ranges start at multiples of 2^level, so 8
// leaves have ranges at threads 0, 2, 4 and 6 on level 1. A range whose first is behind its last
// holds nothing, and a supernode in no range gives -1 twice.
node find(const record& r, wide supernode) {
  const solver::tree_table<wide> tree = r.dissection();
  for (wide level = 0; level < solver::tree_levels(tree.leaves); ++level) {
    for (wide thread = 0; thread < tree.leaves; thread += wide{1} << level) {
      const auto range = solver::range_of_group(tree, thread, level);
      if (range.first <= supernode && supernode <= range.last) return {thread, level};
    }
  }
  return {-1, -1};
}

// Rows below a panel belong to its range or those above.
void expect_ranges_to_hold(const record& r, wide panel_width) {
  // One past the last supernode until a separator is met, so that without separators the last
  // check has nothing to look at.
  wide separators = r.supernode_count + 1;
  // Supernodes, columns and rows count from 1 and the arrays from 0: supernode s has the columns
  // from first_column[s - 1] to before first_column[s].
  for (wide s = 1; s <= r.supernode_count; ++s) {
    const node own = find(r, s);
    ASSERT_GE(own.level, 0) << "supernode " << s << " is in no range";
    if (own.level > 0) separators = std::min(separators, s);
    EXPECT_LE(r.first_column[s] - r.first_column[s - 1], panel_width);
    const wide columns = r.first_column[s] - r.first_column[s - 1];
    for (wide i = r.row_start[s - 1] - 1; i < r.row_start[s] - 1; ++i) {
      const wide place = i - (r.row_start[s - 1] - 1);
      // The rows of a panel begin with its own columns, without a gap. Those below must rise,
      // which also rules out repeated rows.
      if (place < columns)
        ASSERT_EQ(r.rows[i], r.first_column[s - 1] + place);
      else
        ASSERT_GT(r.rows[i], r.rows[i - 1]);
      const node other = find(r, r.column_supernode[r.rows[i] - 1]);
      ASSERT_GE(other.level, own.level);
      // Shifted by a level, a thread gives the number of its group there. A supernode of thread 5
      // may have rows in the range of thread 4 on level 2, as both give 1, but not in that of
      // thread 0.
      ASSERT_EQ(other.thread >> other.level, own.thread >> other.level) << "not above";
    }
  }
  for (wide s = separators; s <= r.supernode_count; ++s) EXPECT_GT(find(r, s).level, 0) << "a leaf behind separators";
  // The same ranges once more, as each thread reads them on its way up.
  const wide* ways = r.tree.data() + solver::tree_table<wide>::by_thread;
  const wide levels = solver::tree_levels(r.part_count);
  // Each thread has a pair of first and last for each level, from its leaf upwards. thread >>
  // level << level is the first thread of its group: thread 5 reads the range of 4 on levels 1 and
  // 2. With 4 levels its pair for level 2 starts at 2 * (4 * 5 + 2) = 44.
  for (wide thread = 0; thread < r.part_count; ++thread) {
    for (wide level = 0; level < levels; ++level) {
      const auto range = solver::range_of_group(r.dissection(), thread >> level << level, level);
      EXPECT_EQ(ways[2 * (levels * thread + level)], range.first);
      EXPECT_EQ(ways[2 * (levels * thread + level) + 1], range.last);
    }
  }
}

TEST(Analysis, DissectionsHaveRanges) {
  // The leaves come from leaf_domains and not from the team, so one thread can make all eight.
  with_threads one(1);
  for (const pattern_case& c : patterns()) {
    for (int leaves : {1, 2, 8}) {
      SCOPED_TRACE(testing::Message() << c.name << ", " << leaves << " leaves");
      const stored_matrix<double, wide> a(c.make(), 11, storage::scalar);
      record r;
      const solver::matrix_pattern<wide> matrix = a.pattern_view();
      ASSERT_EQ(solver::analyse(r, matrix, {.leaf_domains = leaves, .panel_width = 16}), 0);
      ASSERT_EQ(r.part_count, leaves);
      expect_ranges_to_hold(r, 16);
    }
  }
}

// Eliminating it as it is numbered adds no nonzero, but its chains don't stand in one run each.
pattern chains_in_turns(wide chains, wide length) {
  // Neighbours in a chain are `chains` rows apart: with 3 chains, rows 1, 4 and 7 follow each
  // other.
  pattern rows = diagonal_pattern(chains * length);
  for (wide i = 0; i + chains < chains * length; ++i) join(rows, i, i + chains);
  // Ties the last rows of the chains to each other, so that the pattern is in one piece. Of 3
  // chains with 3 rows each, these are 6, 7 and 8.
  for (wide i = chains * (length - 1); i + 1 < chains * length; ++i) join(rows, i, i + 1);
  return sorted(rows);
}

TEST(Analysis, MinimumDegreeLeavesWorkForAllThreads) {
  const struct {
    const char* name;
    pattern rows;
    wide most_above;  // columns behind the leaves
  } cases[] = {{"subtrees of a flat grid", grid_pattern(60, 50), 400},
               {"pieces of a chain", grid_pattern(400, 2), 40},
               {"short chain", grid_pattern(60, 1), 10},
               {"chains in turns", chains_in_turns(50, 60), 150}};
  for (const auto& c : cases) {
    for (bool has_last_rows : {false, true}) {
      SCOPED_TRACE(testing::Message() << c.name << ", last rows: " << has_last_rows);
      const stored_matrix<double, wide> a(c.rows, 2, storage::scalar);
      std::vector<wide> marks(a.order);
      // One row at the very front and one in the middle have to come last, which takes them out of
      // the leaves where they would otherwise stand.
      marks[0] = marks[a.order / 2] = 1;
      solver::matrix_pattern<wide> matrix = a.pattern_view();
      if (has_last_rows) matrix.last = marks.data();
      record r;
      ASSERT_EQ(solver::analyse(r, matrix, {.panel_width = 16, .tries_minimum_degree = true}), 0);
      ASSERT_EQ(r.part_count, 8);
      expect_ranges_to_hold(r, 16);
      wide largest = 0;
      for (wide leaf = 0; leaf < 8; ++leaf) {
        const wide first = r.dissection().first(leaf), last = r.dissection().last(leaf);
        // first_column[last] is the column behind the leaf, so the difference is its number of
        // columns. A leaf may be empty, and then there is nothing to measure.
        if (first <= last) largest = std::max(largest, r.first_column[last] - r.first_column[first - 1]);
      }
      // An even share would be an eighth of the columns, so a leaf may have up to about twice
      // that.
      EXPECT_LT(largest, a.order / 4);
      // first(8) is the range that follows the eight leaves, and order + 1 lies one past the last
      // column, so this counts all columns from the first separator on.
      EXPECT_LT(a.order + 1 - r.first_column[r.dissection().first(8) - 1], c.most_above);
      EXPECT_EQ(factor_all(r, a.values.data(), 1), 0);
    }
  }
}

// Optimal control by collocation: place, speed and their multipliers at each step, and the slopes of all four at two points
// between. Minimum degree takes most slopes before the chain that they hang on.
TEST(Analysis, CutsNoChainWhosePiecesManyRowsTieTogether) {
  // A step has 12 unknowns: 0 to 3 are its four values, 4 to 7 and 8 to 11 their slopes at the two
  // points. 12 to 15 are the values of the next step, and the last step needs four more for these.
  constexpr wide steps = 500, depends_on[] = {1, 3, 2, 2};
  pattern rows = diagonal_pattern(12 * steps + 4);
  const auto tie = [&](wide row, wide column) {
    // The diagonal is in the pattern already.
    if (row != column) join(rows, row, column);
  };
  for (wide first = 0; first < 12 * steps; first += 12) {
    for (wide i = 0; i < 4; ++i) {
      for (const wide slope : {4, 8}) {
        // The equations stand two rows before the slopes that they define: rows 2 to 5 for columns
        // 4 to 7, and 6 to 9 for 8 to 11.
        tie(first + slope - 2 + i, first + slope + i);
        // Slope i needs the value depends_on[i] at its point, which is made of the value at the
        // start of the step and of both slopes of that value.
        for (const wide part : {0, 4, 8}) tie(first + slope - 2 + i, first + part + depends_on[i]);
      }
      // These equations carry the values over to the next step: the old value, both slopes and the
      // new value at 12 + i, for each of the four.
      for (const wide part : {0, 4, 8, 12}) tie(first + 10 + i, first + part + i);
    }
  }
  const stored_matrix<double, wide> a(sorted(rows), 2, storage::scalar);
  record r;
  ASSERT_EQ(solver::analyse(r, a.pattern_view(), {.tries_minimum_degree = true}), 0);
  // The values stored per row show the fill. Separators that many rows tie together would become
  // large and full, and push it up.
  EXPECT_LT(r.value_count, 30 * a.order);
}

pattern band_with_far_entries(wide rows) {
  pattern a = diagonal_pattern(rows);
  for (wide i = 0; i + 4 < rows; ++i)
    for (wide k = 1; k <= 4; ++k) join(a, i, i + k);
  // Ties every eighth row to one far away: of 20,000 rows, row 8 goes with 63352 % 20000 = 3352.
  for (wide i = 0; i < rows; i += 8) join(a, i, i * 7919 % rows);
  return sorted(a);
}

// A chain, with `count` rows that have `length` entries anywhere, or as many rows that all meet.
pattern chain_with_long_rows(wide rows, wide count, wide length) {
  pattern a = diagonal_pattern(rows);
  for (wide i = 0; i + 1 < rows; ++i) join(a, i, i + 1);
  // With count equal to length, k runs over the same rows as i, which makes them one full block.
  // Otherwise the entries are scattered: of 3000 rows, row 0 gets 7919 % 3000 = 1919 for k = 1.
  for (wide i = 0; i < count; ++i)
    for (wide k = 1; k < length; ++k) join(a, i, count == length ? k : (i + k * 7919) % rows);
  return sorted(a);
}

// Long rows that are alike in sixes, as the unknowns of a camera are: each point behind them is seen by four.
pattern points_and_cameras() {
  // 20 cameras with 6 unknowns each, then 900 points.
  pattern a = diagonal_pattern(1020);
  for (wide i = 0; i < 120; ++i) {
    const wide camera = i / 6;
    for (wide k = 6 * camera; k < i; ++k) join(a, i, k);
    // The six rows of a camera see the same 180 points, and the next camera starts 45 further on.
    // 180 / 45 = 4 cameras thus see each point, also where the numbers wrap around at 900.
    for (wide k = 0; k < 180; ++k) join(a, i, 120 + (45 * camera + k) % 900);
  }
  return sorted(a);
}

// Each row has ties to some before it, the more the earlier these stand.
pattern network_with_hubs(wide rows, int ties) {
  std::mt19937 engine(1);
  std::uniform_real_distribution<double> part(0, 1);
  pattern a = diagonal_pattern(rows);
  // Squaring a number between 0 and 1 draws it towards 0: about half of the ties of row 400 go to
  // rows before 100.
  for (wide i = 1; i < rows; ++i)
    for (int tie = 0; tie < ties; ++tie) join(a, i, static_cast<wide>(std::pow(part(engine), 2) * static_cast<double>(i)));
  return sorted(a);
}

TEST(Analysis, MinimumDegreeLeavesHeavyFactorsToTheDissection) {
  const struct {
    const char* name;
    pattern rows;
    // What order_by_degree has to answer: true where its own order is good enough, and false where
    // it leaves the matrix to the dissection.
    bool is_light;
  } cases[] = {{"flat", grid_pattern(150, 150), true},
               {"in space", grid_pattern(22, 22, 22), false},
               {"in space, told by a part", grid_pattern(28, 28, 28), false},
               {"tied up by far entries", band_with_far_entries(20'000), false},
               {"long rows, looked through often", chain_with_long_rows(3000, 40, 400), false},
               {"long rows that are alike", points_and_cameras(), true},
               {"long rows that meet", chain_with_long_rows(3000, 400, 400), true},
               {"full", dense_pattern(400), true},
               {"hubs, which end in a full part", network_with_hubs(1500, 6), true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const stored_matrix<double, wide> a(c.rows, 2, storage::scalar);
    const solver::matrix_pattern<wide> matrix = a.pattern_view();
    solver::memory_use memory;
    solver::row_groups<wide> groups;
    solver::symmetric_graph<wide> graph;
    // The ordering works on groups of rows and not on single ones, so groups and graph are made
    // first, in this order. There can't be more groups than rows, so arrays of a.order entries are
    // long enough below.
    ASSERT_TRUE(groups.read(matrix, memory));
    ASSERT_EQ(graph.build(matrix, groups, nullptr, memory), 0);
    std::vector<wide> node_at(a.order), place_of(a.order);
    EXPECT_EQ(solver::ordering::order_by_degree(graph.count, graph.start.data(), graph.neighbours.data(), node_at.data(),
                                                place_of.data()),
              c.is_light);
  }
}

TEST(Analysis, IsTheSameForAllThreads) {
  for (int kind : {2, 11}) {
    const stored_matrix<double, wide> a(grid_pattern(9, 10, 11), kind, storage::scalar);
    solver::matrix_pattern<wide> matrix = a.pattern_view();
    matrix.kind = static_cast<solver::matrix_kind>(kind);
    record alone;
    {
      // The braces end the limit to one thread before the teams run.
      const with_threads one(1);
      ASSERT_EQ(solver::analyse(alone, matrix, {}), 0);
    }
    in_every_team([&] {
      record r;
      ASSERT_EQ(solver::analyse(r, matrix, {}), 0);
      const auto expect_same = [](const auto& ours, const auto& expected) {
        EXPECT_TRUE(std::equal(ours.begin(), ours.end(), expected.begin(), expected.end()));
      };
      // Besides the pattern, the maps for the values must agree, or the factors could depend on
      // the number of threads even with the same order.
      expect_same(r.rows, alone.rows);
      expect_same(r.column_start, alone.column_start);
      expect_same(r.map_source, alone.map_source);
      expect_same(r.map_target, alone.map_target);
      expect_same(r.u_map_target, alone.u_map_target);
    });
  }
}

TEST(Analysis, MarkedRowsComeLast) {
  const stored_matrix<double, wide> a(grid_pattern(12, 11), 2, storage::scalar);
  std::vector<wide> marks(a.order);
  for (wide row : {0, 7, 50, 131}) marks[row] = 1;
  record r;
  solver::matrix_pattern<wide> matrix = a.pattern_view();
  matrix.last = marks.data();
  ASSERT_EQ(solver::analyse(r, matrix, {.leaf_domains = 4}), 0);
  // permutation[place] is the row at that place, counted from 1. The four marked rows must fill
  // the last four places, in whatever order.
  for (wide place = 0; place < a.order; ++place) EXPECT_EQ(marks[r.permutation[place] - 1], place >= a.order - 4);
  // Of 132 columns the last four begin with 129, counted from 1. A supernode must start just
  // there, so that no panel mixes marked and other rows.
  EXPECT_EQ(r.first_column[r.column_supernode[a.order - 4] - 1], a.order - 3) << "they have panels of their own";
  EXPECT_EQ(factor_all(r, a.values.data(), 1), 0);
}

// A positive definite part and 40 constraints on it.
TEST(Factor, CountsSignsOfEigenvalues) {
  stored_matrix<double, wide> a(saddle_point_pattern(15, 12, 40), 2, storage::scalar);
  solver::matrix_pattern<wide> matrix = a.pattern_view();
  matrix.kind = solver::matrix_kind::real_indefinite;
  for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
    record r;
    ASSERT_EQ(analyse_scaled(r, matrix, a.values.data(), {}), 0);
    ASSERT_EQ(factor_all(r, a.values.data(), pivoting), 0);
    // The grid has 15 * 12 = 180 rows, and each of the 40 constraints adds a negative eigenvalue.
    // By Sylvester's law of inertia the signs of the pivots count those of the eigenvalues, so
    // both kinds of pivoting must find the same.
    EXPECT_EQ(r.factored.positive, 180);
    EXPECT_EQ(r.factored.negative, 40);
    EXPECT_EQ(r.factored.replaced_pivots, 0);
  }
}

TEST(Factor, TellsWhichColumnIsNotPositive) {
  for (wide wrong : {1, 77, 221}) {
    stored_matrix<double, wide> a(grid_pattern(17, 13), 2, storage::scalar);
    // The upper triangle is stored, so a row starts with its diagonal. The NaN is a case of its
    // own: it isn't <= 0 either, so a check written that way would let it through.
    a.values[a.start[wrong - 1] - 1] = wrong == 77 ? std::numeric_limits<double>::quiet_NaN() : -1;  // its diagonal
    record r;
    const solver::matrix_pattern<wide> matrix = a.pattern_view();
    ASSERT_EQ(solver::analyse(r, matrix, {}), 0);
    // The answer is the column in the caller's numbering, not the place that the analysis gave it.
    // 221 is the last of the 17 * 13.
    EXPECT_EQ(factor_all(r, a.values.data(), 1), wrong);
  }
}

TEST(Factor, ReplacesPivotsOfSingularMatrices) {
  for (int kind : {-2, 11}) {
    stored_matrix<double, wide> a(dense_pattern(30), kind, storage::scalar);
    std::fill(a.values.begin(), a.values.end(), 1);  // rank 1
    for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
      record r;
      const solver::matrix_pattern<wide> matrix = a.pattern_view();
      ASSERT_EQ(solver::analyse(r, matrix, {}), 0);
      EXPECT_EQ(factor_all(r, a.values.data(), pivoting), 0);
      // The first pivot takes away all there is: 1 - 1 * 1 / 1 leaves exact zeros, so each of the
      // other 29 pivots has to be replaced, and the call still succeeds.
      EXPECT_EQ(r.factored.replaced_pivots, 29);
    }
  }
}

TEST(Analysis, RefusesBadInput) {
  // Three rows, counted from 1. With the proper starts, rows 2 and 3 both hold just column 2 and
  // nothing is in column 3: no such matrix can be inverted, but the pattern is well formed.
  const wide start[] = {1, 3, 4, 5}, falling[] = {1, 4, 3, 5}, columns[] = {1, 2, 2, 2}, outside[] = {1, 2, 4, 3},
             zero[] = {0, 2, 2, 3};
  const double values[] = {1, 1, 1, 1};
  const struct {
    const char* name;
    const wide *start, *columns;
    int error;
  } cases[] = {{"row starts fall", falling, columns, solver::status::invalid},
               {"column beyond the last", start, outside, solver::status::invalid},
               {"column 0", start, zero, solver::status::invalid},
               {"singular, but no bad input", start, columns, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    record plain, scaled;
    const solver::matrix_pattern<wide> matrix{solver::matrix_kind::real_unsymmetric, 3, c.start, c.columns};
    // The analysis with values and the one without must give the same answer, as both read the
    // pattern.
    EXPECT_EQ(solver::analyse(plain, matrix, {}), c.error);
    EXPECT_EQ(analyse_scaled(scaled, matrix, values, {}), c.error);
  }
}

TEST(Analysis, BearsNoMatrixAtAll) {
  // The starts have one entry more than there are rows, so even an empty matrix needs this one.
  // Columns and values may be null, as there are none to read.
  const wide start[] = {1};
  record r;
  const solver::matrix_pattern<wide> matrix{solver::matrix_kind::real_positive, 0, start, nullptr};
  EXPECT_EQ(solver::analyse(r, matrix, {}), 0);
  EXPECT_EQ(factor_all<double>(r, nullptr, 1), 0);
}

TEST(Analysis, SurvivesEveryFailedAllocation) {
  // With one thread the allocations come in the same order each time, so each of them can have its
  // turn to fail.
  with_threads one(1);
  const stored_matrix<double, wide> a(grid_pattern(20, 20), 11, storage::scalar);
  const solver::matrix_pattern<wide> matrix = a.pattern_view();
  const auto solve = [&] {
    // The record dies with each call, so that the allocations can be compared with those before.
    record r;
    const int error = analyse_scaled(r, matrix, a.values.data(), {.leaf_domains = 2});
    if (error != 0) return error;
    // The analysis needs more memory while it works than it leaves in the record, and the counts
    // must show both.
    EXPECT_GT(r.memory.peak, r.memory.now);
    return static_cast<int>(factor_all(r, a.values.data(), 1));
  };
  ASSERT_EQ(solve(), 0);  // what stays for later calls is there now
  const std::int64_t before = controls().allocations;
  int failures = 0;
  with_each_allocation_failing([&] {
    const int error = solve();
    // fail_allocation is at 0 or below once the chosen allocation was reached, and then the error
    // must come through. In a round that asks for fewer allocations nothing fails, and the solve
    // has to succeed.
    EXPECT_EQ(error, controls().fail_allocation <= 0 ? solver::status::out_of_memory : 0);
    EXPECT_EQ(controls().allocations, before);
    failures += error != 0;
  });
  // Shows that the failures were really met, in many different places.
  EXPECT_GT(failures, 50);
}

}  // namespace
}  // namespace nuq::test
