/*
 * Gives the kernels for sliced triangles one set of names for each value and index type, and calls
 * them for one block of a sweep record. A sweep_block finds the block's rows and slices once; its
 * methods then put together the kernel's arguments from the slices, the entries by rows and the
 * vectors. Solves leave both kinds of entries to the kernel, while products let it do the slices
 * and add the other entries afterwards. The block only refers to the record, which must outlive
 * it.
 */
#pragma once

#include "blas/times.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/solve/sweep_record.hpp"

// The kernels for blocks of a sweep record. Vectors are whole, except for right-hand sides of solves, which begin at the block:
// they may be made for it alone.
namespace nuq {

// Left without a definition, so that a pair of types without kernels fails to compile.
template <class T, class I>
struct slice_kernels;

#define NUQ_SLICE_KERNELS(p, T, w, I)                                                      \
  template <>                                                                              \
  struct slice_kernels<T, I> {                                                             \
    static constexpr auto* solve_lower = nuq_sparse_##p##_sv_fwd_ker_n_##w;                \
    static constexpr auto* solve_unit_lower = nuq_sparse_##p##_sv_fwd_ker_u_##w;           \
    static constexpr auto* solve_upper = nuq_sparse_##p##_sv_bwd_ker0_##w;                 \
    static constexpr auto* solve_unit_upper = nuq_sparse_##p##_sv_bwd_ker0_u_##w;          \
    static constexpr auto* solve_whole_lower = nuq_sparse_##p##_sv_esb_fwd_ker_n_1thr_##w; \
    static constexpr auto* solve_whole_upper = nuq_sparse_##p##_sv_esb_bwd_ker0_1thr_##w;  \
    static constexpr auto* step_forward = nuq_sparse_##p##_sv_fwd_ker0_##w;                \
    static constexpr auto* step_forward_add = nuq_sparse_##p##_sv_fwd_ker1_##w;            \
    static constexpr auto* step_backward_mv = nuq_sparse_##p##_sv_bwd_ker1_##w;            \
    static constexpr auto* multiply_upper = nuq_sparse_##p##_mv_fwd_ker_##w;               \
    static constexpr auto* add_lower_product = nuq_sparse_##p##_mv_bwd_ker_##w;            \
  };
NUQ_SPARSE_EACH_TYPE(NUQ_SLICE_KERNELS)
#undef NUQ_SLICE_KERNELS

template <class T, class I>
class sweep_block {
 public:
  // 20 rows make 3 slices with a rest of 4; a rest of 0 means that the last slice is full too.
  sweep_block(const symgs_optimal_data<T, I>& a, index_t block)
      : a_(a),
        rows_(a.graph.rows(block)),
        first_slice_(a.first_slice[block]),
        slices_(static_cast<I>(a.first_slice[block + 1] - first_slice_)),
        rest_(static_cast<I>(rows_.length % slice_height)) {}

  range rows() const { return rows_; }

  // `more` are the vectors that the kernel takes after the solution, up to the reciprocal diagonal.
  template <class Kernel, class... More>
  void solve_lower(Kernel* kernel, const T* b, T* x, More*... more) const {
    // b goes in as it is, since it begins at the block. x goes in twice: whole, for unknowns of
    // other blocks, and from the block's first row on, for the solution.
    with(a_.lower, [&](auto... slices) {
      with_rows(a_.lower, [&](auto... others) {
        kernel(slices..., nullptr, nullptr, others..., b, x, x + rows_.start, more + rows_.start..., reciprocal());
      });
    });
  }
  template <class Kernel, class... More>
  void solve_upper(Kernel* kernel, const T* b, T* x, More*... more) const {
    with(a_.upper, [&](auto... slices) {
      with_rows(a_.upper, [&](auto... others) {
        kernel(slices..., nullptr, others..., b, x, x + rows_.start, more + rows_.start..., reciprocal());
      });
    });
  }

  // product := -U * x
  void multiply_upper(const T* x, T* product) const {
    // The kernel sets the product from the diagonals, and add_others only adds to it, so it has to
    // come second.
    with(a_.upper, [&](auto... slices) { slice_kernels<T, I>::multiply_upper(slices..., x, product + rows_.start); });
    add_others(a_.upper, x, T{-1}, product);
  }
  // y := y + L * x + D * x
  void add_lower_product(const T* x, T* y) const {
    with(a_.lower, [&](auto... slices) {
      slice_kernels<T, I>::add_lower_product(slices..., x, y + rows_.start, x + rows_.start, a_.diagonal.get() + rows_.start);
    });
    add_others(a_.lower, x, T{1}, y);
  }

 private:
  const T* reciprocal() const { return a_.reciprocal.get() + rows_.start; }

  template <class Call>
  void with(const sliced_triangle<T, I>& t, const Call& call) const {
    // The triangle is known by its address, so `t` must be a member of a_ and not a copy. Upper
    // slices count from the end: of 10, a block's slices 4 to 6 are 3 to 5 there, and 10 - 4 - 3 =
    // 3 is the first.
    const index_t slices = a_.first_slice[a_.graph.blocks],
                  first = &t == &a_.lower ? first_slice_ : slices - first_slice_ - slices_;
    // Columns and values are moved to the block's first diagonal, but the starts still count from
    // the triangle's first one, so only their differences from starts[first] fit the moved
    // pointers.
    const index_t diagonal = t.starts[first];
    call(I{slice_height}, slices_, rest_, t.columns.get() + diagonal, t.values.get() + diagonal * slice_height,
         t.starts.get() + first);
  }
  template <class Call>
  void with_rows(const sliced_triangle<T, I>& t, const Call& call) const {
    // Null has to stay null, as the sign that no entries stand by rows. Columns and values aren't
    // moved, because row_starts counts from their beginning.
    call(t.row_starts ? t.row_starts.get() + rows_.start : nullptr, t.row_columns.get(), t.row_values.get());
  }
  void add_others(const sliced_triangle<T, I>& t, const T* x, T sign, T* y) const {
    if (!t.row_starts) return;
    for (index_t row = rows_.start; row < rows_.end(); ++row)
      for (index_t p = t.row_starts[row]; p < t.row_starts[row + 1]; ++p)
        y[row] += sign * times(t.row_values[p], x[t.row_columns[p]]);
  }

  const symgs_optimal_data<T, I>& a_;
  range rows_;
  // Must stand before slices_, which the constructor computes from it: members are initialized in
  // the order of their declaration.
  index_t first_slice_;
  I slices_, rest_;
};

}  // namespace nuq
