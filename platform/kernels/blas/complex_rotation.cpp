// Plane rotations with a complex sine, in vectors. The archive's turn one element after the other.

#include "blas/kernels/stubs.hpp"
#include "platform/core/reference/blas.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// `reals` counts real numbers, twice the complex elements, and x and y hold real and imaginary
// parts in turn. The sine is re + i * im.
template <class R>
struct rotation {
  index_t reals;
  R *x, *y;
  R c, re, im;
};

// x := c * x + s * y and y := c * y - conj(s) * x, written out in real arithmetic. With c = 0, s =
// i, x = 1 and y = 0, x becomes 0 and y becomes i.
template <class R>
NUQ_INLINE_IN_CLONES void turn_pairs(const rotation<R>& r) {
  // The promise that x and y don't overlap lets the loop become vectors.
  R* __restrict const x = r.x, * __restrict const y = r.y;
  const R c = r.c, re = r.re, im = r.im;
  for (index_t i = 0; i < r.reals; i += 2) {
    // Both results need the old values of both elements, so the four parts are read before the
    // first store.
    const R x_re = x[i], x_im = x[i + 1], y_re = y[i], y_im = y[i + 1];
    x[i] = c * x_re + (re * y_re - im * y_im);
    x[i + 1] = c * x_im + (re * y_im + im * y_re);
    y[i] = c * y_re - (re * x_re + im * x_im);
    y[i + 1] = c * y_im - (re * x_im - im * x_re);
  }
}
NUQ_PROCESSOR_CLONES void turn(const rotation<float>& r) { turn_pairs(r); }
NUQ_PROCESSOR_CLONES void turn(const rotation<double>& r) { turn_pairs(r); }

// Vectors with a stride other than one go to `archive`, as turn_pairs takes neighbouring elements.
// An n of zero or less leaves its loop without a step.
template <class T, auto* archive>
void rot(const index_t* n, T* x, const index_t* incx, T* y, const index_t* incy, const real_of<T>* c, const T* s) {
  if (*incx != 1 || *incy != 1) return archive(n, x, incx, y, incy, c, s);
  using R = real_of<T>;
  turn(rotation<R>{2 * *n, reinterpret_cast<R*>(x), reinterpret_cast<R*>(y), *c, s->real(), s->imag()});
}

const kernel_rows rows = {NUQ_KERNEL(nuq_blas_xcrot, (rot<cfloat, nuq_ref_crot>)),
                          NUQ_KERNEL(nuq_blas_xzrot, (rot<cdouble, nuq_ref_zrot>))};

}  // namespace
}  // namespace nuq
