/*
 * Adds and multiplies sparse matrices with one-based row pointers, into a sparse or a dense
 * result, and sorts the entries within rows. Each routine estimates its work in nanoseconds, takes
 * as many threads as that pays for, and cuts the rows by their entries. Sparse results go through
 * run_request, which counts, makes the pointers and fills, unless the matrix is transposed: then
 * one kernel call does the request. The kernels struct ties these templates to the stubs of each
 * type, and the exports at the end instantiate them.
 */
#include "sparse_blas/sparse_sparse/routines.hpp"

#include <nuq/service.h>

#include "blas/exports.hpp"
#include "sparse_blas/kernels/stubs.hpp"
#include "sparse_blas/sparse_sparse/requests.hpp"
#include "threading/paying_threads.hpp"

namespace nuq::sparse {
namespace {

template <class I>
stage stage_of(I request) {
  // Whatever is neither 0 nor 1 counts as a request to fill.
  return request == 0 ? stage::whole : request == 1 ? stage::count : stage::fill;
}

template <class I>
double entries_of(index_t rows, const I* pointer) {
  // The difference holds for either base and for pointers that begin in the middle of a matrix: 1,
  // 3, 6 are 5 entries in two rows. Without rows the pointers aren't read.
  return rows > 0 ? static_cast<double>(pointer[rows] - pointer[0]) : 0;
}

// Each entry of A meets a row of B.
template <class I>
double products_of(index_t m, const I* ia, index_t n, const I* ib) {
  // Entries of A times the mean length of B's rows: 10 entries and a B of 20 entries in 5 rows
  // make 40 products. In double the product can't overflow as an integer would, and the maximum
  // keeps an empty B from dividing by zero.
  return entries_of(m, ia) * entries_of(n, ib) / static_cast<double>(std::max<index_t>(n, 1));
}

int threads_for(index_t rows, double nanoseconds) {
  // A row is never shared, so more threads than rows would have nothing to do.
  const int threads = static_cast<int>(std::min<index_t>(nuq_serv_get_max_threads(), rows));
  return threads_that_pay_for(nanoseconds, threads);
}

// The kernels of a type and width.
template <class T, class I>
struct kernels;

template <class T, class I>
void sort_rows(const I* first, const I* last, const I* ia, I* ja, T* a) {
  // Both ends are one-based and belong to the range: 11 to 15 are five rows.
  const index_t rows = *last - *first + 1;
  const int threads = rows < 3 ? 1 : threads_for(rows, 2 * entries_of(rows, ia + *first - 1));
  if (threads <= 1) return kernels<T, I>::sort(first, last, ia, ja, a);
  run_team(threads, [&](int rank, int size) {
    const range own = split::rows_by_entries(ia + *first - 1, rows, size, rank);
    // The share counts from zero at the first row. With first = 11, a share of 3 rows from 2 on
    // becomes 13 to 15.
    const I begin = static_cast<I>(*first + own.start), end = static_cast<I>(*first + own.end() - 1);
    // An empty share would have its end before its beginning.
    if (own.length > 0) kernels<T, I>::sort(&begin, &end, ia, ja, a);
  });
}

template <class T, class I>
void add(const char* trans, const I* request, const I* sort, const I* m, const I* n, const T* a, const I* ja, const I* ia,
         const T* beta, const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, const I* capacity, I* status) {
  *status = 0;
  // Letters other than N all mean transposed, and C conjugates as well.
  if (!same_letter(trans, 'N')) {
    const I conjugated = same_letter(trans, 'C'), four = 4;
    kernels<T, I>::add_transposed(&conjugated, m, n, request, sort, a, ja, ia, beta, b, jb, ib, c, jc, ic, capacity, &four,
                                  status);
    // The lengths stand one element behind their rows, and their sums make the pointers: 2, 0, 3
    // become 1, 3, 3, 6. The transposed A has n rows, hence n and not m.
    if (*request == 1 && *status == 0) make_pointers(ic, *n, status);
    return;
  }
  // The estimate counts the entries of both matrices, but the rows are cut by those of A alone.
  run_request(stage_of(*request), threads_for(*m, 2 * (entries_of(*m, ia) + entries_of(*m, ib))), *m, ia, ic, *capacity, status,
              [&](stage step, range rows) {
                const I code = static_cast<I>(step), first = static_cast<I>(rows.start + 1), last = static_cast<I>(rows.end());
                // The row pointers are moved to the share's first row, while indices and values
                // stay whole, because the pointers hold positions in the whole arrays. The kernel
                // of multiply below gets its pointers unmoved.
                kernels<T, I>::add(&first, &last, &code, sort, a, ja, ia + rows.start, beta, b, jb, ib + rows.start, c, jc,
                                   ic + rows.start, capacity, status);
              });
}

template <class T, class I>
void multiply(const char* trans, const I* request, const I* sort, const I* m, const I* n, const I* k, T* a, I* ja, const I* ia,
              T* b, I* jb, const I* ib, T* c, I* jc, I* ic, const I* capacity, I* status) {
  *status = 0;
  const bool transposed = !same_letter(trans, 'N');
  const I one = 1, code = *sort;
  // Counting needs no values. Those that come later must still find their columns in the old order.
  if (a && (code == 1 || code == 3 || code == 4 || code == 6)) sort_rows(&one, m, ia, ja, a);
  // The rows of B meet the columns of A, or its rows if A is transposed, so B has n or m of them.
  // Codes 3 and 6 sort both factors, 2 and 5 only B. The caller's own arrays are reordered.
  if (b && (code == 2 || code == 3 || code == 5 || code == 6)) sort_rows(&one, transposed ? m : n, ib, jb, b);

  constexpr index_t many_rows = 28000;
  const int threads = threads_for(*m, 2 * products_of(*m, ia, transposed ? *m : *n, ib));
  if (transposed) {
    const I conjugated = same_letter(trans, 'C'), four = 4, width = 4000;
    // The rows of the transposed result decide between the kernels. Only the one for many rows is
    // told the number of threads.
    if (*n < many_rows) {
      kernels<T, I>::multiply_transposed(&conjugated, m, n, k, request, &four, a, ja, ia, b, jb, ib, c, jc, ic, capacity,
                                         status);
    } else {
      kernels<T, I>::multiply_transposed_large(&conjugated, m, n, k, request, sort, &width, a, ja, ia, b, jb, ib, c, jc, ic,
                                               capacity, &threads, status);
    }
    return;
  }
  run_request(stage_of(*request), threads, *m, ia, ic, *capacity, status, [&](stage step, range rows) {
    const I pass = static_cast<I>(step), first = static_cast<I>(rows.start + 1), last = static_cast<I>(rows.end()), zero = 0;
    kernels<T, I>::multiply(&first, &last, k, &pass, sort, a, ja, ia, b, jb, ib, c, jc, ic, capacity, &zero, &one, status);
  });
  // Codes 4 to 7 leave the result's order alone. A count has made no entries yet, and after a
  // failure the rows may be incomplete, so neither is sorted.
  const bool sorts_result = code < 4 || code > 7;
  if (sorts_result && *request != 1 && *status == 0) sort_rows(&one, m, ic, jc, c);  // a look at rows that are in order
}

template <class T, class I>
void multiply_dense(const char* trans, const I* m, const I* n, const I* k, const T* a, const I* ja, const I* ia, const T* b,
                    const I* jb, const I* ib, T* c, const I* ldc) {
  const bool transposed = !same_letter(trans, 'N');
  const I conjugated = same_letter(trans, 'C');
  constexpr index_t largest_for_one = 500;
  // Small results stay on one thread only where the library may choose the number itself;
  // otherwise the estimate decides.
  const bool is_small = nuq_serv_get_dynamic() != 0 && std::max(*m, *n) <= largest_for_one;
  const int threads = is_small ? 1 : threads_for(*m, products_of(*m, ia, transposed ? *m : *n, ib));
  if (!transposed) {
    run_team(threads, [&](int rank, int size) {
      // Without transposition a row of A makes the same row of c, so the threads write to
      // different elements.
      const range rows = split::rows_by_entries(ia, *m, size, rank);
      const I first = static_cast<I>(rows.start + 1), last = static_cast<I>(rows.end()), plain = 0;
      if (rows.length > 0) kernels<T, I>::multiply_dense(&plain, &first, &last, k, a, ja, ia, b, jb, ib, c, ldc);
    });
  } else if (threads <= 1) {
    kernels<T, I>::multiply_dense_transposed(&conjugated, m, n, k, a, ja, ia, b, jb, ib, c, ldc);
  } else {
    run_team(threads, [&](int rank, int size) {
      // Here a row of A adds to many rows of c, so the threads share out the k columns instead.
      // Each passes over the m rows and clears its own columns first.
      add_transposed_products<T, I>(conjugated != 0, *m, *n, split::balanced(*k, size, rank), {a, ja, ia}, {b, jb, ib}, c,
                                    *ldc);
    });
  }
}

#define NUQ_KERNELS(w, t, T, I)                                                           \
  template <>                                                                             \
  struct kernels<T, I> {                                                                  \
    static constexpr auto* sort = nuq_spblas_##w##t##sortrow;                             \
    static constexpr auto* add = nuq_spblas_##w##t##mcsradd_notr;                         \
    static constexpr auto* add_transposed = nuq_spblas_##w##t##mcsradd_tr;                \
    static constexpr auto* multiply = nuq_spblas_##w##t##mcsr_notr;                       \
    static constexpr auto* multiply_transposed = nuq_spblas_##w##t##multcsr_tr;           \
    static constexpr auto* multiply_transposed_large = nuq_spblas_##w##t##multcsr_trom;   \
    static constexpr auto* multiply_dense = nuq_spblas_##w##t##csrmultd_ker;              \
    static constexpr auto* multiply_dense_transposed = nuq_spblas_##w##t##csrmultd_ker_t; \
  };
// These specializations must precede the exports below, which instantiate the templates that use
// them.
NUQ_EACH_SPARSE_PAIR(NUQ_KERNELS)

}  // namespace
}  // namespace nuq::sparse

#define NUQ_ROUTINES(w, t, T, I)                                                  \
  NUQ_EXPORT_AS(nuq_spblas_##w##t##sortrowpar, nuq::sparse::sort_rows<T, I>)      \
  NUQ_EXPORT_AS(nuq_spblas_##w##nuq_##t##csradd, nuq::sparse::add<T, I>)          \
  NUQ_EXPORT_AS(nuq_spblas_##w##nuq_##t##csrmultcsr, nuq::sparse::multiply<T, I>) \
  NUQ_EXPORT_AS(nuq_spblas_##w##nuq_##t##csrmultd, nuq::sparse::multiply_dense<T, I>)
NUQ_EACH_SPARSE_PAIR(NUQ_ROUTINES)
