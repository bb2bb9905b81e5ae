/*
 * Makes the rows of a sparse sum for whichever stage is asked. add_rows hands make_rows two
 * callbacks into one merged_rows, and both run the same merge, so a count and a later fill agree
 * on the number of entries. Input rows may be unordered; the merge then works on sorted copies.
 */
#pragma once

#include <vector>

#include "platform/kernels/sparse/sparse_sparse/row_order.hpp"

// Rows of A + beta B, by merging two rows in order. Repeated columns add up. They are counted without a look at values.
namespace nuq::sparse {

template <class T, class I>
class merged_rows {
 public:
  merged_rows(const rows_of<T, I>& a, T beta, const rows_of<T, I>& b) : a_(a), b_(b), beta_(beta) {}

  index_t measure(index_t row) {
    index_t count = 0;
    merge<false>(row, [&](I, T) { ++count; });
    return count;
  }
  void write(index_t row, T* values, I* columns) {
    merge<true>(row, [&](I column, T value) { *columns++ = column, *values++ = value; });
  }

 private:
  struct one_row {
    const I *column, *end;
    const T* value;
  };
  // The row itself, or a copy in order.
  template <bool has_values>
  static one_row in_order(const rows_of<T, I>& m, index_t row, std::vector<I>& columns, std::vector<T>& values) {
    // The result may point into the vectors passed in, so it holds only until they are used again.
    // That is why A and B have separate ones.
    const I *const first = m.columns + m.begin(row), *const last = m.columns + m.end(row);
    if (std::is_sorted(first, last)) return {first, last, has_values ? m.values + m.begin(row) : nullptr};
    columns.assign(first, last);
    if constexpr (!has_values) {
      std::sort(columns.begin(), columns.end());
      return {columns.data(), columns.data() + columns.size(), nullptr};
    }
    values.assign(m.values + m.begin(row), m.values + m.end(row));
    order_entries(static_cast<index_t>(columns.size()), columns.data(), values.data());
    return {columns.data(), columns.data() + columns.size(), values.data()};
  }

  template <bool has_values, class Put>
  void merge(index_t row, const Put& put) {
    one_row a = in_order<has_values>(a_, row, a_columns_, a_values_), b = in_order<has_values>(b_, row, b_columns_, b_values_);
    while (a.column < a.end || b.column < b.end) {
      // The smaller of the two next columns, with either row possibly at its end: 1, 4 and 1, 3
      // give 1, 3, 4.
      const I column = b.column == b.end || (a.column < a.end && *a.column < *b.column) ? *a.column : *b.column;
      // Terms that cancel still leave an entry with value zero, because counting could not have
      // known.
      T sum{};
      for (; a.column < a.end && *a.column == column; ++a.column)
        if constexpr (has_values) sum += *a.value++;
      for (; b.column < b.end && *b.column == column; ++b.column)
        if constexpr (has_values) sum += beta_ * *b.value++;
      put(column, sum);
    }
  }

  const rows_of<T, I> a_, b_;
  const T beta_;
  std::vector<I> a_columns_, b_columns_;
  std::vector<T> a_values_, b_values_;
};

template <class T, class I>
void add_rows(stage s, index_t first, index_t last, const rows_of<T, I>& a, T beta, const rows_of<T, I>& b,
              const new_rows<T, I>& c, I* status) try {
  merged_rows<T, I> sum(a, beta, b);
  make_rows(
      s, first, last, c, status, [&](index_t row) { return sum.measure(row); },
      [&](index_t row, T* values, I* columns) { sum.write(row, values, columns); });
} catch (const std::bad_alloc&) {
  // The vectors for sorted copies can throw; rows stored before that stay in C.
  report(status, no_memory);
}

}  // namespace nuq::sparse
