#include <nuq/service.h>

#include <algorithm>

#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// LU factorization of a band matrix with partial pivoting. One thread factors a block of columns; then all apply it to the
// columns on its right that the band and the interchanges reach, each thread to columns of its own. A single thread
// doesn't tell how far it is with a large matrix.
//
// With a leading dimension one smaller than that of its array, a band is an ordinary matrix, as long as nobody touches what
// lies outside of the band. Two corners do:
//  - The block's columns begin in the band together but end one after the other. They are factored in a copy, the panel, which
//    has zeros below their ends.
//  - The last columns that a block changes begin one after the other. Their part in the block's rows is a triangle, which is
//    solved in a square of its own.
namespace nuq {
namespace {

template <class T>
constexpr routine<T> self("GBTRF");
constexpr index_t stopped = -1002;
constexpr index_t widest_block = 64, one = 1;

template <class T>
class band_factorization {
 public:
  band_factorization(index_t m, index_t n, index_t kl, index_t ku, T* ab, index_t ldab, index_t* ipiv, T* work)
      : m_(m),
        n_(n),
        kl_(kl),
        ku_(ku),
        kv_(kl + ku),
        ab_(ab),
        ldab_(ldab),
        ld_(ldab - 1),
        ipiv_(ipiv),
        triangle_(work),
        panel_(work + widest_block * widest_block),
        panel_ld_(kl + widest_block) {}

  static index_t work_length(index_t kl) { return (widest_block + kl + widest_block) * widest_block; }

  index_t run(index_t width, int threads) {
    std::fill_n(triangle_, widest_block * widest_block, T{});  // what lies outside the band stays zero
    for (index_t c = ku_ + 1; c < std::min(kv_, n_); ++c) clear_room_for_interchanges(c, kv_ - c);
    for (index_t start = 0; start < std::min(m_, n_); start += width) {
      const range block = clipped(start, width, std::min(m_, n_));
      for (index_t c = start + kv_; c < std::min(block.end() + kv_, n_); ++c) clear_room_for_interchanges(c, 0);
      factor(block);
      if (threads > 1 && self<T>.is_stopped(0, block.end())) return stopped;
      apply(block, threads);
      put_back(block);
    }
    return info_;
  }

 private:
  T* at(index_t i, index_t j) const { return ab_ + kv_ + i + j * ld_; }
  T* panel_at(index_t i, index_t j) const { return panel_ + i + j * panel_ld_; }
  index_t panel_rows(range block) const { return std::min(kl_ + block.length, m_ - block.start); }

  void clear_room_for_interchanges(index_t column, index_t first) const {
    std::fill(ab_ + first + column * ldab_, ab_ + kl_ + column * ldab_, T{});
  }

  // Leaves the block's pivots counted from its own first row.
  void factor(range block) {
    const index_t rows = panel_rows(block);
    for (index_t c = 0; c < block.length; ++c) {
      const index_t stored = std::min(c + kl_ + 1, rows);
      std::copy_n(at(block.start, block.start + c), stored, panel_at(0, c));
      std::fill_n(panel_at(stored, c), rows - stored, T{});
    }
    index_t first_zero = 0;
    core::xgetrf(&rows, &block.length, panel_, &panel_ld_, ipiv_ + block.start, &first_zero);
    if (first_zero > 0 && info_ == 0) info_ = block.start + first_zero;
    for (index_t c = 0; c < block.length; ++c) {
      const index_t pivot = block.start + ipiv_[block.start + c] - 1;
      if (*panel_at(c, c) != T{}) last_column_ = std::max(last_column_, std::min(pivot + ku_, n_ - 1));
    }
  }

  // L has no interchanges on the left of the column that asked for them: only so does it fit into the band.
  void put_back(range block) const {
    for (index_t c = block.length - 1; c >= 0; --c) {
      index_t& pivot = ipiv_[block.start + c];
      if (pivot - 1 != c) xswap(&c, panel_at(c, 0), &panel_ld_, panel_at(pivot - 1, 0), &panel_ld_);
      pivot += block.start;
    }
    for (index_t c = 0; c < block.length; ++c) {
      std::copy_n(panel_at(0, c), std::min(c + kl_ + 1, panel_rows(block)), at(block.start, block.start + c));
    }
  }

