#pragma once

#include <limits>

#include "sparse_blas/slices.hpp"

// The sparse storages as rows of entries. `row(i)` is the row of the matrix that row i of the storage adds to, for_each(i, f)
// calls f(column, value) for its entries and returns the storage's next row. Where lines have pointers, `lines(rows)` are those
// that cut_long_lines may cut, `with(some)` has pieces of them in their place, and `rows_in(lines)` are their rows. All counts
// are from 0.
namespace nuq::sparse {

// Positions count from the first row's start, whatever base the pointers have.
template <class T, class I>
struct csr_rows {
  using value = T;
  static constexpr bool can_transpose = true;
  const T* values;
  const I *columns, *starts, *ends;
  index_t base;    // of the column indices
  index_t origin;  // the first row's start

  some_lines<I> lines(range rows) const { return {starts, ends, rows}; }
  range rows_in(range lines) const { return lines; }
  csr_rows with(const some_lines<I>& some) const { return {values, columns, some.starts, some.ends, base, origin}; }
  index_t row(index_t i) const { return i; }
  // `alignment`: of the loop's code.
  template <int alignment = 32, class Body>
  [[gnu::always_inline]] index_t for_each(index_t i, const Body& body) const {
    const index_t end = ends[i] - origin;
    [[clang::code_align(alignment)]] for (index_t p = starts[i] - origin; p < end; ++p)
      body(columns[p] - base, values[p]);
    return i + 1;
  }

  // Asks for what stands a page behind an entry. Large matrices come from memory, whose own guesses stop at each page.
  [[gnu::always_inline]] void fetch_ahead(index_t p) const {
    constexpr index_t page = 4096 / sizeof(I);
    __builtin_prefetch(values + p + page);
    __builtin_prefetch(columns + p + page);
  }
  [[gnu::always_inline]] void fetch_row_ahead(index_t i) const {
    const index_t end = ends[i] - origin, line = 64 / sizeof(I);
    for (index_t p = starts[i] - origin; p < end; p += line) fetch_ahead(p);
  }

  // The sum of term(column, value) over a row, in four parts, because an addition waits for the one before it.
  template <class Term>
  [[gnu::always_inline]] T sum(index_t i, const Term& term) const {
    const index_t end = ends[i] - origin;
    index_t p = starts[i] - origin;
    T parts[4] = {};
    for (; p + 4 <= end; p += 4) {
      fetch_ahead(p);
      for (int q = 0; q < 4; ++q) parts[q] += term(columns[p + q] - base, values[p + q]);
    }
    for (; p < end; ++p) parts[0] += term(columns[p] - base, values[p]);
    return (parts[0] + parts[2]) + (parts[1] + parts[3]);
  }
};

// Entries in any order. Neighbours in one row of the matrix are a row, which is numbered by its first entry.
template <class T, class I>
struct coo_entries {
  using value = T;
  static constexpr bool can_transpose = false;  // callers exchange the indices
  const T* values;
  const I *rows, *columns;
  index_t base, count;

  index_t row(index_t i) const { return rows[i] - base; }
  template <class Body>
  [[gnu::always_inline]] index_t for_each(index_t i, const Body& body) const {
    const I own = rows[i];
    // With real numbers it just fits in one of the lines from which processors fetch code, and is up to a quarter slower in
    // two. With complex ones it never does: where a line begins it would leave a few instructions to the next, which is slower
    // still.
    [[clang::code_align(is_complex<T> ? 32 : 64)]] for (; i < count && rows[i] == own; ++i)
      body(columns[i] - base, values[i]);
    return i;
  }
};

// Rows of a matrix of square blocks, which hold their elements by rows at base 0 and by columns at base 1.
template <class T, class I>
struct bsr_rows {
  using value = T;
  static constexpr bool can_transpose = true;
  const T* values;
  const I *columns, *starts, *ends;
  index_t lb;
  bool by_rows;
  index_t base, origin;

