#pragma once

#include <nuq/sparse.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "blas/times.hpp"

namespace nuq {

// Other types of matrices count blocks on the diagonal by one triangle too.
constexpr bool counts_whole_blocks(int type) {
  return type == NUQ_SPARSE_BLOCK_TRIANGULAR || type == NUQ_SPARSE_BLOCK_DIAGONAL;
}

// Prepared solves multiply by reciprocals. That of a denormal number isn't finite, and that of a huge one has lost digits.
template <class T>
bool is_usable_reciprocal(T value) {
  return std::isnormal(std::max(std::abs(std::real(value)), std::abs(std::imag(value))));
}

// body.operator()<fixed>(): the order if it's among the known ones, for which the compiler unrolls all loops, or 0.
template <int... known, class Body>
void with_order(index_t order, const Body& body) {
  const bool found = ((order == known && (body.template operator()<known>(), true)) || ...);
  if (!found) body.template operator()<0>();
}

// A diagonal block of a system of blocks and what solves with it: by rows, with the reciprocals of its diagonal, so that no
// solve divides. The memory is the caller's: order * order elements, and `order` pivots for whole blocks. `fixed` is the order
// if the compiler knows it.
template <class T, int fixed = 0>
class diagonal_block {
 public:
  diagonal_block(index_t order, T* elements, std::int64_t* pivots) : order_(order), elements_(elements), pivots_(pivots) {}

  void clear() const { std::fill_n(elements_, order() * order(), T{}); }
  T& operator()(index_t i, index_t j) const { return elements_[i * order() + j]; }

  // For solves with a triangle of the block. Answers how many elements were zero.
  index_t invert_diagonal() const {
    index_t zeros = 0;
    for (index_t i = 0; i < order(); ++i) {
      zeros += (*this)(i, i) == T{};
      (*this)(i, i) = T{1} / (*this)(i, i);
    }
    return zeros;
  }

  index_t lost_reciprocals() const {
    index_t lost = 0;
    for (index_t i = 0; i < order(); ++i) lost += !is_usable_reciprocal((*this)(i, i));
    return lost;
  }

  // For solves with the whole block, with row interchanges: nothing is known about it. False if it is singular.
  bool factor() const {
    bool regular = true;
    for (index_t k = 0; k < order(); ++k) {
      index_t best = k;
      for (index_t i = k + 1; i < order(); ++i)
        if (std::abs((*this)(i, k)) > std::abs((*this)(best, k))) best = i;
      pivots_[k] = best;
      if (best != k)
        for (index_t j = 0; j < order(); ++j) std::swap((*this)(k, j), (*this)(best, j));
      regular &= (*this)(k, k) != T{};
      const T reciprocal = (*this)(k, k) = T{1} / (*this)(k, k);
      for (index_t i = k + 1; i < order(); ++i) {
        const T factor = (*this)(i, k) = times((*this)(i, k), reciprocal);
        for (index_t j = k + 1; j < order(); ++j) (*this)(i, j) -= times(factor, (*this)(k, j));
      }
    }
    return regular;
  }

  // All solves are in place; x has its elements `step` apart.
  void solve_factored(T* x, index_t step) const {
    for (index_t i = 0; i < order(); ++i) std::swap(x[i * step], x[pivots_[i] * step]);
    substitute<false>(x, step, true);
    substitute<true>(x, step, false);
  }
  void solve_factored_transposed(T* x, index_t step) const {
    substitute<false, true>(x, step, false);
    substitute<true, true>(x, step, true);
    for (index_t i = order() - 1; i >= 0; --i) std::swap(x[i * step], x[pivots_[i] * step]);
  }
  template <bool upper, bool transposed = false>
  void substitute(T* x, index_t step, bool unit) const {
    for (index_t k = 0; k < order(); ++k) {
      const index_t i = upper ? order() - 1 - k : k;
      T rest = x[i * step];
      for (index_t j = upper ? i + 1 : 0; j < (upper ? order() : i); ++j)
        rest -= times(transposed ? (*this)(j, i) : (*this)(i, j), x[j * step]);
      x[i * step] = unit ? rest : times(rest, (*this)(i, i));
    }
  }
  void scale(T* x, index_t step) const {
    for (index_t i = 0; i < order(); ++i) x[i * step] = times(x[i * step], (*this)(i, i));
  }

 private:
  index_t order() const { return fixed ? fixed : order_; }

  index_t order_;
  T* elements_;
  std::int64_t* pivots_;
};

}  // namespace nuq
