// Triangular solves with matrices of square blocks, whose diagonal blocks are factored (solve/diagonal.hpp), one block row a
// call; and a whole solve for matrices that nothing has prepared.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/solve/block_system.hpp"
#include "sparse_handle/solve/dense_columns.hpp"
#include "sparse_handle/solve/diagonal.hpp"

namespace nuq {
namespace {

// to -= block * from
template <int fixed, bool by_columns, class T>
void subtract_product(index_t known_later, const T* block, const T* from, T* to) {
  const index_t order = fixed ? fixed : known_later;
  if constexpr (by_columns) {
    for (index_t j = 0; j < order; ++j)
      for (index_t i = 0; i < order; ++i) to[i] -= times(block[j * order + i], from[j]);
  } else {
    for (index_t i = 0; i < order; ++i) {
      T sum{};
      for (index_t j = 0; j < order; ++j) sum += times(block[i * order + j], from[j]);
      to[i] -= sum;
    }
  }
}

// Solves with one diagonal block in place: x has the right side of this block row and is
// overwritten. Whole blocks use the factors and pivots made beforehand; the other types read the
// plain diagonal values, and so need no pivots.
template <int fixed, class T, class I>
void solve_diagonal(const diagonal_data<T, I>& data, index_t order, index_t row, int type, bool upper, bool unit, T* x) {
  // Blocks are stored for all rows without gaps: with order 3, row 2 has its block at 18 and its
  // pivots at 6.
  const index_t first = row * order * order;
  if (counts_whole_blocks(type)) {
    if (!unit)
      diagonal_block<T, fixed>(order, &data.factored_blocks[first], &data.block_pivots[row * order]).solve_factored(x, 1);
    // With a unit diagonal the whole block counts as the identity, and x is left as it is.
    return;
  }
  const diagonal_block<T, fixed> block(order, &data.diagonal_values[first], nullptr);
  if (type == NUQ_SPARSE_DIAGONAL) {
    if (!unit) block.scale(x, 1);
  } else if (upper) {
    block.template substitute<true>(x, 1, unit);
  } else {
    block.template substitute<false>(x, 1, unit);
  }
}

// `positions` has where each row's blocks at or right of the diagonal begin.
template <class T, class I, bool upper>
int bsr_level_sv(I unit, I at, I block_size, I block_layout, const T* values, const I* columns, const I* starts_or_ends,
                 const I* order, const I* positions, const T* x, T* y, I base, const diagonal_data<T, I>* diagonal, int type, I,
                 T alpha) {
  // `at` is a place in the order of solving if there is one, and otherwise the row itself. The
  // rows that this one refers to must have been solved by earlier calls, as their results are read
  // from y.
  const index_t row = order ? order[at] : at;
  // `positions` counts from zero, while `starts_or_ends` carries the base. It has the ends of the
  // rows for an upper triangle and their starts for a lower one, since the other limit comes from
  // `positions`.
  index_t first = upper ? positions[row] : starts_or_ends[row] - base;
  // A diagonal solve gets an empty range, so that no other block is subtracted.
  const index_t end = type == NUQ_SPARSE_DIAGONAL ? first : upper ? starts_or_ends[row] - base : positions[row];
  while (upper && first < end && columns[first] - base == row) ++first;
  const auto solve = [&]<int fixed, bool by_columns>() {
    const index_t size = fixed ? fixed : block_size;
    T* const own = y + row * size;
    // An array can't have zero elements; the single one for unknown orders stays unused, as `rest`
    // is then the row's place in y.
    T local[fixed ? fixed : 1];
    T* const rest = fixed ? local : own;  // small ones stay in registers
    for (index_t i = 0; i < size; ++i) rest[i] = times(alpha, x[row * size + i]);
    // The solved part of y that belongs to block p.
    const auto other = [=](index_t p) { return y + (columns[p] - base) * size; };
    // The two steps lead to the next row and to the next column within a block: 1 and size by
    // columns, size and 1 by rows.
    if (end - first > long_line)
      subtract_long_block_row(size, by_columns ? 1 : size, by_columns ? size : 1, false, {first, end - first}, values, other,
                              rest, 1);
    else
      for (index_t p = first; p < end; ++p) subtract_product<fixed, by_columns>(size, values + p * size * size, other(p), rest);
    // The diagonal comes last: `rest` must first be alpha * x less the products with all other
    // blocks of the row.
    solve_diagonal<fixed>(*diagonal, size, row, type, upper, unit, rest);
    if (fixed) std::copy_n(rest, size, own);
  };
  // Orders outside the list run with fixed = 0 and take their size from block_size.
  with_order<2, 3, 4, 5, 6, 7, 8>(block_size, [&]<int fixed>() {
    block_layout ? solve.template operator()<fixed, true>() : solve.template operator()<fixed, false>();
  });
  return NUQ_SPARSE_SUCCESS;
}

// `letter` is T for the transposed blocks.
template <class T, class I>
int bsr_diagonal_sv(int letter, I row, I block_size, const T*, const T* x, T* y, const diagonal_data<T, I>* diagonal, T alpha) {
  const index_t order = block_size;
  const diagonal_block<T> block(order, &diagonal->factored_blocks[row * order * order], &diagonal->block_pivots[row * order]);
  T* const own = y + row * order;
  for (index_t i = 0; i < order; ++i) own[i] = times(alpha, x[row * order + i]);
  // The right side was copied to y and is solved there. Letters other than T all take the blocks
  // as they are.
  letter == 'T' ? block.solve_factored_transposed(own, 1) : block.solve_factored(own, 1);
  return NUQ_SPARSE_SUCCESS;
}

// Packed matrices.
template <class T, class I>
int bsr_diagonal_sm(I row, I rows, I block_size, int layout, I n, const T* x, T* y, const diagonal_data<T, I>* diagonal,
                    T alpha) {
  const index_t order = block_size;
  const diagonal_block<T> block(order, &diagonal->factored_blocks[row * order * order], &diagonal->block_pivots[row * order]);
  const bool by_rows = layout == NUQ_SPARSE_ROW_MAJOR;
  // Packed means without gaps: with 10 block rows of order 3 and n = 4, the leading dimension is 4
  // by rows and 30 by columns.
  const index_t ld = by_rows ? n : rows * order;
  const auto from = columns_by(by_rows, x, ld);
  const auto to = columns_by(by_rows, y, ld);
  for (index_t j = 0; j < n; ++j) {
    for (index_t i = row * order; i < (row + 1) * order; ++i) to(i, j) = times(alpha, from(i, j));
    // Within a column of y, neighbours are row_step apart, which depends on the layout; the solve
    // has to walk with the same step.
    block.solve_factored(&to(row * order, j), to.row_step);
  }
  return NUQ_SPARSE_SUCCESS;
}

// `part`: L and U, a triangle with whole blocks on the diagonal; D, these alone.
template <class T, class I>
int bsr_whole_sv(I rows, I block_size, I block_layout, const T* values, const I* columns, const I* starts, const I* ends,
                 const T* x, T* y, int diagonal, I base, char part, T alpha) {
  const index_t order = block_size;
  const work_array<T> block = make_work<T>(order * order);
  const work_array<std::int64_t> pivots = make_work<std::int64_t>(order);
  // Asked before y is written, so that y keeps its contents if memory runs out.
  if (!block || !pivots) return NUQ_SPARSE_NO_MEMORY;
  // All of y becomes the scaled right side first, and the system is then solved in place.
  for (index_t i = 0; i < rows * order; ++i) y[i] = times(alpha, x[i]);
  const line_view<T, I> a{rows, rows, base, block_size, starts, ends, columns, values};
  // Letters other than U and D mean a lower triangle.
  const block_meaning how{.upper = part == 'U',
                          .unit = diagonal == NUQ_SPARSE_UNIT,
                          .transposed = false,
                          .conjugated = false,
                          .only_diagonal = part == 'D',
                          .whole_blocks = true,
                          .by_columns = block_layout != 0};
  with_order<2, 3, 4>(order,
                      [&]<int fixed>() { block_system<T, I, fixed>(a, how).solve(y, 1, {order, block.get(), pivots.get()}); });
  return NUQ_SPARSE_SUCCESS;
}

// The triangle is fixed by the name, but the layout of the blocks is an argument, so one entry
// serves both layouts.
#define NUQ_BLOCK_SOLVES(p, T, w, I)                                             \
  NUQ_KERNEL(nuq_sparse_##p##_bsr_ntl_sv_ker_##w, bsr_level_sv<T, I, false>),    \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ntu_sv_ker_##w, bsr_level_sv<T, I, true>), \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ntd_sv_ker_##w, bsr_diagonal_sv<T, I>),    \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ntd_sm_ker_##w, bsr_diagonal_sm<T, I>),    \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_nt_sv_noopt_##w, bsr_whole_sv<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_BLOCK_SOLVES)};

}  // namespace
}  // namespace nuq
