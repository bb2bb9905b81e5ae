#pragma once

#include "platform/core/solver/supernode/dense.hpp"

// LAPACK's solve with a block that has pivots of one and two rows, cut in three: L with the exchanges, D, and L transposed with
// the exchanges undone. The exchanges of a pivot come between its elimination and the one before.
namespace nuq::solver {

template <class T, class I>
class bunch_kaufman_solve {
 public:
  bunch_kaufman_solve(index_t n, const T* a, index_t lda, const I* pivots, bool hermitian)
      : n_(n), a_(a), lda_(lda), pivots_(pivots), hermitian_(hermitian) {}

  void forward(index_t columns, T* x, index_t ldx) const {
    for (T* end = x + columns * ldx; x != end; x += ldx) forward(x);
  }
  void backward(index_t columns, T* x, index_t ldx) const {
    for (T* end = x + columns * ldx; x != end; x += ldx) backward(x);
  }
  void divide(index_t columns, T* x, index_t ldx) const {
    divide(columns, x, ldx, [&](index_t k) { return a_[k * lda_ + k]; }, [&](index_t k) { return a_[k * lda_ + k + 1]; });
  }
  // D alone, as two numbers a column: its diagonal and what stands below.
  void divide_by_pairs(index_t columns, T* x, index_t ldx) const {
    divide(columns, x, ldx, [&](index_t k) { return a_[2 * k]; }, [&](index_t k) { return a_[2 * k + 1]; });
  }

 private:
  void forward(T* x) const {
    for (index_t k = 0; k < n_;) {
      const index_t rows = pivots_[k] > 0 ? 1 : 2, last = k + rows - 1;
      std::swap(x[last], x[std::abs(pivots_[k]) - 1]);
      dense::add_product(n_ - last - 1, rows, T(-1), a_ + k * lda_ + last + 1, lda_, x + k, 1, x + last + 1);
      k += rows;
    }
  }

  void backward(T* x) const {
    for (index_t last = n_ - 1; last >= 0;) {
      const index_t rows = pivots_[last] > 0 ? 1 : 2;
      for (index_t k = last - rows + 1; k <= last; ++k) x[k] -= dot(n_ - last - 1, a_ + k * lda_ + last + 1, x + last + 1);
      std::swap(x[last], x[std::abs(pivots_[last]) - 1]);
      last -= rows;
    }
  }

  T dot(index_t n, const T* a, const T* x) const {
    T sum = 0;
    if (hermitian_) {
      for (index_t i = 0; i < n; ++i) sum += conjugate(a[i]) * x[i];
    } else {
      for (index_t i = 0; i < n; ++i) sum += a[i] * x[i];
    }
    return sum;
  }

  template <class Diagonal, class Below>
  void divide(index_t columns, T* x, index_t ldx, Diagonal diagonal, Below below) const {
    for (index_t k = 0; k < n_; ++k) {
      const T d11 = diagonal(k);
      if (pivots_[k] > 0) {
        for (index_t j = 0; j < columns; ++j) x[j * ldx + k] /= d11;
        continue;
      }
      // Scaled by the number outside D's diagonal, which is the largest.
      const T d21 = below(k), d12 = hermitian_ ? conjugate(d21) : d21;
      const T of_x = diagonal(k + 1) / d21, of_y = d11 / d12, rest = of_x * of_y - T(1);
      for (index_t j = 0; j < columns; ++j) {
        T *pair = x + j * ldx + k, first = pair[0] / d12, second = pair[1] / d21;
        pair[0] = (of_x * first - second) / rest;
        pair[1] = (of_y * second - first) / rest;
      }
      ++k;
    }
  }

  index_t n_;
  const T* a_;
  index_t lda_;
  const I* pivots_;
  bool hermitian_;
};

}  // namespace nuq::solver
