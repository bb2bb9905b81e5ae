#pragma once

#include <algorithm>
#include <limits>

#include "blas/times.hpp"
#include "platform/kernels/sparse/column_sorter.hpp"
#include "sparse_blas/frequent_places.hpp"
#include "sparse_handle/storage/lines.hpp"

// Rows of products of sparse matrices. A marker for each column of the result tells which row met it last, or where the row at
// hand has it: places grow from row to row, so that those of earlier rows need no clearing. The markers are the caller's. They
// are negative at first, and a call that others rely on leaves them so.
namespace nuq::sparse_rows {

struct column_span {
  index_t first = std::numeric_limits<index_t>::max(), last = -1;

  void add(index_t column) {
    first = std::min(first, column);
    last = std::max(last, column);
  }
};

// Puts `free` into the markers of all columns that a call has met. Where they are few and lie far apart, again(clear) calls
// clear(column) for each of them.
template <class I, class Again>
void release(I* marks, I free, const column_span& met, index_t entries, const Again& again) {
  constexpr index_t columns_an_entry = 16;  // that are cleared in the time in which one is found again
  if (met.last - met.first > columns_an_entry * entries)
    again([=](index_t column) { marks[column] = free; });
  else if (met.first <= met.last)
    std::fill(marks + met.first, marks + met.last + 1, free);
}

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
auto rows_of(const line_view<T, I>& matrix) {
  return [&matrix](index_t row) { return row_of(matrix, row); };
}

template <class T, class I>
struct whole_lines {
  line_view<T, I> lines;

  index_t first(index_t line) const { return lines.first(line); }
  index_t length(index_t line) const { return lines.last(line) - lines.first(line); }

  template <class F>
  [[gnu::always_inline]] void for_each_entry(index_t, index_t line, const F& f) const {
    for (index_t p = lines.first(line), end = lines.last(line); p < end; ++p)
      f(static_cast<index_t>(lines.indices[p]) - lines.base, p);
  }
};

// Only the columns from the result's row on. While a thread's rows ascend, what stands left of one at a line's start is never
// needed again. In a line without order others may follow: they are tested one by one.
template <class T, class I>
struct lines_from_diagonal {
  line_view<T, I> lines;
  I* passed;  // entries at each line's start

  index_t first(index_t line) const { return lines.first(line) + passed[line]; }
  index_t length(index_t line) const { return lines.last(line) - first(line); }

  template <class F>
  [[gnu::always_inline]] void for_each_entry(index_t row, index_t line, const F& f) const {
    for (index_t p = pass(row, line), end = lines.last(line); p < end; ++p)
      if (const index_t at = column(p); at >= row) [[likely]]
        f(at, p);
  }

 private:
  index_t column(index_t p) const { return static_cast<index_t>(lines.indices[p]) - lines.base; }

  // Answers where the line's first wanted entry stands.
  index_t pass(index_t row, index_t line) const {
    const index_t start = lines.first(line), end = lines.last(line);
    index_t p = start + passed[line];
    while (p < end && column(p) < row) ++p;
    passed[line] = static_cast<I>(p - start);
    return p;
  }
};

// f(column, what multiplies by the left factor's entry, position in the right factor). Inlined, or f reads all that it has
// captured again for each product. Lines stand anywhere in memory, so that each is fetched a while before its turn.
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
    const auto entry = values.entry(i);
    right.for_each_entry(row, line(i), [&](index_t column, index_t j) { f(column, entry, j); });
  }
}

// What happens to the values while places are found: nothing, a multiplication of numbers, or one of blocks. An entry of the
// left factor multiplies all of a line: it is read once, though sums are written in between.
struct no_values {
  void fetch(index_t) const {}
  no_values entry(index_t) const { return {}; }
  void set(index_t, index_t) const {}
  void add(index_t, index_t) const {}
};
template <class T>
struct numbers {
  const T *a, *b;
  T* c;
  static constexpr index_t elements() { return 1; }
  void fetch(index_t j) const { __builtin_prefetch(b + j); }
  void clear(index_t place) const { c[place] = T{}; }

  struct factor {
    T a;
    const T* b;
    T* c;
    void set(index_t place, index_t j) const { c[place] = times(a, b[j]); }
    void add(index_t place, index_t j) const { c[place] += times(a, b[j]); }
  };
  factor entry(index_t i) const { return {a[i], b, c}; }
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
      for (index_t j = 0; j < n; ++j) c[i * n + j] += times(factor, b[start + j * step]);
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

