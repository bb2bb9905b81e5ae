#pragma once

#include <nuq/service.h>

#include "direct_solver/analysis/routines.hpp"
#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/call/parameters.hpp"

// What exported functions find behind the caller's handle.
namespace nuq::solver {

// Null when it is a system of other numbers, or none.
template <class T, class I>
kept_system<I>* system_behind(void* const* handle) {
  kept_system<I>* const kept = static_cast<kept_system<I>*>(handle[1]);
  const bool fits = kept != nullptr && is_complex_kind(kept->record.kind) == is_complex<T> &&
                    kept->is_single == (sizeof(real_of<T>) == sizeof(float));
  return fits ? kept : nullptr;
}

inline int threads_for(std::int64_t order) {
  std::int64_t threads = 1;
  nuq_pds_pds_get_num_threads(&threads);
  if (nuq_serv_get_dynamic() != 0 && order < 10000) threads = order < 1000 ? 1 : std::min<std::int64_t>(threads, 8);
  return static_cast<int>(std::max<std::int64_t>(threads, 1));
}

}  // namespace nuq::solver
