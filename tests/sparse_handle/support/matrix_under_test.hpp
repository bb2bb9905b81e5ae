/*
 * Turns a dense matrix into the arrays of a chosen storage format, creates a handle over them, and
 * turns a handle's records back into a dense matrix. The constructor collects the nonzero entries
 * or blocks as items, then `create_coo` or `create_lines` writes them into the public vectors and
 * calls the library. The object owns the vectors and the handle, and a snapshot of the vectors
 * shows whether anything wrote into them. `dense_of` adds up what a record holds, while `meant`
 * works out which matrix a descriptor makes of the stored entries.
 */
#pragma once

#include "sparse_blas/reference.hpp"
#include "sparse_handle/support/api.hpp"

// A handle over any storage that a caller may bring, made from a dense matrix in which a zero is an entry that isn't stored.
// With the small whole numbers of `some_entries` all results are exact, so that a test compares dense matrices for equality.
namespace nuq::test {

struct storage_case {
  storage_format format = storage_format::csr;
  int base = 0;
  int block_size = 1;  // of BSR; the dense matrix's sizes are multiples of it
  int block_layout = NUQ_SPARSE_ROW_MAJOR;
  bool gaps = false;     // separate starts and ends: lines in any order, junk between them, empty ones end before they start
  bool sorted = false;   // else in random order within each line
  bool repeated = true;  // some entries are there as two summands
  bool pattern = false;  // no values

  friend std::ostream& operator<<(std::ostream& out, const storage_case& c) {
    // Indexed by the value of the format, so the names must follow the order of the enumerators.
    const char* const names[] = {"coo", "csr", "csc", "bsr"};
    return out << names[static_cast<int>(c.format)] << " from " << c.base << ", blocks of " << c.block_size << " by layout "
               << c.block_layout << (c.gaps ? ", gaps" : "") << (c.sorted ? ", sorted" : "") << (c.pattern ? ", pattern" : "");
  }
};

// Every format, base, layout and way to give the lines at least once.
inline std::vector<storage_case> compressed_cases() {
  using enum storage_format;
  // Fields that aren't named keep their defaults, so all cases but the third have unsorted lines
  // and repeated entries.
  return {{.format = csr},
          {.format = csr, .base = 1, .gaps = true},
          {.format = csr, .sorted = true, .repeated = false},
          {.format = csc, .base = 1},
          {.format = csc, .gaps = true},
          {.format = bsr, .block_size = 2, .block_layout = NUQ_SPARSE_ROW_MAJOR},
          {.format = bsr, .base = 1, .block_size = 3, .block_layout = NUQ_SPARSE_COLUMN_MAJOR, .gaps = true},
          {.format = bsr, .base = 1, .block_size = 1, .block_layout = NUQ_SPARSE_ROW_MAJOR},
          {.format = csr, .base = 1, .gaps = true, .pattern = true}};
}

inline std::vector<storage_case> every_case() {
  std::vector<storage_case> cases = compressed_cases();
  cases.push_back({.format = storage_format::coo});
  cases.push_back({.format = storage_format::coo, .base = 1, .repeated = false});
  return cases;
}

// What the entries of the storage add up to. Patterns count their entries.
template <class T, class I>
matrix<T> dense_of(const storage_record<T, I>& record) {
  const index_t order = record.block_size;
  matrix<T> dense(record.rows * order, record.columns * order);
  // Starts and ends count blocks, so block p has its values from p * order * order on. Each value
  // is added, which merges repeated entries, and a line that ends before it starts adds nothing.
  for (index_t line = 0; line < record.lines(); ++line)
    for (index_t p = record.starts[line] - record.base; p < record.ends()[line] - record.base; ++p)
      for (index_t i = 0; i < order * order; ++i) {
        const index_t index = record.indices[p] - record.base;
        const index_t row = (record.format == storage_format::csc ? index : line) * order;
        const index_t column = (record.format == storage_format::csc ? line : index) * order;
        // `fast` runs within a block's row or, by the other layout, within its column. In blocks
        // of 2, value 1 belongs to row 0, column 1 by rows and to row 1, column 0 by columns.
        const index_t slow = i / order, fast = i % order;
        dense(row + (record.block_layout ? fast : slow), column + (record.block_layout ? slow : fast)) +=
            record.values ? record.values[p * order * order + i] : T{1};
      }
  return dense;
}
template <class T, class I>
matrix<T> dense_of(const sparse_matrix_handle<I>* handle) {
  const auto& matrix_handle = *typed<T>(handle);
  // A handle has either a coordinate list or compressed storage to read here; the list goes first,
  // and without one the storage must be there.
  if (!matrix_handle.coo) return dense_of(*matrix_handle.storage);
  const coo_record<T, I>& list = *matrix_handle.coo;
  matrix<T> dense(list.rows, list.columns);
  for (index_t i = 0; i < list.nonzeros; ++i)
    dense(list.row_indices[i] - list.base, list.column_indices[i] - list.base) += list.values ? list.values[i] : T{1};
  return dense;
}

template <class T>
matrix<T> transposed(const matrix<T>& a, bool conjugated = false) {
  matrix<T> result(*a.columns(), *a.rows());
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < *a.columns(); ++j) result(j, i) = conjugated ? conjugate(a(i, j)) : a(i, j);
  return result;
}

