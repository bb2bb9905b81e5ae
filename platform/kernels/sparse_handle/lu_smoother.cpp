// The stages of the block LU smoother, on blocks of any order; small ones have loops of a known length.

#include <algorithm>
#include <type_traits>

#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/solve/long_block_row.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// y += sign * block * x
template <class T, class Order>
[[gnu::always_inline]] inline void add_block(Order order, bool by_columns, real_of<T> sign, const T* block, const T* x, T* y) {
  // Element (i, j) is at i * down + j * right: for order 3, element (1, 2) is at 7 by columns and
  // at 5 by rows.
  const index_t down = by_columns ? 1 : order, right = by_columns ? order : 1;
  for (index_t i = 0; i < order; ++i) {
    T sum{};
    for (index_t j = 0; j < order; ++j) sum += times(block[i * down + j * right], x[j]);
    y[i] += sign * sum;
  }
}

// The body is a generic lambda, compiled once for each constant order and once for an order known
// only at run time. A constant converts to index_t wherever a number is needed.
template <class Body>
void with_order(index_t order, const Body& body) {
  switch (order) {
    case 2: return body(std::integral_constant<index_t, 2>{});
    case 3: return body(std::integral_constant<index_t, 3>{});
    case 4: return body(std::integral_constant<index_t, 4>{});
    default: body(order);
  }
}

// rest := rest + b + (diagonal blocks) * x
template <class T, class I>
int add_diagonal(I, I rows, I block_size, const T* blocks, const T* x, const T* b, T* rest) {
  // Diagonal blocks are read by rows and lie one after another: with order 3, that of row 5 starts
  // at element 45.
  with_order(block_size, [&](auto order) {
    for (index_t i = 0; i < rows * order; ++i) rest[i] += b[i];
    for (index_t row = 0; row < rows; ++row)
      add_block<T>(order, false, 1, blocks + row * order * order, x + row * order, rest + row * order);
  });
  return NUQ_SPARSE_SUCCESS;
}

// Whether a block counts is told by its column, so that the caller's rows may stay in any order.
template <class T, class I, class Order, class Counts>
void subtract_row(Order order, bool by_columns, index_t row, const T* values, const I* starts, const I* indices,
                  const Counts& counts, const T* x, T* y) {
  // The first start tells what the arrays count from, and the columns have to count from the same.
  // With starts 1, 3, 6, row 1 has the blocks 2 to 5, counted from 0 and without the last.
  const index_t base = starts[0], first = starts[row] - base, last = starts[row + 1] - base;
  // Gives the part of x that belongs to a block, or null for a block to leave out. Long and short
  // rows both go by it.
  const auto from = [&](index_t p) {
    const index_t column = indices[p] - base;
    return counts(column) ? x + column * order : nullptr;
  };
  if (last - first > long_line)
    return subtract_long_block_row(order, by_columns ? 1 : order, by_columns ? order : 1, false, {first, last - first}, values,
                                   from, y, 1);
  for (index_t p = first; p < last; ++p)
    if (const T* const part = from(p)) add_block<T>(order, by_columns, -1, values + p * order * order, part, y);
}

// to := inverses * (from - (blocks left of the diagonal) * to), row by row.
template <class T, class I>
int solve_lower(I, I rows, const T* inverses, I block_size, I block_layout, const T* values, const I* starts, const I* indices,
                T* from, T* to) {
  // Rows go downwards because each needs the finished parts of `to` above it. `from` is used up:
  // it ends as the right-hand side less the products with the blocks on the left.
  with_order(block_size, [&](auto order) {
    for (index_t row = 0; row < rows; ++row) {
      T* const rest = from + row * order;
      subtract_row(
          order, block_layout != 0, row, values, starts, indices, [row](index_t column) { return column < row; }, to, rest);
      // add_block adds to its target, so the old contents have to go first. The subtraction above
      // hasn't read them, as it takes only columns before this row.
      std::fill_n(to + row * order, index_t{order}, T{});
      add_block<T>(order, false, 1, inverses + row * order * order, rest, to + row * order);
    }
  });
  return NUQ_SPARSE_SUCCESS;
}

// from := from - inverses * (blocks right of the diagonal) * from, from the last row up; x := x + from. Columns without a row
// have no part in it.
template <class T, class I>
int solve_upper(I, I rows, I, const T* inverses, I block_size, I block_layout, const T* values, const I* starts,
                const I* indices, T* from, T* x) {
  // Allocated before anything is written, so that a lack of memory leaves `from` and `x` as they
  // were.
  const work_array<T> sums = make_work<T>(block_size);
  if (!sums) return NUQ_SPARSE_NO_MEMORY;
  with_order(block_size, [&](auto order) {
    // Upwards, as a row needs the final values of `from` in the rows below it.
    for (index_t row = rows - 1; row >= 0; --row) {
      // Subtracting from zero gives the sums with their sign turned, so adding the inverse times
      // them below subtracts. With numbers for blocks: a block 2 and a value 3 give -6, an inverse
      // of 0.5 makes it -3, and 5 in `from` becomes 2.
      std::fill_n(sums.get(), index_t{order}, T{});
      subtract_row(
          order, block_layout != 0, row, values, starts, indices,
          [row, rows](index_t column) { return column > row && column < rows; }, from, sums.get());
      add_block<T>(order, false, 1, inverses + row * order * order, sums.get(), from + row * order);
      for (index_t i = row * order; i < (row + 1) * order; ++i) x[i] += from[i];
    }
  });
  return NUQ_SPARSE_SUCCESS;
}

