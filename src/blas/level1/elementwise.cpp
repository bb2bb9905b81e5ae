/*
 * Runs the vector updates in three steps: return where there is nothing to do, pass a short vector
 * straight to the kernel, or copy the scalars and let on_parts cut a long one into pieces. A
 * vector is short below 32 KiB, that is 4096 doubles. Pieces are shared among threads only where
 * they cannot write to the same element.
 */
#include <array>

#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/level1/frame.hpp"

// Routines that write vectors. Scalars are copied before the team starts: a caller may scale a vector by one of its own
// elements, which the first thread would change under the others.
namespace nuq {
namespace {

template <class T>
int threads_for_two(const index_t* n, const index_t* incx, const index_t* incy) {
  // With an increment of 0 every element is the same place, so pieces would write over each other.
  // A zero incx also keeps to one thread here, even where x is only read.
  return level1_threads<T>(*n, *incx != 0 && *incy != 0);
}

template <class T>
void axpy(const index_t* n, const T* alpha, const T* x, const index_t* incx, T* y, const index_t* incy) {
  if (*n < 1) return;
  if (is_short<T>(*n)) return xaxpy(n, alpha, x, incx, y, incy);
  out_of_line([=] {
    // y stays as it is and x is not read, so a NaN in x does not reach y on this path.
    if (*alpha == T{}) return;
    const T factor = *alpha;
    on_parts(threads_for_two<T>(n, incx, incy), n, x, incx, y, incy,
             [=](const index_t* length, const T* x, T* y) { xaxpy(length, &factor, x, incx, y, incy); });
  });
}

template <class T>
void axpby(const index_t* n, const T* alpha, const T* x, const index_t* incx, const T* beta, T* y, const index_t* incy) {
  // Both conditions are needed: alpha 0 with beta 2 still has to double y.
  if (*n < 1 || (*alpha == T{} && *beta == T{1})) return;
  if (is_short<T>(*n)) return xaxpby(n, alpha, x, incx, beta, y, incy);
  out_of_line([=] {
    const T factor = *alpha, scale = *beta;
    on_parts(threads_for_two<T>(n, incx, incy), n, x, incx, y, incy,
             [=](const index_t* length, const T* x, T* y) { xaxpby(length, &factor, x, incx, &scale, y, incy); });
  });
}

// One x for all of y can be read by every thread.
template <class T>
void copy(const index_t* n, const T* x, const index_t* incx, T* y, const index_t* incy) {
  if (*n < 1) return;
  if (is_short<T>(*n)) return xcopy(n, x, incx, y, incy);
  out_of_line([=] {
    // With incy 0 all elements go to one place and the last one must remain, which takes a single
    // thread working in order.
    on_parts(level1_threads<T>(*n, *incy != 0), n, x, incx, y, incy,
             [=](const index_t* length, const T* x, T* y) { xcopy(length, x, incx, y, incy); });
  });
}

template <class T>
void swap(const index_t* n, T* x, const index_t* incx, T* y, const index_t* incy) {
  if (*n < 1) return;
  if (is_short<T>(*n)) return xswap(n, x, incx, y, incy);
  out_of_line([=] {
    on_parts(threads_for_two<T>(n, incx, incy), n, x, incx, y, incy,
             [=](const index_t* length, T* x, T* y) { xswap(length, x, incx, y, incy); });
  });
}

// alpha is of x's type or real.
template <class T, class Factor>
void scal(const index_t* n, const Factor* alpha, T* x, const index_t* incx) {
  if (*n < 1 || *alpha == Factor{1}) return;
  if (is_short<T>(*n)) return xscal(n, alpha, x, incx);
  out_of_line([=] {
    const Factor factor = *alpha;
    // One vector pays for threads only from 64 KiB. Between 4096 and 8191 doubles this is still
    // one kernel call, though with the copied factor.
    on_parts(level1_threads<T>(*n, *incx != 0, single_vector_bytes), n, x, incx,
             [=](const index_t* length, T* x) { xscal(length, &factor, x, incx); });
  });
}

template <class T, class Sine>
void rot(const index_t* n, T* x, const index_t* incx, T* y, const index_t* incy, const real_of<T>* c, const Sine* s) {
  if (*n < 1) return;
  // The kernel for complex sines reads them again for each element.
  if (is_short<T>(*n) && !is_complex<Sine>) return xrot(n, x, incx, y, incy, c, s);
  // Short vectors with a complex sine come here as well, for the copies: a sine that lies in x or
  // y would otherwise change while the kernel runs. They still get one thread.
  out_of_line([=] {
    const real_of<T> cosine = *c;
    const Sine sine = *s;
    on_parts(threads_for_two<T>(n, incx, incy), n, x, incx, y, incy,
             [=](const index_t* length, T* x, T* y) { xrot(length, x, incx, y, incy, &cosine, &sine); });
  });
}

template <class T>
void rotm(const index_t* n, T* x, const index_t* incx, T* y, const index_t* incy, const T* param) {
  if (*n < 1) return;
  if (is_short<T>(*n)) return xrotm(n, x, incx, y, incy, param);
  out_of_line([=] {
    constexpr T identity = -2;
    // A flag of -2 means the identity, so neither vector is touched.
    if (param[0] == identity) return;
    // All five entries are read whatever the flag, so the caller's array must hold them all.
    const std::array<T, 5> form{param[0], param[1], param[2], param[3], param[4]};
    on_parts(threads_for_two<T>(n, incx, incy), n, x, incx, y, incy,
             [=](const index_t* length, T* x, T* y) { xrotm(length, x, incx, y, incy, form.data()); });
  });
}

}  // namespace
}  // namespace nuq

// csscal and zdscal use scal with a real factor, csrot and zdrot use rot with a real sine; the
// argument types select these.
NUQ_EXPORT_SDCZ(, axpy, axpy)
NUQ_EXPORT_SDCZ(, axpby, axpby)
NUQ_EXPORT_SDCZ(, copy, copy)
NUQ_EXPORT_SDCZ(, swap, swap)
NUQ_EXPORT_SDCZ(, scal, scal)
NUQ_EXPORT(csscal, nuq::cfloat, scal)
NUQ_EXPORT(zdscal, nuq::cdouble, scal)
NUQ_EXPORT_SDCZ(, rot, rot)
NUQ_EXPORT(csrot, nuq::cfloat, rot)
NUQ_EXPORT(zdrot, nuq::cdouble, rot)
NUQ_EXPORT_SD(, rotm, rotm)
