// Complex vector and matrix-vector kernels. Some of the BLAS underneath load one element past the end of a vector, which is a
// crash where the caller's memory ends there: a row of a matrix often is such a vector.

#include "blas/split.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// A vector's last element set apart: a kernel on the others finds readable memory behind them.
template <class T>
struct last_apart {
  index_t others;
  T* first_others;
  T* last;

  last_apart(index_t n, T* x, index_t incx)
      : others(n - 1), first_others(part_of(x, n, {0, n - 1}, incx)), last(part_of(x, n, {n - 1, 1}, incx)) {}
};

template <class T>
void gemv(const char* trans, const index_t* m, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x,
          const index_t* incx, const T* beta, T* y, const index_t* incy, int) {
  const index_t unit = 1;
  const T one = 1;
  const bool harmless = !same_letter(trans, 'N') || *m < 1 || *n < 1 || *alpha == T{};
  if (harmless) return reference::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
  const last_apart<const T> vector(*n, x, *incx);
  const index_t others = vector.others;
  if (others > 0) reference::gemv(trans, m, &others, alpha, a, lda, vector.first_others, incx, beta, y, incy);
  const T factor = *alpha * *vector.last;
  const T* column = a + others * *lda;
  // One isn't multiplied by: that would make NaN of the part beside an infinite one.
  if (others > 0 || *beta == one) return reference::axpy(m, &factor, column, &unit, y, incy);
  reference::axpby(m, &factor, column, &unit, beta, y, incy);
}

template <class T>
void trsv(const char* uplo, const char* trans, const char* diag, const index_t* n, const T* a, const index_t* lda, T* x,
          const index_t* incx, int, int, int) {
  const index_t unit = 1;
  const bool harmless = !same_letter(uplo, 'U') || !same_letter(trans, 'N') || *n < 1;
  if (harmless) return reference::trsv(uplo, trans, diag, n, a, lda, x, incx);
  const last_apart<T> vector(*n, x, *incx);
  const index_t others = vector.others;
  const T* column = a + others * *lda;
  if (same_letter(diag, 'N')) *vector.last /= column[others];
  const T factor = -*vector.last;
  reference::axpy(&others, &factor, column, &unit, vector.first_others, incx);
  reference::trsv(uplo, trans, diag, &others, a, lda, vector.first_others, incx);
}

// Here the steps outside are longer, so the vectors move to memory that goes on behind them.
template <class T>
void hemv(const char* uplo, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x, const index_t* incx,
          const T* beta, T* y, const index_t* incy, int) {
  constexpr index_t slack = 8;
  const index_t unit = 1;
  const work_array<T> vectors = *n > 0 ? make_work<T>(2 * (*n + slack)) : nullptr;
  if (!vectors) return reference::hemv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  T *near_x = vectors.get(), *near_y = near_x + *n + slack;
  reference::copy(n, x, incx, near_x, &unit);
  reference::copy(n, y, incy, near_y, &unit);
  reference::hemv(uplo, n, alpha, a, lda, near_x, &unit, beta, near_y, &unit);
  reference::copy(n, near_y, &unit, y, incy);
}

template <class T, bool conjugated>
void dot(T* result, const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  if (*incx == 1 && *incy == 1) {
    *result = conjugated ? reference::dotc(n, x, incx, y, incy) : reference::dotu(n, x, incx, y, incy);
    return;
  }
  T sum{};
  x = part_of(x, *n, {0, 1}, *incx);
  y = part_of(y, *n, {0, 1}, *incy);
  for (index_t i = 0; i < *n; ++i) sum += (conjugated ? conjugate(x[i * *incx]) : x[i * *incx]) * y[i * *incy];
  *result = sum;
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_chemv, hemv<cfloat>),        NUQ_KERNEL(nuq_blas_zhemv, hemv<cdouble>),
    NUQ_KERNEL(nuq_blas_xcgemv, gemv<cfloat>),       NUQ_KERNEL(nuq_blas_xzgemv, gemv<cdouble>),
    NUQ_KERNEL(nuq_blas_xctrsv, trsv<cfloat>),       NUQ_KERNEL(nuq_blas_xztrsv, trsv<cdouble>),
    NUQ_KERNEL(nuq_blas_xcdotc, dot<cfloat, true>),  NUQ_KERNEL(nuq_blas_xzdotc, dot<cdouble, true>),
    NUQ_KERNEL(nuq_blas_xcdotu, dot<cfloat, false>), NUQ_KERNEL(nuq_blas_xzdotu, dot<cdouble, false>),
};

}  // namespace
}  // namespace nuq