// How many rows of a block are summed together. An order known only at run time goes in groups of
// at most 8: order 10 takes 8 rows, then 2.
template <class Order>
inline constexpr index_t most_rows = 8;
// A constant order makes one group of the whole block.
template <index_t order>
inline constexpr index_t most_rows<std::integral_constant<index_t, order>> = order;

// y -= (the blocks from `first` to `last`) * x, with blocks by columns and counted from 0. The sums of a group of rows stay in
// registers.
template <class T, class I, class Order>
NUQ_INLINE_IN_CLONES void subtract_columns(Order order, const T* values, const I* columns, index_t first, index_t last,
                                           const T* x, T* y) {
  constexpr index_t widest = most_rows<Order>;
  for (index_t group = 0; group < order; group += widest) {
    const index_t height = std::min<index_t>(widest, order - group);
    T sums[widest] = {};
    for (index_t p = first; p < last; ++p) {
      // `block` starts at the group's first row, so column j has its elements from j * order on.
      // With order 10 and the group from row 8, i = 1 and j = 1 reach element 19, which is row 9
      // of column 1.
      const T *const block = values + p * order * order + group, *const from = x + columns[p] * index_t{order};
      for (index_t j = 0; j < order; ++j)
        for (index_t i = 0; i < height; ++i) sums[i] += times(block[j * order + i], from[j]);
    }
    for (index_t i = 0; i < height; ++i) y[group + i] -= sums[i];
  }
}

// For order 4 these overloads are preferred to the template, being no templates themselves. The
// explicit arguments in the body name the template, without which the function would call itself.
#define NUQ_CLONES(T, I)                                                                                                  \
  NUQ_PROCESSOR_CLONES void subtract_columns(std::integral_constant<index_t, 4> order, const T* values, const I* columns, \
                                             index_t first, index_t last, const T* x, T* y) {                             \
    subtract_columns<T, I>(order, values, columns, first, last, x, y);                                                    \
  }
NUQ_CLONES(float, std::int32_t)
NUQ_CLONES(float, std::int64_t)
NUQ_CLONES(double, std::int32_t)
NUQ_CLONES(double, std::int64_t)

template <class T, class I, class Order>
void subtract_row(Order order, const T* values, const I* columns, index_t first, index_t last, const T* x, T* y) {
  // A short row is summed in one go. A longer one is cut into slices, each with sums from zero
  // that are subtracted from y before the next, so that no single sum runs over the whole row.
  if (last - first <= long_line) return subtract_columns(order, values, columns, first, last, x, y);
  for_each_block({first, last - first}, slice_length, false,
                 [&](range some) { subtract_columns(order, values, columns, some.start, some.end(), x, y); });
}

// As solve_lower and solve_upper, on triangles that stand apart and for the rows from `first_row` on: the others may be another
// thread's.
template <class T, class I>
int sweep_lower(I, I rows, const T* inverses, I block_size, I first_row, I, const T* values, const I* starts, const I* columns,
                T* from, T* to, const lu_smoother_optimal_data<T, I>*) {
  with_order(block_size, [&](auto order) {
    // Rows keep their numbers in the whole matrix: `first_row` 4 with 3 rows means 4, 5 and 6, and
    // all arrays are indexed by these. No column is tested here, so the triangle may hold only
    // blocks left of the diagonal, and the parts of `to` they lead to must be finished, whichever
    // thread computes them.
    for (index_t row = first_row; row < index_t{first_row} + rows; ++row) {
      T* const rest = from + row * order;
      subtract_row(order, values, columns, starts[row], starts[row + 1], to, rest);
      std::fill_n(to + row * order, index_t{order}, T{});
      add_block<T>(order, false, 1, inverses + row * order * order, rest, to + row * order);
    }
  });
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int sweep_upper(I, I rows, const T* inverses, I block_size, I first_row, I, const T* values, const I* starts, const I* columns,
                T* from, T* x, T* work, const lu_smoother_optimal_data<T, I>*) {
  with_order(block_size, [&](auto order) {
    // The parts of `from` that the blocks right of the diagonal lead to must be final, including
    // those below this range of rows.
    for (index_t row = index_t{first_row} + rows - 1; row >= first_row; --row) {
      // `work` is indexed like `from`, so threads with different rows write to different places in
      // it, and nothing has to be allocated here.
      T* const minus_sums = work + row * order;
      std::fill_n(minus_sums, index_t{order}, T{});
      subtract_row(order, values, columns, starts[row], starts[row + 1], from, minus_sums);
      add_block<T>(order, false, 1, inverses + row * order * order, minus_sums, from + row * order);
      // This part of `from` is final now, so it can go into the solution.
      for (index_t i = row * order; i < (row + 1) * order; ++i) x[i] += from[i];
    }
  });
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_LU_SMOOTHER(p, T, w, I)                                                           \
  NUQ_KERNEL(nuq_sparse_##p##_block_diag_mv_ker_##w, add_diagonal<T, I>),                     \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ng_lu_smoother_lower_solve_def_##w, solve_lower<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ng_lu_smoother_upper_solve_def_##w, solve_upper<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ng_fused_lower_solve_##w, sweep_lower<T, I>),           \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ng_fused_upper_solve_##w, sweep_upper<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_LU_SMOOTHER)};

}  // namespace
}  // namespace nuq
