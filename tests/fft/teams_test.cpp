/*
 * Checks thread teams by having workers report who they were told to be. The tests start teams
 * through the table that services() returns, and each worker enters its numbers in a roll_call.
 * After the team has ended, the entries are sorted before they are compared, as threads arrive in
 * no fixed order. Thread counts, dynamic adjustment and allocation limits are set first, because
 * they decide which teams come about.
 */
#include <omp.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <tuple>

#include "fft/exports.hpp"
#include "support/teams.hpp"

// The teams that the FFT library runs work of its own on, through the table in a transform's record.
namespace nuq::test {
namespace {

// Whom a worker was told to be: groups, group, threads in it, number in it, and the record that the group shares.
using member = std::tuple<index_t, index_t, index_t, index_t, void*>;
struct roll_call {
  std::mutex one_at_a_time;
  std::vector<member> members;
  void enter(const member& who) {
    const std::lock_guard guard(one_at_a_time);
    members.push_back(who);
  }
  // Takes no lock, so it is for the time after the team has ended. With equal group counts, tuples
  // sort by group first.
  std::vector<member> sorted() {
    std::sort(members.begin(), members.end());
    return members;
  }
};

// Only thread 1 reports a status, so a 5 from the team's call shows that a worker other than
// thread 0 is heard.
index_t in_team(index_t thread, index_t threads, void* argument) {
  static_cast<roll_call*>(argument)->enter({1, 0, threads, thread, nullptr});
  return thread == 1 ? 5 : 0;
}
index_t in_group(void* sync, index_t groups, index_t group, index_t threads, index_t thread, void* argument) {
  static_cast<roll_call*>(argument)->enter({groups, group, threads, thread, sync});
  return 0;
}

const dft_thr_table& services() {
  // Static, because the reference that is returned and the descriptor's pointer to the table
  // outlive the call.
  static dft_thr_table table{};
  static dfti_descriptor descriptor{};
  descriptor.threads = &table;
  return *nuq_dft_bless_node_thr(&descriptor);
}

TEST(FftTeams, HaveTheSizeThatTheirKindPromises) {
  const with_threads threads(3);
  const int before = services().get_dynamic();
  // Dynamic adjustment would let OpenMP start smaller teams than asked for.
  services().set_dynamic(0);
  const struct {
    const char* name;
    index_t (*run)(index_t count, dft_team_worker*, void* argument);
    index_t count, size;
  } cases[] = {{"one piece stays on the caller's thread", services().parallel_team, 1, 1},
               {"a fixed team keeps its size", services().parallel_team, 2, 3},
               {"another has a thread for each piece", services().parallel_dynamic_team, 2, 2}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    roll_call call;
    EXPECT_EQ(c.run(c.count, in_team, &call), c.size > 1 ? 5 : 0);
    const auto members = call.sorted();
    ASSERT_EQ(members.size(), c.size);
    for (index_t t = 0; t < c.size; ++t) EXPECT_EQ(members[t], member(1, 0, c.size, t, nullptr));
  }
  services().set_dynamic(before);
}

TEST(FftTeams, FallIntoGroupsThatShareARecord) {
  if (omp_get_thread_limit() < 4) GTEST_SKIP() << "two groups of two need four threads";
  const with_threads threads(4);
  roll_call two, many;
  EXPECT_EQ(services().parallel_syncable_nested_team(0, 4, 2, in_group, &two), 0);
  const auto members = two.sorted();
  ASSERT_EQ(members.size(), 4);
  // The record is that of the group's first member: for t = 3, t / 2 * 2 is 2, so members 2 and 3
  // must share one.
  for (index_t t = 0; t < 4; ++t) EXPECT_EQ(members[t], member(2, t / 2, 2, t % 2, std::get<void*>(members[t / 2 * 2])));
  EXPECT_EQ(static_cast<char*>(std::get<void*>(members[2])) - static_cast<char*>(std::get<void*>(members[0])), 128);
  // More groups than threads: everybody is one.
  EXPECT_EQ(services().parallel_syncable_nested_team(0, 4, 9, in_group, &many), 0);
  for (const member& who : many.sorted()) EXPECT_EQ(std::get<2>(who), 1);
}

// Four groups of two leave over three threads, which form a fifth group and a part of a sixth.
TEST(FftTeams, HaveARecordForThreadsThatNoGroupTakes) {
  if (omp_get_thread_limit() < 11) GTEST_SKIP() << "needs eleven threads";
  const with_threads threads(11);
  roll_call call;
  const auto fill_record = [](void* sync, index_t groups, index_t group, index_t threads, index_t thread, void* argument) {
    in_group(sync, groups, group, threads, thread, argument);
    // One thread per group writes the full 128 bytes, so with a record too few it would write
    // behind the block.
    if (thread == 0) std::memset(sync, 1, 128);
    return index_t{0};
  };
  EXPECT_EQ(services().parallel_syncable_nested_team(0, 11, 4, fill_record, &call), 0);
  const auto members = call.sorted();
  ASSERT_EQ(members.size(), 11);
  auto* const first = static_cast<char*>(std::get<void*>(members[0]));
  // 11 / 4 gives 2 threads a group: threads 8 and 9 form group 4, and thread 10 is alone in group
  // 5.
  for (index_t t = 0; t < 11; ++t) EXPECT_EQ(members[t], member(4, t / 2, 2, t % 2, first + t / 2 * 128));
  // Six records take 768 bytes. With blocks above 767 refused the call has to fail, which shows
  // that the sixth has room.
  const with too_little(controls().fail_every_larger, std::int64_t{6 * 128 - 1});
  EXPECT_EQ(services().parallel_syncable_nested_team(0, 11, 4, fill_record, &call), 1) << "where is the last record?";
}

}  // namespace
}  // namespace nuq::test
