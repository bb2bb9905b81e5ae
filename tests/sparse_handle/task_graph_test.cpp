/*
 * Checks how the rows of a sparse pattern are divided into tasks that threads can share while each
 * row still waits for those it needs. The tests build a `pattern`, hand its view to
 * `make_task_graph`, and look at the graph's stages and gain or walk it with a team.
 * `expect_order` does the walking, forward or backward, and counts rows that run too early or not
 * exactly once.
 */
#include <gtest/gtest.h>

#include <array>
#include <random>

#include "sparse_handle/solve/walk.hpp"
#include "support/switches.hpp"
#include "threading/team.hpp"

namespace nuq::test {
namespace {

struct pattern {
  explicit pattern(index_t rows) : columns_of(rows) {}

  square_pattern<int> view() {
    // Built anew by each call, and the result points into this object's vectors: it's valid until
    // the next call or the end of the pattern.
    starts.assign(1, 0);
    columns.clear();
    for (const auto& row : columns_of) {
      columns.insert(columns.end(), row.begin(), row.end());
      starts.push_back(static_cast<int>(columns.size()));
    }
    return {static_cast<index_t>(columns_of.size()), 0, starts.data(), starts.data() + 1, columns.data()};
  }
  void add(int row, int column) { columns_of[row].push_back(column); }
  void add_pair(int row, int column) { add(row, column), add(column, row); }

  std::vector<std::vector<int>> columns_of;
  std::vector<int> starts, columns;
};

// Points in lines and planes; each needs its neighbours, and on the way of `diagonals` also those between them.
pattern grid(int width, int height, int depth, bool diagonals) {
  pattern a(static_cast<index_t>(width) * height * depth);
  const auto number = [=](int x, int y, int z) { return x + width * (y + height * z); };
  // Each step leads to one neighbour and `add_pair` stores both directions, so no opposite steps
  // are listed. Without `diagonals` only the three steps along an axis have a sum below 2; (-1, 1,
  // 0) gives 1 + 1 = 2.
  for (int z = 0; z < depth; ++z)
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        for (const auto& [i, j, k] : {std::array{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}, {-1, 1, 0}, {0, 1, 1}, {0, -1, 1}})
          if ((diagonals || std::abs(i) + j * j + k < 2) && x + i >= 0 && x + i < width && y + j >= 0 && y + j < height &&
              z + k < depth)
            a.add_pair(number(x, y, z), number(x + i, y + j, z + k));
  return a;
}
TEST(TaskGraph, StagesAreWhatThreadsCanShare) {
  // The stages expected are the planes or, in flat grids, the lines: 30 for a depth of 30, 60 for
  // a height of 60. The gain has only a lower bound.
  const struct {
    const char* name;
    pattern a;
    index_t stages;
    double least_gain;
  } cases[] = {{"planes", grid(48, 48, 30, false), 30, 5},
               {"planes whose points need their diagonal neighbours too", grid(48, 48, 30, true), 30, 4},
               {"planes with lines that are no multiples of a block", grid(37, 60, 30, false), 30, 5},
               {"lines", grid(1000, 60, 1, false), 60, 4},
               {"lines that are no multiples of a block", grid(1001, 60, 1, true), 60, 3}};
  for (const auto& [name, a, stages, least_gain] : cases) {
    SCOPED_TRACE(name);
    // `view` fills the pattern's own vectors, which the constant cases don't allow.
    pattern copy = a;
    const task_graph<int> graph = make_task_graph(copy.view(), true);
    EXPECT_EQ(graph.stages, stages);
    EXPECT_GE(graph.gain, least_gain);
  }
  // In a single line each point needs the one before it, so threads have nothing to share.
  EXPECT_FALSE(make_task_graph(grid(5000, 1, 1, false).view(), true).pays());
}

// Each row looks at all the rows that it needs: they must be done.
void expect_order(pattern& a, bool symmetric, bool forward, int threads) {
  const index_t rows = static_cast<index_t>(a.columns_of.size());
  const task_graph<int> graph = make_task_graph(a.view(), symmetric);
  ASSERT_TRUE(graph);
  if (graph.stages == 0 && !graph.may_be_shared()) return;  // its rows need so many others that no walk would pay
  std::vector<std::atomic<int>> done(rows);
  std::atomic<int> early = 0;
  graph_walk<int> walk(graph, forward);
  run_team(threads, [&](int rank, int size) {
    walk.run(rank, size, [&](index_t block) {
      const range some = graph.rows(block);
      for (index_t k = 0; k < some.length; ++k) {
        // Rows of one block may need each other, so a backward walk also turns the order within
        // it: a block of rows 10 to 12 runs 12, 11, 10.
        const index_t row = forward ? some.start + k : some.end() - 1 - k;
        for (const int column : a.columns_of[row])
          if (forward ? column < row : column > row) early += done[column] != 1;
        // Counted after the row has looked at its needs, so that 1 means finished. The counters
        // are atomic because other threads read them meanwhile.
        ++done[row];
      }
    });
  });
  EXPECT_EQ(early, 0);
  for (const auto& times : done) ASSERT_EQ(times, 1);
}

TEST(TaskGraph, EveryRowRunsOnceAndAfterAllThatItNeeds) {
  std::mt19937 engine(1);
  for (int round = 0; round < 60; ++round) {
    // Every third round has entries anywhere, the others only near the diagonal. Every fifth round
    // has none at all, so its rows are independent.
    const int rows = 1 + static_cast<int>(engine() % 900), reach = round % 3 == 0 ? rows : 40;
    const bool symmetric = round % 2 == 0;
    pattern a(rows);
    for (int i = 0; i < rows * (round % 5); ++i) {
      const int row = static_cast<int>(engine() % rows), column = std::min<int>(rows - 1, row + engine() % reach);
      if (row == column) continue;
      if (symmetric)
        a.add_pair(row, column);
      else
        engine() % 2 ? a.add(row, column) : a.add(column, row);
    }
    for (const int threads : {1, 2, 3, 8})
      for (const bool forward : {true, false}) {
        SCOPED_TRACE(testing::Message() << "round " << round << ", " << threads << " threads, forward " << forward);
        expect_order(a, symmetric, forward, threads);
      }
  }
}

// Rows that need others all over the matrix, but only of other groups.
TEST(TaskGraph, WideLevelsAreShared) {
  // Row 2500 draws from columns 0 to 1999 and row 1500 from 0 to 999, so no row needs one of its
  // own thousand.
  constexpr int rows = 3000, group = rows / 3;
  std::mt19937 engine(1);
  pattern a(rows);
  for (int row = group; row < rows; ++row)
    for (int i = 0; i < 3; ++i) a.add_pair(row, static_cast<int>(engine() % (row / group * group)));
  // Checked first, since `expect_order` returns without a walk for a graph that has no stages and
  // can't be shared.
  EXPECT_TRUE(make_task_graph(a.view(), true).may_be_shared());
  for (const int threads : {1, 3, 8})
    for (const bool forward : {true, false}) expect_order(a, true, forward, threads);
}

}  // namespace
}  // namespace nuq::test
