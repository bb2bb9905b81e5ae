#pragma once

#include <nuq/service.h>

#include <atomic>
#include <cmath>

#include "blas/drivers.hpp"
#include "blas/magnitude.hpp"
#include "blas/round_up.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/times.hpp"
#include "lapack/common/divisor.hpp"
#include "lapack/common/region.hpp"
#include "lapack/indef/window.hpp"
#include "threading/local_threads.hpp"
#include "threading/paying_threads.hpp"

// One panel of A = L D L^T or L D L^H with diagonal pivots of order 1 and 2, and what it takes from the rest of the matrix.
// Each column is brought up to date only when its turn comes, or when it might become a pivot: in W, which then holds L D.
namespace nuq {

// Storage has the matrix's elements, by (i, j) with i >= j, and with_block(columns, rank, change): change(c) gets a window of
// those columns from the diagonal on.
template <class T, bool is_hermitian, class Storage>
class pivot_panel {
  using R = real_of<T>;

 public:
  // The factored columns are kept in l, which may be the matrix itself.
  pivot_panel(const char* uplo, index_t n, index_t width, const Storage& a, const window<T>& l, const window<T>& w,
              index_t* ipiv)
      : uplo_(uplo), is_reversed_(same_letter(uplo, 'U')), n_(n), width_(width), a_(a), l_(l), w_(w), ipiv_(ipiv) {}

  // Returns the number of columns.
  index_t factor(index_t* info) {
    const local_threads count(std::min(nuq_serv_get_max_threads(), most_panel_threads));
    index_t k = 0;
    // A pivot of order 2 needs two columns of W.
    while (k < n_ && (k < width_ - 1 || width_ >= n_)) k += step(k, info);
    return k;
  }

  void update_rest(index_t done) const {
    const index_t rest = n_ - done, blocks = quotient_up(rest, width_);
    const double elements = static_cast<double>(rest) * static_cast<double>(rest) / 2;
    const int threads = paying_threads(nuq_serv_get_max_threads(), 2 * elements * done, 2 * elements * sizeof(T));
    std::atomic<index_t> next{0};  // the tallest first
    run_region(static_cast<int>(std::min<index_t>(threads, blocks)), [&](int rank, int) {
      for (index_t block = next++; block < blocks; block = next++) {
        const range columns = clipped(done + block * width_, width_, n_);
        a_.with_block(columns, rank, [&](const window<T>& c) { update(columns, done, c); });
      }
    });
  }

  // Each column of L gets back the order of rows in which it was factored.
  void restore_rows(index_t done) const {
    for (index_t j = done - 1; j >= 0; --j) {
      const index_t last = j, pivot = ipiv_[place(j)];
      if (pivot < 0) --j;
      swap_rows(l_, last, place(std::abs(pivot) - 1), j);
    }
  }

 private:
  static constexpr int most_panel_threads = 12;
  static constexpr R alpha = static_cast<R>(0.6403882032022076);  // (1 + sqrt 17) / 8 bounds the growth of elements

  static T mirrored(T x) {
    if constexpr (is_hermitian) return std::conj(x);
    return x;
  }
  static T on_diagonal(T x) {
    if constexpr (is_hermitian) return std::real(x);
    return x;
  }
  static R size_on_diagonal(T x) { return abs1(on_diagonal(x)); }

  // Where row or column i stands in the caller's matrix, and the reverse.
  index_t place(index_t i) const { return is_reversed_ ? n_ - 1 - i : i; }

  // In one column, from the lowest address on.
  template <class Matrix>
  T* elements(const Matrix& a, range rows, index_t column) const {
    return &a(is_reversed_ ? rows.end() - 1 : rows.start, column);
  }

  template <class From, class To>
  void copy(const From& a, index_t from, const To& b, index_t to, range rows) const {
    std::copy_n(elements(a, rows, from), rows.length, elements(b, rows, to));
  }

  static void swap_rows(const window<T>& a, index_t i, index_t j, index_t columns) {
    if (i == j || columns <= 0) return;
    xswap(&columns, a.block({i, 1}, {0, columns}), &a.ld, a.block({j, 1}, {0, columns}), &a.ld);
  }

  struct largest {
    index_t row;
    R size;
  };
  // Of equal ones the first in the caller's matrix.
  largest largest_in_column(index_t column, range rows) const {
    if (rows.length < 1) return {rows.start, 0};
    const index_t unit = 1, found = xiamax(&rows.length, w_.block(rows, {column, 1}), &unit) - 1;
    const index_t row = is_reversed_ ? rows.end() - 1 - found : rows.start + found;
    return {row, abs1(w_(row, column))};
  }

