/*
 * Sorts a row's columns and values together: rows in order are left alone, long ones go through a
 * sorted copy, and the rest are sorted by insertion.
 */
#pragma once

#include "platform/kernels/sparse/sparse_sparse/rows.hpp"

namespace nuq::sparse {

// Orders entries by column; equal ones keep their order. Without memory it goes slowly, in place.
template <class T, class I>
void order_entries(index_t count, I* columns, T* values) {
  if (std::is_sorted(columns, columns + count)) return;
  constexpr index_t few = 24;
  struct entry {
    I column, place;
    T value;
  };
  work_array<entry> entries;
  if (count > few) entries = make_work<entry>(count);
  if (entries) {
    for (index_t i = 0; i < count; ++i) entries[i] = {columns[i], static_cast<I>(i), values[i]};
    // std::sort may swap equal elements, so the original place decides between entries of the same
    // column.
    std::sort(entries.get(), entries.get() + count, [](const entry& a, const entry& b) {
      return a.column < b.column || (a.column == b.column && a.place < b.place);
    });
    for (index_t i = 0; i < count; ++i) columns[i] = entries[i].column, values[i] = entries[i].value;
    return;
  }
  for (index_t i = 1; i < count; ++i) {
    const I column = columns[i];
    const T value = values[i];
    index_t j = i;
    // The strict comparison stops at an equal column, which keeps repeated entries in their order.
    for (; j > 0 && columns[j - 1] > column; --j) columns[j] = columns[j - 1], values[j] = values[j - 1];
    columns[j] = column;
    values[j] = value;
  }
}

}  // namespace nuq::sparse
