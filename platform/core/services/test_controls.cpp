#include "platform/core/test_controls.h"

#include <climits>

extern "C" NUQ_VISIBLE int nuq_core_region_cap;
int nuq_core_region_cap = INT_MAX;

extern "C" nuq_test_controls* nuq_core_test_controls() {
  static nuq_test_controls controls;
  return &controls;
}
