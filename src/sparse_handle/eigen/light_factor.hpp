#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "platform/core/services.h"
#include "platform/core/solver/supernode/panel.hpp"
#include "threading/processor.hpp"

namespace nuq {

// A light Cholesky factor L, copied from the direct solver's panels. With few numbers in each, the solver's call and its ways
// from panel to panel take several times as long as the work on one vector.
//
// Where a panel has L₁ on the diagonal and L₂ below it, here stand L₁⁻¹ and -L₂ L₁⁻¹. So no unknown waits for another one of
// its panel, and in both directions a panel is one product.
template <class T, class I>
class light_factor {
 public:
  // False if the factor isn't light, or memory is missing.
  bool take(const solver::kept_system<I>& system) {
    constexpr index_t most_of_each_row = 64, most_values = 1 << 19;  // threads share larger ones
    size_ = count_ = backward_size_ = 0;
    const solver::solver_record<I>& record = system.record;
    const index_t n = record.scalar_order;
    if (record.value_count > std::min(most_of_each_row * n, most_values)) return false;
    const solver::factor<T, I> all = record.template factor<T>(system.factors[0]);
    if (!make_room(n, all)) return false;

    for (index_t i = 0; i < n; ++i) row_at_[i] = static_cast<std::int32_t>(record.permutation[i] - 1);
    std::int32_t* rows = rows_below_.get();
    T *forward = forward_.get(), *backward = backward_.get() + backward_size_;
    for (I s = 1; s <= all.count; ++s) {
      const solver::panel<T, I> p = solver::panel_of(all, s);
      panels_[s - 1] = {static_cast<std::int32_t>(p.first_column - 1), static_cast<std::int32_t>(p.width),
                        static_cast<std::int32_t>(p.below()), rows};
      for (index_t i = p.width; i < p.height; ++i) *rows++ = static_cast<std::int32_t>(p.rows[i] - 1);
      invert(p);
      const index_t ld = in_strips(p.height);
      forward = write_strips(p.height, p.width, 1, ld, forward);
      backward -= in_strips(p.width) * p.height;  // in the order in which they will be read
      write_strips(p.width, p.height, ld, 1, backward);
    }
    size_ = n;
    count_ = all.count;
    return true;
  }

  // x := L⁻¹ x. Both are false if nothing was taken.
  bool solve_forward(T* x) const {
    has_fused_operations() ? forward_fused(x) : forward(x);
    return size_ > 0;
  }
  // x := L⁻ᵀ x
  bool solve_backward(T* x) const {
    has_fused_operations() ? backward_fused(x) : backward(x);
    return size_ > 0;
  }

 private:
  struct panel {
    std::int32_t first, width, below;
    const std::int32_t* rows;  // below
  };
  // So many rows of a product stand in registers. Their matrix has them side by side, column after column.
  static constexpr index_t strip = 8;
  static index_t in_strips(index_t rows) { return (rows + strip - 1) / strip * strip; }

  bool make_room(index_t n, const solver::factor<T, I>& all) {
    index_t below = 0, highest = 0, widest = 0, forward = 0;
    for (I s = 1; s <= all.count; ++s) {
      const auto [height, width] = solver::size_of_panel(all, s);
      below += height - width;
      highest = std::max(highest, in_strips(height));
      widest = std::max(widest, in_strips(width));
      forward += in_strips(height) * width;
      backward_size_ += in_strips(width) * height;
    }
    panels_ = make_work<panel>(all.count);
    row_at_ = make_work<std::int32_t>(n);
    rows_below_ = make_work<std::int32_t>(below);
    forward_ = make_work<T>(forward);
    backward_ = make_work<T>(backward_size_);
    inverse_ = make_work<T>(highest * widest);
    between_ = make_work<T>(n);
    known_ = make_work<T>(highest);
    product_ = make_work<T>(highest);
    return panels_ && row_at_ && rows_below_ && forward_ && backward_ && inverse_ && between_ && known_ && product_;
  }

