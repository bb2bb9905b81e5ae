#pragma once

#include <nuq/export.h>

#include <algorithm>
#include <cstdint>

extern "C" NUQ_VISIBLE void nuq_pds_pds_get_num_threads(std::int64_t* count);

namespace nuq::solver {

// How many threads the solver may use: the threading layer knows.
inline int solver_threads() {
  std::int64_t threads = 1;
  nuq_pds_pds_get_num_threads(&threads);
  return static_cast<int>(std::max<std::int64_t>(threads, 1));
}

}  // namespace nuq::solver
