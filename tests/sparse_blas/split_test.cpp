/*
 * Checks how rows are divided by their numbers of entries, and columns by number alone. pointer_of
 * turns runs of equal rows into a row pointer, ends asks a cut for one part after another and
 * checks that the parts follow each other without a gap, and the tests compare where the parts
 * end.
 */
#include "sparse_blas/split.hpp"

#include <gtest/gtest.h>

#include <vector>

namespace nuq {
namespace {

struct heights {
  index_t rows, entries;
};
std::vector<index_t> pointer_of(const std::vector<heights>& runs, index_t base) {
  std::vector<index_t> pointer{base};
  for (const heights& run : runs)
    for (index_t i = 0; i < run.rows; ++i) pointer.push_back(pointer.back() + run.entries);
  return pointer;
}

// Where each part ends.
template <class Cut>
std::vector<index_t> ends(index_t parts, const Cut& cut) {
  std::vector<index_t> result;
  index_t next = 0;
  for (index_t part = 0; part < parts; ++part) {
    const range share = cut(part);
    EXPECT_EQ(share.start, next);
    EXPECT_GE(share.length, 0);
    result.push_back(next = share.end());
  }
  return result;
}

TEST(SparseSplit, RowsWithEqualNumbersOfEntries) {
  // Unless most rows are empty, a cut stands at the last row boundary that has no more entries
  // before it than the parts so far should have. In the first case 50900 entries make 12725 a
  // part: 25 rows of 500 have 12500, and 26 would be too many. Empty rows at the target go to the
  // part before them: 5000 entries are reached at row 501, but the cut is at 506.
  const struct {
    const char* name;
    std::vector<heights> runs;
    index_t parts;
    std::vector<index_t> expected;
  } cases[] = {
      {"heavy leading rows", {{100, 500}, {900, 1}}, 4, {25, 50, 76, 1000}},
      {"heavy trailing rows", {{900, 1}, {100, 500}}, 4, {923, 949, 974, 1000}},
      {"one heavy row", {{500, 2}, {1, 20000}, {499, 2}}, 8, {500, 500, 500, 500, 500, 500, 500, 1000}},
      {"an empty run at the target", {{499, 10}, {1, 0}, {1, 10}, {5, 0}, {493, 10}, {1, 70}}, 2, {506, 1000}},
      {"equal rows", {{1000, 10}}, 4, {250, 500, 750, 1000}},
      {"mostly empty rows are cut evenly", {{10, 500}, {9990, 0}}, 4, {2500, 5000, 7500, 10000}},
      {"more parts than rows", {{2, 3}}, 4, {0, 1, 1, 2}},
      {"no rows", {}, 2, {0, 0}},
  };
  for (const auto& c : cases)
    for (index_t base : {0, 1, 70000}) {
      SCOPED_TRACE(testing::Message() << c.name << ", pointer from " << base);
      const auto pointer = pointer_of(c.runs, base);
      const index_t rows = static_cast<index_t>(pointer.size()) - 1;
      const auto cut = [&](index_t part) { return split::rows_by_entries(pointer.data(), rows, c.parts, part); };
      EXPECT_EQ(ends(c.parts, cut), c.expected);
    }
}

TEST(SparseSplit, ColumnsInProportion) {
  EXPECT_EQ(ends(4, [](index_t t) { return split::proportional(10, 4, t); }), (std::vector<index_t>{2, 5, 7, 10}));
  // Times 8 this is 2^64, more than a 64 bit integer holds, so the size can't simply be multiplied
  // by the number of the part.
  const index_t many = index_t{1} << 61;
  EXPECT_EQ(split::proportional(many, 8, 7).end(), many);
}

}  // namespace
}  // namespace nuq
