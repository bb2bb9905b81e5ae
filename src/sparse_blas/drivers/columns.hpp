#pragma once

#include "blas/round_up.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/drivers/alternate_rows.hpp"
#include "sparse_blas/drivers/frame.hpp"
#include "threading/work_array.hpp"

// Drivers whose threads take columns of the dense matrices, or rows of a general product.
namespace nuq::sparse_driver {

// Whether each row of c is written once; otherwise by every entry that reaches it.
enum class writes { once, often };
constexpr writes of_solve(const form& f) { return f.operation == 'n' || f.operation == 's' ? writes::once : writes::often; }

// call(columns, skipped, c, ldc) does the work for some columns of c, which has m rows; `skipped` columns stand before those
// that it sees. Threads that meet in the cache lines of a matrix by rows may be slower by far than a single thread. Cuts
// between lines are enough where rows begin with one and are written once; else each thread has a copy of its columns, and then
// they bring back whole rows.
//
// However many threads come, results are the same: only a column that stands alone has its numbers added otherwise than beside
// others, and no cut leaves one alone.
template <class T, class I, class Call>
void over_columns(const form& f, writes rows, int paying, index_t m, index_t n, T* c, const I* ldc, const Call& call) {
  constexpr index_t line = 64 / sizeof(T);
  const bool by_rows = f.layout == 'c';
  const index_t granule = !by_rows ? 2 : rows == writes::once ? 2 * line : line;  // solves take two lines as fast as one
  const index_t granules = std::max<index_t>(n / granule, 1);                     // the last one has the rest, too
  const auto columns_of = [&](int parts, int part) {
    const range own = split::proportional(granules, parts, part);
    const index_t start = own.start * granule;
    return range{start, (own.end() == granules ? n : own.end() * granule) - start};
  };
  const int threads = static_cast<int>(std::min<index_t>(paying, granules));
  const bool whole_lines = reinterpret_cast<std::uintptr_t>(c) % 64 == 0 && *ldc % line == 0;
  if (!by_rows || (whole_lines && rows == writes::once))
    return run_team(threads, [&](int rank, int size) { call(columns_of(size, rank), 0, c, ldc); });
  const work_array<T> copies = threads > 2 ? make_work<T>(m * n) : nullptr;  // two threads don't win back what copies cost
  if (!copies) return call(range{0, n}, 0, c, ldc);
  int parts = 1;
  run_team(threads, [&](int rank, int size) {
    if (rank == 0) parts = size;
    const range part = columns_of(size, rank);
    T* const own = &copies[m * part.start];
    for (index_t i = 0; i < m; ++i) std::copy_n(c + i * *ldc + part.start, part.length, own + i * part.length);
    const I ld = static_cast<I>(part.length);
    call(range{0, part.length}, part.start, own, &ld);
  });
  run_team(threads, [&](int rank, int size) {
    const range own_rows = split::proportional(m, size, rank);
    for (int p = 0; p < parts; ++p) {
      const range part = columns_of(parts, p);
      const T* const own = &copies[m * part.start];
      for (index_t i = own_rows.start; i < own_rows.end(); ++i)
        std::copy_n(own + i * part.length, part.length, c + i * *ldc + part.start);
    }
  });
}

// The threads for n columns of a product or solve in which each of them meets so many entries. Each thread reads the whole
// matrix: only what the columns add to that is shared, which takes half the time that their bytes would elsewhere.
template <class T>
int threads_by_work(index_t entries, index_t n) {
  const auto limits = limits_now();
  if (n <= 1 || limits.most <= 1) return 1;
  const index_t cores = limits.dynamic ? nuq_serv_get_ncorespercpu() : 1;
  const double elements = static_cast<double>(entries) * static_cast<double>(n);
  return paying_threads(static_cast<int>(sparse_gate::of_columns(limits, cores, entries, n)), elements,
                        sizeof(T) / 2 * elements);
}
// A solve waits for one unknown after the other, and meanwhile does several columns in the time of one: sharing them gains
// less.
template <class T>
int threads_for_solve(index_t entries, index_t n) {
  return threads_by_work<T>(entries / 2, n);
}
template <class T, class I>
int threads_by_pieces(index_t m, index_t pieces, index_t entries, index_t n) {
  if (n <= 1) return 1;
  return paying<T, I>(sparse_gate::of_pieces(limits_now(), m, pieces), entries, n);
}
template <class T, class I>
sized_parts parts_for_pieces(index_t m, index_t pieces, index_t entries, index_t n) {
  return {n <= 1 ? 1 : sparse_gate::of_pieces(limits_now(), m, pieces), bytes_of<T, I>(entries, n)};
}

template <class T, class I>
void csr_mm_range(const form& f, family::spblas::csr_mm_range<T, I>* kernel, const I* m, const I* n, const I* k, const T* alpha,
                  const T* values, const I* columns, const I* starts, const I* ends, const T* b, const I* ldb, T* c,
                  const I* ldc, const T* beta) {
  const index_t entries = entries_of(*m, starts, ends);
  const sized_parts by_rows = parts_for_pieces<T, I>(*m, *m, entries, *n);
  if (f.kind == 'g' && adds_to_own_rows(f)) {
    run_team(by_rows.threads, [&](int rank, int size) {
      const range part = rows_of(*m, starts, ends, size, rank);
      if (f.layout == 'c')
        return call_part<I>(kernel, part, m, n, k, alpha, values, columns, starts, ends, b, ldb, c, ldc, beta);
      // By columns, the kernel gets a part of the rows as a matrix of their own. With a part of the columns each thread would
      // read all entries, and one column's sums are added otherwise than those of several.
      if (part.length < 1) return;
      const index_t entry = index_t{starts[part.start]} - starts[0];
      const I height = static_cast<I>(part.length);
      call_part<I>(kernel, range{0, *n}, &height, n, k, alpha, values + entry, columns + entry, starts + part.start,
                   ends + part.start, b, ldb, c + part.start, ldc, beta);
    });
    return;
  }
  if (f.layout == 'c' &&
      by_alternate_rows<T, I>(f, by_rows, kernel, m, n, k, alpha, values, columns, starts, ends, b, ldb, c, ldc, beta))
    return;
  over_columns(f, writes::often, threads_by_work<T>(entries, *n), is_transposed(f) ? *k : *m, *n, c, ldc,
               [&](range part, index_t skipped, T* own, const I* ld) {
                 call_part<I>(kernel, part, m, n, k, alpha, values, columns, starts, ends, b + skipped, ldb, own, ld, beta);
               });
}

template <class T, class I>
void csr_sm_range(const form& f, family::spblas::csr_sm_range<T, I>* kernel, const I* m, const I* n, const T* alpha,
                  const T* values, const I* columns, const I* starts, const I* ends, T* c, const I* ldc, const I* other_base) {
  over_columns(f, of_solve(f), threads_for_solve<T>(entries_of(*m, starts, ends), *n), *m, *n, c, ldc,
               [&](range part, index_t, T* own, const I* ld) {
                 call_part<I>(kernel, part, m, n, alpha, values, columns, starts, ends, own, ld, other_base);
               });
}

template <class T, class I>
void coo_sm_range(const form& f, family::spblas::coo_sm_range<T, I>* kernel, const I* m, const I* n, const I* same,
                  const T* alpha, const T* values, const I* rows, const I* columns, const I* nonzeros, T* c, const I* ldc) {
  over_columns(f, of_solve(f), threads_for_solve<T>(*nonzeros, *n), *m, *n, c, ldc,
               [&](range part, index_t, T* own, const I* ld) {
                 call_part<I>(kernel, part, m, same, alpha, values, rows, columns, nonzeros, own, ld);
               });
}

template <class T, class I>
void dia_sm_range(const form& f, family::spblas::dia_sm_range<T, I>* kernel, const I* m, const I* n, const T* values,
                  const I* ld, const I* distances, const I* diagonals, T* c, const I* ldc, const I* found1, const I* found2,
                  const I* found3, const I* found4) {
  over_columns(f, of_solve(f), threads_for_solve<T>(index_t{*m} * *diagonals, *n), *m, *n, c, ldc,
               [&](range part, index_t, T* own, const I* own_ld) {
                 call_part<I>(kernel, part, m, values, ld, distances, diagonals, own, own_ld, found1, found2, found3, found4);
               });
}

template <class T, class I>
void dia_mm_range(const form& f, family::spblas::dia_mm_range<T, I>* kernel, const I* m, const I* n, const I* k, const T* alpha,
                  const T* values, const I* ld, const I* distances, const I* diagonals, const T* b, const I* ldb, const T* beta,
                  T* c, const I* ldc) {
  over_columns(f, writes::often, threads_by_pieces<T, I>(*m, *n, index_t{*m} * *diagonals, *n), *m, *n, c, ldc,
               [&](range part, index_t skipped, T* own, const I* own_ld) {
                 call_part<I>(kernel, part, m, k, alpha, values, ld, distances, diagonals, b + skipped, ldb, beta, own, own_ld);
               });
}

// A small product on one thread: true when it was done in buffers by rows, where each entry meets neighbours.
template <class T, class I>
bool small_coo_product(const I* m, const I* n, const I* k, const T* alpha, const T* values, const I* rows, const I* columns,
                       const I* nonzeros, const T* b, const I* ldb, T* c, const I* ldc, const T* beta) {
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
void coo_mm_range(const form& f, family::spblas::coo_mm_range<T, I>* kernel, const I* m, const I* n, const I* k, const T* alpha,
                  const T* values, const I* rows, const I* columns, const I* nonzeros, const T* b, const I* ldb, T* c,
                  const I* ldc, const T* beta) {
  const bool is_small = parts_for_pieces<T, I>(*m, *n, *nonzeros, *n).parts <= 1,
             general = f.base == 1 && f.kind == 'g' && f.operation == 'n';
  if (is_small && general && small_coo_product<T, I>(m, n, k, alpha, values, rows, columns, nonzeros, b, ldb, c, ldc, beta))
    return;
  const int threads = threads_by_pieces<T, I>(*m, *n, *nonzeros, *n);
  over_columns(f, writes::often, threads, *m, *n, c, ldc, [&](range part, index_t skipped, T* own, const I* ld) {
    call_part<I>(kernel, part, m, k, alpha, values, rows, columns, nonzeros, b + skipped, ldb, own, ld, beta);
  });
}

}  // namespace nuq::sparse_driver
