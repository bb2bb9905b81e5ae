#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <vector>

#include "platform/core/test_controls.h"

// Threads of a team stay until the process ends.
static bool opened_regions() {
  const auto threads = std::filesystem::directory_iterator("/proc/self/task");
  return std::distance(begin(threads), end(threads)) > 1;
}

// Tests of threaded code run a second time, where every region gets fewer threads than it asks for.
int main(int argc, char** argv) {
  const std::vector<char*> arguments(argv, argv + argc + 1);
  nuq_core_least_share = 0;  // small problems reach the threaded paths
  testing::InitGoogleTest(&argc, argv);
  if (const int failed = RUN_ALL_TESTS()) return failed;
  if (std::getenv("OMP_THREAD_LIMIT") || !opened_regions()) return 0;

  std::cout << "\nThe same with three threads at most:" << std::endl;
  setenv("OMP_THREAD_LIMIT", "3", 1);
  execv("/proc/self/exe", arguments.data());
  std::perror("can't run the tests again");
  return 1;
}
