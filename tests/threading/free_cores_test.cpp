#include "threading/free_cores.hpp"

#include <gtest/gtest.h>

#include <thread>

#include "support/switches.hpp"

namespace nuq {
namespace {

using namespace std::chrono_literals;

// Runs teams of up to eight threads until those with `wanted` members end in time, which is_late(size) tells.
template <class IsLate>
bool comes_to(free_cores& cores, int wanted, const IsLate& is_late) {
  const auto start = free_cores::clock::now();
  for (int in_a_row = 0; free_cores::clock::now() < start + 10s;) {
    const int size = cores.team(8);
    const bool late = is_late(size);
    cores.note(size, late, 5us, late ? 30us : 1us, free_cores::clock::now());
    in_a_row = size == wanted && !late ? in_a_row + 1 : 0;
    if (in_a_row > 100) return true;
  }
  return false;
}
bool comes_to(free_cores& cores, int free) {
  return comes_to(cores, free, [=](int size) { return size > free; });
}

class FreeCores : public testing::Test {
 protected:
  FreeCores() { kmp_set_blocktime(200); }
  ~FreeCores() override { kmp_set_blocktime(before_); }

 private:
  const int before_ = kmp_get_blocktime();
};

TEST_F(FreeCores, TeamsFollowTheCoresThatOtherProgramsLeave) {
  free_cores cores;
  for (const int free : {8, 7, 3, 8, 1, 6}) EXPECT_TRUE(comes_to(cores, free)) << free;
}

TEST_F(FreeCores, OneLateRegionCostsNoMember) {
  free_cores cores;
  for (int region = 0; region < 100; ++region) {
    EXPECT_EQ(cores.team(8), 8);
    cores.note(8, false, 5us, region % 10 == 0 ? 4ms : 1us, free_cores::clock::now());
  }
}

// At first it may share another member's core, though there is a free one.
TEST_F(FreeCores, ANewMemberHasTimeToFindItsCore) {
  free_cores cores;
  ASSERT_TRUE(comes_to(cores, 7));
  int before = 7;
  auto joined = free_cores::clock::now();
  EXPECT_TRUE(comes_to(cores, 8, [&](int size) {
    const auto now = free_cores::clock::now();
    if (size > before) joined = now;
    before = size;
    return size == 8 && now < joined + 25ms;
  }));
}

// Members that have slept begin late on free cores, too. Whoever has lost some gets them back, however seldom he calls.
TEST_F(FreeCores, SleepCostsNoMember) {
  if (spinning_time().count() == INT_MAX) GTEST_SKIP() << "members never sleep in this process";
  for (const int spins_for : {0, 1}) {
    SCOPED_TRACE(testing::Message() << "members spin for " << spins_for << " ms");
    kmp_set_blocktime(200);
    free_cores cores;
    ASSERT_TRUE(comes_to(cores, 3));
    kmp_set_blocktime(spins_for);
    int size = 0;
    for (int region = 0; region < 200; ++region) {
      std::this_thread::sleep_for(2ms);
      size = cores.team(8);
      cores.note(size, true, 5us, 90us, free_cores::clock::now());
    }
    EXPECT_EQ(size, 8);
  }
}

TEST_F(FreeCores, SleepingMembersAreWokenForLargeWorkOnly) {
  if (spinning_time().count() == INT_MAX) GTEST_SKIP() << "members never sleep in this process";
  const test::with usual_share(nuq_core_least_share, 2500);
  const test::with_dynamic off(false);  // other tests may keep the cores busy
  const auto members = [](double bytes) {
    std::atomic<int> size = 0;
    run_on_free_cores(8, bytes, [&](int, int granted) { size = granted; });
    return size.load();
  };
  EXPECT_GT(members(1e6), 1);
  kmp_set_blocktime(0);
  EXPECT_EQ(members(1e6), 1);
  EXPECT_GT(members(1e9), 1);
}

// Teams that change their size from call to call would be formed anew each time.
TEST_F(FreeCores, OtherRegionsInBetweenKeepAllThreads) {
  const test::with_dynamic off(false);
  int size = 0;
  const auto vector_routine = [&] {
    run_on_free_cores(4, 1e9, [&](int rank, int granted) {
      if (rank == 0) size = granted;
    });
  };
  vector_routine();
  ASSERT_TRUE(comes_to(free_cores_of_this_thread(), 1));
  vector_routine();
  EXPECT_LE(size, 2);
  run_team(4, [](int, int) {});
  vector_routine();
  EXPECT_GE(size, 3);
}

// Unequal shares aren't taken for cores.
TEST_F(FreeCores, MembersMayWorkUnevenly) {
  free_cores cores;
  for (int region = 0; region < 100; ++region) {
    EXPECT_EQ(cores.team(8), 8);
    cores.note(8, false, 50us, 60us, free_cores::clock::now());
  }
}

// One late team may be chance. When the next is late as well, the caller has the cores that others leave for itself, for a while.
TEST_F(FreeCores, TeamsThatAreLateAgainAndAgainPause) {
  const test::with_dynamic on(true);
  free_cores cores;
  const auto time_alone = [&] {
    EXPECT_TRUE(cores.are_all_taken(8, true));
    const auto start = free_cores::clock::now();
    while (cores.are_all_taken(8, false) && free_cores::clock::now() < start + 10s) {
    }
    return free_cores::clock::now() - start;
  };
  EXPECT_TRUE(cores.are_all_taken(8, true));
  EXPECT_FALSE(cores.are_all_taken(8, false));
  // The test itself may be late on a busy machine, and begin anew.
  const auto start = free_cores::clock::now();
  while (time_alone() < 300ms) ASSERT_LT(free_cores::clock::now(), start + 20s);
}

// One thread would let the others sleep, and they would begin late again at the next trial, also on free cores.
TEST_F(FreeCores, LargeWorkUsesThemThoughTeamsStartLate) {
  const test::with usual_share(nuq_core_least_share, 2500);
  const test::with_dynamic on(true);
  const test::with_idle_cores idle;
  nuq_core_team_delay.note(nuq_core_team_delay.start() - 3s);
  std::atomic<int> size = 0;
  const auto note_size = [&](int, int granted) { size = granted; };
  run_on_free_cores(8, 1e6, note_size);
  EXPECT_EQ(size, 1);
  run_on_free_cores(8, 3e8, note_size);
  EXPECT_GT(size, 1);
}

}  // namespace
}  // namespace nuq
