#pragma once

#include <algorithm>
#include <memory>

#include "blas/round_up.hpp"
#include "lapack/common/region.hpp"
#include "lapack/kernels.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/work_array.hpp"

// A general band matrix in full storage on the way to upper bidiagonal form. Sweep j reduces column j and row j by a reflector
// from either side. What these fill below the band is removed by the next pair, as many rows and columns further down as the
// band has diagonals beside the main one, and so on to the end of the matrix. Sweeps run at the same time, each a little behind
// the one before.
namespace nuq {

struct band_shape {
  index_t m, n, kl, ku;
  index_t step() const { return kl + ku; }
  index_t sweeps() const { return std::min(m, n); }
};

// The scalar factors of each sweep's first two reflectors: from the left by row, from the right by column. Factors and vectors
// of the others may stay in column j and row j of the matrix, outside the band.
template <class T>
struct first_factors {
  T *left, *right;
};

template <class T>
class bidiagonal_sweeps {
 public:
  bidiagonal_sweeps(const band_shape& shape, T* a, index_t lda, first_factors<T> factors, bool keeps_left, bool keeps_right)
      : s_(shape),
        a_(a),
        lda_(lda),
        factors_(factors),
        keeps_left_(keeps_left),
        keeps_right_(keeps_right),
        reached_(make_work<progress_word>(shape.sweeps() + 1)) {
    if (!reached_) return;
    std::uninitialized_default_construct_n(reached_.get(), shape.sweeps() + 1);
    reached_[0].publish(shape.n);
  }
  explicit operator bool() const { return reached_ != nullptr; }

  // Whole cache lines: neighbours write to theirs all the time.
  static index_t scratch_length(const band_shape& shape) { return round_up(3 * shape.step() + 1, 128 / sizeof(T)); }

  // Sweeps may be started in any threads, but in order. left(row, length, v, tau) and right(column, length, v, tau) get each
  // reflector I - tau v v^H, which begins there.
  template <class Left, class Right>
  void sweep(index_t j, T* scratch, const Left& left, const Right& right) const {
    const index_t step = s_.step(), beside = std::min(s_.n - 1 - j, step);
    progress_word& own = reached_[j + 1];
    wait_for(j, j + beside);
    factors_.left[j] = reduce_column(j, j, std::min(s_.kl, s_.m - 1 - j) + 1, beside, scratch, left);
    if (beside > 0) {
      factors_.right[j + 1] = reduce_row(j, j + 1, std::min(s_.m - 1 - j, step + s_.kl), beside, scratch, right);
    }
    own.publish(j + 1);
    for (index_t row = j + s_.kl + 1, column = j + 1; step > 1 && row < s_.m - 1 && column < s_.n - 1; row += step) {
      const index_t rows = std::min(s_.m - row, step), columns = std::min(s_.n - 1 - column, 2 * step - 1);
      wait_for(j, column + columns);
      const T left_factor = reduce_column(row, column, rows, columns, scratch, left);
      move_away(&at(row, column), 1, rows, left_factor, keeps_left_ ? &at(row, j) : nullptr);
      column += step;
      if (column < s_.n - 1) {
        const index_t filled = std::min(s_.n - column, step), below = std::min(s_.m - 1 - row, 2 * step - 1);
        const T right_factor = reduce_row(row, column, below, filled, scratch, right);
        move_away(&at(row, column), lda_, filled, right_factor, keeps_right_ ? &at(j, column) : nullptr);
      }
      own.publish(column);
    }
    own.publish(s_.n);
  }

 private:
  T& at(index_t i, index_t j) const { return a_[i + j * lda_]; }

  // Each sweep publishes the first column that it will still touch.
  void wait_for(index_t j, index_t last_column) const { reached_[j].wait_for(last_column + 1); }

  // Leaves one real element of the column, and below it the reflector's vector without its first element, 1. Changes the
  // columns on its right.
  template <class Also>
  T reduce_column(index_t row, index_t column, index_t rows, index_t columns, T* w, const Also& also) const {
    const T one = 1, zero = 0;
    const index_t unit = 1;
    T *const v = &at(row, column), *const block = v + lda_;
    T tau;
    core::larfg(&rows, v, v + (rows > 1 ? 1 : 0), &unit, &tau);
    if (tau == T{}) return tau;
    const T left = *v, factor = -conjugate(tau);
    *v = one;
    also(row, rows, v, tau);
    if (columns > 0) {
      xgemv("C", &rows, &columns, &one, block, &lda_, v, &unit, &zero, w, &unit);
      xgerc(&rows, &columns, &factor, v, &unit, w, &unit, block, &lda_);
    }
    *v = left;
    return tau;
  }

  // The same for a row and the rows below it. The vector stays as its conjugate, like LAPACK's.
  template <class Also>
  T reduce_row(index_t row, index_t column, index_t rows, index_t columns, T* scratch, const Also& also) const {
    const T one = 1, zero = 0;
    const index_t unit = 1;
    T *const elements = &at(row, column), *const block = elements + 1, *const v = scratch, *const w = scratch + columns;
    for (index_t i = 0; i < columns; ++i) v[i] = conjugate(elements[i * lda_]);
    T tau;
    core::larfg(&columns, v, v + (columns > 1 ? 1 : 0), &unit, &tau);
    for (index_t i = 0; i < columns; ++i) elements[i * lda_] = conjugate(v[i]);
    if (tau == T{}) return tau;
    const T factor = -tau;
    v[0] = one;
    also(column, columns, v, tau);
    if (rows > 0) {
      xgemv("N", &rows, &columns, &one, block, &lda_, v, &unit, &zero, w, &unit);
      xgerc(&rows, &columns, &factor, w, &unit, v, &unit, block, &lda_);
    }
    return tau;
  }

  // Clears what a reflector has left of its vector in the band. `place` gets the vector, behind its factor.
  void move_away(T* vector, index_t stride, index_t length, T factor, T* place) const {
    for (index_t i = 1; i < length; ++i) {
      if (place) place[i * stride] = vector[i * stride];
      vector[i * stride] = T{};
    }
    if (place) *place = factor;
  }

  const band_shape s_;
  T* const a_;
  const index_t lda_;
  const first_factors<T> factors_;
  const bool keeps_left_, keeps_right_;
  const work_array<progress_word> reached_;
};

}  // namespace nuq
