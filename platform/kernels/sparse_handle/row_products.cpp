// Products of vectors with rows that follow each other, each ending where the next begins.

#include "blas/split.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/in_registers/general_vector.hpp"
#include "platform/kernels/sparse/in_registers/transposed_by_rows.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "sparse_blas/frequent_places.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq {
namespace {

using sparse::update;

// done(i) follows each row while its element of y is at hand.
template <class T, class I, class Done>
[[gnu::always_inline]] inline void multiply_rows(index_t count, index_t base, T* y, const T* x, const T* values,
                                                 const I* starts, const I* columns, T beta, T alpha, const Done& done) {
  // One array serves for starts and ends, so it needs count + 1 elements. starts[0] goes along as
  // the origin: `values` and `columns` begin with the first row's entries, whatever number its
  // start has.
  const sparse::csr_rows<T, I> rows{values, columns, starts, starts + 1, base, starts[0]};
  // Complex rows go in blocks of 64, so done(i) follows after its block at the latest, not
  // directly after the row. It must not count on being called between two rows.
  if constexpr (is_complex<T>) {
    for_each_block({0, count}, 64, false, [&](range some) {
      multiply_general_vector(rows, some, alpha, x, beta, y);
      for (index_t i = some.start; i < some.end(); ++i) done(i);
    });
  } else {
    const auto product = [x](index_t column, T value) { return value * x[column]; };
    for (index_t i = 0; i < count; ++i) {
      update(y[i], beta, alpha * rows.sum(i, product));
      done(i);
    }
  }
}

// Products with rows as they stand get x moved back by the base: a stored column leads to its element.
template <class T, class I>
[[gnu::noinline]] void csr_mv_uncut(I first, I last, I base, T* y, const T* x, const T* values, const I* starts,
                                    const I* columns, T beta, T alpha) {
  // Adding the base undoes the caller's shift, because the rows take the base off their columns
  // themselves. With base 1 a stored column 5 becomes 4, and x[1 + 4] is what the caller means.
  multiply_rows(last - first, base, y, x + base, values, starts, columns, beta, alpha, [](index_t) {});
}
template <class T, class I>
void csr_mv(I first, I last, I base, T* y, const T* x, const T* values, const I* starts, const I* columns, T beta, T alpha) {
  // Lines count from 0 here, as y and the starts begin with row `first`; only the difference of
  // first and last matters.
  cut_long_lines(some_lines<I>{starts, starts + 1, {0, last - first}}, [&](const some_lines<I>& some) {
    // The piece takes its own first start as origin, so values and columns must move by the
    // distance: if the starts begin at 1 and the piece at 101, by 100 entries. A piece without
    // lines has no start to read.
    const index_t from = some.lines.start, position = some.lines.length > 0 ? some.starts[from] - starts[0] : 0;
    // Beta counts for the piece that begins a row, and later pieces add to what is there. If each
    // of three pieces took a beta of 2, the old y would be multiplied by 8.
    csr_mv_uncut<T, I>(0, static_cast<I>(some.lines.length), base, y + from, x, values + position, some.starts + from,
                       columns + position, some.begins ? beta : T{1}, alpha);
  });
}

// Stored places without values count as ones. `columns` begins with the first row's.
template <class T, class I>
void csr_pattern_mv(I first, I last, I, T* y, const T* x, const I* starts, const I* columns, T beta, T alpha) {
  // Other than in csr_mv, y and the starts are indexed by the row's own number, so the lines begin
  // at `first`.
  cut_long_lines(some_lines<I>{starts, starts + 1, {first, last - first}}, [=](const some_lines<I>& some) {
    for (index_t i = some.lines.start; i < some.lines.end(); ++i) {
      T sum{};
      // Only the places are shifted, by the first row's start. The columns are used as stored,
      // since x has been moved back by the base.
      for (index_t p = some.starts[i] - starts[first]; p < some.ends[i] - starts[first]; ++p) sum += x[columns[p]];
      update(y[i], some.begins ? beta : T{1}, times(alpha, sum));
    }
  });
}

template <class T, class I>
[[gnu::noinline]] void csr_dotmv_uncut(I first, I last, I base, T* y, T* dot, const T* x, const T* values, const I* starts,
                                       const I* columns, T beta, T alpha) {
  T sum{};
  // From here on x is indexed from 0 by the row's number in the whole matrix, while y begins with
  // row `first`. Hence x[first + i] belongs to y[i].
  x += base;
  // The product with x needs the finished y[i], with beta and alpha in it, so it is taken in
  // `done`, after the row's update.
  multiply_rows(last - first, base, y, x, values, starts, columns, beta, alpha,
                [&](index_t i) { sum += times(conjugate(x[first + i]), y[i]); });
  *dot += sum;
}
// Few rows at a time: all entries of many short ones are as many as a long one has.
template <class T, class I>
void csr_dotmv(I first, I last, I base, T* y, T* dot, const T* x, const T* values, const I* starts, const I* columns, T beta,
               T alpha) {
  constexpr index_t at_a_time = 256;
  const auto add_products = [&](range rows, T& sum) {
    const index_t from = rows.start, position = starts[from] - starts[0];
    // Real row numbers are passed on, not ones from 0: the elements of x that belong to y are
    // found by them.
    const I begin = static_cast<I>(first + from), end = static_cast<I>(begin + rows.length);
    // Rows that can't be long are multiplied and summed up in one pass.
    if (!some_lines<I>{starts, starts + 1, rows}.may_be_long())
      return csr_dotmv_uncut<T, I>(begin, end, base, y + from, &sum, x, values + position, starts + from, columns + position,
                                   beta, alpha);
    // A long row may be cut, and its y is complete only after its last piece. So the sum waits
    // until csr_mv has returned. Here x still has the caller's shift, which is why the base is
    // added to its index.
    csr_mv<T, I>(begin, end, base, y + from, x, values + position, starts + from, columns + position, beta, alpha);
    for (index_t i = 0; i < rows.length; ++i) sum += times(conjugate(x[base + begin + i]), y[from + i]);
  };
  // Each slice has a sum of its own, which is added to *dot at its end. *dot is never set, so the
  // caller must have given it a value.
  for_each_block({0, last - first}, slice_length, false, [&](range slice) {
    T sum{};
    for_each_block(slice, at_a_time, false, [&](range rows) { add_products(rows, sum); });
    *dot += sum;
  });
}

template <class T, class I>
[[gnu::noinline]] void add_transposed(I rows, I base, T* y, const T* x, const T* values, const I* starts, const I* columns,
                                      T alpha) {
  if constexpr (is_complex<T>)
    return multiply_transposed_by_rows(sparse::csr_rows<T, I>{values, columns, starts, starts + 1, base, starts[0]}, {0, rows},
                                       {0, 1}, alpha, 1, x, 1, y, 1);
  // Stored numbers lead to places at once: the loop is so short that each instruction counts, and where it lies in memory.
  y -= base, values -= starts[0], columns -= starts[0];
  // Both shifts are in the pointers now: with base 1, a stored column 5 leads from y - 1 to y[4],
  // and a stored start leads directly to its entry.
  for (index_t i = 0; i < rows; ++i) {
    // Alpha is multiplied in once for each row instead of once for each entry.
    const T factor = times(alpha, x[i]);
    const index_t end = starts[i + 1];
    for (index_t p = starts[i]; p < end; ++p) y[columns[p]] += times(values[p], factor);
  }
}
// All of y is written, whatever the rows reach.
template <class T, class I>
void csr_transposed_mv(I rows, I length, I base, T* y, const T* x, const T* values, const I* starts, const I* columns, T beta,
                       T alpha) {
  // Has to come before the rows, which only add: beta applied later would scale their products as
  // well.
  sparse::dense<T, false>{y, length}.scale(beta, length, 0, 1);
  // Tells which elements of y the rows reach often, counted from 0, for the slices below to use.
  const frequent_places often({0, rows}, [&](index_t i, const auto& note) {
    if (starts[i + 1] - starts[i] > long_line) return;  // it says nothing about the others
    for (index_t p = starts[i] - starts[0]; p < starts[i + 1] - starts[0]; ++p) note(columns[p] - base);
  });
  // Adds the products of some rows into y. Values and columns move to the first of these rows, as
  // add_transposed takes starts[0] of what it gets as origin.
  const auto add = [&](range some) {
    const index_t from = some.start, position = some.length > 0 ? starts[from] - starts[0] : 0;
    add_transposed<T, I>(static_cast<I>(some.length), base, y, x + from, values + position, starts + from, columns + position,
                         alpha);
  };
  add_in_slices<T>({0, rows}, often, 1, add, [&](index_t place, index_t) { return y + place; });
}

template <class T, class I>
void add_copies(I first, I last, I length, I count, const T* copies, T* y) {
  // Copies lie `length` elements apart, but just the part from first to last is read: with a
  // length of 100, element 7 of the third copy is copies[207]. Calls with separate ranges write
  // separate parts of y.
  for (index_t copy = 0; copy < count; ++copy, copies += length)
    for (index_t i = first; i < last; ++i) y[i] += copies[i];
}
// Alpha is in the copies already.
template <class T, class I>
void merge_copies(I first, I last, I length, I count, const T* copies, T* y, T, T beta) {
  // Scales no more than its own range, and before adding, so each element of y gets beta once if
  // the ranges don't overlap.
  sparse::dense<T, false>{y + first, length}.scale(beta, last - first, 0, 1);
  add_copies(first, last, length, count, copies, y);
}

// The names with and without beta lead to the same functions, which take beta in either case.
#define NUQ_ROW_PRODUCTS(p, T, w, I)                                             \
  NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_mv_ker_##w, csr_mv<T, I>),                \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_mv_ker_beta_##w, csr_mv<T, I>),       \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_mv_ker_b_##w, csr_pattern_mv<T, I>),  \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_dotmv_ker_##w, csr_dotmv<T, I>),      \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_dotmv_ker_beta_##w, csr_dotmv<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_t_mv_ker_##w, csr_transposed_mv<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_csr_mv_merge1_##w, add_copies<T, I>),          \
      NUQ_KERNEL(nuq_sparse_##p##_csr_mv_merge_##w, merge_copies<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_ROW_PRODUCTS)};

}  // namespace
}  // namespace nuq
