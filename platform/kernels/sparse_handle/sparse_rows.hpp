#pragma once

#include <algorithm>

#include "platform/kernels/sparse/column_sorter.hpp"
#include "sparse_handle/storage/lines.hpp"

// Rows of products of sparse matrices. A marker for each column of the result tells where the row at hand has that column:
// places grow from row to row, so that markers of earlier rows need no clearing as long as a thread's rows ascend. They begin
// at -1.
namespace nuq::sparse_rows {

// Entries of one row of the left factor, which may be a row that has just been made.
template <class I>
struct left_row {
  index_t first, last;
  const I* columns;
  I base;
  index_t known = last;  // up to here columns may be read: those of the next row too, if they follow
};
template <class T, class I>
left_row<I> row_of(const line_view<T, I>& matrix, index_t row) {
  const index_t last = matrix.last(row);
  const bool follows = row + 1 < matrix.lines && matrix.first(row + 1) == last;
  return {matrix.first(row), last, matrix.indices, matrix.base, follows ? matrix.last(row + 1) : last};
}

template <class T, class I>
struct whole_lines {
  line_view<T, I> lines;

  index_t first(index_t line) const { return lines.first(line); }

  template <class F>
  [[gnu::always_inline]] void for_each_entry(index_t, index_t line, const F& f) const {
    for (index_t p = lines.first(line), end = lines.last(line); p < end; ++p)
      f(static_cast<index_t>(lines.indices[p]) - lines.base, p);
  }
};

// Only the columns from the result's row on. While rows ascend, what stands left of one at a line's start is never needed
// again. In a line without order others may follow: they are tested one by one.
template <class T, class I>
struct lines_from_diagonal {
  line_view<T, I> lines;
  I* passed;  // entries at each line's start

  index_t first(index_t line) const { return lines.first(line) + passed[line]; }

