#pragma once

#include "threading/free_cores.hpp"

namespace nuq {

// Where the cut shows in the result, it goes by the work's size alone: `parts`. Where teams start late or other programs hold
// the cores, fewer threads do them all.
struct sized_parts {
  long parts = 1;
  int threads = 1;

  sized_parts(long most, double bytes)
      : parts(paying_parts(static_cast<int>(most), bytes)),
        threads(starts_too_late(time_for(bytes)) ? 1 : cores_left(static_cast<int>(parts))) {}
};

}  // namespace nuq
