#pragma once

#include <cstddef>
#include <tuple>
#include <utility>

#include "blas/scalar.hpp"
#include "blas/typed_calls.hpp"

// Calls on behalf of callers with 32-bit integers. Each integer gets a 64-bit copy of its own, also where the caller passes
// one variable twice; results are narrowed when the routine has returned.
namespace nuq {
namespace detail {

struct wide_argument {
  index_t value;
  operator const index_t*() const { return &value; }
};
class wide_result {
 public:
  explicit wide_result(std::int32_t* narrow) : narrow_(narrow) {}
  ~wide_result() { *narrow_ = static_cast<std::int32_t>(value_); }
  operator index_t*() { return &value_; }

 private:
  index_t value_ = 0;
  std::int32_t* const narrow_;
};

inline wide_argument widened(const std::int32_t* narrow) { return {*narrow}; }
inline wide_result widened(std::int32_t* narrow) { return wide_result(narrow); }
template <class T>
T* widened(T* other) {
  return other;
}

}  // namespace detail

// The lengths of letters that may end the arguments are always 1: the routine gets its own.
template <auto* routine, class... Args>
auto call_widened(Args... arguments) {
  const std::tuple<Args...> given(arguments...);
  return [&]<std::size_t... i>(std::index_sequence<i...>) {
    return detail::kernel_call<routine>{}(detail::widened(std::get<i>(given))...);
  }(std::make_index_sequence<sizeof...(Args) - detail::trailing_ints<Args...>()>());
}

}  // namespace nuq
