// Rows of sparse products, for the two-stage drivers: those of a product, of the upper half of a matrix times its transpose,
// and of a triple product.

#include <numeric>

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse_handle/sparse_rows.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq {
namespace {

using namespace sparse_rows;

// What a kernel fills in. With values alone the columns are there already.
enum class fill { all, pattern, values };

// Where the rows of the result go. Stored starts and stored columns both count from `base`, while
// the code works with places and columns from 0. Negative starts are told apart from known ones,
// so a known start must not be below 0.
template <class T, class I>
struct new_lines {
  I base;
  I* starts;  // -1 behind rows whose length isn't known yet
  I* columns;
  // With base 1 and a stored start of 5, the row begins at place 4. This has no meaning for a
  // start that is still -1.
  index_t first(index_t row) const { return static_cast<index_t>(starts[row]) - base; }
};

// Fills one row whose start is known already. With values alone the end must be known too. With
// fill::all it may be unknown, and is written here, so that the next row can begin. That is why
// rows with unknown starts have to be filled in ascending order.
template <fill wanted, class T, class I, class Right, class Values>
void fill_row(index_t row, const left_row<I>& left, const Right& right, I* marks, const new_lines<T, I>& c,
              const Values& values, row_scratch<T, I>& room) {
  const index_t start = c.first(row);
  // The columns in place carry the base already, so fill_values is told the base, and the return
  // skips the loop at the end, which would add it a second time.
  if constexpr (wanted == fill::values)
    return fill_values(row, left, right, marks, start, c.first(row + 1), c.columns, c.base, values);
  index_t end;
  if constexpr (wanted == fill::all) {
    end = make_row(row, left, right, marks, start, c.columns, values, room);
    // A row that begins at place 4 and gets three entries ends at 7. With base 1 the stored start
    // of the next row is 8, which first() turns back into 7. A start that was known before stays
    // as it is.
    if (c.starts[row + 1] < 0) c.starts[row + 1] = static_cast<I>(end + c.base);
  } else {
    end = gather_row(row, left, right, marks, start, c.columns, values);
    // A pattern has no numbers that would have to move along with their columns, so the columns
    // are sorted alone and in place.
    room.order.sorter.sort(c.columns + start, end - start);
  }
  // Until here the columns counted from 0, as the markers do. With base 0 the condition ends the
  // loop at once, and nothing is written a second time.
  for (index_t place = start; c.base && place < end; ++place) c.columns[place] += c.base;
}

// left_of(row) is the row that multiplies `right`. `free` is what the caller finds in his markers.
template <fill wanted, class T, class I, class Left, class Right, class Values>
void fill_rows(index_t first, index_t last, const Left& left_of, const Right& right, I* marks, I free, const new_lines<T, I>& c,
               const Values& values) {
  row_scratch<T, I> room;
  // Ascending, as each row may write the start that the next one reads. The scratch room is shared
  // by all rows of the call.
  for (index_t row = first; row < last; ++row) fill_row<wanted>(row, left_of(row), right, marks, c, values, room);

  // The end is read after the loop: before it, the start behind the last row may still have been
  // -1.
  const index_t start = c.first(first), end = c.first(last);
  // Without entries there is no first column to begin the search for the lowest and highest with.
  if (start == end) return;
  I lowest = c.columns[start], highest = lowest;
  for (index_t place = start; place < end; ++place) {
    lowest = std::min(lowest, c.columns[place]);
    highest = std::max(highest, c.columns[place]);
  }
  // The markers go back to `free` before the call ends, so that the caller can use them for other
  // rows. `release` gets the span of touched columns, the number of entries and a way to visit
  // each one. Stored columns 3 to 9 with base 1 make a span from 2 to 8: the markers know nothing
  // of the base.
  release(marks, free, {index_t{lowest} - c.base, index_t{highest} - c.base}, end - start, [&](const auto& clear) {
    for (index_t place = start; place < end; ++place) clear(c.columns[place] - c.base);
  });
}

// The markers keep what the rows have left in them. `products` may be null.
template <class I, class Left, class Right>
void count_rows(index_t first, index_t last, const Left& left_of, const Right& right, I* marks, I* counts,
                std::int64_t* products) {
  // Lengths go one place behind their row, where the start of the following row belongs:
  // counts[row + 1] is the length of `row`, and counts[first] isn't touched.
  for (index_t row = first; row < last; ++row) {
    // Kept for both uses below, since left_of may be costly: for triple products it makes the
    // whole middle row, in arrays that the next row overwrites.
    const left_row<I> left = left_of(row);
    if (products) products[row + 1] = products_of(left, right);
    counts[row + 1] = static_cast<I>(count_row(row, left, right, marks, [](index_t) {}));
  }
}

// The same, and answers which columns the rows have met. Neighbouring rows mostly need neighbouring lines: these are looked at
// once more, all together. Others wait for memory anyway while they are counted.
template <class T, class I>
column_span count_and_span(index_t first, index_t last, const line_view<T, I>& left, const whole_lines<T, I>& right, I* marks,
                           I* counts) {
  index_t entries = 0;
  for (index_t row = first; row < last; ++row) entries += left.last(row) - left.first(row);
  const column_span lines = columns_in(left, first, last);
  if (lines.last - lines.first < entries) {
    count_rows(first, last, rows_of(left), right, marks, counts, nullptr);
    // `last` is the last line itself, while columns_in takes the line behind the last one.
    return columns_in(right.lines, lines.first, lines.last + 1);
  }
  column_span met;
  for (index_t row = first; row < last; ++row) {
    column_span of_row;  // one that nobody else sees stays in registers
    counts[row + 1] =
        static_cast<I>(count_row(row, row_of(left, row), right, marks, [&](index_t column) { of_row.add(column); }));
    // A row without products has met no column, so its span has no ends that could be added.
    if (counts[row + 1] > 0) met.add(of_row.first), met.add(of_row.last);
  }
  return met;
}

// These kernels get arrays that begin as many elements earlier as the indices into them begin later: A's columns lead to B's
// lines as they are, and only the columns of the result have to be counted from 0.
template <class T, class I>
void spmm_count(I first, I last, I* marks, const I* a_starts, const I* a_ends, const T* a, const I* a_columns,
                const I* b_starts, const I* b_ends, const I* b_columns, I* counts) {
  const line_view<T, I> left{last, 0, 0, 1, a_starts, a_ends, a_columns, a};
  // No values are handed over for B: counting needs its columns alone.
  const whole_lines<T, I> right{{0, 0, 0, 1, b_starts, b_ends, b_columns, nullptr}};
  const column_span met = count_and_span(first, last, left, right, marks, counts);
  // The lengths of rows first to last - 1 lie in counts[first + 1] to counts[last]. They are added
  // up as index_t, since the sum of many lengths may not fit in I.
  const index_t entries = std::accumulate(counts + first + 1, counts + last + 1, index_t{0});
  // Counting has stored no columns of the result, so the markers to clear are found by walking
  // through the products once more. A column comes up as often as there are products for it, not
  // once.
  release(marks, I{-1}, met, entries, [&](const auto& clear) {
    for (index_t row = first; row < last; ++row)
      for_each_product(row, row_of(left, row), right, no_values{}, [&](index_t column, no_values, index_t) { clear(column); });
  });
}

// What the plain and the block products share; they differ in `values`.
template <fill wanted, class T, class I, class Values>
void spmm_rows(I first, I last, I* marks, const line_view<T, I>& a, const I* b_starts, const I* b_ends, const I* b_columns,
               I b_base, I c_base, I* c_starts, I* c_columns, const Values& values) {
  // Positions in B's arrays are told in its base, lines in A's.
  const whole_lines<T, I> right{{0, 0, b_base, 1, b_starts, b_ends, b_columns + b_base, nullptr}};
  // The shifted pointer and first() cancel each other: with c_base 1 and a stored start of 5, the
  // place is 4, and (c_columns + 1)[4] is c_columns[5], as the caller means it. The markers are
  // left at -1, as spmm_count leaves them.
  fill_rows<wanted>(first, last, rows_of(a), right, marks, I{-1}, new_lines<T, I>{c_base, c_starts, c_columns + c_base},
                    values);
}

template <class T, class I, fill wanted>
void spmm_fill(I, I, I first, I last, I* marks, const I* a_starts, const I* a_ends, const T* a, const I* a_columns,
               const I* b_starts, const I* b_ends, const I* b_columns, const T* b, I b_base, I c_base, I* c_starts, T* c,
               I* c_columns) {
  // A is read with base 0, for its pointers have been moved by the caller; hence `a` isn't moved
  // below, while b and c are.
  const line_view<T, I> left{last, 0, 0, 1, a_starts, a_ends, a_columns, a};
  const auto run = [&](const auto& values) {
    spmm_rows<wanted>(first, last, marks, left, b_starts, b_ends, b_columns, b_base, c_base, c_starts, c_columns, values);
  };
  // The pattern leaves b and c alone. Otherwise the numbers are moved by the same base as the
  // columns, so that one place leads to both.
  if constexpr (wanted == fill::pattern)
    run(no_values{});
  else
    run(numbers<T>{a, b + b_base, c + c_base});
}

template <class T, class I, fill wanted, bool a_by_columns, bool b_by_columns>
void bsr_spmm_fill(I, I, I first, I last, I* marks, const I* a_starts, const I* a_ends, const T* a, const I* a_columns,
                   const I* b_starts, const I* b_ends, const I* b_columns, const T* b, I b_base, I c_base, I* c_starts, T* c,
                   I* c_columns, I block_size) {
  const line_view<T, I> left{last, 0, 0, 1, a_starts, a_ends, a_columns, a};
  // The result is stored by columns where both factors are, else by rows. So a product of a factor
  // by rows and one by columns, in either order, gives blocks by rows.
  const block_layouts layouts{block_size, a_by_columns, b_by_columns, a_by_columns && b_by_columns};
  // Widened before multiplying, since the square of the block size may not fit in I.
  const index_t elements = static_cast<index_t>(block_size) * block_size;
  // Places count blocks, so a base moves the numbers by whole blocks: for blocks of 3 by 3 and
  // base 1 that is 9 elements, while the columns move by one.
  spmm_rows<wanted>(first, last, marks, left, b_starts, b_ends, b_columns, b_base, c_base, c_starts, c_columns,
                    blocks<T>{layouts, a, b + b_base * elements, c + c_base * elements});
}

// `passed` belongs to the lines of Y: how many entries at a line's start are known to lie left of the call's first row. Callers
// keep in the markers for which lines they have told it, -1, and tell it again where they find -2.
template <class T, class I>
void syrk_count(I* marks, I* passed, I first, I last, I x_base, const T* x, const I* x_columns, const I* x_starts,
                const I* x_ends, I y_base, const T* y, const I* y_columns, const I* y_starts, const I* y_ends, I* counts,
                std::int64_t* products) {
  // Other than for spmm_count, the arrays aren't moved here, and the view is told the base
  // instead.
  const line_view<T, I> left{last, 0, x_base, 1, x_starts, x_ends, x_columns, x};
  // Lines that begin at the diagonal leave the lower half out of the count. `passed` remembers how
  // far to skip in each line, and must stay with these markers from row to row.
  const lines_from_diagonal<T, I> right{{0, 0, y_base, 1, y_starts, y_ends, y_columns, y}, passed};
  count_rows(first, last, rows_of(left), right, marks, counts, products);
}

// Always makes columns and numbers together, and writes the starts that were unknown.
template <class T, class I, class Values>
void syrk_rows(I* marks, I* passed, I first, I last, const line_view<T, I>& x, const line_view<T, I>& y,
               const new_lines<T, I>& c, const Values& values) {
  // The markers are left at -2 and not at -1: what `passed` holds is bound to the first row of
  // this call, and a later call that found -1 would take it for its own.
  fill_rows<fill::all>(first, last, rows_of(x), lines_from_diagonal<T, I>{y, passed}, marks, I{-2}, c, values);
}

template <class T, class I>
void syrk_fill(I* marks, I* passed, I first, I last, I x_base, const T* x, const I* x_columns, const I* x_starts,
               const I* x_ends, I y_base, const T* y, const I* y_columns, const I* y_starts, const I* y_ends, I c_base, T* c,
               I* c_columns, I* c_starts) {
  // The columns and numbers of C are handed over unmoved, since first() takes c_base off the
  // starts already.
  syrk_rows<T, I>(marks, passed, first, last, {last, 0, x_base, 1, x_starts, x_ends, x_columns, x},
                  {0, 0, y_base, 1, y_starts, y_ends, y_columns, y}, {c_base, c_starts, c_columns}, numbers<T>{x, y, c});
}

template <class T, class I, bool by_columns>
void bsr_syrk_fill(I* marks, I* passed, I first, I last, I x_base, const T* x, const I* x_columns, const I* x_starts,
                   const I* x_ends, I y_base, const T* y, const I* y_columns, const I* y_starts, const I* y_ends, I c_base,
                   T* c, I* c_columns, I* c_starts, I block_size) {
  // One flag stands for the layouts of X, Y and the result, so these kernels have no mixed
  // layouts.
  syrk_rows<T, I>(marks, passed, first, last, {last, 0, x_base, 1, x_starts, x_ends, x_columns, x},
                  {0, 0, y_base, 1, y_starts, y_ends, y_columns, y}, {c_base, c_starts, c_columns},
                  blocks<T>{{block_size, by_columns, by_columns, by_columns}, x, y, c});
}

// Triple products: each row of the first two factors is made in the middle, and then multiplied with the third one. The markers
// of that row are 0 between two rows. So its places count from 1, and its arrays begin one element earlier.
template <class T, class I>
struct middle_row {
  // Both are work arrays that each row uses anew. `columns` points one element before the memory,
  // so element 0 must not be touched.
  I *marks, *columns;

  template <class Right, class Values>
  left_row<I> make(index_t row, const left_row<I>& left, const Right& right, const Values& values) const {
    // The first entry takes place 1, because a marker of 0 says that the column hasn't been met. A
    // row with three entries fills places 1 to 3, and `end` is 4.
    const index_t end = gather_row(row, left, right, marks, 1, columns, values);
    // Only the markers this row has set are cleared, which costs as much as the row is long. Left
    // as they are, they would pass for places in the next row.
    for (index_t i = 1; i < end; ++i) marks[columns[i]] = 0;
    // The result points into the shared columns and holds until the next call of make.
    return {1, end, columns, 0};
  }
};

template <class T, class I>
void sypr_count(I* marks, I* scratch, I* middle_marks, I first, I last, I x_base, const T* x, const I* x_columns,
                const I* x_starts, const I* x_ends, I b_base, const T* b, const I* b_columns, const I* b_starts,
                const I* b_ends, I y_base, const T* y, const I* y_columns, const I* y_starts, const I* y_ends, I* counts,
                std::int64_t* products) {
  // Place 1 of the middle row falls on scratch[0].
  const middle_row<T, I> middle{middle_marks, scratch - 1};
  const line_view<T, I> left{last, 0, x_base, 1, x_starts, x_ends, x_columns, x};
  const whole_lines<T, I> inner{{0, 0, b_base, 1, b_starts, b_ends, b_columns, b}};
  const whole_lines<T, I> right{{0, 0, y_base, 1, y_starts, y_ends, y_columns, y}};
  // Counting needs no numbers, so the middle row is made from its pattern.
  const auto made = [&](index_t row) { return middle.make(row, row_of(left, row), inner, no_values{}); };
  // `products` gets those of the middle row with Y; what it took to make the middle row isn't
  // counted in.
  count_rows(first, last, made, right, marks, counts, products);
}

// Without blocks the layouts have no meaning.
template <class T, class I, fill wanted, bool x_by_columns, bool b_by_columns>
void bsr_sypr_fill(I* marks, I* scratch, T* sums, I* middle_marks, I first, I last, I x_base, const T* x, const I* x_columns,
                   const I* x_starts, const I* x_ends, I b_base, const T* b, const I* b_columns, const I* b_starts,
                   const I* b_ends, I y_base, const T* y, const I* y_columns, const I* y_starts, const I* y_ends, I c_base,
                   T* c, I* c_columns, I* c_starts, I block_size) {
  const middle_row<T, I> middle{middle_marks, scratch - 1};
  const line_view<T, I> left{last, 0, x_base, 1, x_starts, x_ends, x_columns, x};
  const whole_lines<T, I> inner{{0, 0, b_base, 1, b_starts, b_ends, b_columns, b}};
  const whole_lines<T, I> right{{0, 0, y_base, 1, y_starts, y_ends, y_columns, y}};
  // Two sets of values, one for each step: the first writes the numbers of the middle row, the
  // second reads them as its left factor. Both have to agree on where these lie and how their
  // blocks are stored.
  const auto run = [&](const auto& middle_values, const auto& values) {
    const auto made = [&](index_t row) { return middle.make(row, row_of(left, row), inner, middle_values); };
    // A row's middle numbers are ready when fill_row gets it, since `made` runs first; the next
    // row overwrites them.
    fill_rows<wanted>(first, last, made, right, marks, I{-2}, new_lines<T, I>{c_base, c_starts, c_columns}, values);
  };
  if constexpr (wanted == fill::pattern) {
    run(no_values{}, no_values{});
  } else {
    // Moved by one block, because the middle places count from 1: with blocks of 2 by 2, place 1
    // lies 4 elements behind this pointer, which is sums[0]. The multiplication is done in
    // index_t.
    T* const before_sums = sums - index_t{block_size} * block_size;
    // Middle blocks are stored by rows whatever the factors have, and so enter the second product.
    // Y shares the layout of X, and the result is by columns only if X and B are.
    if (block_size == 1)
      run(numbers<T>{x, b, before_sums}, numbers<T>{before_sums, y, c});
    else
      run(blocks<T>{{block_size, x_by_columns, b_by_columns, false}, x, b, before_sums},
          blocks<T>{{block_size, false, x_by_columns, x_by_columns && b_by_columns}, before_sums, y, c});
  }
}

template <class T, class I, fill wanted>
void sypr_fill(I* marks, I* scratch, T* sums, I* middle_marks, I first, I last, I, I x_base, const T* x, const I* x_columns,
               const I* x_starts, const I* x_ends, I b_base, const T* b, const I* b_columns, const I* b_starts, const I* b_ends,
               I y_base, const T* y, const I* y_columns, const I* y_starts, const I* y_ends, I c_base, T* c, I* c_columns,
               I* c_starts) {
  // Rows without blocks take the path for block size 1, where `sums` moves by a single element.
  bsr_sypr_fill<T, I, wanted, false, false>(marks, scratch, sums, middle_marks, first, last, x_base, x, x_columns, x_starts,
                                            x_ends, b_base, b, b_columns, b_starts, b_ends, y_base, y, y_columns, y_starts,
                                            y_ends, c_base, c, c_columns, c_starts, I{1});
}

// Takes the kernel as variable arguments, since the commas between template arguments would split
// it otherwise. Each row brings its own comma along.
#define NUQ_ONE(p, name, w, ...) NUQ_KERNEL(nuq_sparse_##p##_##name##_##w, __VA_ARGS__),
// For each pair of block layouts; the product's names tell the result's too.
#define NUQ_BLOCKS(p, T, w, I, suffix, wanted)                                                 \
  NUQ_ONE(p, bsr__g_n_spmm_notr_row_rrr##suffix, w, bsr_spmm_fill<T, I, wanted, false, false>) \
  NUQ_ONE(p, bsr__g_n_spmm_notr_row_rcr##suffix, w, bsr_spmm_fill<T, I, wanted, false, true>)  \
  NUQ_ONE(p, bsr__g_n_spmm_notr_row_crr##suffix, w, bsr_spmm_fill<T, I, wanted, true, false>)  \
  NUQ_ONE(p, bsr__g_n_spmm_notr_row_ccc##suffix, w, bsr_spmm_fill<T, I, wanted, true, true>)   \
  NUQ_ONE(p, bsr__g_n_sypr_notr_rr##suffix, w, bsr_sypr_fill<T, I, wanted, false, false>)      \
  NUQ_ONE(p, bsr__g_n_sypr_notr_rc##suffix, w, bsr_sypr_fill<T, I, wanted, false, true>)       \
  NUQ_ONE(p, bsr__g_n_sypr_notr_cr##suffix, w, bsr_sypr_fill<T, I, wanted, true, false>)       \
  NUQ_ONE(p, bsr__g_n_sypr_notr_cc##suffix, w, bsr_sypr_fill<T, I, wanted, true, true>)
// Syrk has a single fill for each format, and for blocks just the two equal layouts, as its one
// flag allows. Blocks come with everything or with values alone. An empty suffix stands for the
// former.
#define NUQ_PRODUCT_ROWS(p, T, w, I)                                            \
  NUQ_ONE(p, csr__g_n_spmm_notr_row_struct, w, spmm_count<T, I>)                \
  NUQ_ONE(p, csr__g_n_spmm_notr_row, w, spmm_fill<T, I, fill::all>)             \
  NUQ_ONE(p, csr__g_n_spmm_notr_row_pattern, w, spmm_fill<T, I, fill::pattern>) \
  NUQ_ONE(p, csr__g_n_spmm_notr_row_values, w, spmm_fill<T, I, fill::values>)   \
  NUQ_ONE(p, csr__g_n_syrk_notr_struct, w, syrk_count<T, I>)                    \
  NUQ_ONE(p, csr__g_n_syrk_notr_row, w, syrk_fill<T, I>)                        \
  NUQ_ONE(p, bsr__g_n_syrk_notr_rr, w, bsr_syrk_fill<T, I, false>)              \
  NUQ_ONE(p, bsr__g_n_syrk_notr_cc, w, bsr_syrk_fill<T, I, true>)               \
  NUQ_ONE(p, csr__g_n_sypr_notr_row_struct, w, sypr_count<T, I>)                \
  NUQ_ONE(p, csr__g_n_sypr_notr_row, w, sypr_fill<T, I, fill::all>)             \
  NUQ_ONE(p, csr__g_n_sypr_notr_row_pattern, w, sypr_fill<T, I, fill::pattern>) \
  NUQ_ONE(p, csr__g_n_sypr_notr_row_values, w, sypr_fill<T, I, fill::values>)   \
  NUQ_BLOCKS(p, T, w, I, , fill::all) NUQ_BLOCKS(p, T, w, I, _values, fill::values)
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_PRODUCT_ROWS)};

}  // namespace
}  // namespace nuq
