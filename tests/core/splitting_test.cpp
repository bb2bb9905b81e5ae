/*
 * Checks how work is divided among threads and how large integers are turned into floating point.
 * Each way of splitting goes through parts_of, which asks for the parts in order and checks that
 * they cover the range, before the test looks at the balance that this way promises. The rounding
 * test compares in long double, which on x86 holds every 64-bit integer exactly.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <vector>

#include "platform/core/services.h"

namespace {

struct part {
  std::int64_t start, length;
};

// All parts of one range, after checking that they follow each other and cover it.
template <class Split>
std::vector<part> parts_of(std::int64_t total, std::int64_t count, Split split) {
  std::vector<part> parts;
  std::int64_t next = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    // A split that doesn't write the length leaves -1 behind, which the check below catches.
    part p{0, -1};
    p.start = split(&i, &count, &total, &p.length);
    EXPECT_GE(p.length, 0);
    // A part without work may report any start, as nothing follows from it.
    EXPECT_TRUE(p.length == 0 || p.start == next);
    next += p.length;
    parts.push_back(p);
  }
  EXPECT_EQ(next, total);
  return parts;
}

TEST(Splitting, PartsFollowEachOtherAndAreBalanced) {
  for (const std::int64_t total : {0, 1, 7, 8, 9, 1000}) {
    for (const std::int64_t count : {1, 3, 8}) {
      SCOPED_TRACE(testing::Message() << total << " in " << count);
      const auto even = parts_of(total, count, nuq_serv_divbythreads);
      // No part may be more than one shorter than the first: 9 in 8 passes as 2 and seven times 1.
      for (const part& p : even) EXPECT_LE(even.front().length - p.length, 1);

      const std::int64_t block = 16;
      const auto blocks = parts_of(
          total, count, [&](auto i, auto n, auto m, auto length) { return nuq_serv_divbythreadsnb(i, n, m, &block, length); });
      EXPECT_GE(blocks.front().length, std::min(total, block));
      // Just the part that reaches the end may break a block of 16. Empty parts pass, as 0 is a
      // multiple too.
      for (const part& p : blocks) EXPECT_TRUE(p.length % block == 0 || p.start + p.length == total);

      const auto triangle = parts_of(
          total, count, [](auto i, auto n, auto m, auto length) { return nuq_serv_divbythreadstr(i, n, m, "L", length, 1); });
      // Columns start + 1 to start + length, of which each has as many elements as its number.
      const auto elements = [](const part& p) { return p.length * (2 * p.start + p.length + 1) / 2; };
      const double share = static_cast<double>(total * (total + 1)) / 2 / static_cast<double>(count);
      // Parts end at whole columns, and the longest column has total elements, so a share can be
      // missed by about that much.
      for (const part& p : triangle) EXPECT_NEAR(elements(p), share, static_cast<double>(total) + 1);
    }
  }
}

TEST(Rounding, WorkspaceAnswersAreNeverTooSmall) {
  // 2^24 + 1 and 2^53 + 1 are the first integers that float and double can't hold. Rounding to
  // nearest would take both down to the power of two.
  for (const std::int64_t value : {std::int64_t{1000}, (std::int64_t{1} << 24) + 1, (std::int64_t{1} << 53) + 1,
                                   std::numeric_limits<std::int64_t>::max()}) {
    const long double exact = static_cast<long double>(value);
    for (const long double answer :
         {static_cast<long double>(nuq_serv_int2f_ceil(&value)), static_cast<long double>(nuq_serv_int2d_ceil(&value))}) {
      EXPECT_GE(answer, exact);
      EXPECT_LE(answer, exact * (1 + std::ldexp(1.L, -22)));
    }
  }
}

}  // namespace
