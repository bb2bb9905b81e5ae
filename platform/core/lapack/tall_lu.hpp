#pragma once

#include "blas/drivers.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq {

// LU factorization of a tall matrix, by halves of its columns: products, which all of the caller's threads share, do nearly all
// of the work. The archive's own takes 1.7 times as long on one thread.
template <class T>
struct tall_lu {
  const index_t m;
  T* const a;
  const index_t lda;
  index_t* const ipiv;  // rows of the matrix, from 1 on
  index_t info = 0;

  static constexpr index_t narrow = 16;  // columns that one thread factors

  void factor(range columns) {
    if (columns.length <= narrow) return factor_narrow(columns);
    const range left{columns.start, round_up(columns.length / 2, narrow)}, right{left.end(), columns.length - left.length};
    factor(left);
    exchange(right, left);
    const T one = 1, minus_one = -1;
    const index_t below = m - right.start;
    T* const beside = at(left.start, right.start);
    driver::trsm("L", "L", "N", "U", &left.length, &right.length, &one, at(left.start, left.start), &lda, beside, &lda);
    driver::gemm("N", "N", &below, &right.length, &left.length, &minus_one, at(right.start, left.start), &lda, beside, &lda,
                 &one, at(right.start, right.start), &lda);
    factor(right);
    exchange(left, right);
  }

 private:
  T* at(index_t i, index_t j) const { return a + i + j * lda; }

  void factor_narrow(range columns) {
    const index_t rows = m - columns.start;
    index_t zero_pivot;
    core::xgetrf(&rows, &columns.length, at(columns.start, columns.start), &lda, ipiv + columns.start, &zero_pivot);
    if (zero_pivot > 0 && info == 0) info = columns.start + zero_pivot;
    for (index_t i = columns.start; i < columns.end(); ++i) ipiv[i] += columns.start;
  }

  void exchange(range columns, range pivots) const {
    const index_t first = pivots.start + 1, last = pivots.end(), step = 1;
    driver::laswp(&columns.length, at(0, columns.start), &lda, &first, &last, ipiv, &step);
  }
};

}  // namespace nuq