  // What the panel makes of unit vectors, with zeros up to whole strips.
  void invert(const solver::panel<T, I>& p) {
    const index_t ld = in_strips(p.height);
    T* const inverse = inverse_.get();
    std::fill_n(inverse, ld * in_strips(p.width), T{});
    for (index_t j = 0; j < p.width; ++j) {
      const T* const column = p.values + j * p.height;
      const T by_pivot = 1 / column[j];
      inverse[j * (ld + 1)] = 1;
      for (T* x = inverse; x <= inverse + j * ld; x += ld) {
        const T solved = x[j] *= by_pivot;
        for (index_t i = j + 1; i < p.height; ++i) x[i] -= column[i] * solved;
      }
    }
  }
  T* write_strips(index_t rows, index_t columns, index_t down, index_t right, T* to) const {
    for (index_t first = 0; first < rows; first += strip)
      for (index_t j = 0; j < columns; ++j, to += strip)
        for (index_t i = 0; i < strip; ++i) to[i] = inverse_[(first + i) * down + j * right];
    return to;
  }

  [[gnu::always_inline]] void forward(T* x) const {
    T *const y = between_.get(), *const product = product_.get();
    for (index_t i = 0; i < size_; ++i) y[i] = x[row_at_[i]];
    const T* strips = forward_.get();
    for (index_t s = 0; s < count_; ++s) {
      const panel& p = panels_[s];
      strips = multiply(p.width + p.below, p.width, strips, y + p.first, product);
      for (index_t i = 0; i < p.width; ++i) x[p.first + i] = product[i];
      for (index_t i = 0; i < p.below; ++i) y[p.rows[i]] += product[p.width + i];
    }
  }
  [[gnu::always_inline]] void backward(T* x) const {
    T *const y = between_.get(), *const known = known_.get(), *const product = product_.get();
    const T* strips = backward_.get();
    for (index_t s = count_ - 1; s >= 0; --s) {
      const panel& p = panels_[s];
      for (index_t i = 0; i < p.width; ++i) known[i] = x[p.first + i];
      for (index_t i = 0; i < p.below; ++i) known[p.width + i] = y[p.rows[i]];
      strips = multiply(p.width, p.width + p.below, strips, known, product);
      for (index_t i = 0; i < p.width; ++i) y[p.first + i] = product[i];
    }
    for (index_t i = 0; i < size_; ++i) x[row_at_[i]] = y[i];
  }
  // y := M x, where y has room for whole strips. The answer is where these end.
  [[gnu::always_inline]] static const T* multiply(index_t rows, index_t columns, const T* strips, const T* x, T* y) {
    for (index_t first = 0; first < rows; first += strip) {
      T even[strip] = {}, odd[strip] = {};  // two sums wait half as long for each other
      const auto add = [&](index_t j, T* sums) __attribute__((always_inline)) {
        for (index_t i = 0; i < strip; ++i) sums[i] += strips[i] * x[j];
        strips += strip;
      };
      index_t j = 0;
      for (; j + 1 < columns; j += 2) add(j, even), add(j + 1, odd);
      if (j < columns) add(j, even);
      for (index_t i = 0; i < strip; ++i) y[first + i] = even[i] + odd[i];
    }
    return strips;
  }

  static bool has_fused_operations() { return nuq_core_runs_class(processor::avx2); }
  [[gnu::target("arch=x86-64-v3")]] void forward_fused(T* x) const { forward(x); }
  [[gnu::target("arch=x86-64-v3")]] void backward_fused(T* x) const { backward(x); }

  index_t size_ = 0, count_ = 0, backward_size_ = 0;
  work_array<panel> panels_;
  work_array<std::int32_t> row_at_, rows_below_;
  work_array<T> forward_, backward_, inverse_, between_, known_, product_;
};

}  // namespace nuq
