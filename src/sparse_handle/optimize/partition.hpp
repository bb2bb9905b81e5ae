#pragma once

#include "sparse_handle/make_handle.hpp"
#include "sparse_handle/products/own_lines.hpp"

// How the lines of a matrix are shared out in all products to come: in parts with about the same number of entries. The parts
// depend on the matrix, not on the threads of the moment, which may be others when a product runs.
namespace nuq {

inline constexpr index_t entries_a_part = 4096;  // shorter ones cost more than they help

// `entries` counts them from line to line, as an array of lines + 1 elements. The result has `size` places: bounds from 0 on,
// the number of parts at the end. Null when memory is short.
template <class I>
held_array<I> make_partition(const I* entries, index_t lines, int size = partition_size) {
  work_array<I> bounds = make_work<I>(size);
  if (!bounds) return {};
  const index_t most = std::clamp(nuq_serv_get_max_threads() * parts_a_thread, 32, size - 2);
  const index_t parts = lines < 1 ? 1 : std::clamp<index_t>((entries[lines] - entries[0]) / entries_a_part, 1, most);
  std::fill_n(bounds.get(), size, I{0});
  for (index_t part = 0; part < parts; ++part)
    bounds[part + 1] = static_cast<I>(split::rows_by_entries(entries, lines, parts, part).end());
  bounds[size - 1] = static_cast<I>(parts);
  return bounds;
}

template <class T, class I>
optimized_data<T, I>* provide_optimized(storage_record<T, I>& record) {
  if (!record.optimized) record.optimized = make_record<optimized_data<T, I>>();
  return record.optimized.get();
}

template <class T, class I>
int provide_partition(storage_record<T, I>& record) {
  optimized_data<T, I>* const data = provide_optimized(record);
  if (!data) return NUQ_SPARSE_NO_MEMORY;
  if (!data->partition) data->partition = make_partition(record.starts.get(), record.lines());
  return data->partition ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

template <class T, class I>
held_array<I>& blocks_of_triangle(optimized_data<T, I>& data, bool upper) {
  return upper ? data.upper_blocks : data.lower_blocks;
}

// The same for products with one triangle of blocks, by the blocks that it has.
template <class T, class I>
int provide_triangle_partition(storage_record<T, I>& record, bool upper) {
  optimized_data<T, I>* const data = provide_optimized(record);
  if (!data) return NUQ_SPARSE_NO_MEMORY;
  held_array<I>& partition = blocks_of_triangle(*data, upper);
  if (partition) return NUQ_SPARSE_SUCCESS;
  const index_t rows = record.rows;
  const work_array<I> before = make_work<I>(rows + 1);
  if (!before) return NUQ_SPARSE_NO_MEMORY;
  before[0] = 0;
  for (index_t row = 0; row < rows; ++row) {
    I count = 0;
    for (index_t p = record.starts[row] - record.base; p < record.starts[row + 1] - record.base; ++p) {
      const index_t column = record.indices[p] - record.base;
      count += upper ? column >= row : column <= row;
    }
    before[row + 1] = before[row] + count;
  }
  partition = make_partition(before.get(), rows);
  return partition ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NO_MEMORY;
}

}  // namespace nuq
