/*
 * Checks how many threads a piece of work deserves, and how long a team's late start speaks
 * against threads for short work. The tests simulate lateness by passing note() a start in the
 * past, so they need no busy machine. Loops that wait for a delay to fade give up after ten
 * seconds.
 */
#include "threading/paying_threads.hpp"

#include <gtest/gtest.h>
#include <omp.h>

#include <chrono>
#include <thread>

#include "support/switches.hpp"

namespace nuq {
namespace {

using namespace std::chrono_literals;

TEST(PayingThreads, GrowWithTheWorkInStepsThatATeamSurvives) {
  const test::with share(nuq_core_least_share, 1000);
  const test::with_idle_cores idle;
  const auto threads_for = [](int available, double microseconds) {
    return paying_threads(available, 1000 * microseconds * operations_per_ns, 0);
  };
  // With a share of 1000 each member needs a microsecond of work. A team has at least eight
  // members, or all available ones if they are fewer: 7.9 µs gives 1 thread, 8.1 gives 8, and 20.5
  // with 64 available gives 20.
  EXPECT_EQ(threads_for(8, 7.9), 1);
  EXPECT_EQ(threads_for(8, 8.1), 8);
  EXPECT_EQ(threads_for(2, 2.1), 2);
  EXPECT_EQ(threads_for(64, 7.9), 1);
  EXPECT_EQ(threads_for(64, 20.5), 20);
  EXPECT_EQ(threads_for(64, 1000), 64);
  EXPECT_EQ(paying_threads(8, 0, 9000 * bytes_per_ns), 8);
  EXPECT_GT(time_for(200e6), 3e6) << "memory is slower than caches";
}

// Threads get time to wake after a pause, and on a busy machine any two lines of a test may have one between them.
team_delay::clock::time_point start_without_pause(team_delay& delay) {
  for (;;) {
    const auto start = delay.start();
    // After a pause start() may lie in the future, and lateness counted from there would come out
    // too small.
    if (start <= team_delay::clock::now()) return start;
  }
}

TEST(TeamDelay, HoldsAgainstShorterWorkAndLongerWhenItComesBack) {
  team_delay delay;
  EXPECT_FALSE(delay.exceeds(0));
  const auto time_of_effect = [&] {
    const auto start = start_without_pause(delay);
    delay.note(start - 2ms);
    EXPECT_FALSE(delay.exceeds(1e9));
    while (delay.exceeds(1000'000) && team_delay::clock::now() < start + 10s) {
    }
    return team_delay::clock::now() - start;
  };
  EXPECT_LT(time_of_effect(), 10s);
  EXPECT_GE(time_of_effect(), 40ms);
}

TEST(TeamDelay, DoesNotComeFromThreadsThatSlept) {
  team_delay delay;
  std::this_thread::sleep_for(2 * std::chrono::milliseconds(kmp_get_blocktime()) + 10ms);
  const auto now = team_delay::clock::now();
  EXPECT_GE(delay.start(), now + 2ms);
  delay.note(start_without_pause(delay) - 1s);
  EXPECT_TRUE(delay.exceeds(0));
}

TEST(TeamDelay, ForgetsSoonThatTheProcessWasStopped) {
  team_delay delay;
  const auto start = start_without_pause(delay);
  for (int region = 0; region < 2; ++region) delay.note(start_without_pause(delay) - 1h);
  EXPECT_TRUE(delay.exceeds(0));
  while (delay.exceeds(0) && team_delay::clock::now() < start + 10s) {
  }
  EXPECT_LT(team_delay::clock::now(), start + 1s);
}

TEST(TeamDelay, LeavesLargeWorkOnAllThreadsAfterALongOne) {
  team_delay delay;
  // Even a whole second of delay rules out work of 1e6 only, not of 6e6.
  delay.note(delay.start() - 1s);
  EXPECT_TRUE(delay.exceeds(1e6));
  EXPECT_FALSE(delay.exceeds(6e6));
}

}  // namespace
}  // namespace nuq
