#pragma once

#include "direct_solver/exports/factor/factor_from.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

// The rules behind the argument lists of exported solves.
namespace nuq::solver::driver {

// `trans`: 1 transposed, 2 conjugate-transposed. Factors of other kinds than 2 have no diagonal of their own.
template <class I>
solve_rules rules_from(I unsymmetric, I factor_kind, I conj_sign, I pivoting, I trans) {
  const int kind = factor_kind == other_factor ? other_factor : cholesky_factor;
  solve_rules rules(factor_rules(unsymmetric != 0, kind, conj_sign, pivoting));
  rules.solve_with(trans);
  return rules;
}

}  // namespace nuq::solver::driver
