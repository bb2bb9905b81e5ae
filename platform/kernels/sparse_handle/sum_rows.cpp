// Rows of sums of two sparse matrices: alpha times A's entries, each with B's of the same column, and the rest of B's.

#include <algorithm>

#include "platform/kernels/registry.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq {
namespace {

// One row of an operand. Blocks are read in the result's layout.
template <class T, class I>
struct summand {
  I base;
  index_t entries;
  // Points at the row's first entry, as `values` does, so entries are counted from 0 here and the
  // matrix's row starts serve only to find the length.
  const I* columns;
  const T* values;
  index_t order;
  bool is_turned;

  index_t column(index_t i) const { return static_cast<index_t>(columns[i]) - base; }
  T value(index_t i, index_t element) const {
    if (is_turned) element = element % order * order + element / order;
    return values[i * order * order + element];
  }
};

template <class T, class I>
struct row_of_sum {
  summand<T, I> a, b;
  T alpha;
  I base;
  I* columns;
  T* values;
  // Places filled so far, counted from the row's start. The kernels don't report it, and nothing
  // here checks for room: the arrays must hold as many entries as the merged row gets.
  index_t end = 0;

  index_t elements() const { return a.order * a.order; }
  void take_a(index_t i) {
    columns[end] = static_cast<I>(a.column(i) + base);
    for (index_t e = 0; e < elements(); ++e) values[end * elements() + e] = alpha * a.value(i, e);
    ++end;
  }
  void take_b(index_t j) {
    columns[end] = static_cast<I>(b.column(j) + base);
    for (index_t e = 0; e < elements(); ++e) values[end * elements() + e] = b.value(j, e);
    ++end;
  }
  // The place must have been filled by take_a before, since this adds to what stands there.
  void add_b(index_t place, index_t j) {
    for (index_t e = 0; e < elements(); ++e) values[place * elements() + e] += b.value(j, e);
  }
};

template <class T, class I>
row_of_sum<T, I> row_for(I block_size, I a_base, I b_base, I c_base, I a_layout, I b_layout, I c_layout, const I* a_start,
                         const I* a_end, const I* a_columns, const T* a, const I* b_start, const I* b_end, const I* b_columns,
                         const T* b, I* c_columns, T* c, T alpha) {
  // Both ends carry the same base, so it cancels out in the number of entries. Both operands get
  // the same block size, which lets `elements` ask only one of them.
  return {{a_base, *a_end - *a_start, a_columns, a, block_size, a_layout != c_layout},
          {b_base, *b_end - *b_start, b_columns, b, block_size, b_layout != c_layout},
          alpha,
          c_base,
          c_columns,
          c};
}

// A matrix and its transpose often have the same columns: their values are added where they stand, in vectors.
template <class T, class I>
bool add_equal_columns(const row_of_sum<T, I>& row) {
  // Values are added below in the order in which they are stored, which is right only if both
  // operands have the result's layout.
  if (row.a.entries != row.b.entries || row.a.is_turned || row.b.is_turned) return false;
  const I *const a_columns = row.a.columns, *const b_columns = row.b.columns, shift = row.a.base - row.b.base;
  // Gathers the differing bits of all pairs without leaving early, so that the loop can run in
  // vectors. With bases 1 and 0 the shift is 1, and B's stored 4 matches A's stored 5.
  I differences = 0;
  for (index_t i = 0; i < row.a.entries; ++i) differences |= a_columns[i] ^ (b_columns[i] + shift);
  if (differences) return false;
  // The promise of __restrict binds the caller: the result's arrays must not overlap those of the
  // operands.
  I* __restrict const columns = row.columns;
  for (index_t i = 0; i < row.a.entries; ++i) columns[i] = a_columns[i] + row.base - row.a.base;
  const T *const a = row.a.values, *const b = row.b.values;
  T* __restrict const values = row.values;
  for (index_t i = 0; i < row.a.entries * row.elements(); ++i) values[i] = row.alpha * a[i] + b[i];
  return true;
}

// Merges two rows whose columns ascend. A's columns 1, 4 and B's 0, 4, 7 give 0, 1, 4, 7: B's 0
// goes before A's 1, its 4 is added to A's 4, and its 7 is left for the last loop.
template <class T, class I>
void add_sorted(I block_size, I, I a_base, I b_base, I c_base, I a_layout, I b_layout, I c_layout, const I* a_start,
                const I* a_end, const I* a_columns, const T* a, const I* b_start, const I* b_end, const I* b_columns,
                const T* b, I* c_columns, T* c, T alpha) {
  auto row = row_for(block_size, a_base, b_base, c_base, a_layout, b_layout, c_layout, a_start, a_end, a_columns, a, b_start,
                     b_end, b_columns, b, c_columns, c, alpha);
  if (add_equal_columns(row)) return;
  index_t j = 0;
  for (index_t i = 0; i < row.a.entries; ++i) {
    const index_t column = row.a.column(i);
    while (j < row.b.entries && row.b.column(j) < column) row.take_b(j++);
    // Must come before B's equal columns are added, which go to the place just filled, `end` - 1.
    // If B repeats a column of A, all its entries are summed there.
    row.take_a(i);
    while (j < row.b.entries && row.b.column(j) == column) row.add_b(row.end - 1, j++);
  }
  while (j < row.b.entries) row.take_b(j++);
}

// The marks tell behind which place of the new row a column stands. They are 0 before and after.
template <class T, class I>
void add_unsorted(I block_size, I, I a_base, I b_base, I c_base, I a_layout, I b_layout, I c_layout, const I* a_start,
                  const I* a_end, const I* a_columns, const T* a, const I* b_start, const I* b_end, const I* b_columns,
                  const T* b, I* c_columns, T* c, I* marks, T alpha) {
  auto row = row_for(block_size, a_base, b_base, c_base, a_layout, b_layout, c_layout, a_start, a_end, a_columns, a, b_start,
                     b_end, b_columns, b, c_columns, c, alpha);
  // A's entries keep their order and come first; columns that only B has follow in B's order. The
  // result is therefore not sorted in general.
  for (index_t i = 0; i < row.a.entries; ++i) {
    row.take_a(i);
    // Taken after `end` has moved on, so it is the place plus one, and 0 can mean that A lacks the
    // column. If A repeats a column, B's entry goes to the last of its places.
    marks[row.a.column(i)] = static_cast<I>(row.end);
  }
  for (index_t j = 0; j < row.b.entries; ++j) {
    const I mark = marks[row.b.column(j)];
    // An entry that only B has leaves no mark, so a column that B repeats and A lacks gets a place
    // for each of its entries.
    mark ? row.add_b(mark - 1, j) : row.take_b(j);
  }
  // Only A's columns were marked, so clearing these restores the zeros for the next row at a cost
  // that depends on the row and not on the matrix's width.
  for (index_t i = 0; i < row.a.entries; ++i) marks[row.a.column(i)] = 0;
}

#define NUQ_SUM_ROWS(p, T, w, I)                                     \
  NUQ_KERNEL(nuq_sparse_##p##_add_sorted_ker_##w, add_sorted<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_add_unsorted_ker_##w, add_unsorted<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_SUM_ROWS)};

}  // namespace
}  // namespace nuq
