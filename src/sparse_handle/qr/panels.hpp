#pragma once

#include <array>
#include <cmath>

#include "platform/core/lapack/routines.hpp"
#include "sparse_handle/qr/block_update.hpp"
#include "sparse_handle/qr/columns.hpp"
#include "sparse_handle/qr/record.hpp"

namespace nuq {

// Pivots that aren't longer are rejected: than a number for all, or than that part of a number for each.
template <class T>
struct pivot_limit {
  T part;  // 0 accepts every pivot
  const T* numbers = nullptr;

  bool rejects(std::int64_t pivot, T length) const { return length <= (numbers ? part * numbers[pivot] : part); }
};

// Factors a front in place, panel by panel: each column's reflector is applied to the panel at once, and all of them together
// to the columns on its right. While other threads do that, the next panel is factored.
template <class T, class I>
class front_factorization {
 public:
  static constexpr I panel_columns = block_reflector<T>::most;

  // Room for the blocks of two panels. Narrow fronts, which may have very many rows, need none.
  static std::int64_t blocks_size(std::int64_t rows) {
    constexpr std::int64_t most = block_reflector<T>::most;
    return 2 * most * (rows + most);
  }
  static std::int64_t blocks_size(const qr_front<I>& front) {
    const I first_panel = std::min<I>(panel_columns, front.num_pivots);
    return front.num_cols - first_panel > few_columns ? blocks_size(front.num_rows) : 0;
  }

  // `work` has room for products with a block. Rejected pivots get `diagonal` in R.
  front_factorization(qr_front<I>& front, T* values, T* blocks, T* work, T diagonal, const pivot_limit<T>& limit,
                      front_update<T>& update)
      : front_(front),
        values_(values),
        ld_(front.template leading_dimension<T>()),
        work_(work),
        blocks_(blocks),
        diagonal_(diagonal),
        limit_(limit),
        update_(update),
        scalars_(static_cast<T*>(front.v_values)) {}

  void run() {
    const I pivots = front_.num_pivots;
    reduce_until(pivots);
    front_.num_accepted = row_;
    if (front_.is_tall()) reduce_until(front_.num_cols);
    update_.finish(work_);
  }

 private:
  static constexpr I few_columns = 16;  // to which reflectors are applied faster one by one

  T* column(I j) const { return values_ + j * ld_; }

  void reduce_until(I end) {
    while (next_ < end) {
      const I first = next_, columns = front_.num_cols;
      next_ = std::min<I>(first + panel_columns, end);
      const bool at_once = columns - next_ <= few_columns;
      if (at_once) update_.finish(work_);
      count_ = 0;
      for (I j = first; j < next_; ++j) reduce(j, at_once ? columns : next_);
      if (at_once) continue;
      if (count_ > 0)
        update_right_of_panel();
      else
        update_.finish(work_);  // the next panel has what the one before this gave it
    }
  }

  // The column's reflector, applied up to the column `end`.
  void reduce(I j, I end) {
    T* const x = column(j) + row_;
    const index_t height = std::max<index_t>(front_.staircase[j] - row_, 1), tail = height - 1;
    T squares = tail > 0 ? sum_of_squares(tail, x + 1) : T{};
    if (j < front_.num_pivots) {
      const T length = row_ < front_.num_rows && limit_.part > 0 ? norm(tail, x, squares) : T{};
      const bool rejected = row_ == front_.num_rows || (limit_.part > 0 && limit_.rejects(j, length));
      T* const r = front_.template row_of_r<T>(j);
      front_.pivot_rejected[j] = rejected;
      r[-1] = length;
      r[j] = diagonal_;
      if (rejected) return;
    }
    T tau = 0;
    if (tail > 0) {
      const index_t one = 1;
      index_t is_finished = 0;
      core::larfgn(&height, x, x + 1, &one, &squares, &tau, &is_finished);
      if (!is_finished) std::for_each(x + 1, x + height, [&](T& value) { value *= squares; });
    }
    if (tau != T{}) {
      const T diagonal = std::exchange(*x, T{1});
      reflect_columns(height, x, tau, end - j - 1, x + ld_, ld_);
      *x = diagonal;
    }
    *scalars_ = tau;
    scalars_ += height;
    reflected_[count_] = j;
    tau_[count_++] = tau;
    ++row_;
  }

  // Whatever the scale of the numbers.
  static T norm(index_t tail, const T* x, T squares) {
    const index_t one = 1;
    const bool is_sound = squares >= core::smallest_square<T> && squares <= std::numeric_limits<T>::max();
    return std::hypot(*x, is_sound ? std::sqrt(squares) : driver::nrm2(&tail, x + 1, &one));
  }

  // The columns of the next panel come first: this thread goes on with them.
  void update_right_of_panel() {
    const block_reflector<T> block = collect();
    update_.finish(work_);
    const I columns = front_.num_cols, soon = std::min<I>(panel_columns, columns - next_);
    block.apply(soon, top_of(next_), ld_, work_);
    update_.offer(block, columns - next_ - soon, top_of(next_ + soon), ld_);
  }
  T* top_of(I j) const { return column(j) + row_ - count_; }

  block_reflector<T> collect() {
    constexpr std::int64_t most = block_reflector<T>::most;
    T* const place = blocks_ + (odd_ = !odd_) * most * (front_.num_rows + most);
    const I first_row = row_ - count_;
    const index_t rows = std::max<index_t>(front_.staircase[next_ - 1] - first_row, count_);
    const block_reflector<T> block{rows, count_, place + most * most, place};
    for (I i = 0; i < count_; ++i) {
      T* const v = block.v + i * rows;
      const T* const from = column(reflected_[i]) + first_row;
      std::fill_n(v, i, T{});
      v[i] = 1;
      std::copy(from + i + 1, from + rows, v + i + 1);
    }
    block.complete(tau_.data(), work_);
    return block;
  }

  qr_front<I>& front_;
  T* const values_;
  const std::int64_t ld_;
  T *const work_, *const blocks_;
  const T diagonal_;
  const pivot_limit<T> limit_;
  front_update<T>& update_;
  T* scalars_;   // where the next reflector's scalar goes
  I next_ = 0;   // the first column behind the panel
  I row_ = 0;    // reflectors so far
  I count_ = 0;  // of them in the panel
  std::array<I, panel_columns> reflected_;
  std::array<T, panel_columns> tau_;
  bool odd_ = false;
};

}  // namespace nuq
