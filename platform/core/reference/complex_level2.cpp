// Complex vector and matrix-vector routines. Some of the archive's load one element past the end of a vector, which is a crash
// where the caller's memory ends there: a row of a matrix often is such a vector. The linker gives their names to the functions
// of this file, so that the archive's LAPACK calls these too, and names the archive's own __real_...

#include "blas/exports.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "platform/core/reference/blas.hpp"

extern "C" {
nuq::family::dot_f<nuq::cfloat> __real_cdotc_;
nuq::family::dot_f<nuq::cdouble> __real_zdotc_;
nuq::family::dot_f<nuq::cfloat> __real_cdotu_;
nuq::family::dot_f<nuq::cdouble> __real_zdotu_;
nuq::family::gemv_f<nuq::cfloat> __real_cgemv_;
nuq::family::gemv_f<nuq::cdouble> __real_zgemv_;
nuq::family::symv_f<nuq::cfloat> __real_chemv_;
nuq::family::symv_f<nuq::cdouble> __real_zhemv_;
nuq::family::trmv_f<nuq::cfloat> __real_ctrsv_;
nuq::family::trmv_f<nuq::cdouble> __real_ztrsv_;
}

namespace nuq {
namespace {

namespace reference {
constexpr detail::kernel_family<__real_cdotc_, __real_zdotc_> dotc;
constexpr detail::kernel_family<__real_cdotu_, __real_zdotu_> dotu;
constexpr detail::kernel_family<__real_cgemv_, __real_zgemv_> gemv;
constexpr detail::kernel_family<__real_chemv_, __real_zhemv_> hemv;
constexpr detail::kernel_family<__real_ctrsv_, __real_ztrsv_> trsv;
constexpr detail::kernel_family<nuq_ref_caxpy, nuq_ref_zaxpy> axpy;
constexpr detail::kernel_family<nuq_ref_caxpby, nuq_ref_zaxpby> axpby;
}  // namespace reference

// A vector's last element set apart: a routine that works on the others finds readable memory behind them.
template <class T>
struct last_apart {
  index_t others;
  T* first_others;
  T* last;

  last_apart(index_t n, T* x, index_t incx)
      : others(n - 1), first_others(part_of(x, n, {0, n - 1}, incx)), last(part_of(x, n, {n - 1, 1}, incx)) {}
};

template <bool conjugated, class T>
T dot(const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  if (*incx == 1 && *incy == 1) return conjugated ? reference::dotc(n, x, incx, y, incy) : reference::dotu(n, x, incx, y, incy);
  T sum{};
  x = part_of(x, *n, {0, 1}, *incx);
  y = part_of(y, *n, {0, 1}, *incy);
  for (index_t i = 0; i < *n; ++i) sum += (conjugated ? conjugate(x[i * *incx]) : x[i * *incx]) * y[i * *incy];
  return sum;
}

template <class T>
void gemv(const char* trans, const index_t* m, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x,
          const index_t* incx, const T* beta, T* y, const index_t* incy) {
  const index_t unit = 1;
  const T one = 1;
  const bool refused = *lda < *m || *incx == 0 || *incy == 0;
  if (refused || !same_letter(trans, 'N') || *m < 1 || *n < 1 || *alpha == T{})
    return reference::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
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
          const index_t* incx) {
  const index_t unit = 1;
  const bool refused = *lda < *n || *incx == 0;
  if (refused || !same_letter(uplo, 'U') || !same_letter(trans, 'N') || *n < 1)
    return reference::trsv(uplo, trans, diag, n, a, lda, x, incx);
  const last_apart<T> vector(*n, x, *incx);
  const index_t others = vector.others;
  const T* column = a + others * *lda;
  if (same_letter(diag, 'N')) *vector.last /= column[others];
  const T factor = -*vector.last;
  reference::axpy(&others, &factor, column, &unit, vector.first_others, incx);
  reference::trsv(uplo, trans, diag, &others, a, lda, vector.first_others, incx);
}

// The last row and column are the matrix's part that both last elements meet.
template <class T>
void hemv(const char* uplo, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x, const index_t* incx,
          const T* beta, T* y, const index_t* incy) {
  const bool refused = *lda < *n || *incx == 0 || *incy == 0;
  if (refused || *n < 1 || *alpha == T{}) return reference::hemv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  const last_apart<const T> factors(*n, x, *incx);
  const last_apart<T> results(*n, y, *incy);
  const index_t others = factors.others;
  if (others > 0) {
    reference::hemv(uplo, &others, alpha, a, lda, factors.first_others, incx, beta, results.first_others, incy);
  }
  const bool is_upper = same_letter(uplo, 'U');
  const T factor = *alpha * *factors.last;
  T sum = a[others * (*lda + 1)].real() * *factors.last;
  x = part_of(x, *n, {0, 1}, *incx);
  y = part_of(y, *n, {0, 1}, *incy);
  for (index_t i = 0; i < others; ++i) {
    const T in_column = is_upper ? a[i + others * *lda] : conjugate(a[others + i * *lda]);
    y[i * *incy] += factor * in_column;
    sum += conjugate(in_column) * x[i * *incx];
  }
  const T before = *beta == T{} ? T{} : *beta == T{1} ? *results.last : *beta * *results.last;
  *results.last = before + *alpha * sum;
}

}  // namespace
}  // namespace nuq

// Callers pass the lengths of letters too, which nobody reads.
#define NUQ_WRAP(result, name, T, arguments, routine)                                             \
  extern "C" result __wrap_##name##_(NUQ_ARGS_##arguments(T, ::nuq::real_of<T>, ::nuq::index_t)); \
  NUQ_EXPORT_AS(__wrap_##name##_, ::nuq::routine)
NUQ_WRAP(nuq::cfloat, cdotc, nuq::cfloat, dot, dot<true>)
NUQ_WRAP(nuq::cdouble, zdotc, nuq::cdouble, dot, dot<true>)
NUQ_WRAP(nuq::cfloat, cdotu, nuq::cfloat, dot, dot<false>)
NUQ_WRAP(nuq::cdouble, zdotu, nuq::cdouble, dot, dot<false>)
NUQ_WRAP(void, cgemv, nuq::cfloat, gemv, gemv)
NUQ_WRAP(void, zgemv, nuq::cdouble, gemv, gemv)
NUQ_WRAP(void, chemv, nuq::cfloat, symv, hemv)
NUQ_WRAP(void, zhemv, nuq::cdouble, symv, hemv)
NUQ_WRAP(void, ctrsv, nuq::cfloat, trsv, trsv)
NUQ_WRAP(void, ztrsv, nuq::cdouble, trsv, trsv)
