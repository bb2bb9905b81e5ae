#pragma once

#include "platform/kernels/sparse/csr.hpp"
#include "threading/work_array.hpp"

// The kernels of COO matrices, whose entries come in any order.
namespace nuq::sparse {

// c += alpha * (the unit diagonal) * b.
template <bool by_rows, class T>
void add_ones(index_t order, range columns, T alpha, const T* b, index_t ldb, T* c, index_t ldc) {
  const dense<const T, by_rows> from{b, ldb};
  const dense<T, by_rows> to{c, ldc};
  for (index_t o = 0; o < (by_rows ? order : columns.length); ++o)
    for (index_t i = 0; i < (by_rows ? columns.length : order); ++i) {
      const index_t row = by_rows ? o : i, column = columns.start + (by_rows ? i : o);
      to(row, column) += times(alpha, from(row, column));
    }
}

template <bool by_rows, class T, class I>
void add_entries(const form& f, range entries, range columns, T alpha, const T* values, const I* row_indices,
                 const I* column_indices, const T* b, index_t ldb, T* c, index_t ldc) {
  const coo_entries<T, I> a{values, row_indices, column_indices, f.base, entries.end()};
  multiply<runs::any, by_rows>(a, operands<T>{usage_of(f, false), 0, alpha, b, ldb, T{1}, c, ldc}, entries, columns);
}

// Several calls may share the entries; the first of them adds the unit diagonal.
template <class T, class I>
[[gnu::noinline]] void coo_mv_range(const form& f, const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                    const T* values, const I* rows, const I* columns, const I*, const T* x, T* y) {
  if (f.unit && *first == 1) add_ones<false>(std::min(*m, *k), {0, 1}, *alpha, x, 0, y, 0);
  add_entries<false>(f, range_from(first, last), {0, 1}, *alpha, values, rows, columns, x, 0, y, 0);
}

template <class T, class I>
[[gnu::noinline]] void coo_mv(const form& f, const I* m, const I* k, const T* alpha, const T* values, const I* rows,
                              const I* columns, const I* nonzeros, const T* x, T* y) {
  const I one = 1;
  coo_mv_range(f, &one, nonzeros, m, k, alpha, values, rows, columns, nonzeros, x, y);
}

template <class T, class I>
[[gnu::noinline]] void coo_mm_range(const form& f, const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                    const T* values, const I* rows, const I* columns, const I* nonzeros, const T* b,
                                    const I* ldb, T* c, const I* ldc, const T* beta) {
  const range part = range_from(first, last);
  form own = f;
  if (*ldb == 1 && *ldc == 1) own.layout = 'f';  // a vector stands alike by rows, where each row of A costs more
  by_layout(own, [&](auto by_rows) {
    dense<T, by_rows>{c, *ldc}.scale(*beta, *m, part.start, part.length);
    if (f.unit) add_ones<by_rows>(std::min(*m, *k), part, *alpha, b, *ldb, c, *ldc);
    add_entries<by_rows>(f, {0, *nonzeros}, part, *alpha, values, rows, columns, b, *ldb, c, *ldc);
  });
}

// All columns of a small product at once: b is copied by rows, so that each entry meets neighbours, and the sums, which the
// caller has cleared in work2, go to work1 by columns. `matcopy` brings them into c.
template <class T, class I>
[[gnu::noinline]] void coo_mm_buffered(const form& f, const I*, const I* n, const I* m, const I* k, const T* alpha,
                                       const T* values, const I* rows, const I* columns, const I* nonzeros, const T* b,
                                       const I* ldb, T*, const I*, T* work1, T* work2) {
  const index_t ld = std::max(*m, *k);
  const dense<const T, false> from{b, *ldb};
  for (index_t j = 0; j < *n; ++j)
    for (index_t i = 0; i < *k; ++i) work1[i * *n + j] = from(i, j);
  add_entries<true>(f, {0, *nonzeros}, {0, *n}, *alpha, values, rows, columns, work1, *n, work2, *n);
  for (index_t j = 0; j < *n; ++j)
    for (index_t i = 0; i < *m; ++i) work1[i + j * ld] = work2[i * *n + j];
}

// The entries of one row are somewhere among all the others.
template <class T, class I>
struct unsorted_rows {
  using value = T;
  coo_entries<T, I> entries;

  template <class Body>
  [[gnu::always_inline]] void for_each(index_t i, const Body& body) const {
    for (index_t e = 0; e < entries.count; ++e)
      if (entries.row(e) == i) body(entries.columns[e] - entries.base, entries.values[e]);
  }
};

// Substitution needs the rows one after the other: the entries that count are sorted into a copy. Without memory for it, each
// row is looked for among all entries.
template <bool by_rows, class T, class I>
void solve_entries(const form& f, index_t m, range columns, const coo_entries<T, I>& a, T* c, index_t ldc) {
  const band counted = usage_of(f).counted;
  const auto counts = [&](index_t e) { return counted.holds(a.rows[e], a.columns[e]); };
  const work_array<index_t> starts = make_work<index_t>(m + 2), sorted_columns = make_work<index_t>(a.count);
  const work_array<T> sorted_values = make_work<T>(a.count);
  if (!starts || !sorted_columns || !sorted_values) {
    solve<unsorted_rows<T, I>, by_rows>({a}, f, T{1}, c, ldc).run(m, columns);
    return;
  }
  std::fill_n(starts.get(), m + 2, index_t{0});
  for (index_t e = 0; e < a.count; ++e)
    if (counts(e)) ++starts[a.row(e) + 2];
  for (index_t i = 1; i <= m; ++i) starts[i + 1] += starts[i];
  for (index_t e = 0; e < a.count; ++e)
    if (counts(e)) {
      const index_t place = starts[a.row(e) + 1]++;
      sorted_columns[place] = a.columns[e] - a.base;
      sorted_values[place] = a.values[e];
    }
  const csr_rows<T, index_t> rows{sorted_values.get(), sorted_columns.get(), starts.get(), &starts[1], 0, 0};
  solve<csr_rows<T, index_t>, by_rows>(rows, f, T{1}, c, ldc).run(m, columns);
}

template <class T, class I>
[[gnu::noinline]] void coo_sm_range(const form& f, const I* first, const I* last, const I* m, const I*, const T*,
                                    const T* values, const I* rows, const I* columns, const I* nonzeros, T* c, const I* ldc) {
  by_layout(f, [&](auto by_rows) {
    solve_entries<by_rows>(f, *m, range_from(first, last), coo_entries<T, I>{values, rows, columns, f.base, *nonzeros}, c,
                           *ldc);
  });
}

template <class T, class I>
[[gnu::noinline]] void coo_sv(const form& f, const I* m, const I*, const T*, const T* values, const I* rows, const I* columns,
                              const I* nonzeros, const T*, T* y) {
  solve_entries<false>(f, *m, {0, 1}, coo_entries<T, I>{values, rows, columns, f.base, *nonzeros}, y, 0);
}

}  // namespace nuq::sparse
