#pragma once

#include <complex>
#include <utility>

#include "blas/scalar.hpp"

namespace nuq::fft {

// exp(-2 pi i position / length), exact to the last digit wherever the position lies. Also for tables that the compiler makes.
constexpr std::complex<long double> root_of_unity(index_t position, index_t length) {
  // Eighths of a turn: the series then see small angles only.
  const __int128 in_eighths = static_cast<__int128>(8) * position;
  const auto eighth = static_cast<index_t>(in_eighths / length);
  const bool is_near_next = eighth % 2 == 1;
  const __int128 rest = is_near_next ? (eighth + 1) * static_cast<__int128>(length) - in_eighths
                                     : in_eighths - eighth * static_cast<__int128>(length);
  const long double angle =
      0.78539816339744830961566084581987572L * static_cast<long double>(rest) / static_cast<long double>(length);
  long double c = 0, s = 0, term = 1;
  for (int i = 1; i < 24; i += 4) {
    c += term, term *= angle / i;
    s += term, term *= angle / (i + 1);
    c -= term, term *= angle / (i + 2);
    s -= term, term *= angle / (i + 3);
  }
  if (is_near_next) s = -s;
  switch ((eighth + 1) / 2 % 4) {  // quarter turns
    case 1: return {-s, -c};
    case 2: return {-c, s};
    case 3: return {s, c};
    default: return {c, -s};
  }
}

}  // namespace nuq::fft
