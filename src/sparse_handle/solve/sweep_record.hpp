#pragma once

#include "sparse_handle/records.hpp"
#include "sparse_handle/solve/plain_product.hpp"
#include "sparse_handle/solve/task_graph.hpp"
#include "sparse_handle/storage/lines.hpp"

// What solves and Gauss-Seidel steps read: the rows of both triangles apart, because each sweep needs one of them only.
namespace nuq {

// Without the diagonal, counted from 0.
template <class T, class I>
struct triangle_rows {
  work_array<I> starts, columns;
  work_array<T> values;

  bool reserve(index_t entries) {
    columns = make_work<I>(entries);
    values = make_work<T>(entries);
    return columns && values;
  }

  // The entry next to the diagonal comes last: it is the one whose unknown was found last.
  template <bool lower>
  [[gnu::always_inline]] T sum(index_t row, const T* x) const {
    T total{};
    const index_t first = starts[row], last = starts[row + 1];
    if constexpr (lower)
      for (index_t p = first; p < last; ++p) total += plain_product(values[p], x[columns[p]]);
    else
      for (index_t p = last - 1; p >= first; --p) total += plain_product(values[p], x[columns[p]]);
    return total;
  }
};

template <class T, class I>
struct symgs_optimal_data {
  index_t rows = 0, zero_diagonals = 0;  // missing ones too
  triangle_rows<T, I> lower, upper;
  work_array<T> diagonal, reciprocal;
  task_graph<I> graph;

  index_t entries() const { return index_t{lower.starts[rows]} + upper.starts[rows]; }

  // Signals cost time too: with too many of them, or nothing to do side by side, one thread is faster alone.
  bool pays() const { return graph.colors > 1 && rows >= 4 * graph.colors && 32 * graph.edges() <= entries(); }
};

// Null when memory is short. `symmetric`: no need to look for entries without a partner.
template <class T, class I>
record_ptr<symgs_optimal_data<T, I>> make_sweep_record(const line_view<T, I>& a, bool symmetric) {
  auto record = make_record<symgs_optimal_data<T, I>>();
  if (!record) return {};
  triangle_rows<T, I>&lower = record->lower, &upper = record->upper;
  record->rows = a.lines;
  record->diagonal = make_work<T>(a.lines);
  record->reciprocal = make_work<T>(a.lines);
  lower.starts = make_work<I>(a.lines + 1);
  upper.starts = make_work<I>(a.lines + 1);
  if (!record->diagonal || !record->reciprocal || !lower.starts || !upper.starts) return {};

  index_t below = 0, above = 0;
  for (index_t row = 0; row < a.lines; ++row) {
    lower.starts[row] = static_cast<I>(below);
    upper.starts[row] = static_cast<I>(above);
    for (index_t p = a.first(row); p < a.last(row); ++p) {
      below += a.indices[p] - a.base < row;
      above += a.indices[p] - a.base > row;
    }
  }
  lower.starts[a.lines] = static_cast<I>(below);
  upper.starts[a.lines] = static_cast<I>(above);
  if (!lower.reserve(below) || !upper.reserve(above)) return {};

  below = above = 0;
  for (index_t row = 0; row < a.lines; ++row) {
    T diagonal{};
    const auto append = [&](triangle_rows<T, I>& rows, index_t& place, index_t p) {
      rows.columns[place] = static_cast<I>(a.indices[p] - a.base);
      rows.values[place++] = a.values[p];
    };
    for (index_t p = a.first(row); p < a.last(row); ++p) {
      const index_t column = a.indices[p] - a.base;
      if (column == row)
        diagonal += a.values[p];
      else
        column < row ? append(lower, below, p) : append(upper, above, p);
    }
    record->zero_diagonals += diagonal == T{};
    record->diagonal[row] = diagonal;
    record->reciprocal[row] = T{1} / diagonal;
  }
  record->graph = make_task_graph<I>(
      {a.lines, lower.starts.get(), lower.columns.get(), upper.starts.get(), upper.columns.get()}, symmetric);
  if (a.lines > 0 && !record->graph) return {};
  return record;
}

}  // namespace nuq
