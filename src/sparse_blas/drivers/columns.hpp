#pragma once

#include "sparse_blas/drivers.hpp"
#include "sparse_blas/drivers/alternate_rows.hpp"
#include "sparse_blas/drivers/frame.hpp"
#include "threading/work_array.hpp"

// Drivers whose threads take columns of the dense matrices, or rows of a general product.
namespace nuq::sparse_driver {

// Threads that write neighbouring columns of a matrix by rows would share its cache lines: they take whole lines.
template <class T, class I, class Kernel, class... Arguments>
void over_columns(const form& f, index_t threads, index_t n, Kernel* kernel, Arguments... arguments) {
  const index_t granule = f.layout == 'c' ? 64 / sizeof(T) : 1;
  run_team(static_cast<int>(std::min(threads, (n + granule - 1) / granule)), [&](int rank, int size) {
    call_part<I>(kernel, split::proportional_granules(n, size, rank, granule), arguments...);
  });
}

// The threads for n columns of a product or solve in which each of them meets so many entries.
template <class T, class I>
index_t threads_by_work(index_t entries, index_t n) {
  const auto limits = limits_now();
  if (n <= 1 || limits.most <= 1) return 1;
  const index_t cores = limits.dynamic ? nuq_serv_get_ncorespercpu() : 1;
  return paying<T, I>(sparse_gate::of_columns(limits, cores, entries, n), entries, n);
}
template <class T, class I>
index_t threads_for_pieces(index_t m, index_t pieces, index_t entries, index_t n) {
  return n <= 1 ? 1 : paying<T, I>(sparse_gate::of_pieces(limits_now(), m, pieces), entries, n);
}

template <class T, class I>
void csr_mm_range(const form& f, family::spblas::csr_mm_range<T, I>* kernel, NUQ_ARGS_csr_mm_range(T, I)) {
  const index_t entries = entries_of(*m, starts, ends);
  if (f.layout == 'c') {
    const index_t threads = threads_for_pieces<T, I>(*m, *m, entries, *n);
    if (f.kind == 'g' && adds_to_own_rows(f))
      return run_team(static_cast<int>(threads), [&](int rank, int size) {
        call_part<I>(kernel, rows_of(*m, starts, ends, size, rank), m, n, k, alpha, values, columns, starts, ends, b, ldb, c,
                     ldc, beta);
      });
    if (by_alternate_rows<T, I>(f, threads, kernel, m, n, k, alpha, values, columns, starts, ends, b, ldb, c, ldc, beta))
      return;
  }
  over_columns<T, I>(f, threads_by_work<T, I>(entries, *n), *n, kernel, m, n, k, alpha, values, columns, starts, ends, b, ldb,
                     c, ldc, beta);
}

template <class T, class I>
void csr_sm_range(const form& f, family::spblas::csr_sm_range<T, I>* kernel, NUQ_ARGS_csr_sm_range(T, I)) {
  over_columns<T, I>(f, threads_by_work<T, I>(entries_of(*m, starts, ends), *n), *n, kernel, m, n, alpha, values, columns,
                     starts, ends, c, ldc, other_base);
}

template <class T, class I>
void coo_sm_range(const form& f, family::spblas::coo_sm_range<T, I>* kernel, NUQ_ARGS_coo_sm_range(T, I)) {
  over_columns<T, I>(f, threads_by_work<T, I>(*nonzeros, *n), *n, kernel, m, same, alpha, values, rows, columns, nonzeros, c,
                     ldc);
}

template <class T, class I>
void dia_sm_range(const form& f, family::spblas::dia_sm_range<T, I>* kernel, NUQ_ARGS_dia_sm_range(T, I)) {
  over_columns<T, I>(f, threads_by_work<T, I>(index_t{*m} * *diagonals, *n), *n, kernel, m, values, ld, distances, diagonals, c,
                     ldc, found1, found2, found3, found4);
}

template <class T, class I>
void dia_mm_range(const form& f, family::spblas::dia_mm_range<T, I>* kernel, NUQ_ARGS_dia_mm_range(T, I)) {
  over_columns<T, I>(f, threads_for_pieces<T, I>(*m, *n, index_t{*m} * *diagonals, *n), *n, kernel, m, k, alpha, values, ld,
                     distances, diagonals, b, ldb, beta, c, ldc);
}

// A small product on one thread: true when it was done in buffers by rows, where each entry meets neighbours.
template <class T, class I>
bool small_coo_product(NUQ_ARGS_coo_mm_range(T, I)) {
  const I longest = std::max(*m, *k);
  const index_t count = index_t{*n} * longest;
  if (*n < 2 || *nonzeros <= index_t{3} * longest || 2 * count * index_t{sizeof(T)} >= 131072) return false;
  const work_array<T> work1 = make_work<T>(count), work2 = make_work<T>(count);
  if (!work1 || !work2) return false;
  const I one = 1, length = static_cast<I>(count);
  buffer_kernels<T, I>::zeros(work2.get(), &length);
  buffer_kernels<T, I>::buffered_coo_product(&one, n, m, k, alpha, values, rows, columns, nonzeros, b, ldb, c, ldc, work1.get(),
                                             work2.get());
  buffer_kernels<T, I>::matcopy(m, n, c, ldc, work1.get(), &longest, beta);
  return true;
}

template <class T, class I>
void coo_mm_range(const form& f, family::spblas::coo_mm_range<T, I>* kernel, NUQ_ARGS_coo_mm_range(T, I)) {
  const index_t threads = threads_for_pieces<T, I>(*m, *n, *nonzeros, *n);
  const bool general = f.base == 1 && f.kind == 'g' && f.operation == 'n';
  if (threads <= 1 && general && small_coo_product<T, I>(m, n, k, alpha, values, rows, columns, nonzeros, b, ldb, c, ldc, beta))
    return;
  over_columns<T, I>(f, threads, *n, kernel, m, k, alpha, values, rows, columns, nonzeros, b, ldb, c, ldc, beta);
}

}  // namespace nuq::sparse_driver
