// Whole numbers as floating values that are never below them: a workspace answer that was rounded down asks for too little.

#include <cmath>
#include <limits>

#include "platform/core/services.h"

namespace {

template <class Real>
Real rounded_up(int64_t value) {
  const Real nearest = static_cast<Real>(value);
  const bool below = static_cast<long double>(nearest) < static_cast<long double>(value);  // exact for all 64 bits
  return below ? std::nextafter(nearest, std::numeric_limits<Real>::infinity()) : nearest;
}

}  // namespace

extern "C" float nuq_serv_int2f_ceil(const int64_t* value) { return rounded_up<float>(*value); }
extern "C" double nuq_serv_int2d_ceil(const int64_t* value) { return rounded_up<double>(*value); }
