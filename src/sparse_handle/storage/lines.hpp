#pragma once

#include "sparse_blas/split.hpp"
#include "sparse_handle/records.hpp"

namespace nuq {

// Compressed arrays as a reader sees them, whoever keeps them. A line whose end lies before its start is empty.
template <class T, class I>
struct line_view {
  index_t lines, width;  // indices count up to `width`
  I base;
  index_t block_size;
  const I *starts, *ends, *indices;
  const T* values;

  index_t block_elements() const { return block_size * block_size; }
  index_t first(index_t line) const { return static_cast<index_t>(starts[line]) - base; }
  index_t last(index_t line) const { return static_cast<index_t>(std::max(starts[line], ends[line])) - base; }
  index_t entries() const {
    if (lines < 1) return 0;
    if (split::one_pointer(starts, ends)) return last(lines - 1) - first(0);
    index_t sum = 0;
    for (index_t i = 0; i < lines; ++i) sum += last(i) - first(i);
    return sum;
  }
  // Lines with equal numbers of entries. Separate ends allow lines in any order, so that no search finds the cuts.
  range part(index_t parts, index_t part) const {
    return split::one_pointer(starts, ends) ? split::rows_by_entries(starts, lines, parts, part)
                                            : split::proportional(lines, parts, part);
  }
  // f(line, index, position), both counted from 0. The base is a copy: f may write integers, and for all the compiler knows,
  // this one.
  template <class F>
  void for_each_entry(range some, const F& f) const {
    const I from = base;
    for (index_t line = some.start; line < some.end(); ++line)
      for (index_t p = first(line), end = last(line); p < end; ++p) f(line, static_cast<index_t>(indices[p]) - from, p);
  }
};

template <class T, class I>
line_view<T, I> view_of(const storage_shape<I>& shape, const storage_arrays<T, I>& arrays) {
  return {shape.lines(),       shape.width(), shape.base,           shape.block_size,
          arrays.starts.get(), arrays.ends(), arrays.indices.get(), arrays.values.get()};
}
template <class T, class I>
line_view<T, I> view_of(const storage_record<T, I>& record) {
  return view_of<T, I>(record, record);
}

}  // namespace nuq
