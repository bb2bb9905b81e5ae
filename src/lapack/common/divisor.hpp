#pragma once

#include <limits>

#include "blas/magnitude.hpp"
#include "blas/times.hpp"

namespace nuq {

// Divides many numbers by a pivot. The reciprocal of a very small one would be infinite: both are enlarged then.
template <class T>
class divisor {
  using R = real_of<T>;

 public:
  explicit divisor(T pivot)
      : enlarged_(abs1(pivot) < std::numeric_limits<R>::min() ? 1 / std::numeric_limits<R>::epsilon() : R(1)),
        reciprocal_(T(1) / (pivot * enlarged_)) {}

  T divide(T x) const { return times(x * enlarged_, reciprocal_); }

 private:
  R enlarged_;
  T reciprocal_;
};

}  // namespace nuq
