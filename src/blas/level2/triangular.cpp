#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/level1/frame.hpp"
#include "blas/level2/gate.hpp"
#include "blas/level2/letters.hpp"
#include "blas/level2/partial_sums.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "threading/work_array.hpp"

// x := op(A) * x for a triangular A, and the solve, which stays on one thread: each element waits for the one before it.
namespace nuq {
namespace {

// The rows of a large A lie so far apart that a thread with some of them finds each element on another page. So each takes
// columns, and their sums are added up afterwards. Without memory for these nothing is done.
template <class T>
bool multiply_by_columns(index_t threads, const char* uplo, const char* diag, index_t n, const T* a, index_t lda, T* x,
                         index_t incx) {
  constexpr index_t line = 64 / sizeof(T), least_columns = 32, one = 1;
  const T unit = 1, zero = 0;
  const index_t row = round_up(n, line);
  const index_t pieces = std::min(threads, n / least_columns);  // narrower ones could be empty after rounding
  const work_array<T> work = make_work<T>((pieces + 1) * row);
  if (!work) return false;
  T* const copy = &work[pieces * row];
  xcopy(&n, x, &incx, copy, &one);
  const bool upper = same_letter(uplo, 'U');
  const auto columns_of = [&](index_t piece) { return split::equal_areas(n, n, pieces, piece, column_slope(uplo), line); };
  for_each_piece(pieces, pieces, n * n / 2 * index_t{sizeof(T)}, [&](index_t piece) {
    const range columns = columns_of(piece), others = upper ? range{0, columns.start} : range{columns.end(), n - columns.end()};
    const T *const own_a = a + columns.start * lda, *const own_x = copy + columns.start;
    T* const sums = &work[piece * row];
    xcopy(&columns.length, own_x, &one, sums + columns.start, &one);
    xtrmv(uplo, "N", diag, &columns.length, own_a + columns.start, &lda, sums + columns.start, &one);
    if (others.length > 0)
      xgemv("N", &others.length, &columns.length, &unit, own_a + others.start, &lda, own_x, &one, &zero, sums + others.start,
            &one);
  });
  add_sums_of_columns<T>(pieces, n, upper, work.get(), row, columns_of, [&](range share, const T* sums) {
    xcopy(&share.length, sums, &one, part_of(x, n, share, incx), &incx);
  });
  return true;
}

// All threads read a copy of x, since each writes its own part. It does so once, from a result that it has formed elsewhere:
// where two parts meet, threads that add to x again and again would take the cache line from each other each time.
template <class T>
void trmv_omp(index_t threads, const char* uplo, const char* trans, const char* diag, const index_t* n, const T* a,
              const index_t* lda, T* x, const index_t* incx) {
  uplo = known_uplo(uplo), trans = known_trans(trans), diag = known_diag(diag);
  const bool is_by_columns = threads > 2 && *n * index_t{sizeof(T)} >= 6000 && same_letter(trans, 'N') && *incx != 0;
  if (is_by_columns && multiply_by_columns(threads, uplo, diag, *n, a, *lda, x, *incx)) return;
  const auto whole = [&] { xtrmv(uplo, trans, diag, n, a, lda, x, incx); };
  constexpr index_t line = 64 / sizeof(T);
  const index_t row = round_up(*n, line), one = 1;
  const work_array<T> work = threads > 1 ? make_work<T>(2 * row) : nullptr;
  if (!work) return whole();
  T *copy = work.get(), *result = copy + row;
  xcopy(n, x, incx, copy, &one);

  const bool upper = same_letter(uplo, 'U'), transposed = !same_letter(trans, 'N');
  // A row of op(A) ends at the last column, so that the first rows are the long ones, or begins at the first.
  const bool ends_last = upper != transposed;
  for_each_piece(threads, threads, *n * *n / 2 * index_t{sizeof(T)}, [&](index_t piece) {
    const range rows = split::equal_areas(*n, *n, threads, piece, ends_last ? slope::falling : slope::rising, line);
    const range columns = ends_last ? range{rows.start, *n - rows.start} : range{0, rows.end()};
    const index_t first_row = transposed ? columns.start : rows.start;
    const index_t first_column = transposed ? rows.start : columns.start;
    xtrmv_in_thread(uplo, trans, diag, &columns.length, a + first_row + first_column * *lda, lda, result + rows.start, &one,
                    &rows.length, copy + columns.start);
    xcopy(&rows.length, result + rows.start, &one, part_of(x, *n, rows, *incx), incx);
  });
}

template <class T>
void trmv(const char* uplo, const char* trans, const char* diag, const index_t* n, auto... others) {
  if (*n > 0) trmv_omp<T>(level2_threads<T>(level2::trmv, *n, *n * *n / 2), uplo, trans, diag, n, others...);
}

template <class T>
void trsv(const char* uplo, const char* trans, const char* diag, const index_t* n, auto... others) {
  if (*n > 0) xtrsv(known_uplo(uplo), known_trans(trans), known_diag(diag), n, others...);
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_OMP_SDCZ(, trmv, trmv)
NUQ_EXPORT_SDCZ(, trsv, trsv)

// Names kept for a threaded solve. There is none: they do nothing.
extern "C" {
NUQ_VISIBLE void nuq_blas_strsv_omp() {}
NUQ_VISIBLE void nuq_blas_dtrsv_omp() {}
NUQ_VISIBLE void nuq_blas_ctrsv_omp() {}
NUQ_VISIBLE void nuq_blas_ztrsv_omp() {}
}
