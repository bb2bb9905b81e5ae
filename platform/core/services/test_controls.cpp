/*
 * Keeps the settings by which tests steer the library, and decides for the allocator which
 * requests fail.
 */
#include "platform/core/test_controls.h"

#include <climits>

#include "platform/core/services/test_failures.hpp"

extern "C" NUQ_VISIBLE int nuq_core_region_cap;
int nuq_core_region_cap = INT_MAX;
extern "C" NUQ_VISIBLE int nuq_core_least_share;
int nuq_core_least_share = 2500;

extern "C" nuq_test_controls* nuq_core_test_controls() {
  static nuq_test_controls controls;
  return &controls;
}

bool nuq::test_wants_failure(std::size_t bytes) {
  nuq_test_controls* controls = nuq_core_test_controls();
  if (controls->fail_every_larger && static_cast<int64_t>(bytes) > controls->fail_every_larger) return true;
  if (__atomic_load_n(&controls->fail_allocation, __ATOMIC_RELAXED) <= 0) return false;
  // From 3, two requests pass, the third reaches 0 and fails, and later ones pass. Those refused
  // by size aren't counted.
  return __atomic_sub_fetch(&controls->fail_allocation, 1, __ATOMIC_RELAXED) == 0;
}
