#include <nuq/service.h>

#include <algorithm>

#include "blas/kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

// LU factorization of a band matrix with partial pivoting. One thread factors a block of columns; then all apply it to the
// columns on its right that the band and the interchanges reach, each thread to columns of its own.
//
// With a leading dimension one smaller than that of its array, a band is an ordinary matrix. Only two corners lie outside:
// A31, the block's last rows, and A13, the first rows of the last columns that it changes. Their triangles within the band are
// kept in squares of their own.
//
//   A11 A12 A13    the block's own rows
//   A21 A22 A23
//   A31 A32 A33    as many rows as the block has, from the end of the band in its first column on
namespace nuq {
namespace {

template <class T>
constexpr routine<T> self("GBTRF");
constexpr index_t stopped = -1002;
constexpr index_t corner_ld = 64, widest_block = corner_ld, one = 1;

template <class T>
class band_factorization {
 public:
  band_factorization(index_t m, index_t n, index_t kl, index_t ku, T* ab, index_t ldab, index_t* ipiv, T* corners)
      : m_(m),
        n_(n),
        kl_(kl),
        ku_(ku),
        kv_(kl + ku),
        ab_(ab),
        ldab_(ldab),
        ld_(ldab - 1),
        ipiv_(ipiv),
        a31_(corners),
        a13_(corners + corner_ld * corner_ld) {}

  static constexpr index_t corner_length = 2 * corner_ld * corner_ld;

  index_t run(index_t width, int threads) {
    std::fill_n(a31_, corner_length, T{});  // what lies outside the band stays zero
    for (index_t c = ku_ + 1; c < std::min(kv_, n_); ++c) std::fill(ab_ + kv_ - c + c * ldab_, ab_ + kl_ + c * ldab_, T{});
    for (index_t start = 0; start < std::min(m_, n_); start += width) {
      const block b = block_at(start, std::min(width, std::min(m_, n_) - start));
      for (index_t j = b.start; j < b.end(); ++j) factor_column(b, j);
      if (self<T>.is_stopped(0, b.end())) return stopped;
      apply(b, threads);
      for (index_t j = b.start; j < b.end(); ++j) ipiv_[j] += b.start;
      for (index_t j = b.end() - 1; j >= b.start; --j) restore_column(b, j);
    }
    return info_;
  }

 private:
  struct block : range {
    index_t middle, last;  // rows of A21 and A31
  };
  block block_at(index_t start, index_t width) const {
    return {{start, width}, std::min(kl_ - width, m_ - start - width), std::max<index_t>(std::min(width, m_ - start - kl_), 0)};
  }

  T* at(index_t i, index_t j) const { return ab_ + kv_ + i + j * ld_; }

  void factor_column(const block& b, index_t j) {
    if (j + kv_ < n_) std::fill_n(ab_ + (j + kv_) * ldab_, kl_, T{});
    const index_t below = std::min(kl_, m_ - j - 1), candidates = below + 1;
    const index_t pivot = j + xiamax(&candidates, at(j, j), &one) - 1;
    ipiv_[j] = pivot - b.start + 1;
    if (*at(pivot, j) != T{}) {
      last_column_ = std::max(last_column_, std::min(pivot + ku_, n_ - 1));
      if (pivot != j) {
        interchange_left_part(b, j, pivot);
        const index_t rest = b.end() - j;
        xswap(&rest, at(j, j), &ld_, at(pivot, j), &ld_);
      }
      const T reciprocal = T(1) / *at(j, j), minus_one = -1;
      xscal(&below, &reciprocal, at(j + 1, j), &one);
      const index_t rest = std::min(last_column_, b.end() - 1) - j;
      if (rest > 0) xgeru(&below, &rest, &minus_one, at(j + 1, j), &one, at(j, j + 1), &ld_, at(j + 1, j + 1), &ld_);
    } else if (info_ == 0) {
      info_ = j + 1;
    }
    std::copy_n(at(b.start + kl_, j), std::min(j - b.start + 1, b.last), a31_ + (j - b.start) * corner_ld);
  }

  // In the block's columns on the left of column j. Rows behind the band's end have them in the corner.
  void interchange_left_part(const block& b, index_t j, index_t pivot) const {
    const index_t count = j - b.start, behind = pivot - b.start - kl_;
    if (behind < 0) {
      xswap(&count, at(j, b.start), &ld_, at(pivot, b.start), &ld_);
    } else {
      xswap(&count, at(j, b.start), &ld_, a31_ + behind, &corner_ld);
    }
  }

