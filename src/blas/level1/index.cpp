#include <cmath>

#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/level1/frame.hpp"
#include "blas/magnitude.hpp"

// Positions, from 1, of the element with the largest or the smallest magnitude.
namespace nuq {
namespace {

enum class wanted { largest, smallest };

// The first NaN among the elements at position(0), position(1), ... wins, and then the first of the best.
template <wanted search, class T, class Position>
index_t best_of(const T* x, index_t incx, index_t count, const Position& position) {
  const auto value = [&](index_t at) { return abs1(x[(at - 1) * incx]); };
  index_t winner = position(0);
  real_of<T> best = value(winner);
  for (index_t i = 1; i < count && !std::isnan(best); ++i) {
    const real_of<T> next = value(position(i));
    if (search == wanted::largest ? best >= next : next >= best) continue;
    best = next;
    winner = position(i);
  }
  return winner;
}

template <wanted search, class T, class Kernel>
index_t find(const index_t* n, const T* x, const index_t* incx, const Kernel& kernel) {
  if (*n < 1 || *incx < 1) return 0;
  const index_t few = *incx == 1 ? 5 : 24;  // not worth a kernel call, which would copy them if they are apart
  if (*n == 1) return 1;
  if (*n <= few) return best_of<search>(x, *incx, *n, [](index_t i) { return i + 1; });
  if (is_short<T>(*n)) return kernel(n, x, incx);
  return out_of_line([=] {
    return reduce<T>(
        level1_threads<T>(*n, true, single_vector_bytes), 1, *n,
        [=](range part, index_t) { return part.start + kernel(&part.length, part_of(x, *n, part, *incx), incx); },
        [=](const index_t* found, index_t count) {
          return best_of<search>(x, *incx, count, [&](index_t i) { return found[i]; });
        });
  });
}

template <class T>
index_t iamax(const index_t* n, const T* x, const index_t* incx) {
  return find<wanted::largest>(n, x, incx, xiamax);
}
template <class T>
index_t iamin(const index_t* n, const T* x, const index_t* incx) {
  return find<wanted::smallest>(n, x, incx, xiamin);
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_SDCZ(i, amax, iamax)
NUQ_EXPORT_SDCZ(i, amin, iamin)
