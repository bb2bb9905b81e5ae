// The steps that prepare a pattern for the parallel analysis, against the same made of plain sets.

#include <set>

#include "direct_solver/analysis/record_routines.hpp"
#include "direct_solver/analysis/routines.hpp"
#include "direct_solver/matrices.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

using sets = std::vector<std::set<std::int64_t>>;

// Calls the one of two functions that fits the record's index width. The branch not taken is
// dropped at compile time, which it must be, as it would pass a record of the wrong type.
template <class I>
std::int32_t step(std::int32_t (*wide)(solver::solver_record<std::int64_t>*),
                  std::int32_t (*narrow)(solver::solver_record<std::int32_t>*), solver::solver_record<I>& record) {
  if constexpr (sizeof(I) == 8)
    return wide(&record);
  else
    return narrow(&record);
}
// The name is pasted behind both prefixes: nuq_pds_sp_ for 64-bit indices and nuq_pds_lp64_ for
// 32-bit ones.
#define NUQ_STEP(name, record) step(nuq_pds_sp_##name, nuq_pds_lp64_##name, record)

// Turns compressed lists into sets, which compare whatever way they were built. List i stands in
// members from start[i] to before start[i + 1], so start has one entry more than there are lists.
// A set would hide a repeated member and a wrong order, so both are checked on the arrays
// themselves.
template <class I>
sets as_sets(const solver::array<I>& start, const solver::array<I>& members) {
  sets lists(start.size() - 1);
  for (std::size_t i = 0; i < lists.size(); ++i) {
    lists[i].insert(members.begin() + start[i], members.begin() + start[i + 1]);
    EXPECT_EQ(std::ssize(lists[i]), start[i + 1] - start[i]) << "a member of list " << i << " is there twice";
    EXPECT_TRUE(std::is_sorted(members.begin() + start[i], members.begin() + start[i + 1]));
  }
  return lists;
}

// Rows in groups that are alike, some edges at random, and one row without neighbours.
pattern uneven_pattern(std::int64_t groups, bool symmetric) {
  // The fixed seed gives all teams and both index widths the same pattern.
  std::mt19937 engine(3);
  pattern rows = in_blocks(grid_pattern(groups, 5), [](auto v) { return 1 + v % 4; });
  const std::int64_t n = rows.size();
  for (std::int64_t k = 0; k < n / 2; ++k) {
    const std::int64_t i = engine() % n, j = engine() % n;
    rows[i].push_back(j);
    // Without this the edge is entered in row i alone, which makes a difference between the
    // pattern and its transpose.
    if (symmetric) rows[j].push_back(i);
  }
  // n is the number of this row itself, so it holds its diagonal and nothing else.
  rows.push_back({n});
  return sorted(rows);
}

// A solver record with its input, and the pattern that the steps should find in it. The record
// keeps pointers into start and columns, so this object must outlive its use and a copy would
// still point into the original.
template <class I>
struct analysis {
  solver::solver_record<I> record;
  std::vector<I> start{0}, columns;
  sets whole;  // the pattern and its transpose

  analysis(const pattern& rows, bool is_whole, int threads) : whole(rows.size()) {
    for (std::size_t i = 0; i < rows.size(); ++i) {
      for (std::int64_t j : rows[i]) {
        whole[i].insert(j);
        whole[j].insert(i);
        // While row i is read, start has i + 1 entries, so this keeps the columns from i on. A
        // symmetric pattern is thus handed over as its upper triangle, while `whole` gets both
        // halves.
        if (is_whole || j >= std::ssize(start) - 1) columns.push_back(static_cast<I>(j));
      }
      start.push_back(static_cast<I>(columns.size()));
    }
    auto& graph = record.rows_to_order;
    graph.threads = threads;
    graph.rows = static_cast<I>(rows.size());
    graph.is_whole = is_whole;
    // The pointers are taken after the loop, because push_back may move the arrays.
    graph.input_start = start.data();
    graph.input_columns = columns.data();
  }
};

// The steps' graphs have no edge from a node to itself, but the patterns hold their diagonals, so
// these go before the comparison.
sets without_loops(sets graph) {
  for (std::size_t i = 0; i < graph.size(); ++i) graph[i].erase(i);
  return graph;
}

template <class I>
class AnalysisSteps : public testing::Test {};
using widths = testing::Types<std::int32_t, std::int64_t>;
TYPED_TEST_SUITE(AnalysisSteps, widths);

