#pragma once

#include "blas/drivers.hpp"
#include "threading/shared_pieces.hpp"

namespace nuq {

// Several reflectors at once: I - V T V'. V has its ones and zeros written out, so that products of matrices do it all.
template <class T>
struct block_reflector {
  static constexpr index_t most = 32;
  static constexpr index_t longest_sum = 128;  // rows that one product of matrices adds up

  index_t rows = 0, count = 0;
  T* v = nullptr;  // rows x count
  T* t = nullptr;  // its lower triangle is zero

  // From the scalars of the reflectors, which V has already. `work` has room for 3 * most * most elements.
  void complete(const T* tau, T* work) const {
    products(count, v, rows, work);
    for (index_t j = 0; j < count; ++j) {
      T *const column = t + j * count, *const met = work + j * count;
      std::fill_n(column, count, T{});
      for (index_t k = 0; k < j; ++k)
        for (index_t i = 0; i <= k; ++i) column[i] -= tau[j] * t[i + k * count] * met[k];
      column[j] = tau[j];
    }
  }

  // C := (I - V T' V') C. `work` has room for 3 * most * columns elements.
  void apply(index_t columns, T* c, index_t ldc, T* work) const {
    const T one = 1, zero = 0, minus_one = -1;
    T* const turned = work + count * columns;
    products(columns, c, ldc, work);
    driver::gemm("T", "N", &count, &columns, &count, &one, t, &count, work, &count, &zero, turned, &count);
    driver::gemm("N", "N", &rows, &columns, &count, &minus_one, v, &rows, turned, &count, &one, c, &ldc);
  }

 private:
  // V' C; `result` has room for 3 times as much. Terms that are alike are rounded alike, so that a running sum is off by more
  // the longer it is: short ones are added up, and what an addition loses goes into the next.
  void products(index_t columns, const T* c, index_t ldc, T* result) const {
    const T one = 1, zero = 0;
    const index_t size = count * columns;
    T *const excess = result + size, *const sums = excess + size;
    std::fill_n(result, 2 * size, zero);
    for (index_t first = 0; first < rows; first += longest_sum) {
      const index_t length = std::min(longest_sum, rows - first);
      driver::gemm("T", "N", &count, &columns, &length, &one, v + first, &rows, c + first, &ldc, &zero, sums, &count);
      for (index_t i = 0; i < size; ++i) {
        const T next = sums[i] - excess[i], total = result[i] + next;
        excess[i] = total - result[i] - next;
        result[i] = total;
      }
    }
  }
};

// The columns of a front to which a block of reflectors is still to be applied, in pieces that any thread may take. Their width
// doesn't depend on the team: so results don't either.
template <class T>
class front_update {
 public:
  static constexpr index_t piece_columns = 64;
  static constexpr index_t work_size = 3 * block_reflector<T>::most * piece_columns;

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