// op(A) as a dense matrix, with A what the descriptor makes of the stored entries.
template <class T>
matrix<T> meant(int operation, const nuq_sparse_descriptor& of, const matrix<T>& stored, index_t block_size = 1) {
  const index_t rows = *stored.rows(), columns = *stored.columns();
  const bool upper = of.fill == NUQ_SPARSE_UPPER, unit = of.diagonal == NUQ_SPARSE_UNIT;
  matrix<T> a(rows, columns);
  for (index_t i = 0; i < rows; ++i)
    for (index_t j = 0; j < columns; ++j) {
      // Only the block types look at whole blocks, and the comparison relies on their enumerators
      // coming last. With blocks of 2 and a lower triangle, entry (0, 1) is in a diagonal block
      // and stays, (2, 1) is in the triangle, and (1, 2) remains zero.
      const index_t size = of.type >= NUQ_SPARSE_BLOCK_TRIANGULAR ? block_size : 1;
      const bool on_diagonal = i / size == j / size, in_triangle = upper ? j > i : j < i;
      const T identity = i == j ? T{1} : T{};
      if (of.type == NUQ_SPARSE_GENERAL)
        a(i, j) = stored(i, j);
      else if (on_diagonal)
        a(i, j) = unit ? identity : stored(i, j);
      else if (of.type == NUQ_SPARSE_DIAGONAL || of.type == NUQ_SPARSE_BLOCK_DIAGONAL)
        continue;
      else if (in_triangle)
        a(i, j) = stored(i, j);
      else if (of.type == NUQ_SPARSE_SYMMETRIC)
        a(i, j) = stored(j, i);
      else if (of.type == NUQ_SPARSE_HERMITIAN)
        a(i, j) = conjugate(stored(j, i));
    }
  // The operation comes last, because `fill` speaks of the triangle as it is stored and not of the
  // transposed one.
  return operation == NUQ_SPARSE_AS_IS ? a : transposed(a, operation == NUQ_SPARSE_CONJUGATED);
}

template <class T, class I>
class matrix_under_test {
 public:
  // `stored` may have entries in triangles that a descriptor leaves out: nothing may read them.
  matrix_under_test(const matrix<T>& stored, const storage_case& c, unsigned seed = 1) : case_(c) {
    // `rows` and `columns` count blocks from here on. Other formats must leave the case's block
    // size at 1, since the methods below read it without asking for the format.
    const index_t order = c.format == storage_format::bsr ? c.block_size : 1;
    const I rows = static_cast<I>(*stored.rows() / order), columns = static_cast<I>(*stored.columns() / order);
    std::mt19937 engine(seed);
    const bool by_columns = c.format == storage_format::csc;
    std::vector<item> items;
    // Items are made line by line with rising indices. That order is what a sorted case keeps, and
    // the fixed seed makes each run shuffle alike.
    for (I line = 0; line < (by_columns ? columns : rows); ++line)
      for (I index = 0; index < (by_columns ? rows : columns); ++index)
        add_items(stored, by_columns ? index : line, by_columns ? line : index, line, index, engine, items);
    if (c.format == storage_format::coo) {
      create_coo(rows, columns, items, engine);
    } else {
      create_lines(rows, columns, items, engine);
    }
    // Taken once the arrays are complete, so that later writes by the library show as a
    // difference.
    before_ = {starts, ends, indices, values};
  }
  // The check follows the destruction of the handle, so writes made by that call are noticed too.
  // The vectors are members and outlive the handle.
  ~matrix_under_test() {
    call::destroy(handle_);
    EXPECT_TRUE(keeps_arrays()) << case_;
  }
  // A copy would have the same handle, and both destructors would destroy it.
  matrix_under_test(const matrix_under_test&) = delete;
  matrix_under_test& operator=(const matrix_under_test&) = delete;

  sparse_matrix_handle<I>* handle() const { return handle_; }
  typed_handle<T, I>& records() const { return *typed<T>(handle_); }

  // Whoever lets the library write into the caller's arrays says so.
  void accept_changes() { before_ = {starts, ends, indices, values}; }
  bool keeps_arrays() const { return before_ == std::tuple(starts, ends, indices, values); }

