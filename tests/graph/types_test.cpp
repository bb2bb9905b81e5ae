// How a value becomes one of another type, and which values a mask lets through.

#include "graph/types.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;

// Pins down conversions to 32-bit integers and floats, and which values count as set. Fractions
// are cut towards zero, and a real number that doesn't fit afterwards, or is no number, gives the
// lowest integer; wide integers keep their low 32 bits instead.
TEST(convert, AgreesWithTheProcessorOnEveryValue) {
  constexpr int32_t lowest = std::numeric_limits<int32_t>::min();
  constexpr double infinity = std::numeric_limits<double>::infinity();
  const struct {
    double value;
    int32_t expected;
  } doubles[] = {{2.9, 2},
                 {-2.9, -2},
                 {-0.0, 0},
                 {2147483647.9, 2147483647},
                 {2147483648.0, lowest},
                 {-2147483648.9, lowest},
                 {-2147483649.0, lowest},
                 {std::nan(""), lowest},
                 {infinity, lowest},
                 {-infinity, lowest}};
  for (const auto& c : doubles) {
    EXPECT_EQ(convert<int32_t>(c.value), c.expected) << c.value;
    // The float is tried only where it holds the same value: 2147483647.9 would round up to 2^31
    // and no longer fit. NaN needs its own test because it never equals itself.
    if (static_cast<float>(c.value) == c.value || std::isnan(c.value))
      EXPECT_EQ(convert<int32_t>(static_cast<float>(c.value)), c.expected) << c.value;
  }
  EXPECT_EQ(convert<int32_t>(-2147483000.0f), -2147483008);
  EXPECT_EQ(convert<int32_t>(int64_t{4294967295}), -1);
  EXPECT_EQ(convert<int32_t>(-int64_t{4294967297}), -1);
  EXPECT_EQ(convert<int32_t>(bl{255}), 255);
  EXPECT_EQ(convert<float>(bl{2}), 2.0f);
  // Rounded once: by way of a double it would be 2^60.
  EXPECT_EQ(convert<float>((int64_t{1} << 60) + (int64_t{1} << 36) + 1), std::ldexp(1.0f, 60) + std::ldexp(1.0f, 37));
}

TEST(is_set, CountsEveryValueButZero) {
  // The smallest denormal and a byte of 128 guard against flushing to zero and against looking at
  // the lowest bit alone.
  EXPECT_TRUE(is_set(std::nanf("")) && is_set(std::numeric_limits<double>::denorm_min()) && is_set(bl{128}));
  EXPECT_FALSE(is_set(-0.0f) || is_set(0.0) || is_set(bl{0}));
}

}  // namespace
}  // namespace nuq::graph
