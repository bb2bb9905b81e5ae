/*
 * Tests the order in which `level_walk` runs the rows of a triangular solve. Patterns are drawn at
 * random or written by hand, `make_levels` turns a view of them into levels, and a team of threads
 * walks these while each row checks that the rows it needs are done. A last test looks at the
 * level and piece counts for the two extremes, a chain and rows without any entries.
 */
#include "sparse_handle/solve/levels.hpp"

#include <gtest/gtest.h>

#include <random>

#include "support/switches.hpp"
#include "threading/team.hpp"

namespace nuq::test {
namespace {

struct pattern {
  // Entries anywhere: those of the other triangle must not count.
  pattern(int rows, int entries, int reach, std::mt19937& engine) {
    // Entries are collected by row first, as they are drawn in no order. Within a row they stay
    // unsorted and may repeat. Columns beyond the edge are moved onto it: with reach 3, row 1
    // draws from -2 to 4 and ends up in 0 to 4.
    std::vector<std::vector<int>> lines(rows);
    for (int i = 0; i < entries; ++i) {
      const int row = static_cast<int>(engine() % rows);
      lines[row].push_back(std::clamp<int>(row - reach + static_cast<int>(engine() % (2 * reach + 1)), 0, rows - 1));
    }
    for (const auto& line : lines) {
      indices.insert(indices.end(), line.begin(), line.end());
      starts.push_back(static_cast<int>(indices.size()));
    }
  }
  // The view points into this pattern, which must outlive it. There are no values, as only
  // positions decide the order.
  line_view<double, int> view(int block_size) const {
    const index_t rows = static_cast<index_t>(starts.size()) - 1;
    return {rows, rows, 0, block_size, starts.data(), starts.data() + 1, indices.data(), nullptr};
  }

  std::vector<int> starts{0}, indices;
};

// Each row looks at all the rows that it needs: they must be done.
void expect_order(const pattern& a, int block_size, bool upper, int threads) {
  const auto view = a.view(block_size);
  const auto structure = make_levels(view, upper);
  ASSERT_TRUE(structure);
  std::vector<std::atomic<int>> done(view.lines);
  std::atomic<int> early = 0;
  level_walk<int> walk(*structure);
  run_team(threads, [&](int rank, int size) {
    walk.run(rank, size, [&](range positions) {
      for (index_t at = positions.start; at < positions.end(); ++at) {
        const int row = structure->row_order[at];
        // In a lower solve, row 5 with columns 2, 5 and 9 needs only row 2. The row counts itself
        // as done after its checks, so rows run too soon by any thread are noticed.
        for (index_t p = view.first(row); p < view.last(row); ++p)
          if (const int other = view.indices[p]; upper ? other > row : other < row) early += done[other] != 1;
        ++done[row];
      }
    });
  });
  EXPECT_EQ(early, 0);
  // Finds rows that were left out or run twice, which the count of early ones can't show.
  for (const auto& times : done) ASSERT_EQ(times, 1);
}

TEST(Levels, EveryRowRunsOnceAndAfterAllThatItNeeds) {
  std::mt19937 engine(1);
  for (int round = 0; round < 40; ++round) {
    // A reach of 3 gives a narrow band, the full reach scattered entries. Every fifth round has no
    // entries at all.
    const int rows = 1 + static_cast<int>(engine() % 3000), reach = round % 3 == 0 ? 3 : rows;
    const pattern a(rows, rows * (round % 5), reach, engine);
    for (const int threads : {1, 3, 8})
      for (const bool upper : {false, true}) {
        SCOPED_TRACE(testing::Message() << "round " << round << ", " << threads << " threads, upper " << upper);
        expect_order(a, 1 + round % 4, upper, threads);
      }
  }
}

TEST(Levels, ChainsStayOnOneThreadAndWideLevelsAreCut) {
  std::mt19937 engine(1);
  pattern chain(5000, 0, 0, engine), apart = chain;
  chain.indices.resize(5000);
  for (int row = 0; row < 5000; ++row) {
    // Each row needs the one before it, which gives 5000 levels of one row. Row 0 names only
    // itself, and the diagonal doesn't count as a need.
    chain.indices[row] = std::max(row - 1, 0);
    chain.starts[row + 1] = row + 1;
  }
  const auto one = make_levels(chain.view(1), false), many = make_levels(apart.view(8), false);
  EXPECT_EQ(one->levels, 5000);
  EXPECT_EQ(one->pieces, 1);
  EXPECT_EQ(many->levels, 1);
  EXPECT_GE(many->widest, 8);
  EXPECT_EQ(make_levels(pattern(1, 0, 1, engine).view(1), true)->pieces, 1);
}

}  // namespace
}  // namespace nuq::test
