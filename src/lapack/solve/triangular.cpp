/*
 * Solves for many right-hand sides, on several threads only when `solving_threads` finds enough
 * work. With several, `singular_column` first goes over the diagonal, whose place depends on the
 * storage, and a zero ends the call with its column in `info`. With one, the unthreaded routine
 * gets `info` and that test is left to it. Statuses from threads are dropped, so the scan must
 * come before `solve_columns`.
 */
#include "blas/shared_kernels.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/routines.hpp"

// Solves with a triangular band or a packed triangle. Threads would each find a singular factor for themselves: it is looked
// for before, and B then stays as it is.
namespace nuq {
namespace {

using ints = const index_t*;
constexpr detail::kernel_family<nuq_blas_stpsv, nuq_blas_dtpsv, nuq_blas_ctpsv, nuq_blas_ztpsv> xtpsv;

// The first column, from 1 on, whose diagonal element is 0; 0 when there is none. diagonal(i) is that of column i, from 0 on.
template <class Diagonal>
index_t singular_column(const char* diag, index_t n, const Diagonal& diagonal) {
  // A unit diagonal is implied, so its stored elements are not looked at.
  if (same_letter(diag, 'U')) return 0;
  for (index_t i = 0; i < n; ++i) {
    if (diagonal(i) == decltype(diagonal(i)){}) return i + 1;
  }
  return 0;
}

template <class T>
void tbtrs(const char* uplo, const char* trans, const char* diag, ints n, ints kd, ints nrhs, const T* ab, ints ldab, T* b,
           ints ldb, index_t* info) {
  constexpr routine<T> self("TBTRS");
  if (self.refuses(info, {{1, !is_one_of(uplo, "UL")},
                          {2, !is_one_of(trans, "NTC")},
                          {3, !is_one_of(diag, "NU")},
                          {4, *n < 0},
                          {5, *kd < 0},
                          {6, *nrhs < 0},
                          {8, *ldab < *kd + 1},
                          {10, *ldb < std::max<index_t>(*n, 1)}})) {
    return;
  }
  // nrhs = 0 goes on: `solving_threads` gives 1, and the unthreaded routine can still report a
  // singular factor.
  if (*n == 0) return;
  const auto crossover = [&] { return self.tuning(query::crossover, uplo, *n, *kd, *nrhs); };
  const int threads = solving_threads<T>(*nrhs, static_cast<double>(*n) * (*kd + 1), crossover);
  if (threads > 1) {
    // Band storage keeps the diagonal in row kd for an upper triangle and in row 0 for a lower
    // one.
    const index_t row = same_letter(uplo, 'U') ? *kd : 0;
    *info = singular_column(diag, *n, [=](index_t i) { return ab[row + i * *ldab]; });
    if (*info != 0) return;
  }
  solve_columns(threads, nrhs, b, ldb, info, [=](ints count, T* x, index_t* status) {
    core::xtbtrs(uplo, trans, diag, n, kd, count, ab, ldab, x, ldb, status);
  });
}

template <class T>
void tptrs(const char* uplo, const char* trans, const char* diag, ints n, ints nrhs, const T* ap, T* b, ints ldb,
           index_t* info) {
  constexpr routine<T> self("TPTRS");
  if (self.refuses(info, {{1, !is_one_of(uplo, "UL")},
                          {2, !is_one_of(trans, "NTC")},
                          {3, !is_one_of(diag, "NU")},
                          {4, *n < 0},
                          {5, *nrhs < 0},
                          {8, *ldb < std::max<index_t>(*n, 1)}})) {
    return;
  }
  if (*n == 0) return;
  const index_t threads = solving_threads<T>(*nrhs, 0.5 * *n * *n);
  if (threads > 1) {
    // An upper column ends with its diagonal element, a lower one begins with it. For n = 4 and i
    // = 2 that is element 5, after columns of 1 and 2, or element 7, after columns of 4 and 3.
    const bool is_upper = same_letter(uplo, 'U');
    *info = singular_column(diag, *n, [=](index_t i) { return ap[is_upper ? i * (i + 3) / 2 : i * *n - i * (i - 1) / 2]; });
    if (*info != 0) return;
  }
  const index_t precision = type_index<T>, packed_solve = 5, columns_alone = 8;
  const bool one_by_one = threads > 1 && nuq_lapack_ilaenv_dt_f(&precision, &packed_solve, &columns_alone, n, &threads) > *nrhs;
  solve_columns(static_cast<int>(threads), nrhs, b, ldb, info, [=](ints count, T* x, index_t* status) {
    if (!one_by_one) return core::xtptrs(uplo, trans, diag, n, count, ap, x, ldb, status);
    const index_t incx = 1;
    // The vector solve gives no status and needs none: `one_by_one` implies several threads, and
    // thus a diagonal that has been tested.
    for (index_t j = 0; j < *count; ++j) xtpsv(uplo, trans, diag, n, ap, x + j * *ldb, &incx);
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(tbtrs, tbtrs)
NUQ_LAPACK_EXPORT(tptrs, tptrs)
