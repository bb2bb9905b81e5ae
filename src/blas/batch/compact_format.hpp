#pragma once

#include "blas/scalar.hpp"

// The codes in calls with compact matrices, which are those of CBLAS, and what a format means.
namespace nuq::compact {

enum code : int {
  row_major = 101,
  column_major = 102,
  no_transpose = 111,
  conjugate_transpose = 113,
  upper = 121,
  lower = 122,
  unit = 132,
  left = 141
};
inline constexpr int vectors_of_16_bytes = 181, vectors_of_32_bytes = 182, vectors_of_64_bytes = 183;

constexpr bool is_format(int format) { return format >= vectors_of_16_bytes && format <= vectors_of_64_bytes; }

// How many matrices stand side by side. Unknown formats keep every matrix for itself.
template <class T>
constexpr index_t pack_width(int format) {
  return is_format(format) ? (16 << (format - vectors_of_16_bytes)) / sizeof(real_of<T>) : 1;
}

}  // namespace nuq::compact
