#pragma once

#include <cmath>

#include "platform/core/solver/supernode/dense.hpp"
#include "platform/core/solver/supernode/pivots.hpp"

// Pivoted factors of a dense symmetric or Hermitian block, P A P' = L D L', from its lower triangle. The idea is the same for
// both kinds of pivots: columns are brought up to date only when they are looked at, by the pivots of the present group, and a
// group of them updates the rest at once. D L' takes the triangle above: that is the other factor of every such update.
namespace nuq::solver {

template <class T, class I>
class symmetric_block {
 public:
  // `work` holds 2 n numbers.
  symmetric_block(index_t n, T* a, index_t ld, bool hermitian, pivot_limits limits, I* entries, pivot_counts& counts, T* work)
      : n_(n), a_(a), ld_(ld), hermitian_(hermitian), limits_(limits), entries_(entries), counts_(counts), work_(work) {}

  // The largest diagonal entry first. Leaves L below the diagonal, D on it, D L' above.
  void factor_diagonal() {
    T* diagonal = work_;
    for (index_t start = 0; start < n_; start += group) {
      const index_t end = std::min(start + group, n_);
      for (index_t i = start; i < n_; ++i) diagonal[i] = at(i, i);
      for (index_t k = start; k < end; ++k) {
        index_t p = k;
        for (index_t i = k + 1; i < n_; ++i) {
          if (abs1(diagonal[i]) > abs1(diagonal[p])) p = i;
        }
        entries_[k] = static_cast<I>(p + 1);
        exchange(k, k, p);
        std::swap(diagonal[k], diagonal[p]);
        dense::add_product(n_ - k, k - start, T(-1), &at(k, start), ld_, &at(start, k), 1, &at(k, k));
        take_pivot(k, &at(k, k));
        for (index_t i = k + 1; i < n_; ++i) diagonal[i] -= at(i, k) * at(k, i);
      }
      update_rest(start, end);
    }
  }

  // Pivots of one and two rows, chosen as by Bunch and Kaufman. Until `as_lapack` is called the exchanges hold for all of L, so
  // that it can be used as one triangle: the number below a pivot of two rows is 0, and D has it above, mirrored.
  void factor_bunch_kaufman() {
    T *first = work_, *second = work_ + n_;
    for (index_t start = 0, k = 0; start < n_; start = k) {
      while (k < n_ && k < start + group) k += choose_pivot(start, k, first, second);
      update_rest(start, k);
    }
  }

  // What the rows below the block, behind the same exchanges, still lack: their columns times D^-1.
  void divide(index_t rows, T* b, index_t ldb) const {
    for (index_t k = 0; k < n_; ++k) {
      T* first = b + k * ldb;
      if (entries_[k] > 0) {
        divisor(at(k, k)).divide(rows, first);
        continue;
      }
      const pair_solver solver(at(k, k), mirror(at(k, k + 1)), at(k + 1, k + 1), hermitian_);
      for (index_t i = 0; i < rows; ++i) solver(first[i], first[i + ldb]);
      ++k;
    }
  }

  // Exchanges act on the columns behind them only, and D stands below the diagonal.
  void as_lapack() {
    for (index_t k = n_ - 1; k >= 0; --k) {
      const index_t row = k;
      if (entries_[k] < 0) {
        --k;
        at(k + 1, k) = mirror(at(k, k + 1));
      }
      const index_t other = std::abs(entries_[row]) - 1;
      if (other != row) dense::swap_rows(k, &at(row, 0), &at(other, 0), ld_);
    }
  }

 private:
  static constexpr index_t group = 32;

  // (x, y) times the inverse of a pivot of two rows, scaled by the number outside its diagonal, which is the largest.
  struct pair_solver {
    pair_solver(T d11, T d21, T d22, bool hermitian) {
      const T d12 = hermitian ? conjugate(d21) : d21;
      of_x = d22 / d21;
      of_y = d11 / d12;
      const T rest = of_x * of_y - T(1);
      scale_x = T(1) / (d12 * rest);
      scale_y = T(1) / (d21 * rest);
    }
    void operator()(T& x, T& y) const {
      const T old_x = x;
      x = (old_x * of_x - y) * scale_x;
      y = (y * of_y - old_x) * scale_y;
    }
    T of_x, of_y, scale_x, scale_y;
  };

  T& at(index_t i, index_t j) const { return a_[j * ld_ + i]; }
  T mirror(T value) const { return hermitian_ ? conjugate(value) : value; }

