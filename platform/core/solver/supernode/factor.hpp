/*
 * Overwrites a panel with its part of a Cholesky, symmetric indefinite or LU factor. The rules
 * choose among the three in run, which factor_panel calls on a short-lived object. The square
 * block at the top of the values comes first, because the rows below are then solved against its
 * finished triangle; narrow Cholesky and small LU panels carry these rows along in the elimination
 * instead. Pivots and counts go to storage that the caller owns.
 */
#pragma once

#include <numeric>

#include "platform/core/lapack/routines.hpp"
#include "platform/core/solver/supernode/lu_block.hpp"
#include "platform/core/solver/supernode/panel.hpp"
#include "platform/core/solver/supernode/symmetric_block.hpp"

// Factors one panel whose updates are all done: its diagonal block, then the rows below and, for LU, the columns to the right.
namespace nuq::solver {

// What kind of factor a matrix gets, as the kernels need it.
struct factor_rules {
  bool unsymmetric = false;
  bool positive = false;
  bool hermitian = false;
  int pivoting = pivoting::diagonal;

  factor_rules(matrix_kind kind, int pivoting_kind)
      : factor_rules(is_unsymmetric(kind), factor_kind(kind), conj_sign(kind), pivoting_kind) {}
  // Only 0 gives Bunch-Kaufman and every other number diagonal pivoting, so complete pivoting has
  // to be set in the field afterwards.
  factor_rules(bool unsymmetric, int kind, std::int64_t conj_sign, std::int64_t pivoting_kind)
      : unsymmetric(unsymmetric),
        positive(!unsymmetric && kind == cholesky_factor),
        hermitian(!unsymmetric && conj_sign < 0),
        pivoting(pivoting_kind == 0 ? pivoting::bunch_kaufman : pivoting::diagonal) {}

  // The field alone may say Bunch-Kaufman for LU or Cholesky too, as the constructor sets it
  // whatever the kind.
  bool bunch_kaufman() const { return !unsymmetric && !positive && pivoting == pivoting::bunch_kaufman; }
};

template <class T, class I>
class panel_factorisation {
 public:
  // `work` holds 2 numbers for each column.
  panel_factorisation(const panel<T, I>& p, pivot_limits limits, pivot_counts& counts, T* work)
      : p_(p), below_(p.values + p.width), limits_(limits), counts_(counts), work_(work) {}

  // 0, or the first column that isn't positive, counted from 1.
  std::int64_t run(const factor_rules& rules) {
    if (rules.unsymmetric) {
      lu(rules.pivoting == pivoting::complete);
    } else if (!rules.positive) {
      indefinite(rules);
    } else {
      return cholesky();
    }
    return 0;
  }

 private:
  std::int64_t cholesky() {
    const index_t n = p_.width, ld = p_.height;
    index_t info = 0;
    std::iota(p_.pivots, p_.pivots + n, I(1));
    if (n <= narrow) {
      info = cholesky_by_columns();
    } else {
      core::xpotrf("L", &n, p_.values, &ld, &info);
      // xpotrf has seen only the top n rows. After a failure its triangle is incomplete, so the
      // rows below stay unsolved.
      if (info == 0) dense::solve("R", "L", "C", "N", p_.below(), n, p_.values, ld, below_, ld);
    }
    if (info == 0) counts_.positive += n;
    return info;
  }

