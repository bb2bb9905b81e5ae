// Vectors of which only some elements are stored: x[i] belongs to element indx[i] of y, counted from 1. No index occurs twice.

#include <utility>

#include "blas/kernels/stubs.hpp"
#include "blas/slices.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Moves numbers between a packed vector x and the places in y that indx names, and computes scaled
// additions, rotations and dot products on such pairs. Each function walks through the nz stored
// elements and subtracts 1 from an index to reach y, whose other elements are neither read nor
// written. The tables at the end register the functions by the types they are made for.
template <class T>
void gather(const index_t* nz, T* y, T* x, const index_t* indx) {
  for (index_t i = 0; i < *nz; ++i) x[i] = y[indx[i] - 1];
}

template <class T>
void gather_and_clear(const index_t* nz, T* y, T* x, const index_t* indx) {
  // std::exchange returns the old element and leaves zero in its place. An index that came twice
  // would yield zero the second time.
  for (index_t i = 0; i < *nz; ++i) x[i] = std::exchange(y[indx[i] - 1], T{});
}

template <class T>
void scatter(const index_t* nz, const T* x, const index_t* indx, T* y) {
  for (index_t i = 0; i < *nz; ++i) y[indx[i] - 1] = x[i];
}

template <class T>
void axpy(const index_t* nz, const T* alpha, const T* x, const index_t* indx, T* y) {
  // Returns before x is read, so NaN or infinity in x doesn't reach y when alpha is 0.
  if (*alpha == T{}) return;
  for (index_t i = 0; i < *nz; ++i) y[indx[i] - 1] += *alpha * x[i];
}

template <class T>
void rotate(const index_t* nz, T* x, const index_t* indx, T* y, const T* c, const T* s) {
  for (index_t i = 0; i < *nz; ++i) {
    T& other = y[indx[i] - 1];
    // The second assignment needs the old x[i], which the first overwrites. With c = 0 and s = 1,
    // the pair (2, 3) becomes (3, -2).
    const T before = x[i];
    x[i] = *c * before + *s * other;
    other = *c * other - *s * before;
  }
}

// In four sums, which don't wait for each other.
template <class T, bool conjugated = false>
T dot(const index_t* nz, const T* x, const index_t* indx, const T* y) {
  constexpr index_t together = 4;
  // Only the elements of x are conjugated, never those of y.
  const auto product = [&](index_t i) { return (conjugated ? conjugate(x[i]) : x[i]) * y[indx[i] - 1]; };
  return add_up_slices(*nz, [&](range slice) {
    T sums[together] = {};
    index_t i = slice.start;
    for (; i + together <= slice.end(); i += together)
      for (index_t lane = 0; lane < together; ++lane) sums[lane] += product(i + lane);
    // At most three products are left and join the first sum: a slice of 10 takes two rounds of
    // four and adds two here.
    for (; i < slice.end(); ++i) sums[0] += product(i);
    return (sums[0] + sums[1]) + (sums[2] + sums[3]);
  });
}

template <class T, bool conjugated>
void complex_dot(T* result, const index_t* nz, const T* x, const index_t* indx, const T* y) {
  *result = dot<T, conjugated>(nz, x, indx, y);
}

#define K(name, T, family)                                                                               \
  NUQ_KERNEL(nuq_blas_##name##gthr, gather<T>), NUQ_KERNEL(nuq_blas_##name##gthrz, gather_and_clear<T>), \
      NUQ_KERNEL(nuq_blas_##name##sctr, scatter<T>), NUQ_KERNEL(nuq_blas_##name##axpyi, axpy<T>),
const kernel_rows all_types = {NUQ_SDCZ(, , )};
#undef K
#define K(name, T, family) NUQ_KERNEL(nuq_blas_##name##doti, dot<T>), NUQ_KERNEL(nuq_blas_##name##roti, rotate<T>),
const kernel_rows real_types = {NUQ_SD(, , )};
#undef K
#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_##name##dotci, complex_dot<T, true>), NUQ_KERNEL(nuq_blas_##name##dotui, complex_dot<T, false>),
const kernel_rows complex_types = {NUQ_CZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
