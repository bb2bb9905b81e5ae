/*
 * Shares products of a sparse matrix and a vector among threads. Where a part's entries add to its
 * own rows alone, the threads write y directly. Elsewhere parts get outputs of their own,
 * shortened slices for triangles or copies cleared where they are reached, and these are added to
 * y in a second region. The bytes and entries of the work decide how many threads come.
 */
#pragma once

#include "sparse_blas/drivers.hpp"
#include "sparse_blas/drivers/own_outputs.hpp"

// Drivers of products with a vector.
namespace nuq::sparse_driver {

template <class T, class I>
void csr_mv_range(const form& f, family::spblas::csr_mv_range<T, I>* kernel, const I* m, const I* k, const T* alpha,
                  const T* values, const I* columns, const I* starts, const I* ends, const T* x, T* y, const T* beta) {
  const index_t rows = *m, entries = entries_of(rows, starts, ends);
  const auto cut = [&](index_t parts, index_t part) { return rows_of(rows, starts, ends, parts, part); };
  // No two parts share a row of y, so each can apply beta to its own. The cut goes by the size of
  // the team that came, which covers all rows even if it is smaller than asked for.
  if (adds_to_own_rows(f)) {
    run_team(paying<T, I>(limits_now().most, entries), [&](int rank, int size) {
      call_part<I>(kernel, cut(size, rank), m, k, alpha, values, columns, starts, ends, x, y, beta);
    });
    return;
  }
  const T zero{}, one{1};
  const sized_parts work = parts_with_own_outputs<T, I>(rows, entries);
  if (f.kind == 's' && f.operation == 'n' && !f.unit)
    return with_slices<T, I>(work, rows, 1, f.upper, y, [&](range part, T* output, index_t start, index_t length, bool is_y) {
      // An own output is shorter than y. In a lower triangle of 10 rows in 3 parts the chunk is 3:
      // the outputs have 3 and 6 elements, and the last part has y.
      const I own_length = is_y ? *k : static_cast<I>(length);
      // with_slices does not clear its outputs, hence the beta of zero for them.
      call_part<I>(kernel, part, m, &own_length, alpha, values, columns, starts, ends, x + start, output, is_y ? beta : &zero);
    });
  // Symmetric kinds and unit diagonals also add to the rows that the entries stand in.
  const auto reach = [&](range part) {
    if (part.length < 1) return range{0, 0};
    // Without one pointer the entries of neighbouring rows need not be adjacent, and the scan
    // below would read the wrong ones.
    if (!split::one_pointer(starts, ends)) return range{0, *k};
    const index_t first = index_t{starts[part.start]} - starts[0];
    // Counted from the base, as the columns are. With base 1, rows 4 to 6 give 5 to 7; if their
    // columns span 3 to 9, the part reaches 7 rows from row 2 on.
    const index_span<I> own{static_cast<I>(part.start + f.base), static_cast<I>(part.end() - 1 + f.base)};
    return reach_of<I>(own, {columns + first}, index_t{starts[part.end()]} - starts[part.start], f.base, *k);
  };
  with_copies<T, I>(work, *k, y, cut, reach, [&](range part, T* output, bool is_y) {
    // Copies come cleared where they are reached, so they take one. The caller's beta goes only to
    // the call on y, which is done before any copy is added; otherwise it would scale their sums,
    // too.
    call_part<I>(kernel, part, m, k, alpha, values, columns, starts, ends, x, output, is_y ? beta : &one);
  });
}

template <class T, class I>
void bsr_mv_range(const form&, family::spblas::bsr_mv_range<T, I>* kernel, const I* m, const I* lb, const T* alpha,
                  const T* values, const I* columns, const I* starts, const I* ends, const T* x, const T* beta, T* y) {
  // The pointers count blocks: 100 blocks with lb = 3 are 900 elements.
  const index_t elements = entries_of(*m, starts, ends) * *lb * *lb;
  run_team(paying<T, I>(limits_now().most, elements), [&](int rank, int size) {
    call_part<I>(kernel, rows_of(*m, starts, ends, size, rank), m, lb, alpha, values, columns, starts, ends, x, beta, y);
  });
}

template <class T, class I>
void bsr_symv_range(const form& f, family::spblas::bsr_symv_range<T, I>* kernel, const I* m, const I* lb, const T* alpha,
                    const T* values, const I* columns, const I* starts, const I* ends, const T* x, T* y) {
  const index_t elements = entries_of(*m, starts, ends) * *lb * *lb;
  const sized_parts work = parts_with_own_outputs<T, I>(*m, elements);
  with_slices<T, I>(work, *m, *lb, f.upper, y, [&](range part, T* output, index_t start, index_t length, bool is_y) {
    const I count = static_cast<I>(length);
    // This kernel takes no beta, so own outputs must be cleared first, while y keeps what it
    // holds. The count is in elements, not block rows.
    if (!is_y) buffer_kernels<T, I>::zeros(output, &count);
    call_part<I>(kernel, part, m, lb, alpha, values, columns, starts, ends, x + start, output);
  });
}

// Kernels of entries in any order add to y, which has m elements and is prepared by the callers.
template <class T, class I>
void share_entries(const form& f, family::spblas::coo_mv_range<T, I>* kernel, const I* m, const I* k, const T* alpha,
                   const T* values, const I* rows, const I* columns, const I* nonzeros, const T* x, T* y) {
  // The first call with entries also adds a unit diagonal: no part may have none.
  const index_t wanted = sparse_gate::of_entries(limits_now(), *nonzeros, nuq_serv_orvex_cpu() != 0);
  const double bytes = bytes_of<T, I>(*nonzeros);
  // Two regions and copies of y take as long as this.
  const bool is_short = time_for(bytes) < 2.5 * nuq_core_least_share;
  // No more parts than entries, so 5 entries make at most 5 parts, and none still make one, which
  // adds the unit diagonal.
  const sized_parts work(is_short ? 1 : std::clamp<index_t>(*nonzeros, 1, wanted), bytes);
  const auto cut = [&](index_t parts, index_t part) { return split::last_takes_rest(*nonzeros, parts, part); };
  const auto reach = [&](range part) {
    // The part with the first entry adds the unit diagonal, which touches every row.
    if (part.start == 0 && f.unit) return range{0, *m};
    if (part.length < 1) return range{0, 0};
    // Symmetric kinds also add to the row that a column names. For the others the rows stand in
    // twice, which widens nothing.
    const I *const own_rows = rows + part.start, *const own_columns =
                                                     f.kind == 'g' || f.kind == 't' ? own_rows : columns + part.start;
    return reach_of<I>({*own_rows, *own_rows}, {own_rows, own_columns}, part.length, f.base, *m);
  };
  with_copies<T, I>(work, *m, y, cut, reach, [&](range part, T* output, bool) {
    call_part<I>(kernel, part, m, k, alpha, values, rows, columns, nonzeros, x, output);
  });
}

template <class T, class I>
void coo_gemv(const I* m, const I* k, const T* alpha, const T* values, const I* rows, const I* columns, const I* nonzeros,
              const T* x, T* y) {
  // Nothing scales y here: the product is added to what it holds.
  share_entries<T, I>({.base = 1}, buffer_kernels<T, I>::coo_product, m, k, alpha, values, rows, columns, nonzeros, x, y);
}

}  // namespace nuq::sparse_driver