  struct factor {
    const blocks& all;
    const T* a;
    void set(index_t place, index_t j) const {
      all.clear(place);
      add(place, j);
    }
    void add(index_t place, index_t j) const { add_block_product(all.layouts, a, all.b + j * all.elements(), all.at(place)); }
  };
  factor entry(index_t i) const { return {*this, a + i * elements()}; }
};

// Tells the columns of the line that an entry of the left factor leads to. A long one says nothing about the others.
template <class I, class Right>
auto columns_met(index_t row, const I* left_columns, I base, const Right& right) {
  return [=, &right](index_t i, const auto& note) {
    const index_t line = static_cast<index_t>(left_columns[i]) - base;
    if (right.length(line) <= long_line) right.for_each_entry(row, line, [&](index_t column, index_t) { note(column); });
  };
}

// The functions below take copies: what they write might otherwise be what their arguments refer to, and would be read again
// for each product.
// found(column) for each column that the row has.
template <class I, class Right, class Found>
index_t count_row(index_t row, left_row<I> left, Right right, I* marks, const Found& found) {
  index_t count = 0;
  const I mark = static_cast<I>(row);
  for_each_product(row, left, right, no_values{}, [&](index_t column, no_values, index_t) {
    if (marks[column] == mark) return;
    marks[column] = mark;
    found(column);
    ++count;
  });
  return count;
}

// What a row of products costs.
template <class I, class Right>
std::int64_t products_of(const left_row<I>& left, const Right& right) {
  std::int64_t sum = 0;
  for (index_t i = left.first; i < left.last; ++i) sum += right.length(static_cast<index_t>(left.columns[i]) - left.base);
  return sum;
}

// The lowest and the highest column in some lines.
template <class T, class I>
column_span columns_in(const line_view<T, I>& matrix, index_t first_line, index_t last_line) {
  I lowest = std::numeric_limits<I>::max(), highest = -1;
  const auto look = [&](index_t first, index_t last) {
    for (index_t p = first; p < last; ++p) {
      lowest = std::min(lowest, matrix.indices[p]);
      highest = std::max(highest, matrix.indices[p]);
    }
  };
  if (first_line < last_line && split::one_pointer(matrix.starts, matrix.ends))
    look(matrix.first(first_line), matrix.last(last_line - 1));
  else
    for (index_t line = first_line; line < last_line; ++line) look(matrix.first(line), matrix.last(line));
  return highest < 0 ? column_span{} : column_span{index_t{lowest} - matrix.base, index_t{highest} - matrix.base};
}

// add(part) for slices of a left row that is so long that some places may get a long sum.
template <class I, class Right, class Values, class Add>
void add_in_slices(index_t row, const left_row<I>& left, const Right& right, const I* marks, index_t start,
                   const Values& values, const Add& add) {
  const range entries{left.first, left.last - left.first};
  const frequent_places often(entries, columns_met(row, left.columns, left.base, right));
  nuq::add_in_slices<std::remove_cvref_t<decltype(*values.c)>>(
      entries, often, values.elements(),
      [&](range part) { add(left_row<I>{part.start, part.end(), left.columns, left.base, left.known}); },
      [&](index_t column, index_t element) {
        const index_t place = marks[column];
        return place < start ? nullptr : values.c + place * values.elements() + element;
      });
}

// Columns from 0 in the order in which they are met, from place `start` on. Answers where the row ends, which has places up to
// `end` already.
template <class I, class Right, class Values>
index_t gather_part(index_t row, left_row<I> left, Right right, I* marks, index_t start, index_t end, I* columns,
                    Values values) {
  for_each_product(row, left, right, values, [&](index_t column, const auto& entry, index_t j) {
    const index_t place = marks[column];
    if (place >= start) return entry.add(place, j);
    marks[column] = static_cast<I>(end);
    columns[end] = static_cast<I>(column);
    entry.set(end++, j);
  });
  return end;
}

