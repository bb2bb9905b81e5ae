#include "threading/paying_threads.hpp"

#include <gtest/gtest.h>

#include <chrono>

#include "support/switches.hpp"

namespace nuq {
namespace {

using namespace std::chrono_literals;

TEST(PayingThreads, GrowWithTheWorkInStepsThatATeamSurvives) {
  const test::with share(nuq_core_least_share, 1000);
  const auto threads_for = [](int available, double microseconds) {
    return paying_threads(available, 1000 * microseconds * operations_per_ns, 0);
  };
  EXPECT_EQ(threads_for(8, 7.9), 1);
  EXPECT_EQ(threads_for(8, 8.1), 8);
  EXPECT_EQ(threads_for(2, 2.1), 2);
  EXPECT_EQ(threads_for(64, 7.9), 1);
  EXPECT_EQ(threads_for(64, 20.5), 20);
  EXPECT_EQ(threads_for(64, 1000), 64);
  EXPECT_EQ(paying_threads(8, 0, 9000 * bytes_per_ns), 8);
}

TEST(TeamDelay, HoldsForAWhileAgainstShorterWork) {
  team_delay delay;
  EXPECT_FALSE(delay.exceeds(0));
  for (const bool was_late_before : {false, true}) {
    delay.start();
    delay.note(team_delay::clock::now() - 1ms);
    EXPECT_EQ(delay.exceeds(900'000), was_late_before);
  }
  EXPECT_FALSE(delay.exceeds(1e9));
  const auto forgotten = team_delay::clock::now() + 1s;
  while (delay.exceeds(1000) && team_delay::clock::now() < forgotten) {
  }
  EXPECT_LT(team_delay::clock::now(), forgotten);
}

}  // namespace
}  // namespace nuq
