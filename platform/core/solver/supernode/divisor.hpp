#pragma once

#include <cstdint>
#include <limits>

#include "blas/magnitude.hpp"

namespace nuq::solver {

// A pivot that numbers are divided by: mostly multiplied with its inverse, which is there before they are. That of a denormal
// number is infinite, and that of a very large one has lost digits.
template <class T>
class divisor {
 public:
  explicit divisor(T pivot) : pivot_(pivot), inverse_(T(1) / pivot) {
    constexpr real_of<T> least = std::numeric_limits<real_of<T>>::min(), most = 1 / least;
    const real_of<T> size = abs1(pivot);
    has_inverse_ = size >= least && size <= most;
  }

  // Null: numbers have to be divided.
  const T* inverse() const { return has_inverse_ ? &inverse_ : nullptr; }

  template <class Number>
  Number quotient(Number value) const {
    return has_inverse_ ? value * inverse_ : value / pivot_;
  }
  template <class Number>
  void divide(std::int64_t count, Number* values) const {
    if (has_inverse_) {
      for (std::int64_t i = 0; i < count; ++i) values[i] *= inverse_;
    } else {
      for (std::int64_t i = 0; i < count; ++i) values[i] /= pivot_;
    }
  }

 private:
  T pivot_, inverse_;
  bool has_inverse_;
};

}  // namespace nuq::solver
