#pragma once

#include "blas/drivers.hpp"
#include "threading/shared_pieces.hpp"

namespace nuq {

// Several reflectors at once: I - V T V'. V has its ones and zeros written out, so that products of matrices do it all.
template <class T>
struct block_reflector {
  static constexpr index_t most = 32;

  index_t rows = 0, count = 0;
  T* v = nullptr;  // rows x count
  T* t = nullptr;  // its lower triangle is zero

  // From the scalars of the reflectors, which V has already.
  void complete(const T* tau, T* work) const {
    const T one = 1, zero = 0;
    driver::gemm("T", "N", &count, &count, &rows, &one, v, &rows, v, &rows, &zero, work, &count);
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
    driver::gemm("T", "N", &count, &columns, &rows, &one, v, &rows, c, &ldc, &zero, work, &count);
    driver::gemm("T", "N", &count, &columns, &count, &one, t, &count, work, &count, &zero, turned, &count);
    driver::gemm("N", "N", &rows, &columns, &count, &minus_one, v, &rows, turned, &count, &one, c, &ldc);
  }
};

// The columns of a front to which a block of reflectors is still to be applied, in pieces that any thread may take. Their width
// doesn't depend on the team: so results don't either.
template <class T>
class front_update {
 public:
  static constexpr index_t piece_columns = 64;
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
