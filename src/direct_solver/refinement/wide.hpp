#pragma once

#include "direct_solver/refinement/sums.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// What residuals are found in, whatever numbers the system has. Single precision would leave them no digits: the terms of a
// long row lose more than the solution is wrong.
template <class T>
using wide = std::conditional_t<is_complex<T>, cdouble, double>;
template <class T>
inline constexpr bool is_wide = std::is_same_v<T, wide<T>>;

template <class From, class To>
void convert(int threads, std::int64_t count, const From* from, To* to) {
  each_element(threads, count, sizeof(From) + sizeof(To), [&](std::int64_t i) { to[i] = static_cast<To>(from[i]); });
}

// Numbers that are only read, as wide ones: in their own place, if they are that already, and otherwise in `room`. Null: no
// memory.
template <class T>
const wide<T>* as_wide(int threads, std::int64_t count, const T* numbers, work_array<wide<T>>& room) {
  if constexpr (is_wide<T>) {
    return numbers;
  } else {
    room = make_work<wide<T>>(count);
    if (room) convert(threads, count, numbers, room.get());
    return room.get();
  }
}

}  // namespace nuq::solver
