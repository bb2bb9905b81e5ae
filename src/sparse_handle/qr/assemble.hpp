#pragma once

#include "sparse_handle/qr/record.hpp"

namespace nuq {

// Puts a front together: its rows of A and what its children left over, sorted by their first columns. room() gives
// the place for it once its size is known, or null. `local_column` has an element for each column of R, `places` one for each
// of a front. Answers how many entries of A it has taken: those that the analysis hasn't seen there have no place in the front.
template <class T, class I, class Room>
std::int64_t assemble(const sparse_qr_record<T, I>& qr, I number, const T* cb_values, I* local_column, I* places,
                      const Room& room) {
  qr_front<I>& front = qr.fronts[number];
  const line_view<float, I> rows = qr.rows();
  I* const next = front.staircase;  // first how many rows begin in each column, then the place of the next one

  for (I j = 0; j < front.num_cols; ++j) {
    local_column[front.cols[j]] = j;
    next[j] = j < front.num_pivots ? static_cast<I>(qr.rows_from(front.cols[j], front.cols[j] + 1).length) : 0;
  }
  const auto for_each_child = [&](const auto& visit) {
    for (I c = 0; c < front.num_children; ++c) visit(qr.fronts[front.children[c]]);
  };
  for_each_child([&](const qr_front<I>& child) {
    const I count = child.contribution_rows();
    if (count == 0) return;
    if (!child.is_tall()) {
      next[local_column[child.cols[child.num_pivots]]] += count;
    } else {
      for (I i = 0; i < count; ++i) ++next[local_column[child.cols[child.num_pivots + i]]];
    }
  });
  I end = 0;
  for (I j = 0; j < front.num_cols; ++j) end += std::exchange(next[j], end);
  front.num_rows = end;

  T* const values = room();
  if (!values) return 0;
  const std::int64_t ld = front.template leading_dimension<T>();
  std::fill_n(values, ld * front.num_cols, T{});
  std::int64_t taken = 0;
  for (I j = 0; j < front.num_pivots; ++j) {
    const range own = qr.rows_from(front.cols[j], front.cols[j] + 1);
    for (index_t i = own.start; i < own.end(); ++i) {
      const I row = qr.row_order[i], place = next[j]++;
      front.row_sources[place] = row;
      // Repeated entries are summands, as everywhere behind handles.
      rows.for_each_entry({row, 1}, [&](index_t, index_t column, index_t position) {
        const I wanted = qr.col_position[column];
        const I local = wanted < qr.factored_cols() ? local_column[wanted] : I{-1};
        if (local < j || local >= front.num_cols || front.cols[local] != wanted) return;
        values[place + ld * local] += qr.values[position];
        ++taken;
      });
    }
  }
  for_each_child([&](const qr_front<I>& child) {
    for (I j = child.num_pivots; j < child.num_cols; ++j) places[j] = local_column[child.cols[j]];
    for (I i = 0; i < child.contribution_rows(); ++i) {
      const I first = child.first_column_of(i), place = next[places[first]]++;
      front.row_sources[place] = child.row_sources[child.num_accepted + i];
      const T* from = cb_values + qr.cb_row_offset[child.row_labels[i]];
      for (I j = first; j < child.num_cols; ++j) values[place + ld * places[j]] = *from++;
    }
  });
  return taken;
}

}  // namespace nuq