  // The caller's arrays. In coordinate format `starts` has the rows.
  std::vector<I> starts, ends, indices;
  std::vector<T> values;

 private:
  using call = api<T, I>;
  struct item {
    I line, index;
    std::vector<T> block;
  };

  void add_items(const matrix<T>& stored, I row, I column, I line, I index, std::mt19937& engine, std::vector<item>& items) {
    const index_t order = case_.block_size;
    std::vector<T> block(order * order), rest = block;
    for (index_t i = 0; i < order * order; ++i) {
      const index_t slow = i / order, fast = i % order;
      const bool by_columns = case_.block_layout == NUQ_SPARSE_COLUMN_MAJOR;
      block[i] = stored(row * order + (by_columns ? fast : slow), column * order + (by_columns ? slow : fast));
    }
    // `rest` is still all zeros here: a block is left out only if each of its entries is zero.
    if (block == rest) return;
    // About every fourth item is split into ones and the remainder: 3 is stored as 1 and 2, and a
    // 1 as 1 and an explicit 0. The sum is unchanged, but in a pattern both parts count, so
    // `dense_of` finds 2 there.
    if (case_.repeated && engine() % 4 == 0) {
      for (index_t i = 0; i < order * order; ++i) rest[i] = T{1}, block[i] -= T{1};
      items.push_back({line, index, rest});
    }
    items.push_back({line, index, block});
  }

  void append(const item& one) {
    indices.push_back(one.index + static_cast<I>(case_.base));
    if (!case_.pattern) values.insert(values.end(), one.block.begin(), one.block.end());
  }
  T* values_or_none() { return case_.pattern ? nullptr : values.data(); }

  void create_coo(I rows, I columns, std::vector<item>& items, std::mt19937& engine) {
    if (!case_.sorted) std::shuffle(items.begin(), items.end(), engine);
    for (const item& one : items) {
      starts.push_back(one.line + static_cast<I>(case_.base));
      append(one);
    }
    const I count = static_cast<I>(items.size());
    EXPECT_EQ(call::create_coo(&handle_, case_.base, rows, columns, count, starts.data(), indices.data(), values_or_none()), 0);
  }

  void create_lines(I rows, I columns, std::vector<item>& items, std::mt19937& engine) {
    const I lines = case_.format == storage_format::csc ? columns : rows;
    if (!case_.sorted) std::shuffle(items.begin(), items.end(), engine);
    std::vector<I> sequence(lines);
    for (I i = 0; i < lines; ++i) sequence[i] = i;
    // The order in which lines are laid out in the arrays. Without gaps it must stay the natural
    // one, since each line then ends where the next one starts.
    if (case_.gaps) std::shuffle(sequence.begin(), sequence.end(), engine);

    const item junk{0, 0, std::vector<T>(case_.block_size * case_.block_size, T(55))};
    starts.resize(lines + 1);
    ends.resize(lines);
    for (const I line : sequence) {
      if (case_.gaps) append(junk);
      starts[line] = static_cast<I>(case_.base + indices.size());
      // Going through the shuffled items line by line keeps their random order within each line.
      for (const item& one : items)
        if (one.line == line) append(one);
      ends[line] = static_cast<I>(case_.base + indices.size());
      // The junk before the line makes room for this: if the first line is empty and the base is
      // 0, it starts at 1 and ends at 0.
      if (case_.gaps && ends[line] == starts[line]) --ends[line];
    }
    // With separate ends nobody needs this last start, so it gets a value that is no position.
    // Otherwise it closes the last line: lines of 2, 0 and 1 entries from base 1 give 1, 3, 3, 4.
    starts[lines] = case_.gaps ? -1 : static_cast<I>(case_.base + indices.size());
    append(junk);  // so that no array is empty
    I* const ends_of_lines = case_.gaps ? ends.data() : starts.data() + 1;

    if (case_.format == storage_format::bsr) {
      EXPECT_EQ(call::create_bsr(&handle_, case_.base, case_.block_layout, rows, columns, static_cast<I>(case_.block_size),
                                 starts.data(), ends_of_lines, indices.data(), values_or_none()),
                0);
      return;
    }
    // Both functions take rows before columns, so the sizes aren't swapped for columns as lines.
    const auto create = case_.format == storage_format::csc ? call::create_csc : call::create_csr;
    EXPECT_EQ(create(&handle_, case_.base, rows, columns, starts.data(), ends_of_lines, indices.data(), values_or_none()), 0);
  }

  storage_case case_;
  sparse_matrix_handle<I>* handle_ = nullptr;
  std::tuple<std::vector<I>, std::vector<I>, std::vector<I>, std::vector<T>> before_;
};

}  // namespace nuq::test
