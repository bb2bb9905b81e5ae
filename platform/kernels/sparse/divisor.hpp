#pragma once

#include <cmath>
#include <limits>

#include "blas/times.hpp"

namespace nuq::sparse {

// Multiplying by a reciprocal takes less time than dividing complex numbers, or several real ones. False where the reciprocal
// wouldn't have all its digits, since the value is very small or very large.
template <class T>
[[gnu::always_inline]] inline bool find_reciprocal(const T& value, T& reciprocal) {
  using R = real_of<T>;
  const R* const from = reinterpret_cast<const R*>(&value);
  R* const to = reinterpret_cast<R*>(&reciprocal);
  const auto has_all_digits = [](R positive) __attribute__((always_inline)) {
    return positive >= std::numeric_limits<R>::min() && positive <= std::numeric_limits<R>::max();
  };
  if constexpr (is_complex<T>) {
    const R square = from[0] * from[0] + from[1] * from[1];
    to[0] = from[0] / square, to[1] = -from[1] / square;
    return has_all_digits(square);
  } else {
    to[0] = R{1} / from[0];
    return has_all_digits(std::abs(to[0]));
  }
}

template <class T>
class divisor {
 public:
  explicit divisor(const T& value, bool of_several = false) : value_(value) {
    T reciprocal;
    multiplies_ = (is_complex<T> || of_several) && find_reciprocal(value, reciprocal);
    if (multiplies_) value_ = reciprocal;
  }
  T operator()(T dividend) const { return multiplies_ ? times(dividend, value_) : dividend / value_; }

 private:
  T value_;
  bool multiplies_;
};

}  // namespace nuq::sparse
