#pragma once

#include <nuq/service.h>

#include <atomic>

#include "sparse_handle/storage/packed_copy.hpp"
#include "sparse_handle/storage/sort_line.hpp"
#include "sparse_handle/storage/sort_stretch.hpp"
#include "sparse_handle/storage/transpose.hpp"

// Entries sorted by index within their lines.
namespace nuq {

template <class T, class I>
int threads_for(const line_view<T, I>& lines, index_t bytes_an_entry) {
  return paying_threads(nuq_serv_get_max_threads(), 0, static_cast<double>(lines.entries() * bytes_an_entry));
}

// Whether none of these lines falls: an index may come twice.
template <class T, class I>
bool are_sorted(const line_view<T, I>& lines, range some) {
  for (index_t line = some.start; line < some.end(); ++line)
    if (!std::is_sorted(lines.indices + lines.first(line), lines.indices + lines.last(line))) return false;
  return true;
}

template <class T, class I>
bool is_sorted(const line_view<T, I>& lines) {
  std::atomic<bool> sorted = true;
  run_team(threads_for(lines, sizeof(I)), [&](int rank, int size) {
    for_each_block(lines.part(size, rank), 64, false, [&](range some) {
      if (sorted.load(std::memory_order_relaxed) && !are_sorted(lines, some)) sorted = false;
    });
  });
  return sorted;
}

template <class T, class I>
void sort_lines(storage_record<T, I>& record) {
  const line_view<T, I> lines = view_of(record);
  const index_t elements = lines.block_elements();
  const int threads = threads_for(lines, 8 * (sizeof(I) + sizeof(T) * elements));  // sorting reads an entry several times
  const bool by_stretches = record.is_packed() && elements == 1;
  I* const indices = record.indices.get();
  T* const values = record.values.get();
  run_team(threads, [&](int rank, int size) {
    const range part = lines.part(size, rank);
    stretch_sorter<T, I> stretches;
    line_sorter<T, I> sorter;
    for (range some{part.start, 0}; some.start < part.end(); some.start = some.end()) {
      some = by_stretches ? stretches.stretch(lines.starts, {some.start, part.end() - some.start}) : part;
      if (are_sorted(lines, some)) continue;
      if (by_stretches && stretches.sort(lines.starts, some, lines.base, indices, values)) continue;
      for (index_t line = some.start; line < some.end(); ++line) {
        const index_t first = lines.first(line);
        sorter.sort(indices + first, values ? values + first * elements : nullptr, lines.last(line) - first, elements);
      }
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
