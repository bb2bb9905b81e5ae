#include <gtest/gtest.h>

#include "platform/core/test_controls.h"

int main(int argc, char** argv) {
  nuq_core_least_share = 0;  // small problems reach the threaded paths
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
