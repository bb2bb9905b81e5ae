// Plane rotations with a complex sine, and modified ones, in vectors. The archive's turn one element after the other.

#include "blas/kernels/stubs.hpp"
#include "blas/split.hpp"
#include "platform/core/reference/blas.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Complex vectors seen as real numbers, with real and imaginary parts alternating; reals is
// therefore twice the number of elements. The sine is re + i * im, the cosine c is real.
template <class R>
struct rotation {
  index_t reals;
  R *x, *y;
  R c, re, im;
};

// x := c * x + s * y and y := c * y - conj(s) * x, written out in real parts. With c = 0, s = i, x
// = 1 and y = 0, x becomes 0 and y becomes i.
template <class R>
NUQ_INLINE_IN_CLONES void turn_pairs(const rotation<R>& r) {
  R* __restrict const x = r.x, * __restrict const y = r.y;
  const R c = r.c, re = r.re, im = r.im;
  for (index_t i = 0; i < r.reals; i += 2) {
    // All four parts are read before the first store, since both results need the old x and y. The
    // restricted pointers require that the vectors don't overlap.
    const R x_re = x[i], x_im = x[i + 1], y_re = y[i], y_im = y[i + 1];
    x[i] = c * x_re + (re * y_re - im * y_im);
    x[i + 1] = c * x_im + (re * y_im + im * y_re);
    y[i] = c * y_re - (re * x_re + im * x_im);
    y[i + 1] = c * y_im - (re * x_im - im * x_re);
  }
}
NUQ_PROCESSOR_CLONES void turn(const rotation<float>& r) { turn_pairs(r); }
NUQ_PROCESSOR_CLONES void turn(const rotation<double>& r) { turn_pairs(r); }

template <class T, auto* archive>
void rot(const index_t* n, T* x, const index_t* incx, T* y, const index_t* incy, const real_of<T>* c, const T* s) {
  // The loop in turn_pairs knows adjacent elements only, so other steps go to the archive's
  // routine.
  if (*incx != 1 || *incy != 1) return archive(n, x, incx, y, incy, c, s);
  using R = real_of<T>;
  turn(rotation<R>{2 * *n, reinterpret_cast<R*>(x), reinterpret_cast<R*>(y), *c, s->real(), s->imag()});
}

// x := h11 * x + h12 * y and y := h21 * x + h22 * y. The first parameter says which of the others count: all, those beside the
// diagonal, or those on it.
template <class R>
NUQ_INLINE_IN_CLONES void turn_modified(index_t n, R* x, index_t incx, R* y, index_t incy, const R* param) {
  const R form = param[0];
  if (form == -2) return;
  // Form -1 takes all four from param, 0 sets the diagonal to 1, and 1 sets h12 = 1 and h21 = -1.
  // The matrix is stored by columns, so h21 is param[2] and h12 is param[3]. For form 1 with h11 =
  // 2 and h22 = 3, x becomes 2x + y and y becomes 3y - x.
  const bool has_diagonal = form != 0, has_others = form <= 0;
  const R h11 = has_diagonal ? param[1] : 1, h12 = has_others ? param[3] : 1;
  const R h21 = has_others ? param[2] : -1, h22 = has_diagonal ? param[4] : 1;
  const auto turn_one = [=](R& to_x, R& to_y) __attribute__((always_inline)) {
    const R from_x = to_x, from_y = to_y;
    to_x = h11 * from_x + h12 * from_y;
    to_y = h21 * from_x + h22 * from_y;
  };
  if (incx == 1 && incy == 1) {
    R* __restrict const to_x = x, * __restrict const to_y = y;
    for (index_t i = 0; i < n; ++i) turn_one(to_x[i], to_y[i]);
    return;
  }
  // With a negative step the BLAS puts element 0 at the far end. For n = 3 and a step of -2 the
  // pointer starts at offset 4, and the loop visits 4, 2, 0.
  x = part_of(x, n, {0, 1}, incx), y = part_of(y, n, {0, 1}, incy);
  for (index_t i = 0; i < n; ++i) turn_one(x[i * incx], y[i * incy]);
}
#define K(name, T, family)                                                                                                 \
  NUQ_PROCESSOR_CLONES void name(const index_t* n, T* x, const index_t* incx, T* y, const index_t* incy, const T* param) { \
    turn_modified(*n, x, *incx, y, *incy, param);                                                                          \
  }
NUQ_SD(, rotm, )
#undef K

const kernel_rows rows = {NUQ_KERNEL(nuq_blas_xcrot, (rot<cfloat, nuq_ref_crot>)),
                          NUQ_KERNEL(nuq_blas_xzrot, (rot<cdouble, nuq_ref_zrot>)), NUQ_KERNEL(nuq_blas_xsrotm, srotm),
                          NUQ_KERNEL(nuq_blas_xdrotm, drotm)};

}  // namespace
}  // namespace nuq
