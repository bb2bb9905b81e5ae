#include "threading/team.hpp"

#include <gtest/gtest.h>

#include <vector>

#include "support/switches.hpp"
#include "threading/barrier.hpp"

namespace nuq {
namespace {

// Runs `check` with the whole team, with a smaller one than asked for, and inside a region of the caller.
template <class Check>
void with_every_team(Check&& check) {
  check();
  {
    const test::with_granted fewer(3);
    check();
  }
#pragma omp parallel num_threads(2)
  check();
}

TEST(Team, RunsEveryPartOnce) {
  with_every_team([] {
    std::vector<int> runs(100, 0);
    run_parts(8, 100, [&](long part) { ++runs[part]; });
    EXPECT_EQ(runs, std::vector<int>(100, 1));
  });
}

// Ranks hand a number round: each adds to what its neighbour wrote before the last meeting.
TEST(Team, BarrierKeepsRanksInStep) {
  static constexpr int rounds = 200;
  with_every_team([] {
    nuq_barrier meeting;
    std::vector<int> numbers(8, 0), next(8, 0);
    int members = 0;
    run_team(8, [&](int rank, int size) {
      if (rank == 0) members = size;
      for (int round = 0; round < rounds; ++round) {
        next[rank] = numbers[(rank + 1) % size] + 1;
        nuq_barrier_wait(&meeting, rank, size);
        numbers[rank] = next[rank];
        nuq_barrier_wait(&meeting, rank, size);
      }
    });
    for (int rank = 0; rank < members; ++rank) EXPECT_EQ(numbers[rank], rounds);
  });
}

}  // namespace
}  // namespace nuq
