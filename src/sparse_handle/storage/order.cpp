// Entries sorted by index within their lines.

#include <nuq/service.h>

#include <atomic>

#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/lines.hpp"
#include "sparse_handle/storage/services.hpp"
#include "sparse_handle/storage/sort_line.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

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

template <class T, class I>
void sort_lines(storage_record<T, I>& record) {
  const line_view<T, I> lines = view_of(record);
  const index_t elements = lines.block_elements();
  T* const carried[] = {record.values.get(), record.conjugated_values.get()};
  // Sorting reads an entry several times.
  run_team(threads_for(lines, 8 * (sizeof(I) + sizeof(T) * elements)), [&](int rank, int size) {
    const range part = lines.part(size, rank);
    line_sorter<I> sorter;
    for (index_t line = part.start; line < part.end(); ++line) {
      const index_t first = lines.first(line), length = lines.last(line) - first;
      I* const indices = record.indices.get() + first;
      const auto exchange = [&](index_t i, index_t j) {
        for (T* const values : carried)
          if (values)
            std::swap_ranges(values + (first + i) * elements, values + (first + i + 1) * elements,
                             values + (first + j) * elements);
      };
      if (!sorter.sort(indices, length, exchange)) sorter.sort_in_place(indices, length, exchange);
    }
  });
}

}  // namespace

template <class T, class I>
bool sort_if_required(typed_handle<T, I>& handle, storage_record<T, I>& record) {
  if (record.sorted) return true;
  if (!is_sorted(view_of(record))) {
    // Only the matrix itself can stand on the caller's arrays.
    if (!record.indices.is_owned() && own_arrays(handle) != NUQ_SPARSE_SUCCESS) return false;
    sort_lines(record);
  }
  return record.sorted = true;
}

#define NUQ_INSTANTIATE(p, T, w, I) template bool sort_if_required(typed_handle<T, I>&, storage_record<T, I>&);
NUQ_SPARSE_EACH_TYPE(NUQ_INSTANTIATE)

namespace {

// Moves the entries where they lie, in the caller's arrays too.
template <class T, class I>
int order(typed_handle<T, I>& handle) {
  if (handle.format == storage_format::coo) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  if (is_sorted(view_of(*handle.storage))) return NUQ_SPARSE_SUCCESS;
  sort_lines(*handle.storage);
  handle.drop_derived();
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int order_handle(sparse_matrix_handle<I>* handle) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  return matrix ? order(*matrix) : NUQ_SPARSE_INVALID;
}

template <class I>
int order_any_handle(sparse_matrix_handle<I>* handle) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [](auto& matrix) { return order(matrix); });
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(do_order, handle, order_handle)
NUQ_SPARSE_EXPORT_UNTYPED(order, handle, order_any_handle)
