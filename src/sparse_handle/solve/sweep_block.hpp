#pragma once

#include "blas/times.hpp"
#include "sparse_blas/slices.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/solve/sweep_record.hpp"

// One block of a sweep record, and what kernels are told of it. Vectors are whole, except for right-hand sides of solves, which
// begin at the block: they may be made for it alone.
namespace nuq {

template <class T, class I>
class sweep_block {
 public:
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
    with(a_.upper, [&](auto... slices) { sparse_kernel::mv_fwd_ker<T, I>(slices..., x, product + rows_.start); });
    add_others(a_.upper, x, T{-1}, product);
  }
  // y := y + L * x + D * x
  void add_lower_product(const T* x, T* y) const {
    with(a_.lower, [&](auto... slices) {
      sparse_kernel::mv_bwd_ker<T, I>(slices..., x, y + rows_.start, x + rows_.start, a_.diagonal.get() + rows_.start);
    });
    add_others(a_.lower, x, T{1}, y);
  }

 private:
  const T* reciprocal() const { return a_.reciprocal.get() + rows_.start; }

  template <class Call>
  void with(const sliced_triangle<T, I>& t, const Call& call) const {
    const index_t slices = a_.first_slice[a_.graph.blocks],
                  first = &t == &a_.lower ? first_slice_ : slices - first_slice_ - slices_;
    const index_t diagonal = t.starts[first];
    call(I{slice_height}, slices_, rest_, t.columns.get() + diagonal, t.values.get() + diagonal * slice_height,
         t.starts.get() + first);
  }
  template <class Call>
  void with_rows(const sliced_triangle<T, I>& t, const Call& call) const {
    call(t.row_starts ? t.row_starts.get() + rows_.start : nullptr, t.row_columns.get(), t.row_values.get());
  }
  void add_others(const sliced_triangle<T, I>& t, const T* x, T sign, T* y) const {
    if (!t.row_starts) return;
    for (index_t row = rows_.start; row < rows_.end(); ++row) {
      T sum = y[row];
      add_terms(t.row_starts[row], t.row_starts[row + 1], sum,
                [&](T& s, index_t p) { s += sign * times(t.row_values[p], x[t.row_columns[p]]); });
      y[row] = sum;
    }
  }

  const symgs_optimal_data<T, I>& a_;
  range rows_;
  index_t first_slice_;
  I slices_, rest_;
};

}  // namespace nuq
