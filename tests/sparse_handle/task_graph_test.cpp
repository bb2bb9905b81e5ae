#include <gtest/gtest.h>

#include <random>

#include "sparse_handle/solve/walk.hpp"
#include "support/switches.hpp"
#include "threading/team.hpp"

namespace nuq::test {
namespace {

struct pattern {
  explicit pattern(index_t rows) : columns_of(rows) {}

  square_pattern<int> view() {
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

// Six blocks of 8 rows, which need each other as 0-1, 0-4, 1-4, 2-3, 3-4 and 4-5. Block 2 could run before block 1 is done, so
// that it opens a colour; the only edge that is left says that block 4 waits for block 1, which runs after block 0.
TEST(TaskGraph, ColoursAreRunsOfBlocksWithOneEdgeForAll) {
  pattern a(48);
  const int pairs[][2] = {{0, 1}, {0, 4}, {1, 4}, {2, 3}, {3, 4}, {4, 5}};
  for (const auto& pair : pairs) a.add_pair(pair[0] * 8 + 7, pair[1] * 8 + 7);
  const task_graph<int> graph = make_task_graph(a.view(), true, {8, 1000});
  ASSERT_EQ(graph.blocks, 6);
  ASSERT_EQ(graph.colors, 2);
  EXPECT_EQ(graph.length[0], 2);
  EXPECT_EQ(graph.first_block[1], 2);
  ASSERT_EQ(graph.edges(), 1);
  EXPECT_EQ(graph.after.of(1).length, 1);
  EXPECT_EQ(graph.after.list[0], 4);
}

// Each row looks at all the rows that it needs: they must be done.
void expect_order(pattern& a, bool symmetric, bool forward, int threads) {
  const index_t rows = static_cast<index_t>(a.columns_of.size());
  const task_graph<int> graph = make_task_graph(a.view(), symmetric);
  std::vector<std::atomic<int>> done(rows);
  std::atomic<int> early = 0;
  graph_walk<int> walk(graph, forward);
  run_team(threads, [&](int rank, int size) {
    walk.run(rank, size, [&](index_t block) {
      const range some = graph.rows(block);
      for (index_t k = 0; k < some.length; ++k) {
        const index_t row = forward ? some.start + k : some.end() - 1 - k;
        for (const int column : a.columns_of[row])
          if (forward ? column < row : column > row) early += done[column] != 1;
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

}  // namespace
}  // namespace nuq::test
