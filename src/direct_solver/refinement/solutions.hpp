#pragma once

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/refinement/refine.hpp"
#include "direct_solver/refinement/residual.hpp"

namespace nuq::solver {

// The system that a factor solves by these rules.
inline transposition solved_by(const solve_rules& rules) {
  if (rules.unsymmetric && !rules.transposed) return transposition::none;
  if (rules.unsymmetric) return rules.conjugated ? transposition::conjugate_transposed : transposition::transposed;
  if (!rules.conjugated) return transposition::none;
  return rules.hermitian ? transposition::transposed : transposition::conjugate_transposed;
}

// Corrects what a call has made of its right-hand sides, with the call's own factor and values. `wanted` has the rest: how many
// corrections, and the goal.
template <class T, class I>
int refine_solutions(const factor_solve_call<T, I>& call, refinement<T> wanted, typename refinement<T>::outcome& end) {
  const kept_system<I>& system = call.system;
  const product_letters letters(system.record.kind, solved_by(call.rules));
  factor_solve_call<T, I> correction = call;
  correction.factors = false;
  correction.solves = true;
  correction.step = step::all;
  wanted.n = system.record.scalar_order;
  wanted.columns = call.columns;
  wanted.b = call.b;
  wanted.x = call.x;
  wanted.threads = call.threads;
  return wanted.run(
      [&](const T* x, T* y) {
        multiply(letters, wanted.n, system.start.data(), system.columns.data(), call.values, wanted.columns, x, T(0), y);
      },
      [&](const T* r, T* d) {
        std::int64_t replaced;
        correction.b = r;
        correction.x = d;
        return factor_and_solve(correction, replaced);
      },
      end);
}

}  // namespace nuq::solver
