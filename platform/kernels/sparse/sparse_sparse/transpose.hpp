#pragma once

#include "platform/kernels/sparse/sparse_sparse/rows.hpp"

// The rows of a transposed matrix, by counting: each has its columns in order.
namespace nuq::sparse {

// `base` is that of the columns and of the new rows' numbers; `starts` counts from `new_base`.
template <class T, class I, class Convert>
void transpose_rows(index_t rows, index_t columns, const rows_of<T, I>& a, index_t base, T* values, I* row_numbers, I* starts,
                    index_t new_base, const Convert& convert) {
  const index_t shift = a.starts[0];
  std::fill_n(starts, columns + 1, I(0));
  const index_t entries = a.starts[rows] - shift;
  for (index_t i = 0; i < entries; ++i) ++starts[a.columns[i] - base + 1];
  for (index_t c = 0; c < columns; ++c) starts[c + 1] += starts[c];
  I* const next = starts - base;
  for (index_t row = 0; row < rows; ++row) {
    const I number = static_cast<I>(row + new_base);
    for (index_t i = a.starts[row] - shift, end = a.starts[row + 1] - shift; i < end; ++i) {
      const I place = next[a.columns[i]]++;
      row_numbers[place] = number;
      if (values) values[place] = convert(a.values[i]);
    }
  }
  // Each start has moved to the next one's place.
  std::copy_backward(starts, starts + columns, starts + columns + 1);
  starts[0] = 0;
  for (index_t c = 0; c <= columns; ++c) starts[c] += static_cast<I>(new_base);
}

// A transposed, or also conjugated, copy with arrays of its own. Whoever only counts needs no values.
template <class T, class I>
class transposed_rows {
 public:
  transposed_rows(index_t rows, index_t columns, const rows_of<T, I>& a, bool conjugated, bool has_values)
      : has_values_(has_values) {
    const index_t entries = a.starts[rows] - 1;
    if (has_values) values_ = make_work<T>(entries);
    columns_ = make_work<I>(entries);
    starts_ = make_work<I>(columns + 1);
    if (!*this) return;
    transpose_rows(rows, columns, a, 1, values_.get(), columns_.get(), starts_.get(), 1,
                   [=](T value) { return conjugated ? conjugate(value) : value; });
  }
  explicit operator bool() const { return (values_ || !has_values_) && columns_ && starts_; }
  rows_of<T, I> get() const { return {values_.get(), columns_.get(), starts_.get()}; }

 private:
  bool has_values_;
  work_array<T> values_;
  work_array<I> columns_, starts_;
};

}  // namespace nuq::sparse
