#pragma once

#include <numeric>

#include "direct_solver/call/kept_system.hpp"
#include "platform/core/solver/supernode/panel.hpp"

namespace nuq {

// A light factor L D Lᵀ by columns, copied from the direct solver's panels. With few numbers in each, the solver's call and its
// ways from panel to panel take several times as long as the work on one vector.
template <class T, class I>
class light_factor {
 public:
  // Of a positive definite matrix, factored with pivots on the diagonal. False if it isn't light, or memory is missing.
  bool take(const solver::kept_system<I>& system) {
    constexpr index_t most_of_each_row = 64, most_values = 1 << 19;  // threads share larger ones
    const solver::solver_record<I>& record = system.record;
    const index_t n = record.scalar_order, count = record.value_count;
    if (count > std::min(most_of_each_row * n, most_values)) return false;
    if (system.factors[0].place != solver::factor_place::memory) return false;
    const auto place_of = make_work<std::int32_t>(n);
    row_at_ = make_work<std::int32_t>(n);
    start_ = make_work<std::int32_t>(n + 1);
    places_ = make_work<std::int32_t>(count);
    values_ = make_work<T>(count);
    inverse_roots_ = make_work<T>(n);
    between_ = make_work<T>(n);
    if (!place_of || !row_at_ || !start_ || !places_ || !values_ || !inverse_roots_ || !between_) return false;
    const solver::factor<T, I> all = record.template factor<T>(system.factors[0]);
    exchange(all, n, place_of.get());
    start_[0] = 0;
    for (I s = 1; s <= all.count; ++s) copy(solver::panel_of(all, s), place_of.get());
    for (index_t j = 0; j < n; ++j) row_at_[j] = static_cast<std::int32_t>(record.permutation[row_at_[j]] - 1);
    size_ = n;
    return true;
  }

  // x := D^-½ L⁻¹ x. Both are false if nothing was taken.
  bool solve_forward(T* x) const {
    T* const y = between_.get();
    for (index_t j = 0; j < size_; ++j) y[j] = x[row_at_[j]];
    for (index_t j = 0; j < size_; ++j) {
      const T solved = y[j];
      for (std::int32_t e = start_[j]; e < start_[j + 1]; ++e) y[places_[e]] -= values_[e] * solved;
      x[j] = solved * inverse_roots_[j];
    }
    return size_ > 0;
  }
  // x := L⁻ᵀ D^-½ x
  bool solve_backward(T* x) const {
    T* const y = between_.get();
    for (index_t j = size_ - 1; j >= 0; --j) {
      T even = x[j] * inverse_roots_[j], odd = 0;  // two sums wait half as long for each other
      std::int32_t e = start_[j];
      for (; e + 1 < start_[j + 1]; e += 2) {
        even -= values_[e] * y[places_[e]];
        odd -= values_[e + 1] * y[places_[e + 1]];
      }
      if (e < start_[j + 1]) even -= values_[e] * y[places_[e]];
      y[j] = even + odd;
    }
    for (index_t j = 0; j < size_; ++j) x[row_at_[j]] = y[j];
    return size_ > 0;
  }

 private:
  // Pivots have exchanged rows inside their panels, but not in the lists of others.
  void exchange(const solver::factor<T, I>& all, index_t n, std::int32_t* place_of) {
    std::iota(row_at_.get(), row_at_.get() + n, 0);
    for (I s = 1; s <= all.count; ++s) {
      const solver::panel<T, I> p = solver::panel_of(all, s);
      std::int32_t* const own = row_at_.get() + p.first_column - 1;
      solver::each_exchange(false, false, p.width, p.pivots, [=](index_t i, index_t j) { std::swap(own[i], own[j]); });
    }
    for (index_t j = 0; j < n; ++j) place_of[row_at_[j]] = static_cast<std::int32_t>(j);
  }
  void copy(const solver::panel<T, I>& p, const std::int32_t* place_of) {
    const auto first = static_cast<std::int32_t>(p.first_column - 1), width = static_cast<std::int32_t>(p.width);
    for (std::int32_t j = 0; j < width; ++j) {
      const T* const column = p.values + j * p.height;
      std::int32_t end = start_[first + j];
      for (std::int32_t i = j + 1; i < p.height; ++i) {
        if (column[i] == T{}) continue;  // panels are filled up with zeros
        places_[end] = i < width ? first + i : place_of[p.rows[i] - 1];
        values_[end++] = column[i];
      }
      start_[first + j + 1] = end;
      inverse_roots_[first + j] = 1 / std::sqrt(column[j]);
    }
  }

  index_t size_ = 0;
  work_array<std::int32_t> row_at_, start_, places_;
  work_array<T> values_, inverse_roots_, between_;
};

}  // namespace nuq
