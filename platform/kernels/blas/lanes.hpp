#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// A vector register's worth of elements, which may begin at any of them.
inline constexpr index_t lane_bytes = 32;
template <class T>
struct lanes {
  typedef T type __attribute__((vector_size(lane_bytes), aligned(sizeof(T))));
};

}  // namespace nuq