  // Column `source` of the matrix, from row k on, less what the k factored columns take from it.
  void bring_up_to_date(index_t source, index_t k, index_t column) const {
    const range rows{k, n_ - k}, done{0, k};
    for (index_t i = k; i < source; ++i) w_(i, column) = mirrored(a_(source, i));
    copy(a_, source, w_, column, {source, n_ - source});
    const T one = 1, minus_one = -1;
    const index_t step = 1;
    if (k > 0) {
      driver::gemv("N", &rows.length, &k, &minus_one, l_.block(rows, done), &l_.ld, w_.block({source, 1}, done), &w_.ld, &one,
                   w_.block(rows, {column, 1}), &step);
    }
    w_(source, column) = on_diagonal(w_(source, column));
  }

  index_t step(index_t k, index_t* info) {
    bring_up_to_date(k, k, k);
    const R diagonal = size_on_diagonal(w_(k, k));
    const largest below = largest_in_column(k, {k + 1, n_ - k - 1});
    if ((diagonal > below.size ? diagonal : below.size) == 0) {
      if (*info == 0) *info = place(k) + 1;
      ipiv_[place(k)] = place(k) + 1;
      for (index_t i = k; i < n_; ++i) l_(i, k) = i == k ? on_diagonal(a_(i, k)) : a_(i, k);
      return 1;
    }
    index_t pivot = k, order = 1;
    if (!(diagonal >= alpha * below.size)) {
      pivot = below.row;
      bring_up_to_date(pivot, k, k + 1);
      const R before = largest_in_column(k + 1, {k, pivot - k}).size;
      const R behind = largest_in_column(k + 1, {pivot + 1, n_ - pivot - 1}).size;
      const R beside = behind > before ? behind : before;
      if (diagonal >= alpha * below.size * (below.size / beside)) {
        pivot = k;
      } else if (size_on_diagonal(w_(pivot, k + 1)) >= alpha * beside) {
        copy(w_, k + 1, w_, k, {k, n_ - k});
      } else {
        order = 2;
      }
    }
    interchange(k, k + order - 1, pivot);
    order == 1 ? store_one(k) : store_two(k);
    for (index_t i = k; i < k + order; ++i) ipiv_[place(i)] = order == 1 ? place(pivot) + 1 : -(place(pivot) + 1);
    return order;
  }

  // Column `from` itself comes from W afterwards.
  void interchange(index_t k, index_t from, index_t pivot) const {
    if (from == pivot) return;
    a_(pivot, pivot) = on_diagonal(a_(from, from));
    for (index_t i = from + 1; i < pivot; ++i) a_(pivot, i) = mirrored(a_(i, from));
    copy(a_, from, a_, pivot, {pivot + 1, n_ - pivot - 1});
    swap_rows(l_, from, pivot, k);
    swap_rows(w_, from, pivot, from + 1);
  }

  void store_one(index_t k) const {
    l_(k, k) = w_(k, k);
    const divisor<T> pivot(w_(k, k));
    const range below{k + 1, n_ - k - 1};
    T *const l = elements(l_, below, k), *const w = elements(w_, below, k);
    for (index_t i = 0; i < below.length; ++i) {
      l[i] = pivot.divide(w[i]);
      w[i] = mirrored(w[i]);
    }
  }

  // The pivot's inverse, scaled by its element beside the diagonal: that is the large one here.
  void store_two(index_t k) const {
    const T beside = w_(k + 1, k), lower = w_(k + 1, k + 1) / beside, upper = w_(k, k) / mirrored(beside);
    const divisor<T> pivot(beside * on_diagonal(lower * upper - T(1)));
    l_(k, k) = w_(k, k), l_(k + 1, k) = beside, l_(k + 1, k + 1) = w_(k + 1, k + 1);
    const range below{k + 2, n_ - k - 2};
    T *const l1 = elements(l_, below, k), *const l2 = elements(l_, below, k + 1);
    T *const w1 = elements(w_, below, k), *const w2 = elements(w_, below, k + 1);
    for (index_t i = 0; i < below.length; ++i) {
      const T first = w1[i], second = w2[i];
      l1[i] = mirrored(pivot.divide(mirrored(times(lower, first) - second)));
      l2[i] = pivot.divide(times(upper, second) - first);
      w1[i] = mirrored(first), w2[i] = mirrored(second);
    }
    w_(k + 1, k) = mirrored(beside);
  }

  void update(range columns, index_t done, const window<T>& c) const {
    const range factored{0, done}, below{columns.end(), n_ - columns.end()};
    const T one = 1, minus_one = -1;
    const T* const w = w_.block(columns, factored);
    xgemmt(uplo_, "N", "T", &columns.length, &done, &minus_one, l_.block(columns, factored), &l_.ld, w, &w_.ld, &one,
           c.block(columns, columns), &c.ld);
    for (index_t j = columns.start; j < columns.end(); ++j) c(j, j) = on_diagonal(c(j, j));
    if (below.length == 0) return;
    xgemm("N", "T", &below.length, &columns.length, &done, &minus_one, l_.block(below, factored), &l_.ld, w, &w_.ld, &one,
          c.block(below, columns), &c.ld);
  }

  const char* const uplo_;
  const bool is_reversed_;
  const index_t n_, width_;
  const Storage a_;
  const window<T> l_, w_;
  index_t* const ipiv_;
};

}  // namespace nuq