  // L has no interchanges on the left of the column that asked for them: only so does it fit into the band.
  void restore_column(const block& b, index_t j) const {
    const index_t pivot = ipiv_[j] - 1;
    if (pivot != j) interchange_left_part(b, j, pivot);
    std::copy_n(a31_ + (j - b.start) * corner_ld, std::min(j - b.start + 1, b.last), at(b.start + kl_, j));
  }

  void apply(const block& b, int threads) const {
    const index_t reached = std::min(last_column_ + 1, n_), edge = b.start + kv_;
    const index_t inner = std::min(reached, edge) - b.end(), outer = reached - edge;  // columns of A12 and A13
    if (inner <= 0 && outer <= 0) return;
    const double elements = static_cast<double>(reached - b.end()) * (kl_ + b.length);
    const int paying = paying_threads(threads, 2 * elements * b.length, 2 * elements * sizeof(T));
    run_region(paying, [&](int rank, int size) {
      if (inner > 0) apply_inside(b, split::balanced(inner, size, rank));
      if (outer > 0) apply_at_edge(b, split::balanced(outer, size, rank));
    });
  }

  void apply_inside(const block& b, range share) const {
    if (share.length == 0) return;
    const index_t first = b.end() + share.start;
    core::xlaswp(&share.length, at(b.start, first), &ld_, &one, &b.length, ipiv_ + b.start, &one);
    solve_and_subtract(b, share.length, at(b.start, first), ld_, first);
  }

  void apply_at_edge(const block& b, range share) const {
    if (share.length == 0) return;
    const index_t edge = b.start + kv_;
    for (index_t c = share.start; c < share.end(); ++c) {
      for (index_t i = b.start + c; i < b.end(); ++i) {
        const index_t pivot = b.start + ipiv_[i] - 1;
        if (pivot != i) std::swap(*at(i, edge + c), *at(pivot, edge + c));
      }
      std::copy_n(at(b.start + c, edge + c), b.length - c, a13_ + c + c * corner_ld);
    }
    solve_and_subtract(b, share.length, a13_ + share.start * corner_ld, corner_ld, edge + share.start);
    for (index_t c = share.start; c < share.end(); ++c) {
      std::copy_n(a13_ + c + c * corner_ld, b.length - c, at(b.start + c, edge + c));
    }
  }

  // `top` has the block's rows of some columns, which begin with column `first`.
  void solve_and_subtract(const block& b, index_t columns, T* top, index_t ld, index_t first) const {
    const T plus_one = 1, minus_one = -1;
    xtrsm("L", "L", "N", "U", &b.length, &columns, &plus_one, at(b.start, b.start), &ld_, top, &ld);
    if (b.middle > 0) {
      xgemm("N", "N", &b.middle, &columns, &b.length, &minus_one, at(b.end(), b.start), &ld_, top, &ld, &plus_one,
            at(b.end(), first), &ld_);
    }
    if (b.last > 0) {
      xgemm("N", "N", &b.last, &columns, &b.length, &minus_one, a31_, &corner_ld, top, &ld, &plus_one, at(b.start + kl_, first),
            &ld_);
    }
  }

  const index_t m_, n_, kl_, ku_, kv_;
  T* const ab_;
  const index_t ldab_, ld_;
  index_t* const ipiv_;  // while a block is factored, its pivots count from its own first row
  T* const a31_;
  T* const a13_;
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
  if (has_blocks && threads < 2) return core::xgbtrf(m, n, kl, ku, ab, ldab, ipiv, info);
  const index_t width = std::min(self<T>.tuning(query::block, " ", *m, *n, *kl, *ku), widest_block);
  using factorization = band_factorization<T>;
  const bool is_blocked = has_blocks && width >= 2 && width <= *kl;
  const work_array<T> corners = is_blocked ? make_work<T>(factorization::corner_length) : nullptr;
  if (corners) {
    *info = factorization(*m, *n, *kl, *ku, ab, *ldab, ipiv, corners.get()).run(width, threads);
    return;
  }
  core::gbtf2(m, n, kl, ku, ab, ldab, ipiv, info);
  if (self<T>.is_stopped(0, std::min(*m, *n))) *info = stopped;
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(gbtrf, gbtrf)