  void apply(range block, int threads) const {
    const index_t reached = std::min(last_column_ + 1, n_), edge = block.start + kv_;
    // Columns that the band has from the block's first row on, and those in which it begins further down.
    const index_t inner = std::min(reached, edge) - block.end(), outer = reached - edge;
    if (inner <= 0 && outer <= 0) return;
    const double elements = static_cast<double>(reached - block.end()) * (kl_ + block.length);
    const int paying = paying_threads(threads, 2 * elements * block.length, 2 * elements * sizeof(T));
    run_region(paying, [&](int rank, int size) {
      if (inner > 0) apply_inside(block, split::balanced(inner, size, rank));
      if (outer > 0) apply_at_edge(block, split::balanced(outer, size, rank));
    });
  }

  void apply_inside(range block, range share) const {
    if (share.length == 0) return;
    const index_t first = block.end() + share.start;
    core::xlaswp(&share.length, at(block.start, first), &ld_, &one, &block.length, ipiv_ + block.start, &one);
    solve_and_subtract(block, share.length, at(block.start, first), ld_, first);
  }

  void apply_at_edge(range block, range share) const {
    if (share.length == 0) return;
    const index_t edge = block.start + kv_;
    for (index_t c = share.start; c < share.end(); ++c) {
      for (index_t i = block.start + c; i < block.end(); ++i) {
        const index_t pivot = block.start + ipiv_[i] - 1;
        if (pivot != i) std::swap(*at(i, edge + c), *at(pivot, edge + c));
      }
      std::copy_n(at(block.start + c, edge + c), block.length - c, triangle_ + c + c * widest_block);
    }
    solve_and_subtract(block, share.length, triangle_ + share.start * widest_block, widest_block, edge + share.start);
    for (index_t c = share.start; c < share.end(); ++c) {
      std::copy_n(triangle_ + c + c * widest_block, block.length - c, at(block.start + c, edge + c));
    }
  }

  // `top` has the block's rows of some columns, which begin with column `first`.
  void solve_and_subtract(range block, index_t columns, T* top, index_t ld, index_t first) const {
    const T plus_one = 1, minus_one = -1;
    const index_t below = panel_rows(block) - block.length;
    xtrsm("L", "L", "N", "U", &block.length, &columns, &plus_one, panel_, &panel_ld_, top, &ld);
    xgemm("N", "N", &below, &columns, &block.length, &minus_one, panel_at(block.length, 0), &panel_ld_, top, &ld, &plus_one,
          at(block.end(), first), &ld_);
  }

  const index_t m_, n_, kl_, ku_, kv_;
  T* const ab_;
  const index_t ldab_, ld_;
  index_t* const ipiv_;
  T *const triangle_, *const panel_;
  const index_t panel_ld_;
  index_t last_column_ = 0;  // that the factorization has changed so far
  index_t info_ = 0;
};

// A narrow band in a small matrix has too little work for blocks.
bool is_small(index_t m, index_t n, index_t kv) {
  const index_t larger = std::max(m, n);
  return larger <= 50 || (larger <= 200 && kv <= (m + n) / 10);
}

template <class T>
void gbtrf(const index_t* m, const index_t* n, const index_t* kl, const index_t* ku, T* ab, const index_t* ldab, index_t* ipiv,
           index_t* info) {
  if (self<T>.refuses(info, {{1, *m < 0}, {2, *n < 0}, {3, *kl < 0}, {4, *ku < 0}, {6, *ldab < 2 * *kl + *ku + 1}}) ||
      *m == 0 || *n == 0) {
    return;
  }
  const bool has_blocks = !is_small(*m, *n, *kl + *ku);
  const int threads = nuq_serv_get_max_threads();
  const index_t width = std::min(self<T>.tuning(query::block, " ", *m, *n, *kl, *ku), widest_block);
  using factorization = band_factorization<T>;
  const bool is_blocked = has_blocks && width >= 2 && width <= *kl;
  const work_array<T> work = is_blocked ? make_work<T>(factorization::work_length(*kl)) : nullptr;
  if (work) {
    *info = factorization(*m, *n, *kl, *ku, ab, *ldab, ipiv, work.get()).run(width, threads);
    return;
  }
  core::gbtf2(m, n, kl, ku, ab, ldab, ipiv, info);
  const bool is_silent = has_blocks && threads < 2;
  if (!is_silent && self<T>.is_stopped(0, std::min(*m, *n))) *info = stopped;
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(gbtrf, gbtrf)
