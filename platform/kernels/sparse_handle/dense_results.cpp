// Products of sparse matrices with a dense result: the kernels for rows of C, and the plain product of two handles. Where
// arrays are said to be moved back, an index reaches its element as it is stored, whatever it counts from.

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse_handle/sparse_rows.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/sparse_products/own_product.hpp"

namespace nuq {
namespace {

// f(value of A's row, position in B, column as stored). B's arrays are moved back.
template <class T, class I, class F>
[[gnu::always_inline]] inline void for_each_product(I count, const I* a_columns, const T* a, const I* b_starts, const I* b_ends,
                                                    const I* b_columns, T alpha, const F& f) {
  for (I i = 0; i < count; ++i) {
    const T value = alpha == T{1} ? a[i] : alpha * a[i];
    for (I p = b_starts[a_columns[i]], end = b_ends[a_columns[i]]; p < end; ++p) f(value, p, b_columns[p]);
  }
}

// add(some of A's entries) for all of a row. A long one may lead to the same columns again and again.
template <class T, class I, class Add, class SumAt>
[[gnu::noinline]] void add_long_row(I count, const I* a_columns, const I* b_starts, const I* b_ends, const I* b_columns,
                                    index_t width, const Add& add, const SumAt& sum_at) {
  const frequent_places often({0, count}, [&](index_t i, const auto& note) {
    const I start = b_starts[a_columns[i]], end = b_ends[a_columns[i]];
    for (I p = start; p < end && end - start <= long_line; ++p) note(b_columns[p]);
  });
  add_in_slices<T>({0, count}, often, width, add, sum_at);
}

// Adds a row of alpha A B to the sums that sum_at(column as stored) finds.
template <class T, class I, class SumAt>
[[gnu::always_inline]] inline void add_row(I count, const I* a_columns, const T* a, const T* b, const I* b_starts,
                                           const I* b_ends, const I* b_columns, T alpha, const SumAt& sum_at) {
  const auto add = [=](range some) __attribute__((always_inline)) {
    for_each_product(static_cast<I>(some.length), a_columns + some.start, a + some.start, b_starts, b_ends, b_columns, alpha,
                     [&](T value, I p, I at) { *sum_at(at) += times(value, b[p]); });
  };
  if (count < frequent_places::fewest_lines) return add({0, count});
  const auto add_slice = add;  // a copy: whatever others may refer to has to be read again and again
  add_long_row<T>(count, a_columns, b_starts, b_ends, b_columns, 1, add_slice, [=](index_t at, index_t) { return sum_at(at); });
}

// One row of C = alpha A B + beta C by rows. `c` is moved back. Inlined, so that a row without alpha doesn't ask for it.
template <class T, class I>
[[gnu::always_inline]] inline int row_with_alpha(I count, const I* a_columns, const T* a, I n, I b_base, const T* b,
                                                 const I* b_starts, const I* b_ends, const I* b_columns, T* c, T beta,
                                                 T alpha) {
  dense_view<T>(c, true, 0).scale(0, {b_base, n}, beta);
  add_row(count, a_columns, a, b, b_starts, b_ends, b_columns, alpha, [=](index_t at) { return c + at; });
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int row(I count, const I* a_columns, const T* a, I n, I b_base, const T* b, const I* b_starts, const I* b_ends,
        const I* b_columns, T* c, T beta) {
  return row_with_alpha(count, a_columns, a, n, b_base, b, b_starts, b_ends, b_columns, c, beta, T{1});
}

// The same by columns, of which the driver has taken care of beta.
template <class T, class I>
int spread_row_with_alpha(I count, const I* a_columns, const T* a, const T* b, const I* b_starts, const I* b_ends,
                          const I* b_columns, T* c, I ldc, T alpha) {
  add_row(count, a_columns, a, b, b_starts, b_ends, b_columns, alpha, [=](index_t at) { return c + at * ldc; });
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int spread_row(I count, const I* a_columns, const T* a, const T* b, const I* b_starts, const I* b_ends, const I* b_columns,
               T* c, I ldc) {
  return spread_row_with_alpha(count, a_columns, a, b, b_starts, b_ends, b_columns, c, ldc, T{1});
}

// A row of blocks. `c` is moved back.
template <class T, class I>
[[gnu::noinline]] void add_some_blocks(I count, const I* a_columns, const T* a, const T* b, const I* b_starts, const I* b_ends,
                                       const I* b_columns, const dense_view<T>& c, I a_layout, I b_layout, I block_size,
                                       T alpha) {
  const index_t order = block_size;
  for (index_t i = 0; i < count; ++i) {
    const dense_view<const T> left(a + i * order * order, a_layout == 0, order);
    for (index_t p = b_starts[a_columns[i]]; p < b_ends[a_columns[i]]; ++p) {
      const dense_view<const T> right(b + p * order * order, b_layout == 0, order);
      const index_t column = b_columns[p] * order;
      for (index_t r = 0; r < order; ++r)
        for (index_t k = 0; k < order; ++k) {
          const T value = alpha * left(r, k);
          for (index_t s = 0; s < order; ++s) c(r, column + s) += times(value, right(k, s));
        }
    }
  }
}
template <class T, class I>
void add_blocks(I count, const I* a_columns, const T* a, const T* b, const I* b_starts, const I* b_ends, const I* b_columns,
                const dense_view<T>& c, I a_layout, I b_layout, I block_size, T alpha) {
  const index_t order = block_size, elements = order * order;
  const auto add = [&](range some) {
    add_some_blocks(static_cast<I>(some.length), a_columns + some.start, a + some.start * elements, b, b_starts, b_ends,
                    b_columns, c, a_layout, b_layout, block_size, alpha);
  };
  if (count < frequent_places::fewest_lines) return add({0, count});
  add_long_row<T>(count, a_columns, b_starts, b_ends, b_columns, elements, add,
                  [&](index_t at, index_t element) { return &c(element / order, at * order + element % order); });
}
template <class T, class I>
int block_row(I count, const I* a_columns, const T* a, I n, I b_base, const T* b, const I* b_starts, const I* b_ends,
              const I* b_columns, T* c, I a_layout, I b_layout, I block_size, I ldc, T beta, T alpha) {
  const dense_view<T> result(c, true, ldc);
  for (index_t r = 0; r < block_size; ++r) result.scale(r, {index_t{b_base} * block_size, n}, beta);
  add_blocks(count, a_columns, a, b, b_starts, b_ends, b_columns, result, a_layout, b_layout, block_size, alpha);
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int spread_block_row(I count, const I* a_columns, const T* a, const T* b, const I* b_starts, const I* b_ends,
                     const I* b_columns, T* c, I ldc, I a_layout, I b_layout, I block_size, T alpha) {
  add_blocks(count, a_columns, a, b, b_starts, b_ends, b_columns, dense_view<T>(c, false, ldc), a_layout, b_layout, block_size,
             alpha);
  return NUQ_SPARSE_SUCCESS;
}

// It takes copies: what it writes might otherwise be what its arguments refer to, and would be read again for each product.
template <class T, class I>
[[gnu::always_inline]] inline void add_upper_row(index_t row, range entries, line_view<T, I> a,
                                                 sparse_rows::lines_from_diagonal<T, I> t, dense_view<T> c, T alpha) {
  for (index_t i = entries.start; i < entries.end(); ++i) {
    const T value = alpha == T{1} ? a.values[i] : alpha * a.values[i];
    t.for_each_entry(row, static_cast<index_t>(a.indices[i]) - a.base,
                     [&](index_t column, index_t p) { c(row, column) += times(value, t.lines.values[p]); });
  }
}

// Rows `first` to `last` of the upper triangle of C = alpha A T + beta C.
template <class T, class I, bool by_rows>
void upper_rows_with_alpha(I first, I last, I m, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends,
                           I t_base, const T* t, const I* t_columns, const I* t_starts, const I* t_ends, I* passed, T* c, I ldc,
                           T alpha, T beta) {
  const line_view<T, I> left{m, 0, a_base, 1, a_starts, a_ends, a_columns, a};
  const sparse_rows::lines_from_diagonal<T, I> right{{0, m, t_base, 1, t_starts, t_ends, t_columns, t}, passed};
  const dense_view<T> result(c, by_rows, ldc);
  for (index_t row = first; row < last; ++row) {
    // A view that nothing refers to: the compiler knows whether elements are neighbours.
    dense_view<T>(c, by_rows, ldc).scale(row, {row, m - row}, beta);
    const range entries{left.first(row), left.last(row) - left.first(row)};
    const auto add = [&](range some) { add_upper_row(row, some, left, right, result, alpha); };
    if (entries.length < frequent_places::fewest_lines) {
      add(entries);
      continue;
    }
    const frequent_places often(entries, sparse_rows::columns_met(row, a_columns, a_base, right));
    add_in_slices<T>(entries, often, 1, add, [&](index_t column, index_t) { return &result(row, column); });
  }
}
template <class T, class I, bool by_rows>
void upper_rows(I first, I last, I m, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, I t_base,
                const T* t, const I* t_columns, const I* t_starts, const I* t_ends, I* passed, T* c, I ldc, T beta) {
  upper_rows_with_alpha<T, I, by_rows>(first, last, m, a_base, a, a_columns, a_starts, a_ends, t_base, t, t_columns, t_starts,
                                       t_ends, passed, c, ldc, T{1}, beta);
}

// The whole upper triangle of C = alpha A'A + beta C, of which the rows of A from `first` to `last` are all.
template <class T, class I, bool by_rows>
void whole_upper_with_alpha(I first, I last, I k, I base, const T* a, const I* columns, const I* starts, const I* ends, T* c,
                            I ldc, T alpha, T beta) {
  const line_view<T, I> lines{last - first, k, base, 1, starts + first, ends + first, columns, a};
  multiply_by_transpose(lines, dense_view<T>(c, by_rows, ldc), alpha, beta, [](index_t) { return true; });
}
template <class T, class I, bool by_rows>
void whole_upper(I first, I last, I k, I base, const T* a, const I* columns, const I* starts, const I* ends, T* c, I ldc,
                 T beta) {
  whole_upper_with_alpha<T, I, by_rows>(first, last, k, base, a, columns, starts, ends, c, ldc, T{1}, beta);
}

// Adds alpha times a row of X B, which is `middle`, times X' to a row of C. All arrays but C's are moved back.
template <bool may_be_long, class T, class I>
[[gnu::noinline]] void add_triple_row(index_t row, index_t m, const T* x, const I* columns, const I* starts, const I* ends,
                                      const T* middle, dense_view<T> c, T alpha) {
  for (index_t other = 0; other < m; ++other) {
    T sum{};
    add_terms<may_be_long>(starts[other], ends[other], sum,
                           [=](T& part, index_t p) { part += times(middle[columns[p]], conjugate(x[p])); });
    c(row, other) += alpha * sum;
  }
}

// Rows `first` to `last` of C = alpha X B X' + beta C. `middle` takes a row of X B.
template <class T, class I, bool by_rows>
void triple_rows(I first, I last, I m, I k, I base, const T* x, const I* columns, const I* starts, const I* ends, const T* b,
                 I ldb, T* c, I ldc, T* middle, T alpha, T beta) {
  const line_view<T, I> lines{m, k, base, 1, starts, ends, columns, x};
  const dense_view<const T> factor(b, by_rows, ldb);
  const dense_view<T> result(c, by_rows, ldc);
  // Known beforehand: short lines, each of which is met for every row of C, would feel a look at their lengths.
  I longest = 0;
  for (index_t line = 0; line < m; ++line) longest = std::max<I>(longest, ends[line] - starts[line]);
  const auto finish_row = longest > long_line ? add_triple_row<true, T, I> : add_triple_row<false, T, I>;
  for (index_t row = first; row < last; ++row) {
    std::fill_n(middle, k, T{});
    lines.for_each_entry({row, 1}, [&](index_t, index_t column, index_t p) {
      const T value = x[p];
      for (index_t i = 0; i < k; ++i) middle[i] += times(value, factor(column, i));
    });
    result.scale(row, {0, m}, beta);
    finish_row(row, m, x - base, columns - base, starts, ends, middle - base, result, alpha);
  }
}

#define NUQ_DENSE_RESULTS(p, T, w, I)                                                                 \
  NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_spmmd_c_ker_##w, row<T, I>),                                   \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_spmmd_alf_c_ker_##w, row_with_alpha<T, I>),                \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_spmmd_f_ker_##w, spread_row<T, I>),                        \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_spmmd_alf_f_ker_##w, spread_row_with_alpha<T, I>),         \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ng_n_spmmd_c_ker_##w, block_row<T, I>),                         \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ng_n_spmmd_f_ker_##w, spread_block_row<T, I>),                  \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_n_syrkd_c_ker_##w, upper_rows<T, I, true>),                  \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_n_syrkd_f_ker_##w, upper_rows<T, I, false>),                 \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_n_syrkd_alf_c_ker_##w, upper_rows_with_alpha<T, I, true>),   \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_n_syrkd_alf_f_ker_##w, upper_rows_with_alpha<T, I, false>),  \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_t_syrkd_c_ker_##w, whole_upper<T, I, true>),                 \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_t_syrkd_f_ker_##w, whole_upper<T, I, false>),                \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_t_syrkd_alf_c_ker_##w, whole_upper_with_alpha<T, I, true>),  \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_t_syrkd_alf_f_ker_##w, whole_upper_with_alpha<T, I, false>), \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_n_syprd_c_ker_##w, triple_rows<T, I, true>),                 \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_n_syprd_f_ker_##w, triple_rows<T, I, false>),                \
      NUQ_KERNEL(nuq_sparse_##p##_spmmd_##w, (plain_product<T, I, nuq_sparse_##p##_sp2md_##w>)),

// The public product without scalars.
template <class T, class I, auto sp2md>
int plain_product(int operation, const sparse_matrix_handle<I>* a, const sparse_matrix_handle<I>* b, int layout, T* c, I ldc) {
  constexpr sparse_matrix_descriptor general{NUQ_SPARSE_GENERAL, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT};
  return sp2md(operation, general, a, NUQ_SPARSE_AS_IS, general, b, T{1}, T{}, c, layout, ldc);
}

const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_DENSE_RESULTS)};

}  // namespace
}  // namespace nuq
