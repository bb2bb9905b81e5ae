#include "blas/exports.hpp"
#include "blas/kernels.hpp"

// Kernels under exported names, for callers that do their own threading.
namespace nuq {
namespace {

template <class T>
void axpy(const index_t* n, const T* alpha, const T* x, const index_t* incx, T* y, const index_t* incy) {
  xaxpy(n, alpha, x, incx, y, incy);
}

template <class T>
T dot(const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  return xdot(n, x, incx, y, incy);
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_SDCZ(void, , axpy_direct, axpy, axpy)
NUQ_EXPORT(float, sdot_direct, float, dot, dot)
NUQ_EXPORT(double, ddot_direct, double, dot, dot)
