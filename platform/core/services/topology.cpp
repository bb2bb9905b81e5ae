// How many processors this process may use, and how they lie in cores and packages.

#include <sched.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <limits>
#include <set>
#include <string>

#include "platform/core/services.h"
#include "platform/core/test_controls.h"

namespace nuq {
namespace {

std::ifstream system_file(const std::string& path) {
  const char* root = nuq_core_test_controls()->system_root;
  return std::ifstream((root ? root : "") + path);
}

std::string first_line(const std::string& path) {
  std::ifstream file = system_file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

// A group's processor time in every period, as a number of processors; infinite without a limit.
double quota_of(const std::string& group) {
  double quota, period;
  if (system_file(group + "/cpu.max") >> quota >> period) return quota / period;
  const bool older = system_file(group + "/cpu.cfs_quota_us") >> quota && system_file(group + "/cpu.cfs_period_us") >> period;
  return older && quota > 0 ? quota / period : std::numeric_limits<double>::infinity();
}

// The groups around a group limit it too.
double container_limit() {
  double least = std::numeric_limits<double>::infinity();
  std::ifstream groups = system_file("/proc/self/cgroup");
  for (std::string line; std::getline(groups, line);) {
    for (const char* hierarchy : {"/sys/fs/cgroup", "/sys/fs/cgroup/cpu"}) {
      std::string group = line.substr(std::min(line.find('/'), line.size()));
      while (!group.empty()) {
        least = std::min(least, quota_of(hierarchy + group));
        group.erase(group.rfind('/'));
      }
      least = std::min(least, quota_of(hierarchy));
    }
  }
  return least;
}

}  // namespace
}  // namespace nuq

extern "C" void nuq_serv_cpu_topology(int* packages, int* physical, int* logical) {
  // Larger than any machine's mask, whose size the kernel wants to be covered.
  constexpr int most = 1 << 14;
  cpu_set_t allowed[most / CPU_SETSIZE];
  CPU_ZERO_S(sizeof allowed, allowed);
  int count = 0;
  std::set<std::string> package_ids, cores;
  if (sched_getaffinity(0, sizeof allowed, allowed) == 0) {
    for (int cpu = 0; cpu < most; ++cpu) {
      if (!CPU_ISSET_S(cpu, sizeof allowed, allowed)) continue;
      const std::string folder = "/sys/devices/system/cpu/cpu" + std::to_string(cpu) + "/topology/";
      const std::string siblings = nuq::first_line(folder + "thread_siblings_list");
      cores.insert(siblings.empty() ? std::to_string(cpu) : siblings);
      package_ids.insert(nuq::first_line(folder + "physical_package_id"));
      ++count;
    }
  }
  const int limit = static_cast<int>(std::ceil(std::min(nuq::container_limit(), double{most})));
  const auto usable = [&](std::size_t n) { return std::clamp(static_cast<int>(n), 1, std::max(limit, 1)); };
  *logical = usable(count);
  *physical = usable(cores.size());
  *packages = usable(package_ids.size());
}
