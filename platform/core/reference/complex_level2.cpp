// Complex vector and matrix-vector routines. Some of the archive's load one element past the end of a vector, which is a crash
// where the caller's memory ends there: a row of a matrix often is such a vector. Its solves have infinite results where a
// diagonal element is denormal. The linker gives their names to the functions of this file, so that the archive's LAPACK calls
// these too, and names the archive's own __real_...

#include "blas/exports.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/reference/blas.hpp"
#include "platform/core/reference/substitution.hpp"
#include "platform/core/reference/zero_factor.hpp"

// X(routine, type of the function, what stands in for it)
#define NUQ_REPLACED(X)      \
  X(dotc, dot_f, dot<true>)  \
  X(dotu, dot_f, dot<false>) \
  X(gemv, gemv_f, gemv)      \
  X(hemv, symv_f, hemv)      \
  X(trsv, trmv_f, trsv)      \
  X(tbsv, tbmv_f, tbsv)      \
  X(tpsv, tpmv_f, tpsv)

extern "C" {
#define NUQ_DECLARE(routine, type, ours)                                     \
  nuq::family::type<nuq::cfloat> __real_c##routine##_, __wrap_c##routine##_; \
  nuq::family::type<nuq::cdouble> __real_z##routine##_, __wrap_z##routine##_;
NUQ_REPLACED(NUQ_DECLARE)
#undef NUQ_DECLARE
}

