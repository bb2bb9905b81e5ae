// Parts of equal work, and sorted keys.

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "graph/kernels/stubs.hpp"

namespace nuq::test {
namespace {

using std::int32_t;
using std::int64_t;

// The same work goes through a 32-bit and a 64-bit function, whose borders must agree. Both get
// the running sum in before, not the work itself, and part p takes the items from borders[p] up
// to, but without, borders[p + 1].
TEST(balance, PartsDifferByOneItemAtMost) {
  const struct {
    const char* name;
    std::vector<int> work;
    int parts;
  } cases[] = {
      {"no items", {}, 16},
      {"more parts than items", {5, 1}, 8},
      {"one item has nearly everything", {1, 1, 90, 1, 1, 1}, 4},
      {"many without work", {0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0}, 4},
      {"nobody works", std::vector<int>(100, 0), 4},
      {"even", std::vector<int>(1000, 3), 7},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const int64_t n = static_cast<int64_t>(c.work.size());
    std::vector<int32_t> before{5};  // pointers may start anywhere
    for (int w : c.work) before.push_back(before.back() + w);
    const std::vector<int64_t> wide(before.begin(), before.end());
    // Filled with -1, so a border that is never written fails the checks of the ends or of the
    // order.
    std::vector<int64_t> borders(c.parts + 1, -1), wide_borders(borders);
    int64_t idle = 0;
    ASSERT_EQ(nuq_graph_compute_work_balancing_def_i32_i64_i64(n, c.parts, before.data(), borders.data(), &idle), 0);
    ASSERT_EQ(nuq_graph_compute_work_balancing_def_i64_i64_i64(n, c.parts, wide.data(), wide_borders.data(), nullptr), 0);
    EXPECT_EQ(borders, wide_borders);
    EXPECT_EQ(idle, std::count(c.work.begin(), c.work.end(), 0));
    EXPECT_EQ(borders.front(), 0);
    EXPECT_EQ(borders.back(), n);
    ASSERT_TRUE(std::is_sorted(borders.begin(), borders.end()));
    const int largest = n ? *std::max_element(c.work.begin(), c.work.end()) : 0;
    // An item can't be split, so a part may exceed the average by the largest item. With two items
    // of 3 among 16 and 4 parts, the limit is 6 / 4 + 3 + 1 = 5, so the two can't share a part.
    for (int p = 0; p < c.parts; ++p)
      EXPECT_LE(before[borders[p + 1]] - before[borders[p]], (before.back() - 5) / c.parts + largest + 1);
    // Without work the sums are all equal and the check above passes for any borders. Here 100
    // idle items in 4 parts allow 26 items in each.
    if (largest == 0)  // items cost a little even without work
      for (int p = 0; p < c.parts; ++p) EXPECT_LE(borders[p + 1] - borders[p], n / c.parts + 1);
  }
}

// The fixed seed gives the same keys on each run, and std::sort gives the expected order. Both
// lowest and highest can occur.
template <class I>
void check_sorting(int (*sort)(int64_t, I*), int64_t length, I lowest, I highest) {
  std::mt19937_64 random(1);
  std::vector<I> keys(length);
  for (I& key : keys) key = std::uniform_int_distribution<I>(lowest, highest)(random);
  std::vector<I> expected(keys);
  std::sort(expected.begin(), expected.end());
  EXPECT_EQ(sort(length, keys.data()), 0);
  EXPECT_EQ(keys, expected);
}

TEST(balance, SortsKeysOfAnySize) {
  for (int64_t length : {0, 1, 50, 5000}) {
    SCOPED_TRACE(length);
    check_sorting<int32_t>(nuq_graph_sort1_def_i64_i32_fp32, length, 0, 3000);
    // The difference of two such keys can overflow 32 bits, so comparing by subtraction would fail
    // here.
    check_sorting<int32_t>(nuq_graph_sort1_def_i64_i32_fp32, length, -2147483647, 2147483647);
    check_sorting<int64_t>(nuq_graph_sort1_def_i64_i64_fp32, length, -5, int64_t{1} << 62);
    // At length 5000 there are only 101 different keys, so many are equal.
    check_sorting<int64_t>(nuq_graph_insertion_sort1_def_i32_i64_bl, length, 0, 100);
  }
}

TEST(balance, ValuesMoveWithTheirKeys) {
  for (auto* sort : {nuq_graph_sort2_def_i32_i32_fp64, nuq_graph_insertion_sort2_def_i32_i32_fp64}) {
    // Each value equals its key, so a value that stays behind shows up at once.
    std::vector<int32_t> keys{7, 3, 9, 1, 0};
    std::vector<double> values{7, 3, 9, 1, 0};
    EXPECT_EQ(sort(5, keys.data(), values.data()), 0);
    EXPECT_EQ(keys, (std::vector<int32_t>{0, 1, 3, 7, 9}));
    EXPECT_EQ(values, (std::vector<double>{0, 1, 3, 7, 9}));
    int64_t place = -1;
    EXPECT_EQ(nuq_graph_binary_search_def_i32_i32_fp64(3, 5, keys.data(), &place), 1);
    EXPECT_EQ(place, 2);
    // A key that is absent answers 0 and gives the place where it would be inserted, here 5, one
    // past the last key.
    EXPECT_EQ(nuq_graph_binary_search_def_i32_i32_fp64(10, 5, keys.data(), &place), 0);
    EXPECT_EQ(place, 5);
  }
}

}  // namespace
}  // namespace nuq::test
