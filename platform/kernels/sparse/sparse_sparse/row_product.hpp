#pragma once

#include <vector>

#include "platform/kernels/sparse/column_sorter.hpp"
#include "platform/kernels/sparse/sparse_sparse/rows.hpp"
#include "sparse_blas/frequent_places.hpp"

// Rows of a product of two sparse matrices, with their columns in order.
namespace nuq::sparse {

// Columns that the rows of B often have to which some entries of A lead. A long row says nothing about the others.
template <class T, class I>
frequent_places frequent_columns(range entries, const rows_of<T, I>& a, const rows_of<T, I>& b) {
  return {entries, [&](index_t i, const auto& note) {
            const index_t line = a.columns[i] - 1;
            for (index_t j = b.begin(line); j < b.end(line) && b.length(line) <= long_line; ++j) note(b.columns[j] - 1);
          }};
}

// Adds up a row in an array with a place for each column. Marks tell which places belong to the row at hand, so that nothing is
// cleared.
template <class T, class I>
class column_sums {
 public:
  // `known`: A's entries up to there may be read ahead.
  column_sums(index_t columns, index_t known) : known_(known), marks_(make_work<I>(columns)), sums_(make_work<T>(columns)) {
    if (marks_) std::fill_n(marks_.get(), columns, I(0));
  }
  explicit operator bool() const { return marks_ && sums_; }

  index_t measure(index_t row, const rows_of<T, I>& a, const rows_of<T, I>& b) {
    const I mark = static_cast<I>(row + 1);
    I* const marks = marks_.get();
    index_t count = 0;
    for_each_product(entries_of(row, a), a, b, false, [&](index_t column, index_t, index_t) {
      if (marks[column] == mark) return;
      marks[column] = mark;
      ++count;
    });
    return count;
  }

  void write(index_t row, const rows_of<T, I>& a, const rows_of<T, I>& b, T* values, I* columns) {
    // Negative marks: the counting of the same row doesn't look like a sum that has begun.
    const I mark = static_cast<I>(-row - 1);
    I* const marks = marks_.get();
    T* const sums = sums_.get();
    index_t count = 0;
    const range entries = entries_of(row, a);
    add_in_slices<T>(
        entries, frequent_columns(entries, a, b), 1, [&](range some) { count = add(some, mark, a, b, columns, count); },
        [&](index_t column, index_t) { return marks[column] == mark ? sums + column : nullptr; });
    sorter_.sort(columns, count);
    for (index_t i = 0; i < count; ++i) values[i] = sums[columns[i] - 1];
  }

 private:
  static range entries_of(index_t row, const rows_of<T, I>& a) { return {a.begin(row), a.length(row)}; }

  // Answers how many columns the row has by now.
  [[gnu::noinline]] index_t add(range entries, I mark, const rows_of<T, I>& a, const rows_of<T, I>& b, I* columns,
                                index_t count) {
    I* const marks = marks_.get();
    T* const sums = sums_.get();
    for_each_product(entries, a, b, true, [&](index_t column, index_t i, index_t j) {
      const T product = a.values[i] * b.values[j];
      if (marks[column] == mark) return void(sums[column] += product);
      marks[column] = mark;
      sums[column] = product;
      columns[count++] = static_cast<I>(column + 1);
    });
    return count;
  }

  // f(column, position in A, position in B) for some entries of A. Copies: what f writes might otherwise be what the arguments
  // refer to. B's rows stand anywhere in memory, so that each is fetched a while before its turn.
  template <class F>
  [[gnu::always_inline]] void for_each_product(range entries, rows_of<T, I> a, rows_of<T, I> b, bool with_values,
                                               const F& f) const {
    constexpr index_t lead = 4;
    const index_t known = known_;
    for (index_t i = entries.start, last = entries.end(); i < last; ++i) {
      if (i + lead < known) {
        const index_t next = b.begin(a.columns[i + lead] - 1);
        __builtin_prefetch(b.columns + next);
        if (with_values) __builtin_prefetch(b.values + next);
      }
      const index_t line = a.columns[i] - 1;
      for (index_t j = b.begin(line), end = b.end(line); j < end; ++j) f(b.columns[j] - 1, i, j);
    }
  }

  index_t known_;
  work_array<I> marks_;
  work_array<T> sums_;
  column_sorter<I> sorter_;
};

// For very many columns: the products of a row are sorted instead.
template <class T, class I>
class sorted_products {
 public:
  index_t measure(index_t row, const rows_of<T, I>& a, const rows_of<T, I>& b) {
    collect<false>(row, a, b);
    return static_cast<index_t>(products_.size());
  }
  void write(index_t row, const rows_of<T, I>& a, const rows_of<T, I>& b, T* values, I* columns) {
    collect<true>(row, a, b);
    for (const product& each : products_) *columns++ = each.column, *values++ = each.value;
  }

 private:
  struct product {
    I column;
    std::size_t place;
    T value;
  };
  template <bool has_values>
  void collect(index_t row, const rows_of<T, I>& a, const rows_of<T, I>& b) {
    products_.clear();
    for (index_t i = a.begin(row); i < a.end(row); ++i) {
      const index_t middle = a.columns[i] - 1;
      for (index_t j = b.begin(middle); j < b.end(middle); ++j)
        products_.push_back({b.columns[j], products_.size(), has_values ? a.values[i] * b.values[j] : T{}});
    }
    std::sort(products_.begin(), products_.end(), [](const product& x, const product& y) {
      return x.column < y.column || (x.column == y.column && x.place < y.place);
    });
    std::size_t kept = 0;
    for (std::size_t i = 0, next = 0; i < products_.size(); i = next) {
      while (next < products_.size() && products_[next].column == products_[i].column) ++next;
      const range equal{static_cast<index_t>(i), static_cast<index_t>(next - i)};
      products_[i].value = sum_in_slices<T>(equal, [&](index_t p) { return products_[p].value; });
      products_[kept++] = products_[i];
    }
    products_.resize(kept);
  }
  std::vector<product> products_;
};

inline constexpr index_t most_columns_to_mark = index_t{1} << 22;

template <class T, class I>
void multiply_rows(stage s, index_t first, index_t last, index_t columns, const rows_of<T, I>& a, const rows_of<T, I>& b,
                   const new_rows<T, I>& c, I* status) try {
  const auto run = [&](auto& row_of) {
    make_rows(
        s, first, last, c, status, [&](index_t row) { return row_of.measure(row, a, b); },
        [&](index_t row, T* values, I* to) { row_of.write(row, a, b, values, to); });
  };
  if (columns <= most_columns_to_mark || a.starts[last] - a.starts[first] > columns) {
    column_sums<T, I> sums(columns, a.begin(last));
    if (sums) return run(sums);
  }
  sorted_products<T, I> products;
  run(products);
} catch (const std::bad_alloc&) {
  report(status, no_memory);
}

}  // namespace nuq::sparse
