#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/level2/gate.hpp"
#include "blas/level2/letters.hpp"
#include "blas/level2/partial_sums.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "threading/processor.hpp"
#include "threading/work_array.hpp"

// Products with a symmetric matrix, and rank-1 and rank-2 updates of one. Only one triangle is stored. Scalars are copied
// before threads start: a caller's may stand in the result.
namespace nuq {
namespace {

// Cuts that suit the width of the kernel's vectors.
template <class T>
index_t column_granule() {
  const int cpu_class = nuq_serv_cpu_detect();
  if (cpu_class < processor::avx2) return 1;
  return (cpu_class == processor::avx2 ? 32 : 64) / sizeof(T);
}

// Every stored element counts twice, in its row and in its column, so that threads with columns of their own still meet in
// y. Each fills a vector of its own, and these are added to y afterwards, in order.
template <class T>
void symv_omp(index_t threads, const char* uplo, const index_t* n, const T* alpha, const T* a, const index_t* lda, const T* x,
              const index_t* incx, const T* beta, T* y, const index_t* incy) {
  uplo = known_uplo(uplo);
  constexpr index_t line = 64 / sizeof(T), least_columns = 32;
  const T zero = 0, unit = 1, factor = *alpha;
  const index_t one = 1;
  const index_t blocks = std::min(threads, *n / least_columns);  // narrower ones could be empty after rounding
  if (blocks <= 1 || *incy == 0) return xsymv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  if (*beta != unit) xsymv(uplo, n, &zero, a, lda, x, incx, beta, y, incy);
  if (factor == zero) return;

  const index_t row = round_up(*n, line);
  const bool copies_x = *incx != 1;
  const work_array<T> work = make_work<T>((blocks + copies_x) * row);
  if (!work) return xsymv(uplo, n, &factor, a, lda, x, incx, &unit, y, incy);
  if (copies_x) xcopy(n, x, incx, &work[blocks * row], &one);
  const T* near_x = copies_x ? &work[blocks * row] : x;

  const index_t granule = column_granule<T>();
  const auto columns_of = [&](index_t block) { return split::equal_areas(*n, *n, blocks, block, column_slope(uplo), granule); };
  for_each_piece(blocks, blocks, *n * *n / 2 * index_t{sizeof(T)}, [&](index_t block) {
    const range columns = columns_of(block);
    const index_t first = columns.start + 1, last = columns.end(), overwrite = 1;
    if (columns.length > 0) xsymv_kernel(uplo, n, &first, &last, &factor, a, lda, near_x, &overwrite, &work[block * row]);
  });
  add_sums_of_columns<T>(blocks, *n, same_letter(uplo, 'U'), work.get(), row, columns_of, [&](range share, const T* sums) {
    xaxpy(&share.length, &unit, sums, &one, part_of(y, *n, share, *incy), incy);
  });
}

template <class T>
void symv(const char* uplo, const index_t* n, auto... others) {
  if (*n > 0) symv_omp<T>(level2_threads<T>(level2::symv, *n, *n * *n / 2), uplo, n, others...);
}

// A piece's columns of the triangle: the element they start at, the columns to their left or right, and the positions of
// the vectors that they need.
template <class T>
struct triangle_block {
  range columns, reached;
  index_t offset;
  T* a;

  triangle_block(const char* uplo, index_t n, T* matrix, index_t lda, index_t piece, index_t pieces) {
    const bool upper = same_letter(uplo, 'U');
    columns = split::equal_areas(n, n, pieces, piece, column_slope(uplo), column_granule<T>());
    reached = reached_by(columns, n, upper);
    offset = reached.length - columns.length;
    a = matrix + reached.start + columns.start * lda;
  }
};

template <class T>
void syr_omp(index_t threads, const char* uplo, const index_t* n, const T* alpha, const T* x, const index_t* incx, T* a,
             const index_t* lda) {
  uplo = known_uplo(uplo);
  if (threads <= 1) return xsyr(uplo, n, alpha, x, incx, a, lda);
  for_each_piece(threads, threads, *n * *n / 2 * index_t{sizeof(T)}, [&, factor = *alpha](index_t piece) {
    const triangle_block<T> block(uplo, *n, a, *lda, piece, threads);
    xsyr_in_thread(uplo, &block.columns.length, &factor, part_of(x, *n, block.reached, *incx), incx, block.a, lda,
                   &block.offset);
  });
}

template <class T>
void syr2_omp(index_t threads, const char* uplo, const index_t* n, const T* alpha, const T* x, const index_t* incx, const T* y,
              const index_t* incy, T* a, const index_t* lda) {
  uplo = known_uplo(uplo);
  if (threads <= 1) return xsyr2(uplo, n, alpha, x, incx, y, incy, a, lda);
  for_each_piece(threads, threads, *n * *n / 2 * index_t{sizeof(T)}, [&, factor = *alpha](index_t piece) {
    const triangle_block<T> block(uplo, *n, a, *lda, piece, threads);
    xsyr2_in_thread(uplo, &block.columns.length, &factor, part_of(x, *n, block.reached, *incx), incx,
                    part_of(y, *n, block.reached, *incy), incy, block.a, lda, &block.offset);
  });
}

template <class T>
void syr(const char* uplo, const index_t* n, auto... others) {
  if (*n > 0) syr_omp<T>(level2_threads<T>(level2::syr, *n, *n * *n / 2), uplo, n, others...);
}
template <class T>
void syr2(const char* uplo, const index_t* n, auto... others) {
  if (*n > 0) syr2_omp<T>(level2_threads<T>(level2::syr, *n, *n * *n / 2), uplo, n, others...);
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_OMP_SD(, symv, symv)
NUQ_EXPORT_OMP_SD(, syr, syr)
NUQ_EXPORT_OMP_SD(, syr2, syr2)
