#pragma once

#include <nuq/sparse.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <utility>

#include "blas/times.hpp"

namespace nuq {

// Other types of matrices count blocks on the diagonal by one triangle too.
constexpr bool counts_whole_blocks(int type) {
  return type == NUQ_SPARSE_BLOCK_TRIANGULAR || type == NUQ_SPARSE_BLOCK_DIAGONAL;
}

// Prepared solves multiply by reciprocals. That of a denormal number isn't finite, and that of a huge one has lost digits.
template <class T>
bool has_usable_reciprocal(T value) {
  constexpr real_of<T> smallest = 4 * std::numeric_limits<real_of<T>>::min();
  const real_of<T> size = std::max(std::abs(std::real(value)), std::abs(std::imag(value)));
  return size >= smallest && size <= 1 / smallest;
}

// body.operator()<fixed>(): the order if it's among the known ones, for which the compiler unrolls all loops, or 0.
template <int... known, class Body>
void with_order(index_t order, const Body& body) {
  const bool found = ((order == known && (body.template operator()<known>(), true)) || ...);
  if (!found) body.template operator()<0>();
}

// A diagonal block of a system of blocks and what solves with it: by rows, with the reciprocals of its diagonal, so that no
// solve divides. Only where one of them isn't usable the diagonal itself stays there, and the object that found it divides.
// The memory is the caller's: order * order elements, and `order` pivots for whole blocks. `fixed` is the order if the
// compiler knows it.
template <class T, int fixed = 0>
class diagonal_block {
 public:
  diagonal_block(index_t order, T* elements, std::int64_t* pivots) : order_(order), elements_(elements), pivots_(pivots) {}

  void clear() const { std::fill_n(elements_, order() * order(), T{}); }
  T& operator()(index_t i, index_t j) const { return elements_[i * order() + j]; }

  bool divides() const { return divides_; }

  // For solves with a triangle of the block. Answers how many elements were zero.
  index_t invert_diagonal() {
    index_t zeros = 0;
    for (index_t i = 0; i < order(); ++i) {
      zeros += (*this)(i, i) == T{};
      divides_ |= !has_usable_reciprocal((*this)(i, i));
    }
    if (!divides_) invert_elements(order());
    return zeros;
  }

  // For solves with the whole block, with row interchanges: nothing is known about it. False if it is singular.
  bool factor() {
    bool regular = true;
    for (index_t k = 0; k < order(); ++k) {
      index_t best = k;
      for (index_t i = k + 1; i < order(); ++i)
        if (std::abs((*this)(i, k)) > std::abs((*this)(best, k))) best = i;
      pivots_[k] = best;
      if (best != k)
        for (index_t j = 0; j < order(); ++j) std::swap((*this)(k, j), (*this)(best, j));
      const T pivot = (*this)(k, k);
      regular &= pivot != T{};
      if (!divides_ && !has_usable_reciprocal(pivot)) {
        divides_ = true;
        invert_elements(k);  // back to the pivots
      }
      if (!divides_) (*this)(k, k) = T{1} / pivot;
      for (index_t i = k + 1; i < order(); ++i) {
        const T factor = (*this)(i, k) = over_diagonal((*this)(i, k), k);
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
      x[i * step] = unit ? rest : over_diagonal(rest, i);
    }
  }
  void scale(T* x, index_t step) const {
    for (index_t i = 0; i < order(); ++i) x[i * step] = over_diagonal(x[i * step], i);
  }

 private:
  index_t order() const { return fixed ? fixed : order_; }
  void invert_elements(index_t count) const {
    for (index_t i = 0; i < count; ++i) (*this)(i, i) = T{1} / (*this)(i, i);
  }
  T over_diagonal(T value, index_t i) const { return divides_ ? value / (*this)(i, i) : times(value, (*this)(i, i)); }

  index_t order_;
  T* elements_;
  std::int64_t* pivots_;
  bool divides_ = false;
};

}  // namespace nuq