template <class I, class Right, class Values>
[[gnu::noinline]] index_t gather_long_row(index_t row, left_row<I> left, Right right, I* marks, index_t start, I* columns,
                                          Values values) {
  index_t end = start;
  add_in_slices(row, left, right, marks, start, values,
                [&](const left_row<I>& part) { end = gather_part(row, part, right, marks, start, end, columns, values); });
  return end;
}
template <class I, class Right, class Values>
index_t gather_row(index_t row, const left_row<I>& left, const Right& right, I* marks, index_t start, I* columns,
                   const Values& values) {
  if constexpr (requires { values.elements(); })
    if (left.last - left.first >= frequent_places::fewest_lines) [[unlikely]]
      return gather_long_row(row, left, right, marks, start, columns, values);
  return gather_part(row, left, right, marks, start, start, columns, values);
}

// Into the columns that are there already. Products for which there is none are left out.
template <class I, class Right, class Values>
void add_to_places(index_t row, left_row<I> left, Right right, const I* marks, index_t start, Values values) {
  for_each_product(row, left, right, values, [&](index_t column, const auto& entry, index_t j) {
    if (const index_t place = marks[column]; place >= start) entry.add(place, j);
  });
}
template <class I, class Right, class Values>
void fill_values(index_t row, const left_row<I>& left, const Right& right, I* marks, index_t start, index_t end,
                 const I* columns, I base, const Values& values) {
  for (index_t place = start; place < end; ++place) {
    marks[columns[place] - base] = static_cast<I>(place);
    values.clear(place);
  }
  add_in_slices(row, left, right, marks, start, values,
                [&](const left_row<I>& part) { add_to_places(row, part, right, marks, start, values); });
}

// The order of a row's columns. In matrices that come from grids most rows met theirs as the row before did, only further on:
// their order is known then.
template <class I>
class column_order {
 public:
  sparse::column_sorter<I> sorter;

  bool has_room_for(index_t count) {
    if (count <= capacity_) return true;
    met_ = make_work<I>(6 * count);
    capacity_ = met_ ? 2 * count : 0;
    known_count_ = 0;
    return capacity_ > 0;
  }

  // Sorts the columns, of which none comes twice, and answers where each of them stood. The markers tell it, from `start` on.
  const I* sort(I* columns, index_t count, const I* marks, index_t start) {
    if (count == 0) return nullptr;
    I *const met = met_.get(), *const sorted = met + capacity_, *const places = sorted + capacity_;
    const I first = columns[0];
    const auto copy = [&](const I* from, I* to, I shift) {
      std::transform(from, from + count, to, [=](I c) { return c + shift; });
    };
    if (is_as_before(columns, count)) {
      copy(sorted, columns, first);
      return places;
    }
    // Rows of different lengths don't repeat each other: they save the copies.
    const bool may_repeat = count == std::exchange(last_count_, count);
    known_count_ = may_repeat ? count : 0;
    if (may_repeat) copy(columns, met, -first);
    sorter.sort(columns, count);
    if (may_repeat) copy(columns, sorted, -first);
    for (index_t k = 0; k < count; ++k) places[k] = static_cast<I>(marks[columns[k]] - start);
    return places;
  }

 private:
  bool is_as_before(const I* columns, index_t count) const {
    const I *const met = met_.get(), first = columns[0];
    if (count != known_count_ || columns[count - 1] - first != met[count - 1]) return false;
    I difference = 0;
    for (index_t k = 0; k < count; ++k) difference |= (columns[k] - first) ^ met[k];
    return difference == 0;
  }

  // Three arrays of a row that may be repeated: its columns as they were met and in order, both from the first one met on, and
  // where those in order stood.
  work_array<I> met_;
  index_t capacity_ = 0, last_count_ = 0, known_count_ = 0;
};

// What the rows of one call use after each other.
template <class T, class I>
class row_scratch {
 public:
  column_order<I> order;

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
  const index_t end = gather_row(row, left, right, marks, start, columns, values), count = end - start,
                elements = values.elements();
  T* const sums = room.sums(count * elements);
  if (!sums || !room.order.has_room_for(count)) {
    room.order.sorter.sort(columns + start, count);
    fill_values(row, left, right, marks, start, end, columns, I{0}, values);
    return end;
  }
  const I* const places = room.order.sort(columns + start, count, marks, start);
  std::copy_n(values.c + start * elements, count * elements, sums);
  for (index_t k = 0; k < count; ++k) std::copy_n(sums + places[k] * elements, elements, values.c + (start + k) * elements);
  return end;
}

}  // namespace nuq::sparse_rows
