#pragma once

#include <algorithm>
#include <limits>

#include "platform/core/services.h"
#include "threading/cores_left.hpp"
#include "threading/team_delay.hpp"

namespace nuq {

// What one thread does in a nanosecond, at its best: too high a rate only keeps small work on one thread.
inline constexpr double operations_per_ns = 100;  // of dense products; a multiplication with its addition counts as two
inline constexpr double bytes_per_ns = 85;        // read and written, from the nearer caches
inline constexpr double far_bytes_per_ns = 40;    // from further away
inline constexpr double near_bytes = 2e6;         // what one core's own caches hold

// How long one thread takes to read and write so many bytes, at least.
inline double time_for(double bytes) {
  return std::min(bytes, near_bytes) / bytes_per_ns + std::max(bytes - near_bytes, 0.0) / far_bytes_per_ns;
}
inline double time_for(double operations, double bytes) { return std::max(operations / operations_per_ns, time_for(bytes)); }

// Forming a team of another size than the last one takes ten microseconds. So small work gets all threads or one, and only
// machines with more threads than this use some of them.
inline constexpr int smallest_part_of_a_team = 8;

// Whether teams lately took longer to begin than work of `time` nanoseconds takes, so that one thread had better do it.
inline bool starts_too_late(double time) {
  return nuq_core_least_share > 0 && nuq_core_team_delay.exceeds(time) && may_follow_the_load();
}

// How many of `threads` get `least_share` nanoseconds each, by the size of the work alone.
inline int threads_by_size(int threads, double time, double least_share) {
  if (threads <= 1 || least_share <= 0) return threads;
  const double shares = time / least_share;
  if (shares < std::min(threads, smallest_part_of_a_team)) return 1;
  return shares < threads ? static_cast<int>(shares) : threads;
}

// From so many nanoseconds on, work competes for cores that others hold.
inline constexpr double long_work = 20e6;

// How many of `threads` the work pays for: each one's share must be long against the time to wake it. Every driver asks this
// last, after the rules of its own: it only lowers the count.
inline int threads_that_pay_for(double nanoseconds, int threads, double competes_from = long_work) {
  const int paying = threads_by_size(threads, nanoseconds, nuq_core_least_share);
  next_team_competes = false;  // also where no team has followed an earlier question
  if (paying <= 1 || starts_too_late(nanoseconds)) return 1;
  next_team_competes = nanoseconds >= competes_from;
  return next_team_competes ? paying : cores_left(paying);
}
inline int paying_threads(int threads, double operations, double bytes) {
  return threads_that_pay_for(time_for(operations, bytes), threads);
}
// The same for work whose threads meet all the time: on shared cores they would wait for each other, however long it is.
inline int paying_threads_that_meet(int threads, double operations, double bytes) {
  return threads_that_pay_for(time_for(operations, bytes), threads, std::numeric_limits<double>::infinity());
}

}  // namespace nuq
