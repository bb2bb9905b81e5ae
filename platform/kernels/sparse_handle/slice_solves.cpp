// Solves, Gauss-Seidel steps and products with a strict triangle in slices (solve/slices.hpp), a block of rows at a time.

#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "sparse_blas/slices.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/optimize/sliced.hpp"

namespace nuq {
namespace {

template <class T, class I>
struct block_slices {
  index_t count, rest;  // slices; rows of the last one, or 0 if it is full
  const I* columns;
  const T* values;
  const I* starts;
  const I *row_starts = nullptr, *row_columns = nullptr;  // null, or the entries that stand by rows
  const T* row_values = nullptr;

  // The arrays of an upper triangle begin with the last rows.
  template <bool lower>
  NUQ_INLINE_IN_CLONES index_t at(index_t i) const {
    return lower ? i : count - 1 - i;
  }
  NUQ_INLINE_IN_CLONES index_t rows(index_t slice) const { return rest && slice + 1 == count ? rest : slice_height; }
  NUQ_INLINE_IN_CLONES index_t first(index_t i) const { return index_t{starts[i]} - starts[0]; }
};

// Right-hand side, whole solution and the block's part of it. The others may be null: the reciprocal diagonal, what is added to
// the rest of each row before it is divided, where that rest goes, and where the triangle's products go.
template <class T>
struct vectors {
  const T* b;
  T *x, *own;
  const T *reciprocal = nullptr, *added = nullptr;
  T *rest = nullptr, *products = nullptr;
};

// Values of 0 stand where a row has no entry: the unknown there may be anything, and isn't read.
template <class T, class I>
NUQ_INLINE_IN_CLONES void add_diagonal(const T* values, I column, const T* x, T* sums) {
  if constexpr (is_complex<T>) {
    for (index_t lane = 0; lane < slice_height; ++lane)
      if (values[lane] != T{}) sums[lane] += times(values[lane], x[column + lane]);
  } else {
    // Unrolled early, it would become eight branches in place of two vector operations.
#pragma clang loop unroll(disable) vectorize(enable) vectorize_width(8)
    for (index_t lane = 0; lane < slice_height; ++lane) {
      T product{};
      if (values[lane] != T{}) product = values[lane] * x[column + lane];
      sums[lane] += product;
    }
  }
}

template <class T, class I>
NUQ_INLINE_IN_CLONES void add_diagonals(const block_slices<T, I>& a, index_t first, index_t last, const T* x, T* sums) {
  const auto add = [&](index_t d, T* to) { add_diagonal(a.values + d * slice_height, a.columns[d], x, to); };
  if (last - first <= long_line) {
    for (index_t d = first; d < last; ++d) add(d, sums);
    return;
  }
  for (index_t d = first; d < last;) {
    T some[slice_height] = {};
    for (const index_t stop = std::min(last, d + slice_length); d < stop; ++d) add(d, some);
    for (index_t lane = 0; lane < slice_height; ++lane) sums[lane] += some[lane];
  }
}

// What remains of the right-hand side, before the division.
template <class T>
NUQ_INLINE_IN_CLONES void subtract(index_t count, vectors<T> v, const T* sums, T* rest) {
  for (index_t lane = 0; lane < count; ++lane) rest[lane] = v.b[lane] - sums[lane];
  if (v.added)
    for (index_t lane = 0; lane < count; ++lane) rest[lane] += v.added[lane];
}

// A slice whose rows only need their neighbour's unknown besides what is in `sums`. The way from row to row is one
// multiplication and one addition long.
template <bool forward, bool full, class T>
NUQ_INLINE_IN_CLONES void solve_chain(index_t rows, const T* values, vectors<T> v, T* sums) {
  const index_t count = full ? slice_height : rows;
  T known[slice_height], factors[slice_height];
  subtract(count, v, sums, known);
  std::copy_n(values, slice_height, factors);
  if (v.reciprocal)
    for (index_t lane = 0; lane < count; ++lane) {
      known[lane] = times(known[lane], v.reciprocal[lane]);
      factors[lane] = times(factors[lane], v.reciprocal[lane]);
    }
  const index_t first = forward ? 0 : count - 1;
  T neighbour = values[first] != T{} ? v.own[forward ? -1 : count] : T{};
  for (index_t i = 0; i < count; ++i) {
    const index_t lane = forward ? i : count - 1 - i;
    const bool needs = values[lane] != T{};
    if (needs) sums[lane] += times(values[lane], neighbour);
    if constexpr (is_complex<T>)
      neighbour = needs ? known[lane] - times(factors[lane], neighbour) : known[lane];
    else  // one instruction, where there is such a one
      neighbour = needs ? known[lane] - factors[lane] * neighbour : known[lane];
    v.own[lane] = neighbour;
  }
}

// Any entries, row by row.
template <bool forward, class T, class I>
NUQ_INLINE_IN_CLONES void solve_rows(const block_slices<T, I>& a, index_t first_row, index_t rows, index_t near_first,
                                     index_t near_last, vectors<T> v, T* sums) {
  for (index_t i = 0; i < rows; ++i) {
    const index_t lane = forward ? i : rows - 1 - i;
    T sum = sums[lane];
    for (index_t d = near_first; d < near_last; ++d)
      if (const T value = a.values[d * slice_height + lane]; value != T{}) sum += times(value, v.x[a.columns[d] + lane]);
    if (a.row_starts)
      add_terms(a.row_starts[first_row + lane], a.row_starts[first_row + lane + 1], sum,
                [&](T& s, index_t p) { s += times(a.row_values[p], v.x[a.row_columns[p]]); });
    sums[lane] = sum;
    const T rest = (v.added ? v.b[lane] + v.added[lane] : v.b[lane]) - sum;
    v.own[lane] = v.reciprocal ? times(rest, v.reciprocal[lane]) : rest;
  }
}

template <class T>
NUQ_INLINE_IN_CLONES vectors<T> from(vectors<T> v, index_t row) {
  return {v.b + row,
          v.x,
          v.own + row,
          v.reciprocal ? v.reciprocal + row : nullptr,
          v.added ? v.added + row : nullptr,
          v.rest ? v.rest + row : nullptr,
          v.products ? v.products + row : nullptr};
}

template <bool forward, class T, class I>
NUQ_INLINE_IN_CLONES void solve_slices(const block_slices<T, I>& a, vectors<T> whole) {
  for (index_t i = 0; i < a.count; ++i) {
    const index_t slice = a.template at<forward>(i), first_row = slice * slice_height, rows = a.rows(slice);
    const vectors<T> v = from(whole, first_row);
    const index_t row = v.own - v.x;

    // Diagonals that meet the slice itself stand at the end that is nearer to the main one.
    index_t far_first = a.first(i), far_last = a.first(i + 1);
    index_t near_first = far_first, near_last = far_last;
    if constexpr (forward) {
      while (far_last > far_first && a.columns[far_last - 1] > row - slice_height) --far_last;
      near_first = far_last;
    } else {
      while (far_first < far_last && a.columns[far_first] < row + slice_height) ++far_first;
      near_last = far_first;
    }
    T sums[slice_height] = {};
    add_diagonals(a, far_first, far_last, v.x, sums);

    const bool is_chain = near_last - near_first == 1 && a.columns[near_first] == (forward ? row - 1 : row + 1) &&
                          (!a.row_starts || a.row_starts[first_row] == a.row_starts[first_row + rows]);
    if (!is_chain)
      solve_rows<forward>(a, first_row, rows, near_first, near_last, v, sums);
    else if (rows == slice_height)
      solve_chain<forward, true>(rows, a.values + near_first * slice_height, v, sums);
    else
      solve_chain<forward, false>(rows, a.values + near_first * slice_height, v, sums);

    if (v.rest)
      for (index_t lane = 0; lane < rows; ++lane) v.rest[lane] = v.b[lane] - sums[lane];
    if (v.products)
      for (index_t lane = 0; lane < rows; ++lane) v.products[lane] = sums[lane];
  }
}

// product := -U * x, or y := y + L * x + diagonal * x, without the entries that stand by rows.
template <bool lower, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_slices(const block_slices<T, I>& a, const T* x, T* y, const T* own, const T* diagonal) {
  for (index_t i = 0; i < a.count; ++i) {
    T sums[slice_height] = {};
    add_diagonals(a, a.first(i), a.first(i + 1), x, sums);
    const index_t slice = a.template at<lower>(i), first = slice * slice_height;
    for (index_t lane = 0; lane < a.rows(slice); ++lane)
      if constexpr (lower)
        y[first + lane] += sums[lane] + times(diagonal[first + lane], own[first + lane]);
      else
        y[first + lane] = -sums[lane];
  }
}

// Compiled for each kind of processor. Complex numbers have constructors and stay as they are.
#define NUQ_SLICES(T, I, clones)                                                                            \
  clones void solve_forward(const block_slices<T, I>& a, vectors<T> v) { solve_slices<true>(a, v); }        \
  clones void solve_backward(const block_slices<T, I>& a, vectors<T> v) { solve_slices<false>(a, v); }      \
  clones void multiply(const block_slices<T, I>& a, const T* x, T* y) {                                     \
    multiply_slices<false, T>(a, x, y, nullptr, nullptr);                                                   \
  }                                                                                                         \
  clones void add_product(const block_slices<T, I>& a, const T* x, T* y, const T* own, const T* diagonal) { \
    multiply_slices<true>(a, x, y, own, diagonal);                                                          \
  }
NUQ_SLICES(float, std::int32_t, NUQ_PROCESSOR_CLONES)
NUQ_SLICES(float, std::int64_t, NUQ_PROCESSOR_CLONES)
NUQ_SLICES(double, std::int32_t, NUQ_PROCESSOR_CLONES)
NUQ_SLICES(double, std::int64_t, NUQ_PROCESSOR_CLONES)
NUQ_SLICES(cfloat, std::int32_t, inline)
NUQ_SLICES(cfloat, std::int64_t, inline)
NUQ_SLICES(cdouble, std::int32_t, inline)
NUQ_SLICES(cdouble, std::int64_t, inline)

#define NUQ_FORWARD                                                                                                  \
  I, I slices, I rest, const I *columns, const T *values, const I *starts, const I *, const I *, const I *in_starts, \
      const I *in_columns, const T *in_values, const T *b, T *x, T *own
#define NUQ_BACKWARD                                                                                                           \
  I, I slices, I rest, const I *columns, const T *values, const I *starts, const I *, const I *in_starts, const I *in_columns, \
      const T *in_values, const T *b, T *x, T *own
#define NUQ_BLOCK \
  block_slices<T, I> { slices, rest, columns, values, starts, in_starts, in_columns, in_values }

template <class T, class I>
void forward_solve(NUQ_FORWARD, const T* reciprocal) {
  solve_forward(NUQ_BLOCK, {b, x, own, reciprocal});
}
template <class T, class I>
void forward_unit_solve(NUQ_FORWARD, const T*) {
  solve_forward(NUQ_BLOCK, {b, x, own});
}
template <class T, class I>
void forward_step(NUQ_FORWARD, T* left, const T* reciprocal) {
  solve_forward(NUQ_BLOCK, {b, x, own, reciprocal, nullptr, left});
}
template <class T, class I>
void forward_step_add(NUQ_FORWARD, T* left, const T* added, const T* reciprocal) {
  solve_forward(NUQ_BLOCK, {b, x, own, reciprocal, added, left});
}
template <class T, class I>
void backward_solve(NUQ_BACKWARD, const T* reciprocal) {
  solve_backward(NUQ_BLOCK, {b, x, own, reciprocal});
}
template <class T, class I>
void backward_unit_solve(NUQ_BACKWARD, const T*) {
  solve_backward(NUQ_BLOCK, {b, x, own});
}
template <class T, class I>
void backward_step_mv(NUQ_BACKWARD, T* y, const T* reciprocal) {
  solve_backward(NUQ_BLOCK, {b, x, own, reciprocal, nullptr, nullptr, y});
}
template <class T, class I>
void forward_product(I, I slices, I rest, const I* columns, const T* values, const I* starts, const T* x, T* product) {
  multiply({slices, rest, columns, values, starts}, x, product);
}
template <class T, class I>
void backward_product(I, I slices, I rest, const I* columns, const T* values, const I* starts, const T* x, T* y, const T* own,
                      const T* diagonal) {
  add_product({slices, rest, columns, values, starts}, x, y, own, diagonal);
}

// The whole triangle in one call, for matrices of which the slices have every entry. `first_row` and `first_slice` have the
// blocks of rows in which slices are cut, as in slice_cuts.
template <class T, class I>
void whole_forward_solve(I slices, const I* first_row, const I* first_slice, const I* starts, const I* columns, const T* values,
                         const T* b, T* x, const T* reciprocal) {
  for (index_t block = 0; first_slice[block] < slices; ++block) {
    const index_t row = first_row[block], slice = first_slice[block], diagonal = starts[slice];
    solve_forward(block_slices<T, I>{first_slice[block + 1] - slice, (first_row[block + 1] - row) % slice_height,
                                     columns + diagonal, values + diagonal * slice_height, starts + slice},
                  {b + row, x, x + row, reciprocal + row});
  }
}
// Callers name what belongs to rows from the last slice on, as if there were 8 rows in each.
template <class T, class I>
void whole_backward_solve(I slices, const I* first_row, const I* first_slice, const I* starts, const I* columns,
                          const T* values, const T* b, T* x, const T* reciprocal) {
  const index_t last = (index_t{slices} - 1) * slice_height;
  first_row -= last, b -= last, reciprocal -= last;
  index_t block = 0;
  while (first_slice[block] < slices) ++block;
  while (--block >= 0) {
    const index_t row = first_row[block], slice = slices - first_slice[block + 1], diagonal = starts[slice];
    solve_backward(block_slices<T, I>{first_slice[block + 1] - first_slice[block], (first_row[block + 1] - row) % slice_height,
                                      columns + diagonal, values + diagonal * slice_height, starts + slice},
                   {b + row, x, x + row, reciprocal + row});
  }
}

// A triangle of a dense matrix by rows. What stands on its diagonal isn't read.
template <class T, index_t order, bool lower>
void dense_solve(const T* matrix, const T* b, T* x, const T* reciprocal) {
  for (index_t i = 0; i < order; ++i) {
    const index_t row = lower ? i : order - 1 - i;
    T rest = b[row];
    for (index_t j = lower ? 0 : row + 1; j < (lower ? row : order); ++j) rest -= times(matrix[row * order + j], x[j]);
    x[row] = times(rest, reciprocal[row]);
  }
}

// Names with high_opt are for processors on which other drivers run; the steps are the same.
#define NUQ_SLICE_SOLVES(p, T, w, I)                                                     \
  NUQ_KERNEL(nuq_sparse_##p##_sv_fwd_ker_n_##w, forward_solve<T, I>),                    \
      NUQ_KERNEL(nuq_sparse_##p##_sv_fwd_ker_u_##w, forward_unit_solve<T, I>),           \
      NUQ_KERNEL(nuq_sparse_##p##_sv_fwd_ker0_##w, forward_step<T, I>),                  \
      NUQ_KERNEL(nuq_sparse_##p##_sv_fwd_ker1_##w, forward_step_add<T, I>),              \
      NUQ_KERNEL(nuq_sparse_##p##_sv_bwd_ker0_##w, backward_solve<T, I>),                \
      NUQ_KERNEL(nuq_sparse_##p##_sv_bwd_ker0_u_##w, backward_unit_solve<T, I>),         \
      NUQ_KERNEL(nuq_sparse_##p##_sv_bwd_ker1_##w, backward_step_mv<T, I>),              \
      NUQ_KERNEL(nuq_sparse_##p##_sv_fwd_ker_n_high_opt_##w, forward_solve<T, I>),       \
      NUQ_KERNEL(nuq_sparse_##p##_sv_fwd_ker0_high_opt_##w, forward_step<T, I>),         \
      NUQ_KERNEL(nuq_sparse_##p##_sv_fwd_ker1_high_opt_##w, forward_step_add<T, I>),     \
      NUQ_KERNEL(nuq_sparse_##p##_sv_bwd_ker0_high_opt_##w, backward_solve<T, I>),       \
      NUQ_KERNEL(nuq_sparse_##p##_sv_bwd_ker1_high_opt_##w, backward_step_mv<T, I>),     \
      NUQ_KERNEL(nuq_sparse_##p##_sv_esb_fwd_ker_n_1thr_##w, whole_forward_solve<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_sv_esb_bwd_ker0_1thr_##w, whole_backward_solve<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_dense_l_sv8x8_##w, dense_solve<T, 8, true>),           \
      NUQ_KERNEL(nuq_sparse_##p##_dense_u_sv8x8_##w, dense_solve<T, 8, false>),          \
      NUQ_KERNEL(nuq_sparse_##p##_dense_l_sv64x64_##w, dense_solve<T, 64, true>),        \
      NUQ_KERNEL(nuq_sparse_##p##_dense_u_sv64x64_##w, dense_solve<T, 64, false>),       \
      NUQ_KERNEL(nuq_sparse_##p##_mv_fwd_ker_##w, forward_product<T, I>),                \
      NUQ_KERNEL(nuq_sparse_##p##_mv_bwd_ker_##w, backward_product<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_SLICE_SOLVES)};

}  // namespace
}  // namespace nuq
