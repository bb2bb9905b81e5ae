// A forked child keeps one thread of its parent and none of the others, whatever they were doing.

#include <gtest/gtest.h>
#include <nuq/blas.h>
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

int products_of_a_team() {
  const std::int64_t one = 1;
  const double factor = 1, two = 2, three = 3;
  std::atomic<int> sum{0};
  run_parts(4, 100, [&](long) {
    double product = 0;
    nuq_blas_dgemm("N", "N", &one, &one, &one, &factor, &two, &one, &three, &one, &factor, &product, &one);
    sum += static_cast<int>(product);
  });
  return sum;
}

TEST(Fork, ChildOfAThreadedParentHasTeamsOfItsOwn) {
  const int answer = test::in_new_process([] {
    products_of_a_team();
    return test::in_new_process(products_of_a_team);
  });
  EXPECT_EQ(answer, 600);
}

}  // namespace
}  // namespace nuq