  template <class F>
  [[gnu::always_inline]] void for_each_entry(index_t row, index_t line, const F& f) const {
    const auto column = [&](index_t p) { return static_cast<index_t>(lines.indices[p]) - lines.base; };
    const index_t start = lines.first(line), end = lines.last(line);
    index_t p = start + passed[line];
    while (p < end && column(p) < row) ++p;
    passed[line] = static_cast<I>(p - start);
    for (; p < end; ++p)
      if (const index_t at = column(p); at >= row) f(at, p);
  }
};

// f(column, position in the left factor, position in the right one). Inlined, or f reads all that it has captured again for
// each product. Lines stand anywhere in memory, so that each is fetched a while before its turn.
template <class I, class Right, class Values, class F>
[[gnu::always_inline]] inline void for_each_product(index_t row, const left_row<I>& left, const Right& right,
                                                    const Values& values, const F& f) {
  constexpr index_t lead = 4;
  const auto line = [&](index_t i) { return static_cast<index_t>(left.columns[i]) - left.base; };
  for (index_t i = left.first; i < left.last; ++i) {
    if (i + lead < left.known) {
      const index_t next = right.first(line(i + lead));
      __builtin_prefetch(right.lines.indices + next);
      values.fetch(next);
    }
    right.for_each_entry(row, line(i), [&, i](index_t column, index_t j) { f(column, i, j); });
  }
}

// What happens to the values while places are found: nothing, a multiplication of numbers, or one of blocks.
struct no_values {
  void fetch(index_t) const {}
  void set(index_t, index_t, index_t) const {}
  void add(index_t, index_t, index_t) const {}
};
template <class T>
struct numbers {
  const T *a, *b;
  T* c;
  static constexpr index_t elements() { return 1; }
  void fetch(index_t j) const { __builtin_prefetch(b + j); }
  void clear(index_t place) const { c[place] = T{}; }
  void set(index_t place, index_t i, index_t j) const { c[place] = a[i] * b[j]; }
  void add(index_t place, index_t i, index_t j) const { c[place] += a[i] * b[j]; }
};

struct block_layouts {
  index_t order;
  bool a_by_columns, b_by_columns, c_by_columns;
};

template <class T>
void add_block_product(const block_layouts& l, const T* a, const T* b, T* c) {
  const index_t n = l.order;
  // Blocks by columns are their transposes by rows, and C' = B'A'.
  const bool a_turned = l.c_by_columns ? !l.b_by_columns : l.a_by_columns;
  const bool b_turned = l.c_by_columns ? !l.a_by_columns : l.b_by_columns;
  if (l.c_by_columns) std::swap(a, b);
  for (index_t i = 0; i < n; ++i)
    for (index_t k = 0; k < n; ++k) {
      const T factor = a_turned ? a[k * n + i] : a[i * n + k];
      const index_t start = b_turned ? k : k * n, step = b_turned ? n : 1;
      for (index_t j = 0; j < n; ++j) c[i * n + j] += factor * b[start + j * step];
    }
}

template <class T>
struct blocks {
  block_layouts layouts;
  const T *a, *b;
  T* c;
  index_t elements() const { return layouts.order * layouts.order; }
  void fetch(index_t j) const { __builtin_prefetch(b + j * elements()); }
  T* at(index_t place) const { return c + place * elements(); }
  void clear(index_t place) const { std::fill_n(at(place), elements(), T{}); }
  void set(index_t place, index_t i, index_t j) const {
    clear(place);
    add(place, i, j);
  }
  void add(index_t place, index_t i, index_t j) const {
    add_block_product(layouts, a + i * elements(), b + j * elements(), at(place));
  }
};

// The functions below take copies: what they write might otherwise be what their arguments refer to, and would be read again
// for each product.
template <class I, class Right>
index_t count_row(index_t row, left_row<I> left, Right right, I* marks) {
  index_t count = 0;
  const I mark = static_cast<I>(row);
  for_each_product(row, left, right, no_values{}, [&](index_t column, index_t, index_t) {
    if (marks[column] == mark) return;
    marks[column] = mark;
    ++count;
  });
  return count;
}

// Columns from 0 in the order in which they are met, from place `start` on. Answers where the row ends.
template <class I, class Right, class Values>
index_t gather_row(index_t row, left_row<I> left, Right right, I* marks, index_t start, I* columns, Values values) {
  index_t end = start;
  for_each_product(row, left, right, values, [&](index_t column, index_t i, index_t j) {
    const index_t place = marks[column];
    if (place >= start) return values.add(place, i, j);
    marks[column] = static_cast<I>(end);
    columns[end] = static_cast<I>(column);
    values.set(end++, i, j);
  });
  return end;
}

// Into the columns that are there already. Products for which there is none are left out.
template <class I, class Right, class Values>
void fill_values(index_t row, left_row<I> left, Right right, I* marks, index_t start, index_t end, const I* columns, I base,
                 Values values) {
  for (index_t place = start; place < end; ++place) {
    marks[columns[place] - base] = static_cast<I>(place);
    values.clear(place);
  }
  for_each_product(row, left, right, values, [&](index_t column, index_t i, index_t j) {
    if (const index_t place = marks[column]; place >= start) values.add(place, i, j);
  });
}

// What the rows of one call use after each other.
template <class T, class I>
class row_scratch {
 public:
  sparse::column_sorter<I> sorter;

  // Room for a row's sums, or null.
  T* sums(index_t count) {
    if (count <= capacity_) return sums_.get();
    sums_ = make_work<T>(2 * count);
    capacity_ = sums_ ? 2 * count : 0;
    return sums_.get();
  }

 private:
  work_array<T> sums_;
  index_t capacity_ = 0;
};

// Columns and values of a new row, by columns. Answers where it ends. The sums stand in the order in which their columns were
// met, until that of all columns is known; without room to move them the products are formed once more.
template <class T, class I, class Right, class Values>
index_t make_row(index_t row, const left_row<I>& left, const Right& right, I* marks, index_t start, I* columns,
                 const Values& values, row_scratch<T, I>& room) {
  const index_t end = gather_row(row, left, right, marks, start, columns, values), elements = values.elements();
  room.sorter.sort(columns + start, end - start);
  T* const sums = room.sums((end - start) * elements);
  if (!sums) {
    fill_values(row, left, right, marks, start, end, columns, I{0}, values);
    return end;
  }
  std::copy_n(values.c + start * elements, (end - start) * elements, sums);
  for (index_t place = start; place < end; ++place)
    std::copy_n(sums + (marks[columns[place]] - start) * elements, elements, values.c + place * elements);
  return end;
}

}  // namespace nuq::sparse_rows
