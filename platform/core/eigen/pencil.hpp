#pragma once

#include <algorithm>
#include <vector>

#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/vectors.hpp"

// A and B of A x = w B x, given by upper triangles, and factors of A - shift B.
namespace nuq::core {

// One-based rows.
template <class T>
struct triangle {
  const T* values;
  const index_t *rows, *columns;

  // f(i, j, value) for each entry, on the diagonal or right of it.
  template <class F>
  void for_each_entry(index_t n, const F& f) const {
    for (index_t i = 0; i < n; ++i)
      for (index_t e = rows[i] - 1; e < rows[i + 1] - 1; ++e) f(i, columns[e] - 1, values[e]);
  }
  // y := A x
  void multiply(index_t n, const T* x, T* y) const {
    std::fill_n(y, n, T{});
    for_each_entry(n, [&](index_t i, index_t j, T value) {
      y[i] += value * x[j];
      if (i != j) y[j] += value * x[i];
    });
  }
};

template <class T>
class pencil {
 public:
  // Without values B is the identity.
  pencil(index_t n, const triangle<T>& a, const triangle<T>& b) : n(n), a_(a), b_(b) {}
  ~pencil() { call(NUQ_PDS_RELEASE); }
  pencil(const pencil&) = delete;

  void multiply_a(const T* x, T* y) const { a_.multiply(n, x, y); }
  void multiply_b(const T* x, T* y) const { b_.values ? b_.multiply(n, x, y) : void(std::copy_n(x, n, y)); }

  // y := A x - value B x, and the value as the quotient of x'Ax and x'Bx. The answer is the largest element of y by the value
  // and by the length of B x.
  T refine(T& value, const T* x, T* y, T* work) const {
    multiply_a(x, y);
    multiply_b(x, work);
    value = dot(n, x, y) / dot(n, x, work);
    add(n, -value, work, y);
    const T largest = std::abs(y[driver::iamax(&n, y, &unit) - 1]) / static_cast<T>(norm_of(n, work)), size = std::abs(value);
    return size > std::numeric_limits<T>::min() ? largest / size : largest;
  }

  // The answer is the solver's error.
  index_t factor(T shift) {
    if (rows_.empty()) merge();
    std::copy(a_values_.begin(), a_values_.end(), values_.begin());
    for (std::size_t e = 0; e < values_.size(); ++e) values_[e] -= shift * b_values_[e];
    const index_t phase = is_analysed_ ? NUQ_PDS_FACTOR : NUQ_PDS_ANALYSE_AND_FACTOR;
    const index_t error = call(phase);
    is_analysed_ |= error == NUQ_PDS_DONE;
    shift_ = shift;
    return error;
  }
  // With positive definite B: how many eigenvalues lie below the last shift.
  index_t below() const { return parameters_[NUQ_PDS_NEGATIVE_EIGENVALUES]; }
  T shift() const { return shift_; }
  index_t solve(T* b, T* work) { return call(NUQ_PDS_SOLVE, b, work); }

  const index_t n;

 private:
  // Both matrices on the entries that either has, in order.
  void merge() {
    struct entry {
      index_t column;
      T a, b;
    };
    std::vector<entry> row;
    rows_.assign(1, 1);
    for (index_t i = 0; i < n; ++i) {
      row.assign(1, {i + 1, T{}, b_.values ? T{} : T{1}});
      for (index_t e = a_.rows[i] - 1; e < a_.rows[i + 1] - 1; ++e) row.push_back({a_.columns[e], a_.values[e], T{}});
      for (index_t e = b_.values ? b_.rows[i] - 1 : 0; b_.values && e < b_.rows[i + 1] - 1; ++e)
        row.push_back({b_.columns[e], T{}, b_.values[e]});
      std::sort(row.begin(), row.end(), [](const entry& x, const entry& y) { return x.column < y.column; });
      index_t last = 0;
      for (const entry& each : row) {
        if (each.column != last) {
          last = each.column;
          columns_.push_back(last);
          a_values_.push_back(T{});
          b_values_.push_back(T{});
        }
        a_values_.back() += each.a;
        b_values_.back() += each.b;
      }
      rows_.push_back(static_cast<index_t>(columns_.size()) + 1);
    }
    values_.resize(columns_.size());
    set_parameters<T>(parameters_);
  }

  index_t call(index_t phase, T* b = nullptr, T* x = nullptr) {
    const b_factor_record<T, index_t> matrix{rows_.data(), columns_.data(), values_.data(), solver_, nullptr, parameters_};
    return call_solver<T, index_t>(matrix, phase, n, 1, b, x);
  }

  triangle<T> a_, b_;
  std::vector<index_t> rows_, columns_;
  std::vector<T> a_values_, b_values_, values_;
  void* solver_[solver_words] = {};
  index_t parameters_[solver_words] = {};
  bool is_analysed_ = false;
  T shift_{};
};

}  // namespace nuq::core
