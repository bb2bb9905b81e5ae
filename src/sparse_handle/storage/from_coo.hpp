#pragma once

#include <nuq/service.h>

#include <atomic>

#include "sparse_blas/span_of_indices.hpp"
#include "sparse_handle/storage/count_and_fill.hpp"
#include "sparse_handle/storage/rising.hpp"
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
    if (are_rising(line_view<T, I>{rows, 0, base, 1, starts, starts + 1, columns, values}, part)) {
      for (index_t row = part.start; row < part.end(); ++row) kept[row] = starts[row + 1] - starts[row];
      return;
    }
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

// Whether the coordinates stand as rows would have them: row by row, with rising columns. The rows exist then.
template <class T, class I>
bool is_by_rows(int threads, const coo_view<T, I>& source) {
  const I *const rows = source.row_indices, *const columns = source.column_indices;
  if (source.entries < 1) return true;
  if (source.entries > std::numeric_limits<I>::max() - 1) return false;  // the last start may count from 1
  if (rows[0] < source.base || rows[source.entries - 1] - source.base >= source.rows) return false;
  std::atomic<bool> rises = true;
  run_team(threads, [&](int rank, int size) {
    constexpr index_t at_once = 1024;
    const range part = split::proportional(source.entries - 1, size, rank);
    for (index_t start = part.start; start < part.end() && rises.load(std::memory_order_relaxed); start += at_once) {
      const range some = clipped(start, at_once, part.end());
      I falls = 0;
      for (index_t i = some.start; i < some.end(); ++i)
        falls |= (rows[i + 1] < rows[i]) | ((rows[i + 1] == rows[i]) & (columns[i + 1] <= columns[i]));
      if (falls) rises.store(false, std::memory_order_relaxed);
    }
  });
  return rises;
}

// Such coordinates only lose their rows.
template <class T, class I>
void copy_rows(int threads, const coo_view<T, I>& source, I base, I* starts, I* columns, T* values) {
  const I* const rows = source.row_indices;
  run_team(threads, [&](int rank, int size) {
    const range part = split::proportional(source.entries, size, rank);
    for (index_t i = part.start; i < part.end(); ++i) {
      // The first entry of a row begins it, and the empty ones before it.
      const index_t row = rows[i] - source.base;
      for (index_t r = i > 0 ? rows[i - 1] - source.base + 1 : 0; r <= row; ++r) starts[r] = static_cast<I>(i) + base;
    }
    for (index_t i = part.start; i < part.end(); ++i) columns[i] = source.column_indices[i] + (base - source.base);
    if (values) std::copy_n(source.values + part.start, part.length, values + part.start);
  });
  const index_t last = source.entries > 0 ? rows[source.entries - 1] - source.base : -1;
  std::fill(starts + last + 1, starts + source.rows + 1, static_cast<I>(source.entries) + base);
}

template <class T, class I>
int rows_from_coo(const coo_view<T, I>& source, I base, bool summed, I* starts, I* columns, T* values);

// Entries that are sorted by column first stand in order when they have gone to their rows: that takes less time than sorting
// each row, unless there are few entries or hardly two in a row. `counters` has room for `segments` times the rows. False if it
// doesn't pay, or memory is short.
template <class T, class I>
bool fill_by_columns(int threads, const coo_view<T, I>& source, I base, index_t segments, I* counters, I* starts, I* columns,
                     T* values) {
  constexpr index_t few = 500;
  if (source.entries < std::max(few, 2 * source.rows)) return false;
  const index_t most_columns = 4 * source.entries;
  const auto span_of = [&](const I* indices) {
    return widened(index_span<I>{indices[0], indices[0]}, indices, source.entries);
  };
  const index_span<I> all_rows = span_of(source.row_indices), all_columns = span_of(source.column_indices);
  if (std::min(all_rows.lowest, all_columns.lowest) < source.base || index_t{all_rows.highest} - source.base >= source.rows ||
      index_t{all_columns.highest} - source.base >= most_columns)
    return false;

  const index_t width = index_t{all_columns.highest} - source.base + 1;
  const auto column_starts = make_work<I>(width + 1), rows = make_work<I>(source.entries);
  const auto by_column = make_work<T>(values ? source.entries : 0);
  if (!column_starts || !rows || !by_column) return false;
  T* const moved = values ? by_column.get() : nullptr;
  const coo_view<T, I> turned{width, source.entries, source.base, source.column_indices, source.row_indices, source.values};
  if (rows_from_coo(turned, base, false, column_starts.get(), rows.get(), moved) != NUQ_SPARSE_SUCCESS) return false;
  transpose_lines<T, I>({width, source.rows, base, 1, column_starts.get(), column_starts.get() + 1, rows.get(), moved}, false,
                        threads, segments, counters, starts, columns, values);
  return true;
}

// Rows counted from `base`, into arrays for as many entries as there are coordinates. Each row has its entries in the order in
// which they came; or, when `summed`, sorted by column and with repeated ones added up in that order. An answer other than
// success means that nothing was written.
template <class T, class I>
int rows_from_coo(const coo_view<T, I>& source, I base, bool summed, I* starts, I* columns, T* values) {
  const int copying = threads_for_entries<T, I>(nuq_serv_get_max_threads(), 2 * source.entries, 1);
  if (summed && is_by_rows(copying, source)) {
    copy_rows(copying, source, base, starts, columns, values);
    return NUQ_SPARSE_SUCCESS;
  }
  const int threads = threads_for_scattering<T, I>(source.entries, 1);
  const index_t segments = line_counters<I>::segments(threads, source.rows, source.entries);
  const auto counters = make_work<I>(segments * source.rows);
  if (!counters) return NUQ_SPARSE_NO_MEMORY;
  const auto add_repeated = [&] {
    if (sum_repeated(threads, source.rows, base, starts, columns, values, counters.get()))
      close_gaps(source.rows, base, starts, columns, values, counters.get());
    return NUQ_SPARSE_SUCCESS;
  };
  if (summed && fill_by_columns(threads, source, base, segments, counters.get(), starts, columns, values))
    return add_repeated();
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
  return summed ? add_repeated() : NUQ_SPARSE_SUCCESS;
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