TYPED_TEST(AnalysisSteps, MakeTheGraphAndTheOrderedPattern) {
  for (bool is_whole : {false, true}) {
    // Half a pattern can stand for symmetric rows only. Whole input is made unsymmetric, so that
    // the step has to add the transpose.
    const pattern rows = uneven_pattern(40, !is_whole);
    in_every_team([&] {
      analysis<TypeParam> a(rows, is_whole, nuq_serv_get_max_threads());
      auto& state = a.record.rows_to_order;
      ASSERT_EQ(NUQ_STEP(pds_create_pattern_for_metis_omp, a.record), 0);
      EXPECT_EQ(as_sets(state.graph.start, state.graph.nodes), without_loops(a.whole));

      const TypeParam n = state.rows;
      ASSERT_TRUE(state.row_at.allocate(n, a.record.memory));
      // A rotation takes the place of a real ordering: 9 rows would come as 3, 4, 5, 6, 7, 8, 0,
      // 1, 2. No row keeps its place, so a step that ignores row_at can't pass.
      for (TypeParam i = 0; i < n; ++i) state.row_at[i] = (i + n / 3) % n;
      ASSERT_EQ(NUQ_STEP(pds_create_full_ja_omp, a.record), 0);
      std::vector<TypeParam> expected;
      for (TypeParam row : state.row_at) {
        // Whole input keeps its rows as they are given, and half input has each row completed from
        // both triangles. Just the order of the rows changes: the columns in them keep their input
        // numbers.
        if (is_whole)
          expected.insert(expected.end(), rows[row].begin(), rows[row].end());
        else
          expected.insert(expected.end(), a.whole[row].begin(), a.whole[row].end());
      }
      EXPECT_TRUE(std::equal(expected.begin(), expected.end(), state.ordered_columns.begin(), state.ordered_columns.end()));
    });
  }
}

