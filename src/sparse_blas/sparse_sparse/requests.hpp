#pragma once

#include <limits>

#include "platform/kernels/sparse/sparse_sparse/rows.hpp"
#include "sparse_blas/frequent_places.hpp"
#include "sparse_blas/split.hpp"
#include "threading/team.hpp"

// How results of unknown size are made: the rows' lengths are counted, become row pointers, and then the rows are filled. A
// caller asks for the first or the second half, or for all at once into arrays that may be too small.
namespace nuq::sparse {

// The length of row r stands in element r + 1. Reports more entries than the pointers can count.
template <class I>
void make_pointers(I* pointer, index_t rows, I* status) {
  index_t next = 1;
  pointer[0] = 1;
  for (index_t row = 0; row < rows; ++row) {
    next += pointer[row + 1];
    if (next > std::numeric_limits<I>::max()) return report(status, too_many_entries);
    pointer[row + 1] = static_cast<I>(next);
  }
}

// make(stage, rows) works on rows of the result, which are cut by the entries that `work` points to.
template <class I, class Make>
void run_request(stage request, int threads, index_t rows, const I* work, I* pointer, index_t capacity, I* status,
                 const Make& make) {
  const auto all = [&](stage step) {
    run_team(threads, [&](int rank, int size) { make(step, split::rows_by_entries(work, rows, size, rank)); });
  };
  if (request == stage::whole && threads <= 1) return make(stage::whole, {0, rows});
  if (request != stage::fill) {
    all(stage::count);
    if (*status == 0) make_pointers(pointer, rows, status);
  }
  if (request == stage::count || *status != 0) return;
  if (request == stage::whole && pointer[rows] - 1 > capacity) {
    index_t row = 0;
    while (pointer[row + 1] - 1 <= capacity) ++row;
    return report(status, row + 1);
  }
  all(stage::fill);
}

// Adds what some rows give to columns `own`.
template <class T, class I>
[[gnu::noinline]] void add_transposed_rows(bool conjugated, range rows, range own, const rows_of<T, I>& a,
                                           const rows_of<T, I>& b, T* c, index_t ldc) {
  for (index_t row = rows.start; row < rows.end(); ++row) {
    for (index_t j = b.begin(row); j < b.end(row); ++j) {
      const index_t column = b.columns[j] - 1;
      if (column < own.start || column >= own.end()) continue;
      T* const to = c + column * ldc;
      const T factor = b.values[j];
      for (index_t i = a.begin(row); i < a.end(row); ++i) {
        to[a.columns[i] - 1] += (conjugated ? conjugate(a.values[i]) : a.values[i]) * factor;
      }
    }
  }
}

// Columns `own` of the dense product of a transposed matrix with another one: c += a(i, r) b(i, s). Every thread passes over
// all rows for its columns, so that each element's sum has one order.
template <class T, class I>
void add_transposed_products(bool conjugated, index_t m, index_t n, range own, const rows_of<T, I>& a, const rows_of<T, I>& b,
                             T* c, index_t ldc) {
  for (index_t s = own.start; s < own.end(); ++s) std::fill_n(c + s * ldc, n, T{});
  const auto columns_of = [](const rows_of<T, I>& factor) {
    return [&](index_t row, const auto& note) {
      for (index_t i = factor.begin(row); i < factor.end(row) && factor.length(row) <= long_line; ++i)
        note(factor.columns[i] - 1);
    };
  };
  const frequent_places columns({0, m}, columns_of(b)), rows({0, m}, columns_of(a));
  add_in_slices<T>(
      {0, m}, columns, rows.count(), [&](range some) { add_transposed_rows(conjugated, some, own, a, b, c, ldc); },
      [&](index_t column, index_t i) {
        return column < own.start || column >= own.end() ? nullptr : c + column * ldc + rows[i];
      });
}

}  // namespace nuq::sparse
