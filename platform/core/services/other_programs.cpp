#include "threading/other_programs.hpp"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <bitset>
#include <cmath>
#include <ctime>
#include <functional>
#include <limits>
#include <new>
#include <string>
#include <utility>

#include "platform/core/processor_mask.hpp"
#include "platform/core/services/shared_cores.hpp"
#include "platform/core/services/system_files.hpp"

constinit nuq::other_programs nuq_core_other_programs;

namespace nuq {

__attribute__((constructor)) static void prepare_for_forks() {
  pthread_atfork(nullptr, nullptr, [] { nuq_core_other_programs.begin_anew(); });
}

other_programs::times other_programs::measure() try {
  const processor_mask allowed = allowed_processors();
  std::ifstream file = system_file("/proc/stat");
  constexpr auto most_characters = std::numeric_limits<std::streamsize>::max();
  times result;
  long long ticks = 0;
  for (std::string name; file >> name && name.starts_with("cpu"); file.ignore(most_characters, '\n')) {
    if (name == "cpu") continue;  // the sums
    ++result.all_cores;
    if (!allowed[std::stoi(name.substr(3)) % most_processors]) continue;
    long long user, nice, system, idle, waits_for_disk;
    file >> user >> nice >> system >> idle >> waits_for_disk;
    ticks += idle + waits_for_disk;
    ++result.cores;
  }
  if (ticks == 0) return {};  // some containers show nothing but zeros
  result.which_cores = std::hash<std::bitset<most_processors>>()(allowed);
  std::string average;
  system_file("/proc/loadavg") >> average >> average >> average >> result.running_threads;
  std::ifstream status = system_file("/proc/self/status");
  for (std::string name; status >> name && name != "Threads:";) status.ignore(most_characters, '\n');
  status >> result.own_threads;
  timespec own;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &own);
  result.idle = std::chrono::nanoseconds(ticks * (1'000'000'000 / sysconf(_SC_CLK_TCK)));
  result.own = std::chrono::seconds(own.tv_sec) + std::chrono::nanoseconds(own.tv_nsec);
  result.now = clock::now();
  return result;
} catch (const std::bad_alloc&) {
  return {};
}

// A program that wants a whole core gets half of it while a thread of ours shares it, and less where more do.
int other_programs::cores_left(const times& before, const times& after) {
  constexpr double most_that_counts_as_nothing = 0.35;
  const double time = std::chrono::duration<double>(after.now - before.now).count();
  const double ours_or_idle = std::chrono::duration<double>(after.idle - before.idle + after.own - before.own).count() / time;
  const int left = static_cast<int>(std::floor(ours_or_idle + most_that_counts_as_nothing));
  return left >= after.cores ? INT_MAX : std::max(left, 1);
}

// The first look has nothing to compare with: it takes the threads that run at that moment. All of ours may be among them, if
// the caller has just had a parallel region; those of others run where we may not, as long as there are such cores.
static int cores_left_now(const other_programs::times& now) {
  const int left = now.all_cores - std::max(now.running_threads - now.own_threads, 0);
  return left >= now.cores ? INT_MAX : std::max(left, 1);
}

void other_programs::look() {
  using namespace std::chrono_literals;
  constexpr clock::duration shortest_window = 30ms;  // the system counts in steps of 10
  if (is_looking_.exchange(true, std::memory_order_acquire)) return;
  const times now = measure(), before = std::exchange(before_, now);
  const bool is_first = before.cores == 0;
  const bool is_too_soon = now.now - before.now < shortest_window || now.which_cores != before.which_cores;
  int left = left_.load(std::memory_order_relaxed);
  if (now.cores == 0)
    left = INT_MAX;
  else if (is_first)
    left = cores_left_now(now);
  else if (!is_too_soon)
    left = cores_left(before, now);
  left_.store(cores_to_take(left, now.cores, now.now), std::memory_order_relaxed);
  const bool is_done = left == INT_MAX && (is_first || !is_too_soon);
  const clock::duration pause = is_first || is_too_soon ? shortest_window : 2 * shortest_window;
  next_look_.store(is_done ? never : (now.now + pause).time_since_epoch().count(), std::memory_order_relaxed);
  is_looking_.store(false, std::memory_order_release);
}

}  // namespace nuq
