#pragma once

#include "blas/scalar.hpp"

namespace nuq {

// An array of a caller's integers, 32 bits wide each when `narrow`, 64 bits otherwise.
class integers {
 public:
  integers(const void* values, bool narrow) : values_(values), narrow_(narrow) {}
  index_t operator[](index_t i) const {
    return narrow_ ? static_cast<const std::int32_t*>(values_)[i] : static_cast<const index_t*>(values_)[i];
  }

 private:
  const void* values_;
  bool narrow_;
};

}  // namespace nuq