TYPED_TEST(AnalysisSteps, GatherSimilarRows) {
  const pattern path = grid_pattern(3, 1), triangle = dense_pattern(3);
  // Rows 0 to 3 all meet, 4 and 5 form a pair, and 6 and 7 have no neighbours. The lower halves
  // written here are dropped by `analysis`, which is told that the input isn't whole.
  const pattern pairs{{0, 1, 2, 3}, {0, 1, 2, 3}, {0, 1, 2, 3}, {0, 1, 2, 3}, {4, 5}, {4, 5}, {6}, {7}};
  using list = std::vector<std::int64_t>;
  const struct {
    const char* name;
    const pattern& rows;
    int similarity;
    bool schur_complement;
    // The first row of each block, then the number of rows as the end: {0, 3} is one block of
    // three rows, and {0, 1, 2, 3} are three blocks of one.
    list first_rows;
  } cases[] = {
      {"neighbours share two of three", path, -50, false, {0, 3}},
      {"lists of different lengths", path, -60, false, {0, 1, 2, 3}},
      {"equal neighbourhoods", triangle, -100, false, {0, 3}},
      {"any two rows", path, 0, false, {0, 3}},
      {"rows without neighbours share a block", pairs, -90, false, {0, 4, 6, 8}},
      {"row 1 stands alone", pairs, -90, true, {0, 1, 2, 4, 6, 8}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    in_every_team([&] {
      analysis<TypeParam> a(c.rows, false, nuq_serv_get_max_threads());
      auto& state = a.record.rows_to_order;
      a.record.parameters[solver::parameter::row_similarity] = c.similarity;
      a.record.parameters[solver::parameter::schur_complement] = c.schur_complement;
      ASSERT_TRUE(state.stands_alone.allocate(state.rows, a.record.memory, 0));
      // The mark is set in all cases but counts just with schur_complement: equal neighbourhoods
      // still expects row 1 to be joined. In the last case it also parts row 0 from 2 and 3, which
      // are like it, because a block is a run of consecutive rows.
      state.stands_alone[1] = 1;
      ASSERT_EQ(NUQ_STEP(pds_create_pattern_for_metis_omp, a.record), 0);
      ASSERT_EQ(NUQ_STEP(pds_create_vbsr_omp, a.record), 0);
      EXPECT_EQ(list(state.block_start.begin(), state.block_start.end()), c.first_rows);
    });
  }
}

TYPED_TEST(AnalysisSteps, JoinBlocksWhereTheirRowsAreJoined) {
  for (bool is_whole : {false, true}) {
    const pattern rows = uneven_pattern(60, !is_whole);
    in_every_team([&] {
      analysis<TypeParam> a(rows, is_whole, nuq_serv_get_max_threads());
      auto& state = a.record.rows_to_order;
      a.record.parameters[solver::parameter::row_similarity] = -70;
      ASSERT_EQ(NUQ_STEP(pds_create_pattern_for_metis_omp, a.record), 0);
      for (int call = 0; call < 2; ++call) ASSERT_EQ(NUQ_STEP(pds_create_vbsr_omp, a.record), 0);  // blocks stay as they are
      // The step has replaced the graph of the rows by that of the blocks, so its count is now the
      // number of blocks.
      const TypeParam blocks = state.graph.count;
      // These bounds keep the comparison from being empty: some rows must have been joined, but
      // not so many that few blocks remain.
      ASSERT_GT(blocks, 60);
      ASSERT_LT(blocks, static_cast<TypeParam>(rows.size()));
      sets joined(blocks), input(blocks);
      for (std::size_t i = 0; i < rows.size(); ++i) {
        const TypeParam block = state.block_of_row[i];
        ASSERT_GE(static_cast<TypeParam>(i), state.block_start[block]);
        ASSERT_LT(static_cast<TypeParam>(i), state.block_start[block + 1]);
        // One tie between two rows is enough to join their blocks. `joined` takes ties from both
        // directions, while `input` takes the entries as they were given, and so keeps their
        // direction and the blocks on the diagonal.
        for (std::int64_t j : a.whole[i]) joined[block].insert(state.block_of_row[j]);
        for (std::int64_t j : rows[i]) input[block].insert(state.block_of_row[j]);
      }
      EXPECT_EQ(as_sets(state.graph.start, state.graph.nodes), without_loops(joined));
      if (is_whole) EXPECT_EQ(as_sets(state.input_block_start, state.input_block_columns), input);
    });
  }
}

TYPED_TEST(AnalysisSteps, CountTheFactorsNonzeros) {
  const pattern rows = uneven_pattern(30, true);
  in_every_team([&] {
    analysis<TypeParam> a(rows, false, nuq_serv_get_max_threads());
    auto& state = a.record.rows_to_order;
    ASSERT_EQ(NUQ_STEP(pds_create_pattern_for_metis_omp, a.record), 0);
    const TypeParam n = state.rows;
    // The step counts from an elimination order and its tree, which the test makes itself here.
    for (auto* numbers : {&state.node_at, &state.place_of, &state.parent}) ASSERT_TRUE(numbers->allocate(n, a.record.memory));
    sets below(n);  // by places
    for (TypeParam place = 0; place < n; ++place) {
      // The order is reversed, so that the last row goes first: of 5 rows, row 4 gets place 0 and
      // row 1 place 3.
      state.node_at[place] = n - 1 - place;
      state.place_of[n - 1 - place] = place;
      // Column j has place n - 1 - j, so just the neighbours that are eliminated later go into the
      // set.
      for (std::int64_t j : a.whole[n - 1 - place])
        if (n - 1 - j > place) below[place].insert(n - 1 - j);
    }
    // Elimination done with sets: the first nonzero below the diagonal is the parent, and the
    // others pass to the parent's column. {3, 5, 6} gives parent 3, which then has 5 and 6 as
    // well. Going upwards matters, since a column is complete once all before it have passed
    // theirs on. A column with nothing below it is a root and has parent n.
    for (TypeParam j = 0; j < n; ++j) {
      state.parent[j] = below[j].empty() ? n : static_cast<TypeParam>(*below[j].begin());
      if (!below[j].empty()) below[state.parent[j]].insert(std::next(below[j].begin()), below[j].end());
    }
    ASSERT_EQ(NUQ_STEP(pds_nnz_count_omp, a.record), 0);
    // The counts include the diagonal, which the sets leave out.
    for (TypeParam j = 0; j < n; ++j) ASSERT_EQ(state.column_counts[j], std::ssize(below[j]) + 1) << "column " << j;
  });
}

TYPED_TEST(AnalysisSteps, LeaveTheRecordAsItWasWithoutMemory) {
  // Taken before there is any record, so that the last line can tell whether all of them gave
  // their memory back.
  const std::int64_t blocks = controls().allocations;
  for (bool is_whole : {false, true}) {
    analysis<TypeParam> a(uneven_pattern(400, !is_whole), is_whole, 2);  // small arrays have a block in common
    auto& state = a.record.rows_to_order;
    int failures = 0;
    // Rounds in which the routine succeeds are passed over. After a failure the record must use as
    // much memory as before the call, and what the step was to change must be as it was.
    const auto run = [&](auto routine, const auto& unchanged) {
      with_each_allocation_failing([&] {
        const std::int64_t now = a.record.memory.now;
        if (routine() == 0) return;
        ++failures;
        EXPECT_EQ(a.record.memory.now, now);
        EXPECT_TRUE(unchanged());
      });
    };
    run([&] { return NUQ_STEP(pds_create_pattern_for_metis_omp, a.record); }, [&] { return !state.graph.start; });
    // Once there are blocks, further rounds count as successes and leave them alone. Until then a
    // failed attempt must have kept the graph, or the next one would have nothing to start from.
    run([&] { return state.block_start ? 0 : NUQ_STEP(pds_create_vbsr_omp, a.record); }, [&] { return !!state.graph.nodes; });
    // Without this the test would pass if no allocation ever failed.
    EXPECT_GT(failures, 12);
  }
  EXPECT_EQ(controls().allocations, blocks);
}

}  // namespace
}  // namespace nuq::test
