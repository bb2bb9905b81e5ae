#pragma once

#include "poisson/line_solve.hpp"
#include "poisson/trig_plan.hpp"

// What a thread needs for a step of a solve.
namespace nuq::poisson {

struct buffers {
  int first, count;  // of the block's scratch words
  index_t bytes;     // each
};

template <class R>
constexpr buffers sweep_buffers(ends pair, index_t rows) {
  const bool is_periodic = pair == ends::pp;
  const index_t bytes = most_lines * (rows + (is_periodic ? 2 : 1)) * static_cast<index_t>(sizeof(R));
  return is_periodic ? buffers{2, 3, bytes} : buffers{0, 1, bytes};
}

// Places for a line that is transformed, or for half a periodic one.
constexpr index_t places(ends pair, index_t intervals, index_t outward) {
  return (pair == ends::pp ? (intervals + outward) / 2 : intervals) + 3;
}

template <class R>
constexpr buffers transform_buffers(ends pair, index_t intervals, index_t outward = 0) {
  constexpr index_t longest = 1024;  // a group of longer lines would leave the nearer caches
  const index_t length = places(pair, intervals, outward), lines = length <= longest ? group_of_lines<R> : 1;
  return {0, pair == ends::pp ? 2 : 1, lines * length * static_cast<index_t>(sizeof(R))};
}

}  // namespace nuq::poisson
