// A forked child keeps one thread of its parent and none of the others, whatever they were doing.

#include <gtest/gtest.h>
#include <nuq/service.h>

#include <atomic>
#include <thread>

#include "platform/core/services.h"
#include "support/new_process.hpp"
#include "threading/team.hpp"

namespace {

std::atomic<bool> reading{false}, may_go_on{true};

}  // namespace

// Found before the core layer's own. The first query calls it with the settings locked.
extern "C" void nuq_serv_cpu_topology(int* packages, int* physical, int* logical) {
  *packages = 1;
  *physical = *logical = 4;
  reading = true;
  while (!may_go_on) std::this_thread::yield();
}

namespace nuq {
namespace {

TEST(Fork, ChildReadsTheSettingsThatAnotherThreadHadLocked) {
  const int answer = test::in_new_process([] {
    may_go_on = false;
    std::thread first([] { nuq_serv_get_dynamic(); });
    while (!reading) std::this_thread::yield();
    const int in_child = test::in_new_process([] {
      may_go_on = true;
      nuq_serv_set_num_threads(3);
      return nuq_serv_get_max_threads();
    });
    may_go_on = true;
    first.join();
    return in_child;
  });
  EXPECT_EQ(answer, 3);
}

int count_ranks() {
  std::atomic<int> ranks{0};
  run_parts(4, 100, [&](long) { ++ranks; });
  return ranks;
}

TEST(Fork, ChildOfAThreadedParentHasTeamsOfItsOwn) {
  const int answer = test::in_new_process([] {
    count_ranks();
    return test::in_new_process(count_ranks);
  });
  EXPECT_EQ(answer, 100);
}

}  // namespace
}  // namespace nuq
