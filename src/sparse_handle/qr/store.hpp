#pragma once

#include "sparse_handle/qr/record.hpp"

// Takes the results out of a factored front, whose memory serves the thread's next one.
namespace nuq {

// The rows that are left over, for the parent.
template <class T, class I>
void store_contribution(const qr_front<I>* front, T* cb_values, const T* values, const std::int64_t* cb_row_offset) {
  const std::int64_t ld = front->template leading_dimension<T>();
  for (I i = 0; i < front->contribution_rows(); ++i) {
    const T* const row = values + front->num_accepted + i;
    T* to = cb_values + cb_row_offset[front->row_labels[i]];
    for (I j = front->first_column_of(i); j < front->num_cols; ++j) *to++ = row[j * ld];
  }
}

// The rows of R and the reflectors. `first_column` is the number of the front's first pivot.
template <class T, class I>
void store_factor(const qr_front<I>* front, const T* values, I* row_position, I first_column) {
  const std::int64_t ld = front->template leading_dimension<T>(), columns = front->num_cols;
  I place = 0;
  for (I p = 0; p < front->num_pivots; ++p) {
    T* const r = front->template row_of_r<T>(p);
    if (front->pivot_rejected[p]) {  // its diagonal is there already
      std::fill(r + p + 1, r + columns, T{});
      continue;
    }
    for (I j = p; j < columns; ++j) r[j] = values[place + j * ld];
    row_position[front->row_sources[place++]] = first_column + p;
  }
  T* to = static_cast<T*>(front->v_values);
  front->for_each_reflector([&](I column, I row, I height) {
    const T* const v = values + row + column * ld;
    std::copy(v + 1, v + height, to + 1);  // its scalar is there already
    to += height;
  });
}

}  // namespace nuq
