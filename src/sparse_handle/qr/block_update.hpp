#pragma once

#include "blas/drivers.hpp"
#include "blas/round_up.hpp"
#include "threading/shared_pieces.hpp"

namespace nuq {

// Several reflectors at once: I - V T V'. V has its ones and zeros written out, so that products of matrices do it all.
template <class T>
struct block_reflector {
  static constexpr index_t most = 32, most_columns = 64;  // reflectors, and columns to which they are applied at once
  static constexpr index_t longest_sum = 128;             // rows that one product of matrices adds up

  index_t rows = 0, count = 0;
  T* v = nullptr;  // rows x count
  T* t = nullptr;  // its lower triangle is zero

  // From the scalars of the reflectors, which V has already.
  void complete(const T* tau, T* work) const {
    products(rows, v, count, v, rows, work);
    for (index_t j = 0; j < count; ++j) {
      T *const column = t + j * count, *const met = work + j * count;
      std::fill_n(column, count, T{});
      for (index_t k = 0; k < j; ++k)
        for (index_t i = 0; i <= k; ++i) column[i] -= tau[j] * t[i + k * count] * met[k];
      column[j] = tau[j];
    }
  }

  // C := (I - V T' V') C. `work` has room for 2 * most * columns elements.
  void apply(index_t columns, T* c, index_t ldc, T* work) const {
    const T one = 1, zero = 0, minus_one = -1;
    T* const turned = work + count * columns;
    products(rows, v, columns, c, ldc, work);
    driver::gemm("T", "N", &count, &columns, &count, &one, t, &count, work, &count, &zero, turned, &count);
    driver::gemm("N", "N", &rows, &columns, &count, &minus_one, v, &rows, turned, &count, &one, c, &ldc);
  }

 private:
  // V' C for so many rows of both, in halves: terms that are alike are rounded alike, so that a running sum is off by more the
  // longer it is.
  void products(index_t length, const T* from_v, index_t columns, const T* c, index_t ldc, T* result) const {
    if (length <= longest_sum) {
      const T one = 1, zero = 0;
      return driver::gemm("T", "N", &count, &columns, &length, &one, from_v, &rows, c, &ldc, &zero, result, &count);
    }
    const index_t half = round_up(length / 2, longest_sum);
    T others[most * most_columns];
    products(half, from_v, columns, c, ldc, result);
    products(length - half, from_v + half, columns, c + half, ldc, others);
    for (index_t i = 0; i < count * columns; ++i) result[i] += others[i];
  }
};

// The columns of a front to which a block of reflectors is still to be applied, in pieces that any thread may take. Their width
// doesn't depend on the team: so results don't either.
template <class T>
class front_update {
 public:
  static constexpr index_t piece_columns = block_reflector<T>::most_columns;
  static constexpr index_t work_size = 2 * block_reflector<T>::most * piece_columns;

  // For the thread that has the front. It may go on with the columns before these.
  void offer(const block_reflector<T>& block, index_t columns, T* c, index_t ldc) {
    block_ = block;
    columns_ = columns;
    c_ = c;
    ldc_ = ldc;
    pieces_.offer(static_cast<int>((columns + piece_columns - 1) / piece_columns));
  }
  void finish(T* work) {
    while (take_piece(work)) {
    }
    pieces_.wait_for_all();
  }

  // False when there is nothing to do.
  bool take_piece(T* work) {
    const int piece = pieces_.take();
    if (piece < 0) return false;
    const index_t first = piece * piece_columns;
    block_.apply(std::min(piece_columns, columns_ - first), c_ + first * ldc_, ldc_, work);
    pieces_.finish();
    return true;
  }

 private:
  shared_pieces pieces_;
  block_reflector<T> block_;
  index_t columns_ = 0, ldc_ = 0;
  T* c_ = nullptr;
};

}  // namespace nuq
