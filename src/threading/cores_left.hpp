#pragma once

#include <nuq/service.h>

#include <algorithm>
#include <climits>
#include <utility>

#include "threading/other_programs.hpp"
#include "threading/reproducibility.hpp"
#include "threading/spinning.hpp"

extern "C" int nuq_core_least_share;  // nanoseconds of work that a thread must get; tests set 0

namespace nuq {

// With a team's size, results may change in their rounding. Where the caller wants equal ones, no other program's load may
// choose it.
inline bool may_follow_the_load() { return reproducibility::is_off() && nuq_serv_get_dynamic() != 0; }

// How many of `threads` find a core beside other programs. Work that is short, or whose threads meet often, gets no more.
inline int cores_left(int threads) {
  static constinit thread_local int before = INT_MAX;
  const int left = nuq_core_other_programs.leave();
  if (left == before && left == INT_MAX) return threads;
  if (threads <= 1 || nuq_core_least_share <= 0 || !may_follow_the_load()) return threads;
  const int last = std::exchange(before, left);
  if (left < last) send_to_sleep(std::min(last, nuq_serv_get_max_threads()));
  return std::min(threads, left);
}

// Where other programs hold half of the cores or more, long work gains more from its share of all of them than it loses by
// waiting. Whoever counts the threads for it says so to the next team.
inline constinit thread_local bool next_team_competes = false;

// Every team goes by the cores left: if a single one in a while had more members, these would go on spinning behind it and
// disturb the others.
inline int members_beside_others(int threads) {
  const bool competes = std::exchange(next_team_competes, false);
  const int left = cores_left(threads);
  return competes && 2 * left <= threads ? threads : left;
}

}  // namespace nuq
