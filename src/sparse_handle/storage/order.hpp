#pragma once

#include <nuq/service.h>

#include <atomic>

#include "sparse_blas/span_of_indices.hpp"
#include "sparse_handle/storage/packed_copy.hpp"
#include "sparse_handle/storage/sort_line.hpp"
#include "sparse_handle/storage/transpose.hpp"

// Entries sorted by index within their lines.
namespace nuq {

template <class T, class I>
int threads_for(const line_view<T, I>& lines, index_t bytes_an_entry) {
  return paying_threads(nuq_serv_get_max_threads(), 0, static_cast<double>(lines.entries() * bytes_an_entry));
}

template <class T, class I>
bool is_sorted(const line_view<T, I>& lines) {
  std::atomic<bool> sorted = true;
  run_team(threads_for(lines, sizeof(I)), [&](int rank, int size) {
    const range part = lines.part(size, rank);
    for (index_t line = part.start; line < part.end() && sorted.load(std::memory_order_relaxed); ++line)
      if (!std::is_sorted(lines.indices + lines.first(line), lines.indices + lines.last(line))) sorted = false;
  });
  return sorted;
}

// A transpose has sorted lines, and so has its own transpose. In the nearer caches that takes half the time of sorting each
// line. False for other matrices, or if memory is short.
template <class T, class I>
bool sort_by_transposing(storage_record<T, I>& record) {
  constexpr double near_bytes = 4e6;
  const line_view<T, I> lines = view_of(record);
  const index_t entries = lines.entries();
  if (entries < 1 || !record.is_packed() || lines.block_size > 1 || std::max(lines.lines, lines.width) > entries ||
      static_cast<double>(entries) * (sizeof(I) + sizeof(T)) > near_bytes)
    return false;
  const I* const indices = lines.indices + lines.first(0);
  const index_span<I> span = widened(index_span<I>{indices[0], indices[0]}, indices, entries);
  if (span.lowest < lines.base || index_t{span.highest} - lines.base >= lines.width) return false;

  const auto counters = make_work<I>(lines.lines), starts = make_work<I>(lines.lines + 1);
  const record_ptr<storage_record<T, I>> transposed = counters && starts ? transposed_copy(record, false) : nullptr;
  if (!transposed) return false;
  transpose_lines(view_of(*transposed), false, 1, 1, counters.get(), starts.get(), record.indices.get() + lines.first(0),
                  record.values ? record.values.get() + lines.first(0) : nullptr);
  return true;
}

template <class T, class I>
void sort_lines(storage_record<T, I>& record) {
  const line_view<T, I> lines = view_of(record);
  const index_t elements = lines.block_elements();
  const int threads = threads_for(lines, 8 * (sizeof(I) + sizeof(T) * elements));  // sorting reads an entry several times
  if (threads < 2 && sort_by_transposing(record)) return;
  T* const values = record.values.get();
  run_team(threads, [&](int rank, int size) {
    const range part = lines.part(size, rank);
    line_sorter<T, I> sorter;
    for (index_t line = part.start; line < part.end(); ++line) {
      const index_t first = lines.first(line);
      sorter.sort(record.indices.get() + first, values ? values + first * elements : nullptr, lines.last(line) - first,
                  elements);
    }
  });
}

// Sorts the lines of a matrix by index unless they are sorted, as every analysis of triangles needs them. Entries never move in
// the arrays that callers know, who may change them and bring new values in their order: without memory for a copy of those the
// matrix stays as it is, and the answer is false.
template <class T, class I>
bool sort_if_required(typed_handle<T, I>& matrix) {
  storage_record<T, I>& record = *matrix.storage;
  if (record.sorted) return true;
  if (!is_sorted(view_of(record))) {
    storage_arrays<T, I>& arrays = record;
    storage_arrays<T, I> copy = packed_copy(view_of(record));
    if (!copy.starts) return false;
    matrix.drop_derived(matrix_change::places);
    record.replaced = std::move(arrays);
    arrays = std::move(copy);
    sort_lines(record);
  }
  return record.sorted = true;
}

}  // namespace nuq