  some_lines<I> lines(range rows) const {
    if (lb == 0) return {starts, ends, {}};  // blocks without elements have no rows
    const index_t first = rows.start / lb;
    return {starts, ends, {first, (rows.end() + lb - 1) / lb - first}};
  }
  range rows_in(range lines) const { return {lines.start * lb, lines.length * lb}; }
  bsr_rows with(const some_lines<I>& some) const {
    return {values, columns, some.starts, some.ends, lb, by_rows, base, origin};
  }
  index_t row(index_t i) const { return i; }
  template <class Body>
  [[gnu::always_inline]] index_t for_each(index_t i, const Body& body) const {
    const index_t block_row = i / lb, inner = i % lb, end = ends[block_row] - origin;
    const index_t start = inner * (by_rows ? lb : 1), step = by_rows ? 1 : lb;
    for (index_t p = starts[block_row] - origin; p < end; ++p) {
      const T* line = values + p * lb * lb + start;
      const index_t column = (columns[p] - base) * lb;
      for (index_t c = 0; c < lb; ++c) body(column + c, line[c * step]);
    }
    return i + 1;
  }
};

// Diagonals keep the value of row i in their place i.
template <class T, class I>
struct dia_rows {
  using value = T;
  const T* values;
  index_t ld;
  const I* distances;
  index_t count, order;

  index_t row(index_t i) const { return i; }
  template <class Body>
  [[gnu::always_inline]] index_t for_each(index_t i, const Body& body) const {
    for (index_t d = 0; d < count; ++d)
      if (const index_t column = i + distances[d]; column >= 0 && column < order) body(column, values[d * ld + i]);
    return i + 1;
  }
};

// A triangle by rows, each from its first entry to the diagonal; an upper triangle by columns looks the same. Where the matrix
// has fewer columns than rows, the last rows go on behind it.
template <class T, class I>
struct sky_rows {
  using value = T;
  static constexpr bool can_transpose = true;
  const T* values;
  const I* pointers;
  index_t columns = std::numeric_limits<index_t>::max();

  index_t behind(index_t i) const { return std::max<index_t>(i + 1 - columns, 0); }

  some_lines<I> lines(range rows) const { return {pointers, pointers + 1, rows}; }
  range rows_in(range lines) const { return lines; }
  index_t row(index_t i) const { return i; }
  template <class Body>
  [[gnu::always_inline]] index_t for_each(index_t i, const Body& body) const {
    const index_t end = index_t{pointers[i + 1]} - pointers[0], last = end - behind(i);
    for (index_t p = index_t{pointers[i]} - pointers[0]; p < last; ++p) body(i + 1 - (end - p), values[p]);
    return i + 1;
  }

  const T& diagonal(index_t i) const { return values[index_t{pointers[i + 1]} - pointers[0] - 1]; }
  template <class Body>
  [[gnu::always_inline]] void for_each_beside(index_t i, const Body& body) const {
    const index_t last = index_t{pointers[i + 1]} - pointers[0] - 1;
    for (index_t p = index_t{pointers[i]} - pointers[0]; p < last; ++p) body(i + p - last, values[p]);
  }

  // Columns are counted from the whole row's end.
  struct pieces {
    using value = T;
    static constexpr bool can_transpose = true;
    sky_rows all;
    some_lines<I> some;

    index_t row(index_t i) const { return i; }
    template <class Body>
    [[gnu::always_inline]] index_t for_each(index_t i, const Body& body) const {
      const index_t end = all.pointers[i + 1], last = std::min<index_t>(some.ends[i], end - all.behind(i));
      for (index_t p = some.starts[i]; p < last; ++p) body(i + 1 - (end - p), all.values[p - all.pointers[0]]);
      return i + 1;
    }
  };
  pieces with(const some_lines<I>& some) const { return {*this, some}; }
};

}  // namespace nuq::sparse
