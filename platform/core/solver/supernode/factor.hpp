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
  factor_rules(bool unsymmetric, int kind, std::int64_t conj_sign, std::int64_t pivoting_kind)
      : unsymmetric(unsymmetric),
        positive(!unsymmetric && kind == cholesky_factor),
        hermitian(!unsymmetric && conj_sign < 0),
        pivoting(pivoting_kind == 0 ? pivoting::bunch_kaufman : pivoting::diagonal) {}

  bool bunch_kaufman() const { return !unsymmetric && !positive && pivoting == pivoting::bunch_kaufman; }
};

template <class T, class I>
class panel_factorisation {
 public:
  // `work` holds 2 numbers for each column. `smallest` bounds the pivots that are replaced.
  panel_factorisation(const panel<T, I>& p, real_of<T> smallest, pivot_counts& counts, T* work)
      : p_(p), below_(p.values + p.width), smallest_(smallest), counts_(counts), work_(work) {}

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
    if (n == 1) return square_root() ? 0 : 1;
    core::xpotrf("L", &n, p_.values, &ld, &info);
    if (info != 0) return info;
    counts_.positive += n;
    dense::solve("R", "L", "C", "N", p_.below(), n, p_.values, ld, below_, ld);
    return 0;
  }

  // Most panels of a sparse matrix are single columns.
  bool square_root() {
    const real_of<T> pivot = std::real(p_.values[0]);
    if (!(pivot > 0)) return false;
    const real_of<T> root = std::sqrt(pivot), inverse = 1 / root;
    p_.values[0] = root;
    for (index_t i = 1; i < p_.height; ++i) p_.values[i] *= inverse;
    ++counts_.positive;
    return true;
  }

  void indefinite(const factor_rules& rules) {
    const index_t n = p_.width, ld = p_.height;
    symmetric_block<T, I> block(n, p_.values, ld, rules.hermitian, smallest_, p_.pivots, counts_, work_);
    if (!rules.bunch_kaufman()) {
      block.factor_diagonal();
      exchange_columns(false, p_.below(), n, below_, ld, p_.pivots);
      dense::solve("R", "U", "N", "N", p_.below(), n, p_.values, ld, below_, ld);
      return;
    }
    block.factor_bunch_kaufman();
    exchange_columns(true, p_.below(), n, below_, ld, p_.pivots);
    dense::solve("R", "L", rules.hermitian ? "C" : "T", "U", p_.below(), n, p_.values, ld, below_, ld);
    block.divide(p_.below(), below_, ld);
    block.as_lapack();
  }

  void lu(bool exchanges_columns) {
    const index_t n = p_.width, ld = p_.height, below = p_.below();
    if (exchanges_columns) {
      factor_lu_completely(n, p_.values, ld, p_.pivots, p_.column_pivots, smallest_, counts_);
    } else {
      factor_lu(n, p_.values, ld, p_.pivots, p_.column_pivots, smallest_, counts_);
    }
    exchange_columns(false, below, n, below_, ld, p_.column_pivots);
    dense::solve("R", "U", "N", "N", below, n, p_.values, ld, below_, ld);
    exchange_columns(false, below, n, p_.u_values, below, p_.pivots);
    dense::solve("R", "L", "T", "U", below, n, p_.values, ld, p_.u_values, below);
  }

  const panel<T, I>& p_;
  T* below_;
  real_of<T> smallest_;
  pivot_counts& counts_;
  T* work_;
};

template <class T, class I>
std::int64_t factor_panel(const panel<T, I>& p, const factor_rules& rules, real_of<T> smallest, pivot_counts& counts, T* work) {
  return panel_factorisation<T, I>(p, smallest, counts, work).run(rules);
}
#define NUQ_FACTOR_PANEL(T, I) \
  extern template std::int64_t factor_panel(const panel<T, I>&, const factor_rules&, real_of<T>, pivot_counts&, T*);
NUQ_EACH_FACTOR(NUQ_FACTOR_PANEL)
#undef NUQ_FACTOR_PANEL

}  // namespace nuq::solver
