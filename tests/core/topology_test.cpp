/*
 * Checks the counts of packages, cores and logical processors, and the measured idle time, against
 * invented files of /proc and /sys. A fake_system writes them below a temporary folder and names
 * that folder in controls().system_root, so it has to exist before anything is counted. The
 * affinity mask stays the real one of the calling thread: it decides which of the invented
 * processors count, and tests that change it must put it back.
 */
#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "platform/core/processor_mask.hpp"
#include "platform/core/services.h"
#include "support/switches.hpp"
#include "threading/other_programs.hpp"

namespace nuq::test {
namespace {

namespace fs = std::filesystem;

// A folder that stands in for the system's own /proc and /sys.
class fake_system {
 public:
  fake_system() = default;
  ~fake_system() { fs::remove_all(root_); }

  void write(const std::string& path, const std::string& text) {
    // The leading slash has to go: joining a folder with an absolute path drops the folder, and
    // the text would go to the real /proc or /sys.
    const fs::path file = root_ / path.substr(1);
    fs::create_directories(file.parent_path());
    std::ofstream(file) << text << '\n';
  }

 private:
  // The process number keeps test processes that run at the same time out of each other's folders.
  const fs::path root_ = fs::temp_directory_path() / ("nuq_topology_" + std::to_string(getpid()));
  // It must stay behind root_: members are made in the order of their declaration, and this one
  // points into root_'s text.
  const with<const char*> used_{controls().system_root, root_.c_str()};
};

struct counts {
  int packages, physical, logical;
  bool operator==(const counts&) const = default;
};

counts topology() {
  counts found;
  nuq_serv_cpu_topology(&found.packages, &found.physical, &found.logical);
  return found;
}

int processors() {
  cpu_set_t allowed;
  // 0 stands for the calling thread, so this counts the processors that it may use, not those of
  // the machine.
  sched_getaffinity(0, sizeof allowed, &allowed);
  return CPU_COUNT(&allowed);
}

TEST(Topology, CountsCoresAndPackagesOfProcessorsThatShareThem) {
  fake_system system;
  for (int cpu = 0; cpu < 8; ++cpu) {
    const std::string folder = "/sys/devices/system/cpu/cpu" + std::to_string(cpu) + "/topology/";
    // Two processors share a core and four a package: processor 5 lists 4-5 as siblings and lies
    // in package 1.
    const int first = cpu / 2 * 2;
    system.write(folder + "thread_siblings_list", std::to_string(first) + "-" + std::to_string(first + 1));
    system.write(folder + "physical_package_id", std::to_string(cpu / 4));
  }
  cpu_set_t before, eight;
  sched_getaffinity(0, sizeof before, &before);
  CPU_ZERO(&eight);
  for (int cpu = 0; cpu < 8; ++cpu) CPU_SET(cpu, &eight);
  CPU_AND(&eight, &eight, &before);
  // The kernel doesn't let a thread run on processors that are not there, so the masks below need
  // eight real ones.
  if (CPU_COUNT(&eight) < 8) GTEST_SKIP() << "needs processors 0 to 7";
  const auto restricted_to = [&](std::initializer_list<int> cpus) {
    cpu_set_t some;
    CPU_ZERO(&some);
    for (const int cpu : cpus) CPU_SET(cpu, &some);
    sched_setaffinity(0, sizeof some, &some);
    return topology();
  };
  EXPECT_EQ(restricted_to({0, 1, 2, 3, 4, 5, 6, 7}), (counts{2, 4, 8}));
  // Processors 0 and 1 are one core, and 2 is half of the next, which counts as a core too. In the
  // next case 3 and 4 share neither core nor package.
  EXPECT_EQ(restricted_to({0, 1, 2}), (counts{1, 2, 3}));
  EXPECT_EQ(restricted_to({3, 4}), (counts{2, 2, 2}));
  // Tests that run later in this process count with this mask again.
  sched_setaffinity(0, sizeof before, &before);
}

TEST(Topology, RespectsTheTimeThatAContainerGets) {
  struct quota_case {
    const char* name;
    const char* group;
    const char* file;
    const char* text;
    int usable;
  };
  const int all = processors();
  // cpu.max holds the quota and the period: 200000 of 100000 is two processors, and 150000 is one
  // and a half, rounded up to 2. The limit of /box also holds for /box/inner, which has no file of
  // its own.
  for (const quota_case& c : {
           quota_case{"no groups at all", "", "/sys/none", "", all},
           quota_case{"own group", "0::/box", "/sys/fs/cgroup/box/cpu.max", "200000 100000", 2},
           quota_case{"a group around it", "0::/box/inner", "/sys/fs/cgroup/box/cpu.max", "200000 100000", 2},
           quota_case{"part of a processor counts as one", "0::/", "/sys/fs/cgroup/cpu.max", "150000 100000", 2},
           quota_case{"without limit", "0::/box", "/sys/fs/cgroup/box/cpu.max", "max 100000", all},
       }) {
    SCOPED_TRACE(c.name);
    fake_system system;
    system.write("/proc/self/cgroup", c.group);
    system.write(c.file, c.text);
    // A quota can't give more processors than the mask allows, so a machine with one expects 1.
    const int expected = std::min(all, c.usable);
    EXPECT_EQ(topology().logical, expected);
    EXPECT_EQ(topology().physical, expected);
  }
  fake_system system;
  // The older layout of control groups, with a folder for the controller and separate files for
  // period and quota, where -1 means no limit. Half a processor then counts as one, and the second
  // answer shows that the files are read again.
  system.write("/proc/self/cgroup", "1:cpu:/box");
  system.write("/sys/fs/cgroup/cpu/box/cpu.cfs_period_us", "100000");
  system.write("/sys/fs/cgroup/cpu/box/cpu.cfs_quota_us", "-1");
  EXPECT_EQ(topology().logical, all);
  system.write("/sys/fs/cgroup/cpu/box/cpu.cfs_quota_us", "50000");
  EXPECT_EQ(topology().logical, 1);
}

// A runtime that binds its threads binds the calling one too, whose own mask then shows one core.
TEST(Topology, CountsAllCoresWhenThreadsAreBound) {
  // This style starts the test program afresh for the child, so its OpenMP runtime finds
  // OMP_PROC_BIND when it starts.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  setenv("OMP_PROC_BIND", "true", 1);
  const auto count_when_bound = [] {
    // This has to come before the parallel region, as starting the team may narrow the mask of
    // this thread.
    const int all = processors();
#pragma omp parallel num_threads(2)
    {
    }
    std::exit(topology().logical == all ? 0 : 1);
  };
  EXPECT_EXIT(count_when_bound(), testing::ExitedWithCode(0), "");
  unsetenv("OMP_PROC_BIND");
}

TEST(Topology, TellsHowLongOurCoresWereIdle) {
  cpu_set_t allowed;
  sched_getaffinity(0, sizeof allowed, &allowed);
  int ours = 0;
  while (!CPU_ISSET(ours, &allowed)) ++ours;
  fake_system system;
  // The highest number that a mask can hold stands for a processor that isn't ours. Its 500 ticks
  // must not be counted.
  const std::string other = std::to_string(most_processors - 1);
  system.write("/proc/stat",
               "cpu  9 0 9 900 0\ncpu" + std::to_string(ours) + " 1 2 3 50 7 8 9\ncpu" + other + " 1 2 3 500 7\nintr 12 13");
  const other_programs::times found = other_programs::measure();
  EXPECT_EQ(found.cores, 1);
  // Idle time is the fourth number and the wait for input and output the fifth: 50 + 7 = 57 ticks.
  // At 100 ticks a second that makes 570,000,000 nanoseconds.
  EXPECT_EQ(found.idle.count(), 57 * (1'000'000'000 / sysconf(_SC_CLK_TCK)));
}

}  // namespace
}  // namespace nuq::test