namespace nuq {
namespace {

namespace reference {
#define NUQ_BY_TYPE(routine, type, ours) constexpr detail::kernel_family<__real_c##routine##_, __real_z##routine##_> routine;
NUQ_REPLACED(NUQ_BY_TYPE)
#undef NUQ_BY_TYPE
constexpr detail::kernel_family<nuq_ref_caxpy, nuq_ref_zaxpy> axpy;
constexpr detail::kernel_family<nuq_ref_caxpby, nuq_ref_zaxpby> axpby;
}  // namespace reference
constexpr detail::kernel_family<nuq_blas_chemv, nuq_blas_zhemv> contiguous_hemv;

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
          const index_t* incx, const T* beta, T* y, const index_t* incy, auto...) {
  const index_t unit = 1;
  const T one = 1;
  const bool refused = *lda < *m || *incx == 0 || *incy == 0;
  if (refused || !same_letter(trans, 'N') || *m < 1 || *n < 1 || *alpha == T{})
    return reference::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
  // A copy of a short vector has room behind it. For a single column there are faster routines below.
  constexpr index_t few = 32;
  if (*n > 1 && *n <= few) {
    real_of<T> room[2 * (few + 1)];
    T* const copy = reinterpret_cast<T*>(room);
    x = part_of(x, *n, {0, 1}, *incx);
    for (index_t i = 0; i < *n; ++i) copy[i] = x[i * *incx];
    return reference::gemv(trans, m, n, alpha, a, lda, copy, &unit, beta, y, incy);
  }
  const last_apart<const T> vector(*n, x, *incx);
  const index_t others = vector.others;
  if (others > 0) reference::gemv(trans, m, &others, alpha, a, lda, vector.first_others, incx, beta, y, incy);
  const T factor = *alpha * *vector.last;
  const T* column = a + others * *lda;
  // One isn't multiplied by: that would make NaN of the part beside an infinite one.
  if (others > 0 || *beta == one)
    reference::axpy(m, &factor, column, &unit, y, incy);
  else
    reference::axpby(m, &factor, column, &unit, beta, y, incy);
  if (factor == T{}) add_zero_times(*m, column, part_of(y, *m, {0, 1}, *incy), *incy);
}

// Solves where the archive can't. `stored` has the triangle's elements, `reach` of them at most beside the diagonal.
template <class T, class Stored>
bool solve_by_division(const char* uplo, const char* trans, const char* diag, index_t n, index_t reach, const Stored& stored,
                       T* x, index_t incx) {
  if (!same_letter(diag, 'N') || !has_small_divisor<T>(n, [&](index_t i) { return stored(i, i); })) return false;
  const bool is_transposed = !same_letter(trans, 'N'), is_conjugated = same_letter(trans, 'C');
  const auto element = [&](index_t i, index_t j) {
    const T value = is_transposed ? stored(j, i) : stored(i, j);
    return is_conjugated ? conjugate(value) : value;
  };
  solve_dividing(n, reach, same_letter(uplo, 'L') != is_transposed, element, part_of(x, n, {0, 1}, incx), incx);
  return true;
}

bool are_known(const char* uplo, const char* trans, const char* diag) {
  return is_one_of(uplo, "UL") && is_one_of(trans, "NTC") && is_one_of(diag, "UN");
}

template <class T>
void trsv(const char* uplo, const char* trans, const char* diag, const index_t* n, const T* a, const index_t* lda, T* x,
          const index_t* incx, auto...) {
  const index_t unit = 1;
  const bool refused = *lda < *n || *incx == 0 || *n < 1 || !are_known(uplo, trans, diag);
  if (refused) return reference::trsv(uplo, trans, diag, n, a, lda, x, incx);
  const auto stored = [&](index_t i, index_t j) { return a[i + j * *lda]; };
  if (solve_by_division(uplo, trans, diag, *n, *n, stored, x, *incx)) return;
  if (!same_letter(uplo, 'U') || !same_letter(trans, 'N')) return reference::trsv(uplo, trans, diag, n, a, lda, x, incx);
  const last_apart<T> vector(*n, x, *incx);
  const index_t others = vector.others;
  const T* column = a + others * *lda;
  if (same_letter(diag, 'N')) *vector.last /= column[others];
  const T factor = -*vector.last;
  reference::axpy(&others, &factor, column, &unit, vector.first_others, incx);
  reference::trsv(uplo, trans, diag, &others, a, lda, vector.first_others, incx);
}

template <class T>
void tbsv(const char* uplo, const char* trans, const char* diag, const index_t* n, const index_t* k, const T* a,
          const index_t* lda, T* x, const index_t* incx, auto...) {
  const bool refused = *k < 0 || *lda <= *k || *incx == 0 || *n < 1 || !are_known(uplo, trans, diag);
  const T* const diagonal = a + (same_letter(uplo, 'U') ? *k : 0);
  const auto stored = [&](index_t i, index_t j) { return diagonal[i - j + j * *lda]; };
  if (refused || !solve_by_division(uplo, trans, diag, *n, *k, stored, x, *incx))
    reference::tbsv(uplo, trans, diag, n, k, a, lda, x, incx);
}

template <class T>
void tpsv(const char* uplo, const char* trans, const char* diag, const index_t* n, const T* ap, T* x, const index_t* incx,
          auto...) {
  const bool refused = *incx == 0 || *n < 1 || !are_known(uplo, trans, diag), is_upper = same_letter(uplo, 'U');
  const auto stored = [&](index_t i, index_t j) { return ap[i + j * (is_upper ? j + 1 : 2 * *n - j - 1) / 2]; };
  if (refused || !solve_by_division(uplo, trans, diag, *n, *n, stored, x, *incx))
    reference::tpsv(uplo, trans, diag, n, ap, x, incx);
}

// The last row and column are the matrix's part that both last elements meet.
template <class T>
void hemv(const char* uplo, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x, const index_t* incx,
          const T* beta, T* y, const index_t* incy, auto...) {
  const bool refused = *lda < *n || *incx == 0 || *incy == 0;
  if (refused || *n < 1 || *alpha == T{}) return reference::hemv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  // The kernel library calls this function for all other vectors.
  if (*incx == 1 && *incy == 1 && is_one_of(uplo, "UL")) return contiguous_hemv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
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

#define NUQ_REPLACE(routine, type, ours)           \
  NUQ_EXPORT_AS(__wrap_c##routine##_, ::nuq::ours) \
  NUQ_EXPORT_AS(__wrap_z##routine##_, ::nuq::ours)
NUQ_REPLACED(NUQ_REPLACE)
