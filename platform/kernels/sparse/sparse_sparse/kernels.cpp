// Sums, products, order and transposition of one-based CSR matrices, under the names of their stubs.

#include <nuq/service.h>

#include "blas/split.hpp"
#include "platform/core/services.h"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/sparse_sparse/row_product.hpp"
#include "platform/kernels/sparse/sparse_sparse/row_sum.hpp"
#include "platform/kernels/sparse/sparse_sparse/transpose.hpp"
#include "sparse_blas/kernels/stubs.hpp"
#include "sparse_blas/sparse_sparse/requests.hpp"
#include "sparse_blas/split.hpp"
#include "threading/paying_threads.hpp"

namespace nuq::sparse {
namespace {

// Code 1 only counts, 2 only fills, and any other number, such as 0, does both in one go.
template <class I>
stage stage_of(const I* code) {
  return *code == 1 ? stage::count : *code == 2 ? stage::fill : stage::whole;
}

// `first` and `last` are one-based and both included, here and in the other kernels that take
// them: 2 and 3 sort the zero-based rows 1 and 2.
template <class T, class I>
void sort_rows(const I* first, const I* last, const I* ia, I* ja, T* a) {
  for (index_t row = *first - 1; row < *last; ++row) order_entries(ia[row + 1] - ia[row], ja + ia[row] - 1, a + ia[row] - 1);
}

// Row pointers begin at the range's first row.
template <class T, class I>
void add(const I* first, const I* last, const I* code, const I*, const T* a, const I* ja, const I* ia, const T* beta,
         const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, const I* capacity, I* status) {
  // Just the length of the range matters: rows 5 to 7 become row numbers 0 to 2 in ia, ib and ic.
  // `status` receives failures only, so it has to be zero on entry, or a leftover looks like a
  // failure.
  add_rows<T, I>(stage_of(code), 0, *last - *first + 1, {a, ja, ia}, *beta, {b, jb, ib}, {c, jc, ic, *capacity}, status);
}

template <class T, class I>
void add_transposed(const I* conjugated, const I* m, const I* n, const I* code, const I*, const T* a, const I* ja, const I* ia,
                    const T* beta, const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, const I* capacity, const I*,
                    I* status) {
  // The transpose has n rows, each with its columns in order, so merging needs no sorted copy of
  // them. Counting looks at columns alone and goes without values.
  const transposed_rows<T, I> left(*m, *n, {a, ja, ia}, *conjugated != 0, stage_of(code) != stage::count);
  if (!left) return report(status, no_memory);
  add_rows<T, I>(stage_of(code), 0, *n, left.get(), *beta, {b, jb, ib}, {c, jc, ic, *capacity}, status);
}

template <class T, class I>
void multiply(const I* first, const I* last, const I* k, const I* code, const I*, const T* a, const I* ja, const I* ia,
              const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, const I* capacity, const I*, const I*, I* status) {
  // Row numbers index the whole of ia and ic here, unlike in `add`. Counting leaves a row's length
  // at ic[row + 1]; before a fill these must be summed to one-based starts: lengths 2, 0, 3 become
  // 1, 3, 3, 6.
  multiply_rows<T, I>(stage_of(code), *first - 1, *last, *k, {a, ja, ia}, {b, jb, ib}, {c, jc, ic, *capacity}, status);
}

// Leaves the row pointer complete.
template <class T, class I>
void multiply_transposed_on(int threads, bool conjugated, index_t m, index_t n, index_t k, stage s, const rows_of<T, I>& a,
                            const rows_of<T, I>& b, const new_rows<T, I>& c, I* status) {
  const transposed_rows<T, I> left(m, n, a, conjugated, s != stage::count);
  if (!left) return report(status, no_memory);
  // multiply_rows makes its own working arrays in each call, so calls for different rows share
  // just the inputs, C and `status`, which is updated atomically.
  run_request(s, threads, n, left.get().starts, c.starts, c.capacity, status,
              [&](stage step, range rows) { multiply_rows<T, I>(step, rows.start, rows.end(), k, left.get(), b, c, status); });
}

template <class T, class I>
void multiply_transposed(const I* conjugated, const I* m, const I* n, const I* k, const I* code, const I*, const T* a,
                         const I* ja, const I* ia, const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, const I* capacity,
                         I* status) {
  // A double keeps 100 * entries from overflowing: in 32 bits the product would pass the limit at
  // about 21.5 million entries.
  const double entries = static_cast<double>(ia[*m] - 1);
  multiply_transposed_on<T, I>(paying_threads(nuq_serv_get_max_threads(), 0, 100 * entries), *conjugated != 0, *m, *n, *k,
                               stage_of(code), {a, ja, ia}, {b, jb, ib}, {c, jc, ic, *capacity}, status);
}

template <class T, class I>
void multiply_transposed_large(const I* conjugated, const I* m, const I* n, const I* k, const I* code, const I*, const I*,
                               const T* a, const I* ja, const I* ia, const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic,
                               const I* capacity, const int* threads, I* status) {
  multiply_transposed_on<T, I>(*threads, *conjugated != 0, *m, *n, *k, stage_of(code), {a, ja, ia}, {b, jb, ib},
                               {c, jc, ic, *capacity}, status);
}

// A's column picks the row of B, and B's column picks the place in `to`: with a step of 8, column
// 3 goes to to[16]. Products are added to what is there, so the places must be zeroed before a
// row's first stretch.
template <class T, class I>
[[gnu::noinline]] void add_entries(range entries, bool conjugates, const rows_of<T, I>& left, const rows_of<T, I>& right, T* to,
                                   index_t column_step) {
  for (index_t i = entries.start; i < entries.end(); ++i) {
    const index_t middle = left.columns[i] - 1;
    const T factor = conjugates ? conjugate(left.values[i]) : left.values[i];
    for (index_t j = right.begin(middle); j < right.end(middle); ++j)
      to[(right.columns[j] - 1) * column_step] += factor * right.values[j];
  }
}

// Dense results by columns. Rows are made in groups that share the cache lines of C.
template <class T, class I>
void multiply_dense(const I* conjugated, const I* first, const I* last, const I* k, const T* a, const I* ja, const I* ia,
                    const T* b, const I* jb, const I* ib, T* c, const I* ldc) {
  constexpr index_t together = 8;
  const index_t columns = *k, ld = *ldc;
  const bool conjugates = *conjugated != 0;
  const rows_of<T, I> left{a, ja, ia}, right{b, jb, ib};
  const work_array<T> sums = make_work<T>(together * columns);
  // Rows 1 to 10 make two groups, of 8 and of 2 rows; the short one still keeps its columns 8
  // places apart in `sums`.
  for (index_t start = *first - 1; start < *last; start += together) {
    const index_t rows = std::min(together, *last - start);
    // Without memory the sums stand in C itself.
    T* const to = sums ? sums.get() : c + start;
    // The step goes with the array chosen, so that to + r is the first column of row r in either
    // case.
    const index_t column_step = sums ? together : ld;
    // What C held before is dropped, not added to. `sums` serves every group and has to be cleared
    // for each.
    for (index_t s = 0; s < columns; ++s) std::fill_n(to + s * column_step, rows, T{});
    for (index_t r = 0; r < rows; ++r) {
      const range entries{left.begin(start + r), left.length(start + r)};
      add_in_slices<T>(
          entries, frequent_columns(entries, left, right), 1,
          [&](range some) { add_entries(some, conjugates, left, right, to + r, column_step); },
          [&](index_t column, index_t) { return to + r + column * column_step; });
    }
    // Without `sums` the result is in C already. Copying `rows` places per column, not 8, keeps a
    // short last group from writing past the range.
    for (index_t s = 0; sums && s < columns; ++s) std::copy_n(to + s * together, rows, c + start + s * ld);
  }
}

// A is taken whole, without a range of rows, because one row of A may add to any row of C.
template <class T, class I>
void multiply_dense_transposed(const I* conjugated, const I* m, const I* n, const I* k, const T* a, const I* ja, const I* ia,
                               const T* b, const I* jb, const I* ib, T* c, const I* ldc) {
  add_transposed_products<T, I>(*conjugated != 0, *m, *n, range{0, *k}, {a, ja, ia}, {b, jb, ib}, c, *ldc);
}

// job: direction, base of the rows' side, base of the columns' side, -, -, whether values go along. The matrix is square.
template <class T, class I>
void convert(const I* job, const I* m, T* a, I* ja, I* ia, T* columns, I* rows, I* pointers, I* status) {
  // With job[5] zero the values of neither side are touched: transpose_rows gets a null target and
  // then reads none.
  const bool backward = job[0] != 0, has_values = job[5] != 0;
  const auto keep = [](T value) { return value; };
  if (backward) {
    transpose_rows<T, I>(*m, *m, {columns, rows, pointers}, job[2], has_values ? a : nullptr, ja, ia, job[1], keep);
  } else {
    // With job[1] = 0 and job[2] = 1, an entry in row 0 and column 2 is stored under column 2 with
    // row number 1, and `pointers` begins at 1.
    transpose_rows<T, I>(*m, *m, {a, ja, ia}, job[1], has_values ? columns : nullptr, rows, pointers, job[2], keep);
  }
  *status = 0;
}

void* allocate(const std::int64_t* bytes) { return nuq_serv_allocate(*bytes, 128); }
// The caller's pointer keeps its value and must not be used again.
void release(void* const* block) { nuq_serv_deallocate(*block); }

// `w` is the prefix for the index width, empty for 64 bits, and `t` the letter of the value type:
// lp64_ and d give nuq_spblas_lp64_dmcsradd_notr for add<double, std::int32_t>.
#define NUQ_PAIR_KERNELS(w, t, T, I)                                                                               \
  NUQ_KERNEL(nuq_spblas_##w##t##sortrow, sort_rows<T, I>), NUQ_KERNEL(nuq_spblas_##w##t##mcsradd_notr, add<T, I>), \
      NUQ_KERNEL(nuq_spblas_##w##t##mcsradd_tr, add_transposed<T, I>),                                             \
      NUQ_KERNEL(nuq_spblas_##w##t##mcsr_notr, multiply<T, I>),                                                    \
      NUQ_KERNEL(nuq_spblas_##w##t##multcsr_tr, multiply_transposed<T, I>),                                        \
      NUQ_KERNEL(nuq_spblas_##w##t##multcsr_trom, multiply_transposed_large<T, I>),                                \
      NUQ_KERNEL(nuq_spblas_##w##t##csrmultd_ker, multiply_dense<T, I>),                                           \
      NUQ_KERNEL(nuq_spblas_##w##t##csrmultd_ker_t, multiply_dense_transposed<T, I>),                              \
      NUQ_KERNEL(nuq_spblas_##w##nuq_##t##csrcsc, convert<T, I>)
#define NUQ_WIDTH_KERNELS(w, I)                                                                           \
  NUQ_PAIR_KERNELS(w, s, float, I), NUQ_PAIR_KERNELS(w, d, double, I), NUQ_PAIR_KERNELS(w, c, cfloat, I), \
      NUQ_PAIR_KERNELS(w, z, cdouble, I), NUQ_KERNEL(nuq_spblas_##w##spmalloc, allocate),                 \
      NUQ_KERNEL(nuq_spblas_##w##spfree, release)

const kernel_rows kernels = {NUQ_WIDTH_KERNELS(, std::int64_t), NUQ_WIDTH_KERNELS(lp64_, std::int32_t)};

}  // namespace
}  // namespace nuq::sparse