  // Most panels of a sparse matrix have few columns, and many zeros where supernodes were joined: each saves a column's update.
  static constexpr index_t narrow = 16;
  index_t cholesky_by_columns() {
    const index_t n = p_.width, ld = p_.height;
    for (index_t k = 0; k < n; ++k) {
      T* const own = p_.values + k * ld;
      const real_of<T> pivot = std::real(own[k]);
      // Put this way round, the test stops at NaN too.
      if (!(pivot > 0)) return k + 1;
      // The next pivot waits for one division this way, and not for the root as well.
      const divisor by_pivot(pivot);
      const real_of<T> root = std::sqrt(pivot), inverse = 1 / root;
      // Columns to the right take own before it is scaled: with pivot 4, own[i] = 6 and own[j] =
      // 2, factor is 0.5 and 3 is subtracted, which equals (6 / 2) * (2 / 2).
      for (index_t j = k + 1; j < n; ++j) {
        if (own[j] == T(0)) continue;
        const T factor = by_pivot.quotient(conjugate(own[j]));
        T* const column = p_.values + j * ld;
        for (index_t i = j; i < ld; ++i) column[i] -= own[i] * factor;
      }
      own[k] = root;
      // The loops run down to ld, so no solve follows. Even a denormal pivot has a root with a
      // finite inverse.
      for (index_t i = k + 1; i < ld; ++i) own[i] *= inverse;
    }
    return 0;
  }

  void indefinite(const factor_rules& rules) {
    const index_t n = p_.width, ld = p_.height;
    symmetric_block<T, I> block(n, p_.values, ld, rules.hermitian, limits_, p_.pivots, counts_, work_);
    if (!rules.bunch_kaufman()) {
      block.factor_diagonal();
      exchange_columns(false, p_.below(), n, below_, ld, p_.pivots);
      // This triangle includes its diagonal, so the solve divides by the pivots as well.
      dense::solve("R", "U", "N", "N", p_.below(), n, p_.values, ld, below_, ld);
      return;
    }
    block.factor_bunch_kaufman();
    exchange_columns(true, p_.below(), n, below_, ld, p_.pivots);
    // Ones on the diagonal keep D out of this solve; the block divides by it next.
    dense::solve("R", "L", rules.hermitian ? "C" : "T", "U", p_.below(), n, p_.values, ld, below_, ld);
    block.divide(p_.below(), below_, ld);
    block.as_lapack();
  }

  void lu(bool exchanges_columns) {
    const index_t n = p_.width, ld = p_.height, below = p_.below();
    if (n == 1) {
      *p_.pivots = *p_.column_pivots = 1;
      return take_lu_pivot(ld, p_.values, ld, 0, limits_, counts_);
    }
    constexpr index_t few = 1 << 13;
    // With n = 8, up to 128 rows below qualify, as 64 * 128 = 8192, provided lu_group allows 8
    // columns.
    const bool goes_by_columns = !exchanges_columns && n <= lu_group && n * n * below <= few;
    if (exchanges_columns) {
      factor_lu_completely(n, p_.values, ld, p_.pivots, p_.column_pivots, limits_, counts_);
    } else {
      factor_lu(n, goes_by_columns ? ld : n, p_.values, ld, p_.pivots, p_.column_pivots, limits_, counts_);
    }
    if (!goes_by_columns) {
      exchange_columns(false, below, n, below_, ld, p_.column_pivots);
      dense::solve("R", "U", "N", "N", below, n, p_.values, ld, below_, ld);
    }
    // The U values are stored transposed, a column for each pivot row, so row exchanges become
    // column exchanges and L is applied transposed from the right.
    exchange_columns(false, below, n, p_.u_values, below, p_.pivots);
    dense::solve("R", "L", "T", "U", below, n, p_.values, ld, p_.u_values, below);
  }

  const panel<T, I>& p_;
  T* below_;
  pivot_limits limits_;
  pivot_counts& counts_;
  T* work_;
};

template <class T, class I>
std::int64_t factor_panel(const panel<T, I>& p, const factor_rules& rules, pivot_limits limits, pivot_counts& counts, T* work) {
  return panel_factorisation<T, I>(p, limits, counts, work).run(rules);
}
#define NUQ_FACTOR_PANEL(T, I) \
  extern template std::int64_t factor_panel(const panel<T, I>&, const factor_rules&, pivot_limits, pivot_counts&, T*);
NUQ_EACH_FACTOR(NUQ_FACTOR_PANEL)
#undef NUQ_FACTOR_PANEL

}  // namespace nuq::solver
