#pragma once

#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/records.hpp"
#include "sparse_handle/solve/task_graph.hpp"
#include "sparse_handle/storage/lines.hpp"

// What `optimize` keeps for steps of the block LU smoother: both triangles apart, because each sweep needs one of them only.
namespace nuq {

// The blocks of a strict triangle by rows, counted from 0. Each stands column by column, whatever the matrix has: a sweep then
// adds multiples of whole columns.
template <class T, class I>
struct triangle_blocks {
  work_array<I> starts, columns;
  work_array<T> values;
};

template <class T, class I>
struct lu_smoother_optimal_data {
  triangle_blocks<T, I> lower, upper;
  task_graph<I> graph;
};

namespace lu_record_details {

template <class T>
void copy_by_columns(index_t order, bool by_columns, const T* from, T* to) {
  if (by_columns)
    std::copy_n(from, order * order, to);
  else
    for (index_t j = 0; j < order; ++j)
      for (index_t i = 0; i < order; ++i) to[j * order + i] = from[i * order + j];
}

// False when memory is short. Columns without a row have no part in the sweeps.
template <bool lower, class T, class I>
bool copy_triangle(const storage_record<T, I>& a, const line_parts<I>& parts, triangle_blocks<T, I>& to) {
  const index_t rows = a.rows, elements = a.block_elements();
  const auto for_each_block = [&](range some, const auto& f) {
    view_of(a).for_each_entry(some, [&](index_t row, index_t column, index_t p) {
      if (lower ? column < row : column > row && column < rows) f(row, column, p);
    });
  };
  to.starts = make_work<I>(rows + 1);
  if (!to.starts) return false;
  std::fill_n(to.starts.get(), rows + 1, I{0});
  for_own_lines(parts, [&](range some) { for_each_block(some, [&](index_t row, index_t, index_t) { ++to.starts[row + 1]; }); });
  std::partial_sum(to.starts.get(), to.starts.get() + rows + 1, to.starts.get());

  to.columns = make_work<I>(to.starts[rows]);
  to.values = make_work<T>(to.starts[rows] * elements);
  if (!to.columns || !to.values) return false;
  for_own_lines(parts, [&](range some) {
    index_t place = to.starts[some.start];
    for_each_block(some, [&](index_t, index_t column, index_t p) {
      to.columns[place] = static_cast<I>(column);
      copy_by_columns(a.block_size, a.block_layout != 0, &a.values[p * elements], &to.values[place++ * elements]);
    });
  });
  return true;
}

}  // namespace lu_record_details

// Null when memory is short.
template <class T, class I>
record_ptr<lu_smoother_optimal_data<T, I>> make_lu_record(const storage_record<T, I>& a) {
  using namespace lu_record_details;
  auto record = make_record<lu_smoother_optimal_data<T, I>>();
  if (!record) return {};
  const auto parts = parts_of<T, I>(nullptr, a.starts.get(), a.ends(), a.rows, a.block_elements());
  if (!copy_triangle<true>(a, parts, record->lower) || !copy_triangle<false>(a, parts, record->upper)) return {};
  constexpr block_limits few{4, 16, 0.125};  // a row of blocks is as long as many of numbers
  record->graph = make_task_graph<I>({a.rows, a.base, a.starts.get(), a.ends(), a.indices.get()}, false, few);
  if (a.rows > 0 && !record->graph) return {};
  return record;
}

}  // namespace nuq
