// What the system tells about its processors: how many this process may use and how they lie in cores and packages, how
// fast they are and what their caches hold.

#include <omp.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <set>
#include <string>

#include "platform/core/processor_mask.hpp"
#include "platform/core/services.h"
#include "platform/core/services/system_files.hpp"
#include "threading/found_once.hpp"

namespace nuq {
namespace {

std::string first_line(const std::string& path) {
  std::ifstream file = system_file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

// A group's processor time in every period, as a number of processors; infinite without a limit.
double quota_of(const std::string& group) {
  double quota, period;
  // Without a limit cpu.max begins with the word max, which doesn't read as a number and leads on
  // to the older files. 150000 100000 gives 1.5.
  if (system_file(group + "/cpu.max") >> quota >> period) return quota / period;
  const bool older = system_file(group + "/cpu.cfs_quota_us") >> quota && system_file(group + "/cpu.cfs_period_us") >> period;
  // The older files say -1 where there is no limit.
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
        // Goes up one group: /a/b becomes /a, then nothing, which ends the loop.
        group.erase(group.rfind('/'));
      }
      least = std::min(least, quota_of(hierarchy));
    }
  }
  return least;
}

// The largest data cache of a level from 1 to 3, for 0 the last one.
int64_t read_cache_size(int wanted) {
  int64_t size = 0;
  for (int index = 0; index < 8; ++index) {
    const std::string folder = "/sys/devices/system/cpu/cpu0/cache/index" + std::to_string(index);
    const int level = std::atoi(first_line(folder + "/level").c_str());
    // An index that doesn't exist reads as level 0 and is passed over.
    if (level < 1 || level > 3 || (wanted != 0 && level != wanted) || first_line(folder + "/type") == "Instruction") continue;
    // A size reads like 32K: atoll stops at the letter, and 32 * 1024 gives 32768 bytes.
    size = std::max<int64_t>(size, std::atoll(first_line(folder + "/size").c_str()) * 1024);
  }
  return size;
}

double read_max_frequency() {
  double kilohertz;
  // 3500000 kHz become 3.5 GHz.
  if (system_file("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq") >> kilohertz) return kilohertz / 1e6;
  std::ifstream processors = system_file("/proc/cpuinfo");
  for (std::string line; std::getline(processors, line);) {
    // Megahertz of the first processor listed, at this moment: 2400 become 2.4.
    if (line.starts_with("cpu MHz")) return std::atof(line.c_str() + line.find(':') + 1) / 1e3;
  }
  return 0;
}

}  // namespace

processor_mask allowed_processors() {
  processor_mask allowed = processor_mask::of_this_thread();
  constexpr openmp_places places{omp_get_num_places, omp_get_place_num_procs, omp_get_place_proc_ids};
  // A thread bound by OpenMP may have a mask of just its own place, so the other places have to be
  // added.
  if (omp_get_proc_bind() != omp_proc_bind_false) places.add_to(allowed);
  return allowed;
}

}  // namespace nuq

extern "C" {

void nuq_serv_cpu_topology(int* packages, int* physical, int* logical) {
  const nuq::processor_mask allowed = nuq::allowed_processors();
  std::set<std::string> package_ids, cores;
  for (int processor = 0; processor < nuq::most_processors; ++processor) {
    if (!allowed[processor]) continue;
    const std::string folder = "/sys/devices/system/cpu/cpu" + std::to_string(processor) + "/topology/";
    const std::string siblings = nuq::first_line(folder + "thread_siblings_list");
    // Threads of one core have the same list of siblings, so the set keeps one entry for them;
    // without a list a processor counts as a core.
    cores.insert(siblings.empty() ? std::to_string(processor) : siblings);
    package_ids.insert(nuq::first_line(folder + "physical_package_id"));
  }
  // Part of a processor counts as a whole one: a limit of 1.5 becomes 2, and 8 processors on 4
  // cores in 1 package give 2, 2 and 1. It is at least 1 because clamp needs ordered bounds.
  const double limit = std::max(1., std::ceil(nuq::container_limit()));
  const auto usable = [limit](double count) { return static_cast<int>(std::clamp(count, 1., limit)); };
  *logical = usable(allowed.count());
  *physical = usable(cores.size());
  *packages = usable(package_ids.size());
}

int64_t nuq_serv_get_cache_size(int level) {
  // One slot for each level, and slot 0 for the last cache. The range is checked before a slot is
  // chosen; other levels give 0.
  static constinit std::array<nuq::found_once<int64_t>, 4> sizes;
  return level >= 0 && level < 4 ? sizes[level].get([=] { return nuq::read_cache_size(level); }) : 0;
}

double nuq_serv_get_max_cpu_frequency() {
  static constinit nuq::found_once<double> frequency;
  return frequency.get(nuq::read_max_frequency);
}

}  // extern "C"
