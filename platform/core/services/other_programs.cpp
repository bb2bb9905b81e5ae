#include "threading/other_programs.hpp"

#include <fcntl.h>
#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <ctime>

constinit nuq::other_programs nuq_core_other_programs;

namespace nuq {
namespace {

// The lines of the single cores, which come first: 60 characters for each.
struct core_table {
  core_table() {
    text[0] = 0;
    const int file = open("/proc/stat", O_RDONLY | O_CLOEXEC);
    if (file < 0) return;
    std::size_t length = 0;
    for (ssize_t got; length < sizeof text - 1 && (got = read(file, text + length, sizeof text - 1 - length)) > 0;) length += got;
    close(file);
    text[length] = 0;
  }
  char text[1 << 16];
};

__attribute__((constructor)) void begin_with_the_process() {
  nuq_core_other_programs.begin();
  pthread_atfork(nullptr, nullptr, [] { nuq_core_other_programs.begin(); });
}

}  // namespace

other_programs::times other_programs::measure() {
  cpu_set_t allowed;
  if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return {};
  const core_table table;
  times result;
  long long idle = 0;
  for (const char* line = table.text; (line = std::strstr(line, "\ncpu")) != nullptr;) {
    char* place;
    const long core = std::strtol(line + 4, &place, 10);
    line = place;
    if (core >= CPU_SETSIZE || !CPU_ISSET(core, &allowed)) continue;
    ++result.cores;
    for (int i = 0; i < 3; ++i) std::strtoll(place, &place, 10);  // for programs, for those with low priority, for the system
    idle += std::strtoll(place, &place, 10);
    idle += std::strtoll(place, &place, 10);  // while it waits for a disk
  }
  timespec own;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &own);
  result.idle = std::chrono::nanoseconds(idle * (1'000'000'000 / sysconf(_SC_CLK_TCK)));
  result.own = std::chrono::seconds(own.tv_sec) + std::chrono::nanoseconds(own.tv_nsec);
  result.now = clock::now();
  return result;
}

// A program that wants a whole core gets half of it while a thread of ours shares it, and less where more do.
int other_programs::cores_left(const times& before, const times& after) {
  constexpr double most_that_counts_as_nothing = 0.35;
  const double time = std::chrono::duration<double>(after.now - before.now).count();
  const double ours_or_idle = std::chrono::duration<double>(after.idle - before.idle + after.own - before.own).count() / time;
  const int left = static_cast<int>(std::floor(ours_or_idle + most_that_counts_as_nothing));
  return left >= after.cores ? INT_MAX : std::max(left, 1);
}

void other_programs::look() {
  using namespace std::chrono_literals;
  constexpr clock::duration window = 50ms;  // the system counts in steps of 10
  if (is_looking_.exchange(true, std::memory_order_acquire)) return;
  const times now = measure();
  const bool follows = now.cores == before_.cores && now.now - before_.now >= window / 2 && now.own >= before_.own;
  const int left = follows ? cores_left(before_, now) : left_.load(std::memory_order_relaxed);
  before_ = now;
  left_.store(left, std::memory_order_relaxed);
  const bool is_done = now.cores == 0 || (follows && left == INT_MAX);
  next_look_.store(is_done ? never : (now.now + window).time_since_epoch().count(), std::memory_order_relaxed);
  is_looking_.store(false, std::memory_order_release);
}

}  // namespace nuq
