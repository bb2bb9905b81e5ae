/*
 * Cuts totals into parts in many ways and checks where the parts begin. Functions with differing
 * parameters are brought to one signature, cut, so that a table can hold them. The first test
 * compares the starts with known numbers; the second walks through many totals and part numbers
 * and checks that the parts join up and end at the total.
 */
#include "blas/split.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

namespace nuq {
namespace {

using cut = std::function<range(index_t total, index_t parts, index_t part)>;

// Lengths aren't looked at here: a part of the wrong length that starts right would pass, so the
// second test follows the ends as well.
std::vector<index_t> starts(const cut& cut, index_t total, index_t parts) {
  std::vector<index_t> result;
  for (index_t part = 0; part < parts; ++part) result.push_back(cut(total, parts, part).start);
  return result;
}

// The lambdas settle the granule, because a std::function of three arguments can't fill in
// defaulted ones.
const auto last_rest_8 = [](index_t n, index_t parts, index_t part) { return split::last_takes_rest(n, parts, part, 8); };
const auto last_rest = [](index_t n, index_t parts, index_t part) { return split::last_takes_rest(n, parts, part); };
const auto lines_of_8 = [](index_t n, index_t parts, index_t part) { return split::rounded_up(n, parts, part, 8); };
// With a skew of 2, cuts fall where start + 2 is a multiple of 8: 334 + 2 = 336 and 670 + 2 = 672.
const auto lines_of_8_skewed = [](index_t n, index_t parts, index_t part) { return split::rounded_up(n, parts, part, 8, 2); };
// The rest goes to a single part: 150 is 18 granules and 6, cut into 40, 46, 32 and 32.
const auto granules_of_8 = [](index_t n, index_t parts, index_t part) { return split::whole_granules(n, parts, part, 8); };

// The area of a rising triangle grows with the square of the columns: the first 500 of 1000 hold a
// quarter of it, and the first of four parts ends at 499.
template <slope work, index_t granule = 1>
range triangle(index_t n, index_t parts, index_t part) {
  return split::equal_areas(n, n, parts, part, work, granule);
}
// A block of 30 rows, or of all there are.
template <slope work>
range trapezoid(index_t n, index_t parts, index_t part) {
  // Up to 30 columns this is a plain triangle. For 100 rising columns the area is 450 + 70 * 30 =
  // 2550, and half of it is reached at 57.5, cut at 58.
  return split::equal_areas(std::min<index_t>(n, 30), n, parts, part, work);
}
// Falling mirrors rising: 37 in 4 blocks has the lengths 9, 12, 8, 8 one way and 8, 8, 12, 9 the
// other.
template <slope work>
range paired(index_t n, index_t blocks, index_t block) {
  return split::paired_block(n, blocks, block, work);
}

constexpr slope rising = slope::rising, falling = slope::falling;

TEST(Split, CutsWhereItShould) {
  struct row {
    const char* name;
    cut way;
    index_t total, parts;
    std::vector<index_t> starts;
  };
  // The ways differ in who gets the rest: 10 in 4 is 3, 3, 2, 2 when balanced, 2, 2, 2, 4 when the
  // last takes it and 3, 3, 3, 1 when even. Equal starts mean empty parts: 20 in 4 is below eight
  // each, so the last part gets all 20.
  for (const row& r : std::vector<row>{
           {"balanced", split::balanced, 10, 4, {0, 3, 6, 8}},
           {"balanced, more parts than elements", split::balanced, 2, 4, {0, 1, 2, 2}},
           {"last takes the rest", last_rest, 10, 4, {0, 2, 4, 6}},
           {"last takes the rest, in eights", last_rest_8, 100, 3, {0, 32, 64}},
           {"last takes all below eight each", last_rest_8, 20, 4, {0, 0, 0, 0}},
           {"even, last part shorter", split::even, 10, 4, {0, 3, 6, 9}},
           {"even, last part longer", split::even, 9, 4, {0, 2, 4, 6}},
           {"slices of k, longer last slice", split::slice_of_k, 10, 4, {0, 2, 4, 6}},
           {"slices of k, shorter last slice", split::slice_of_k, 11, 4, {0, 3, 6, 9}},
           {"slices of a deep k", split::slice_of_k, 300, 4, {0, 76, 152, 228}},
           {"lines", lines_of_8, 1000, 3, {0, 336, 672}},
           {"lines, vector starts inside one", lines_of_8_skewed, 1000, 3, {0, 334, 670}},
           {"lines, none left for the last", lines_of_8, 100, 8, {0, 16, 32, 48, 64, 80, 96, 100}},
           {"granules", granules_of_8, 150, 4, {0, 40, 86, 118}},
           {"granules, rest below one", granules_of_8, 100, 3, {0, 36, 68}},
           {"fewer elements than a granule", granules_of_8, 7, 3, {0, 7, 7}},
           {"upper triangle", triangle<rising>, 10, 4, {0, 4, 6, 8}},
           {"lower triangle", triangle<falling>, 10, 4, {0, 2, 4, 6}},
           {"upper triangle, single columns", triangle<rising>, 1000, 4, {0, 499, 706, 865}},
           {"upper triangle, in eights", triangle<rising, 8>, 1000, 4, {0, 496, 704, 864}},
           {"lower triangle, in eights", triangle<falling, 8>, 1000, 4, {0, 128, 288, 496}},
           {"triangle, then 70 full columns", trapezoid<rising>, 100, 2, {0, 58}},
           {"70 full columns, then triangle", trapezoid<falling>, 100, 2, {0, 42}},
           {"pairs, larger blocks first", paired<rising>, 37, 4, {0, 9, 21, 29}},
           {"pairs, larger blocks last", paired<falling>, 37, 4, {0, 8, 16, 28}},
       }) {
    EXPECT_EQ(starts(r.way, r.total, r.parts), r.starts) << r.name;
  }
}

TEST(Split, LeavesNoGapAndNoOverlap) {
  const std::vector<std::pair<const char*, cut>> ways = {{"balanced", split::balanced},
                                                         {"last_rest", last_rest},
                                                         {"last_rest_8", last_rest_8},
                                                         {"even", split::even},
                                                         {"slice_of_k", split::slice_of_k},
                                                         {"lines", lines_of_8},
                                                         {"skewed lines", lines_of_8_skewed},
                                                         {"granules", granules_of_8},
                                                         {"upper triangle", triangle<rising, 8>},
                                                         {"lower triangle", triangle<falling, 8>},
                                                         {"upper trapezoid", trapezoid<rising>},
                                                         {"lower trapezoid", trapezoid<falling>},
                                                         {"pairs rising", paired<rising>},
                                                         {"pairs falling", paired<falling>}};
  for (const auto& [name, way] : ways) {
    // Every total up to 80, so also 0 and fewer elements than parts, then steps of 97 up to 1147.
    for (index_t total = 0; total < 1200; total += total < 80 ? 1 : 97) {
      for (index_t parts = 1; parts <= 17; ++parts) {
        index_t next = 0;
        for (index_t part = 0; part < parts; ++part) {
          const range share = way(total, parts, part);
          // An empty part, too, has to start where the one before ended. After a gap next is of no
          // use, so the test stops there.
          ASSERT_TRUE(share.length >= 0 && share.start == next) << name << ' ' << total << '/' << parts << " part " << part;
          next = share.end();
        }
        // Without this, a cut that leaves out the last elements would pass.
        ASSERT_EQ(next, total) << name << ' ' << total << '/' << parts;
      }
    }
  }
}

}  // namespace
}  // namespace nuq