  // Rows and columns i < j of what isn't factored yet, i among the pivot's own from `k` on, and of the factors so far.
  void exchange(index_t k, index_t i, index_t j) {
    if (i == j) return;
    std::swap(at(i, i), at(j, j));
    for (index_t l = i + 1; l < j; ++l) {
      const T value = mirror(at(l, i));
      at(l, i) = mirror(at(j, l));
      at(j, l) = value;
    }
    at(j, i) = mirror(at(j, i));
    std::swap_ranges(&at(j, i) + 1, &at(0, i) + n_, &at(j, j) + 1);
    dense::swap_rows(k, &at(i, 0), &at(j, 0), ld_);
    std::swap_ranges(&at(0, i), &at(0, i) + k, &at(0, j));
  }

  // Column r from row k on, with the updates of the group's pivots.
  void look_at(index_t start, index_t k, index_t r, T* column) const {
    for (index_t i = k; i < r; ++i) column[i] = mirror(at(r, i));
    std::copy(&at(r, r), &at(0, r) + n_, column + r);
    dense::add_product(n_ - k, k - start, T(-1), &at(k, start), ld_, &at(start, r), 1, column + k);
    if (hermitian_) column[r] = T(std::real(column[r]));
  }

  // `column` has the values from row k on; it may stand in the block itself.
  void take_pivot(index_t k, const T* column) {
    T pivot = column[0];
    if (hermitian_) pivot = T(std::real(pivot));
    count_pivot(pivot, limits_, counts_);
    if (!is_complex<T> || hermitian_) counts_.add_sign(std::real(pivot));
    for (index_t i = k + 1; i < n_; ++i) {
      const T value = column[i - k];
      at(k, i) = mirror(value);
      at(i, k) = value;
    }
    divisor(pivot).divide(n_ - k - 1, &at(k, k) + 1);
    at(k, k) = pivot;
  }

  void take_pair(index_t k, const T* first, const T* second) {
    const T d21 = first[k + 1];
    if (!is_finite(first[k]) || !is_finite(d21) || !is_finite(second[k + 1])) ++counts_.infinite;
    const pair_solver solver(first[k], d21, second[k + 1], hermitian_);
    at(k, k) = first[k];
    at(k + 1, k + 1) = second[k + 1];
    at(k + 1, k) = T(0);
    at(k, k + 1) = mirror(d21);
    for (index_t i = k + 2; i < n_; ++i) {
      T x = first[i], y = second[i];
      at(k, i) = mirror(x);
      at(k + 1, i) = mirror(y);
      solver(x, y);
      at(i, k) = x;
      at(i, k + 1) = y;
    }
    if (!is_complex<T> || hermitian_) {  // its determinant is negative
      ++counts_.negative;
      ++counts_.positive;
    }
  }

  // The number of rows that the pivot at k takes.
  index_t choose_pivot(index_t start, index_t k, T* first, T* second) {
    constexpr real_of<T> bound = 0.6403882032022076;  // (1 + sqrt 17) / 8 keeps the growth of the factor smallest
    look_at(start, k, k, first);
    const index_t r = largest(first, k + 1, n_);
    const real_of<T> own = abs1(first[k]);
    const real_of<T> largest_below = r < n_ ? abs1(first[r]) : 0;
    if (own >= bound * largest_below || std::max(own, largest_below) <= limits_.usual || r == n_) return take_one(k, k, first);

    look_at(start, k, r, second);
    const index_t before = largest(second, k, r), behind = largest(second, r + 1, n_);
    const real_of<T> largest_in_row = std::max(abs1(second[before]), behind < n_ ? abs1(second[behind]) : 0);
    if (own * largest_in_row >= bound * largest_below * largest_below) return take_one(k, k, first);
    if (abs1(second[r]) >= bound * largest_in_row) return take_one(k, r, second);

    exchange(k, k + 1, r);
    std::swap(first[k + 1], first[r]);
    std::swap(second[k + 1], second[r]);
    entries_[k] = entries_[k + 1] = static_cast<I>(-(r + 1));
    take_pair(k, first, second);
    return 2;
  }

  index_t take_one(index_t k, index_t r, T* column) {
    exchange(k, k, r);
    std::swap(column[k], column[r]);
    entries_[k] = static_cast<I>(r + 1);
    take_pivot(k, column + k);
    return 1;
  }

  // `end` where there is nothing to compare.
  static index_t largest(const T* column, index_t begin, index_t end) {
    index_t found = begin < end ? begin : end;
    for (index_t i = begin + 1; i < end; ++i) {
      if (abs1(column[i]) > abs1(column[found])) found = i;
    }
    return found;
  }

  void update_rest(index_t start, index_t end) {
    for (index_t j = end; j < n_; j += group) {
      dense::multiply("N", "N", n_ - j, std::min(group, n_ - j), end - start, T(-1), &at(j, start), ld_, &at(start, j), ld_,
                      T(1), &at(j, j), ld_);
    }
  }

  index_t n_;
  T* a_;
  index_t ld_;
  bool hermitian_;
  pivot_limits limits_;
  I* entries_;
  pivot_counts& counts_;
  T* work_;
};

}  // namespace nuq::solver
