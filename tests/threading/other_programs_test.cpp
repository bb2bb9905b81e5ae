#include "threading/other_programs.hpp"

#include <gtest/gtest.h>

#include "platform/core/services/shared_cores.hpp"

namespace nuq {
namespace {

using namespace std::chrono_literals;

TEST(OtherPrograms, LeaveTheCoresOnWhichTheyDontRun) {
  struct load {
    const char* name;
    std::chrono::milliseconds idle, own;  // of eight cores in a tenth of a second
    int left;
  };
  for (const load& each :
       {load{"all idle", 800ms, 0ms, INT_MAX}, load{"only we", 0ms, 800ms, INT_MAX},
        load{"the system's own small work", 100ms, 675ms, INT_MAX}, load{"a program beside one of our threads", 0ms, 750ms, 7},
        load{"a program beside idle cores", 600ms, 100ms, 7}, load{"three programs", 0ms, 500ms, 5},
        load{"others on all cores", 0ms, 30ms, 1}}) {
    const other_programs::times before{8, 8, 0, 5s, 2s, other_programs::clock::time_point(1s)};
    EXPECT_EQ(other_programs::cores_left(before, {8, 8, 0, 5s + each.idle, 2s + each.own, before.now + 100ms}), each.left)
        << each.name;
  }
}

// Another program of this library takes a core that it finds idle between two looks, 60 ms apart.
TEST(OtherPrograms, AreOfferedOneCoreNowAndThenByWhoeverHoldsMost) {
  const auto longest_offer = [](int left) {
    std::chrono::milliseconds longest{}, own{};
    for (auto t = 0ms; t < 2s; t += 1ms) {
      const int taken = cores_to_take(left, 8, other_programs::clock::time_point(t));
      EXPECT_GE(taken, left - 1);
      own = taken < left ? own + 1ms : 0ms;
      longest = std::max(longest, own);
    }
    return longest;
  };
  EXPECT_GE(longest_offer(7), 120ms);
  EXPECT_LE(longest_offer(7), 200ms);
  EXPECT_EQ(longest_offer(4), 0ms);
  EXPECT_EQ(longest_offer(INT_MAX), 0ms);  // nobody else is there
}

}  // namespace
}  // namespace nuq
