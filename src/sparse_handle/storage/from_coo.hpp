#pragma once

#include <nuq/service.h>

#include <atomic>

#include "sparse_handle/storage/count_and_fill.hpp"
#include "sparse_handle/storage/sort_line.hpp"
#include "sparse_handle/storage/transpose.hpp"

namespace nuq {

template <class T, class I>
struct coo_view {
  index_t rows, entries;
  I base;
  const I *row_indices, *column_indices;
  const T* values;  // null for a pattern
};

// Entries with the same place become one, in each row for itself: `kept` tells how many stay at the row's beginning.
template <class T, class I>
bool sum_repeated(int threads, index_t rows, I base, const I* starts, I* columns, T* values, I* kept) {
  std::atomic<bool> any = false;
  run_team(threads, [&](int rank, int size) {
    const range part = split::rows_by_entries(starts, rows, size, rank);
    line_sorter<T, I> sorter;
    for (index_t row = part.start; row < part.end(); ++row) {
      const index_t first = starts[row] - base, length = starts[row + 1] - starts[row];
      I* const line = columns + first;
      T* const sums = values ? values + first : nullptr;
      sorter.sort(line, sums, length);
      index_t count = std::min<index_t>(length, 1);
      for (index_t i = 1; i < length; ++i) {
        if (line[i] == line[count - 1]) {
          if (sums) sums[count - 1] += sums[i];
          continue;
        }
        line[count] = line[i];
        if (sums) sums[count] = sums[i];
        ++count;
      }
      kept[row] = static_cast<I>(count);
      if (count < length) any.store(true, std::memory_order_relaxed);
    }
  });
  return any;
}

// Moves what is kept of each row next to the row before.
template <class T, class I>
void close_gaps(index_t rows, I base, I* starts, I* columns, T* values, const I* kept) {
  index_t end = 0;
  for (index_t row = 0; row < rows; ++row) {
    const index_t first = starts[row] - base;
    std::copy_n(columns + first, kept[row], columns + end);
    if (values) std::copy_n(values + first, kept[row], values + end);
    starts[row] = static_cast<I>(end) + base;
    end += kept[row];
  }
  starts[rows] = static_cast<I>(end) + base;
}

// Rows counted from `base`, into arrays for as many entries as there are coordinates. Each row has its entries in the order in
// which they came; or, when `summed`, sorted by column and with repeated ones added up in that order. An answer other than
// success means that nothing was written.
template <class T, class I>
int rows_from_coo(const coo_view<T, I>& source, I base, bool summed, I* starts, I* columns, T* values) {
  const int threads = threads_for_entries<T, I>(nuq_serv_get_max_threads(), 2 * source.entries, 1);
  const index_t segments = line_counters<I>::segments(threads, source.rows, source.entries);
  const auto counters = make_work<I>(segments * source.rows);
  if (!counters) return NUQ_SPARSE_NO_MEMORY;
  line_counters<I> rows(threads, segments, source.rows, counters.get());

  std::atomic<bool> valid = true;
  rows.count([&](long segment, const auto& send) {
    const range part = split::proportional(source.entries, segments, segment);
    for (index_t i = part.start; i < part.end(); ++i) {
      const index_t row = static_cast<index_t>(source.row_indices[i]) - source.base;
      if (row < 0 || row >= source.rows) return valid.store(false);
      send(row);
    }
  });
  if (!valid) return NUQ_SPARSE_INVALID;
  if (rows.arrange(base, starts) < 0) return NUQ_SPARSE_INTERNAL;

  const auto entries = [&](long segment, const auto& send) {
    const range part = split::proportional(source.entries, segments, segment);
    for (index_t i = part.start; i < part.end(); ++i) send(source.row_indices[i] - source.base, i);
  };
  const I shift = base - source.base;
  rows.fill(entries, [&](index_t place, index_t i) {
    columns[place] = source.column_indices[i] + shift;
    if (values) values[place] = source.values[i];
  });
  if (summed && sum_repeated(threads, source.rows, base, starts, columns, values, counters.get()))
    close_gaps(source.rows, base, starts, columns, values, counters.get());
  return NUQ_SPARSE_SUCCESS;
}

// The same into new arrays, sorted and summed. Without success there are none.
template <class T, class I>
int rows_from_coo(const coo_record<T, I>& source, storage_arrays<T, I>& result) {
  auto starts = make_work<I>(source.rows + std::int64_t{1});
  auto columns = make_work<I>(source.nonzeros);
  work_array<T> values;
  if (source.values) values = make_work<T>(source.nonzeros);
  if (!starts || !columns || (source.values && !values)) return NUQ_SPARSE_NO_MEMORY;
  const coo_view<T, I> entries{
      source.rows, source.nonzeros, source.base, source.row_indices.get(), source.column_indices.get(), source.values.get()};
  const int status = rows_from_coo(entries, source.base, true, starts.get(), columns.get(), values.get());
  if (status == NUQ_SPARSE_SUCCESS) result = {std::move(starts), {}, std::move(columns), std::move(values)};
  return status;
}

}  // namespace nuq
