/*
 * Exports axpy kernels as they are, and a dot product that starts no threads itself: beyond
 * terms_a_slice elements it adds up kernel results for slices.
 */
#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/slices.hpp"

namespace nuq {
namespace {

template <class T>
T dot(const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  if (*n <= terms_a_slice) return xdot(n, x, incx, y, incy);
  return add_up_slices(*n, [=](range slice) {
    // part_of needs the whole length too, since a negative increment runs from the far end.
    return xdot(&slice.length, part_of(x, *n, slice, *incx), incx, part_of(y, *n, slice, *incy), incy);
  });
}

}  // namespace
}  // namespace nuq

// Kernels under exported names, for callers that do their own threading.
NUQ_EXPORT_AS(nuq_blas_saxpy_direct, nuq_blas_xsaxpy)
NUQ_EXPORT_AS(nuq_blas_daxpy_direct, nuq_blas_xdaxpy)
NUQ_EXPORT_AS(nuq_blas_caxpy_direct, nuq_blas_xcaxpy)
NUQ_EXPORT_AS(nuq_blas_zaxpy_direct, nuq_blas_xzaxpy)
NUQ_EXPORT_SD(, dot_direct, dot)
