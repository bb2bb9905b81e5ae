/*
 * Cuts matrices for whole teams, one thread at a time, and checks the blocks of C that come out.
 * blocks_of plays each thread in turn with its own copy of the options and collects the blocks;
 * the tests compare them with lists worked out by hand or count how often each element is covered.
 * No team runs here, and the matrix records hold sizes and a null base but no elements.
 */
#include "blas/gemm/engine/partition.hpp"

#include <gtest/gtest.h>

#include <random>

#include "tests/support/switches.hpp"

namespace nuq::test {
namespace {

kernel_info<double> granules_of_8_by_4() {
  kernel_info<double> ki{};
  ki.map.mr = 8;
  ki.map.nr = 4;
  return ki;
}

// The blocks of C that a team gets, as offsets and sizes.
struct block {
  index_t row, column, rows, columns;
  bool operator==(const block&) const = default;
};

std::vector<block> blocks_of(index_t m, index_t n, const thread_info& options, int team) {
  std::vector<block> blocks;
  const kernel_info<double> ki = granules_of_8_by_4();
  for (int t = 0; t < team; ++t) {
    thread_info ti = options;
    ti.index = t;
    ti.team = team;
    double* const base = nullptr;
    const index_t k = 1, ld = 100000;
    blas_matrix a = make_matrix(nullptr, m, k, base, ld), b = make_matrix(nullptr, k, n, base, ld);
    blas_matrix c = make_matrix(nullptr, m, n, base, ld);
    if (ti.partition == partition_grid || ti.partition == partition_grid_3)
      cut_into_grid(&a, &b, &c, &ti, ki);
    else
      cut_side(&c, &ti, ki);
    // The base is null and ld is 100000, so the moved pointer tells the position: offset 300002 is
    // row 2 of column 3. This needs m to stay below ld.
    const index_t offset = reinterpret_cast<double*>(c.base) - base;
    // Threads without work are dropped, so the list can be shorter than the team.
    if (c.rows > 0 && c.cols > 0) blocks.push_back({offset % ld, offset / ld, c.rows, c.cols});
  }
  return blocks;
}

thread_info options(partition_kind kind, int rounding, int rows = 0, int columns = 0) {
  thread_info ti{};
  ti.partition = kind;
  ti.rounding = rounding;
  ti.grid_rows = rows;
  ti.grid_columns = columns;
  return ti;
}

TEST(Partition, GridFollowsTheThreadSetting) {
  const auto heights = [](index_t m, const thread_info& ti, int team) {
    std::vector<index_t> result;
    for (const block& b : blocks_of(m, 10, ti, team)) result.push_back(b.rows);
    return result;
  };
  using list = std::vector<index_t>;
  const thread_info even = options(partition_grid, 0, 8, 1), granules = options(partition_grid, 2, 8, 1);
  {
    const with_dynamic off(false);
    // 100 = 8 * 12 + 4, so the first four threads take one row more.
    EXPECT_EQ(heights(100, even, 8), (list{13, 13, 13, 13, 12, 12, 12, 12}));
    EXPECT_EQ(heights(20, granules, 8), (list{3, 3, 3, 3, 2, 2, 2, 2})) << "fewer granules than threads: single rows";
  }
  const with_dynamic on(true);
  // 100 / 8 rounded up is 14: seven threads take 98 rows and the last gets 2.
  EXPECT_EQ(heights(100, even, 8), (list{14, 14, 14, 14, 14, 14, 14, 2}));
  // 20 rows make three granules of 8, the last cut to 4, and five threads get nothing.
  EXPECT_EQ(heights(20, granules, 8), (list{8, 8, 4})) << "fewer granules than threads: a smaller grid";
}

TEST(Partition, GridIsNumberedDownOrAcross) {
  // Thread 1 sits below thread 0, at row 10; with partition_grid_3 it sits beside it, at column
  // 10.
  EXPECT_EQ(blocks_of(20, 30, options(partition_grid, 0, 2, 3), 6)[1], (block{10, 0, 10, 10}));
  EXPECT_EQ(blocks_of(20, 30, options(partition_grid_3, 0, 2, 3), 6)[1], (block{0, 10, 10, 10}));
}

TEST(Partition, CoversEveryElementOnce) {
  std::mt19937 random(1);
  const auto number = [&](int most) { return static_cast<int>(random() % most) + 1; };
  for (int i = 0; i < 2000; ++i) {
    // Parity and i % 3 together go through all six pairs of thread setting and rounding.
    const with_dynamic dynamic(i % 2 == 0);
    const index_t m = number(60), n = number(60);
    const int rows = number(7), columns = number(7), rounding = i % 3;
    const partition_kind kind = std::array{partition_m, partition_n, partition_grid, partition_grid_3}[random() % 4];
    std::vector<int> covered(m * n);
    // The grid's size sets the team for the one-sided kinds too.
    for (const block& b : blocks_of(m, n, options(kind, rounding, rows, columns), rows * columns)) {
      // Must come before the counting, which would otherwise index outside covered.
      ASSERT_TRUE(b.row + b.rows <= m && b.column + b.columns <= n);
      for (index_t j = b.column; j < b.column + b.columns; ++j)
        for (index_t r = b.row; r < b.row + b.rows; ++r) ++covered[r + j * m];
    }
    ASSERT_EQ(std::count(covered.begin(), covered.end(), 1), m * n)
        << m << " x " << n << ", kind " << kind << ", rounding " << rounding << ", grid " << rows << " x " << columns;
  }
}

}  // namespace
}  // namespace nuq::test
