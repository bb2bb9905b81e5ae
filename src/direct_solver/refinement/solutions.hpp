#pragma once

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/refinement/refine.hpp"
#include "direct_solver/refinement/residual.hpp"
#include "direct_solver/solve/column_blocks.hpp"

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
  end = {};
  if (!system.has_factor(call.factor_number)) return status::invalid;
  const product_letters letters(system.record.kind, solved_by(call.rules));
  factor_solve_call<T, I> correction = call;
  correction.factors = false;
  correction.solves = true;
  correction.step = step::all;
  wanted.n = system.record.scalar_order;
  wanted.team = call.threads;
  if (wanted.allowed <= 0) return status::done;
  work_array<wide<T>> room;
  const wide<T>* const values = as_wide(call.threads, system.columns.size(), call.values, room);
  if (values == nullptr) return status::out_of_memory;
  const auto correct = [&](std::int64_t first, std::int64_t columns) {
    wanted.columns = correction.columns = columns;
    wanted.b = call.b + first * wanted.n;
    wanted.x = call.x + first * wanted.n;
    typename refinement<T>::outcome of_block;
    const int result = wanted.run(
        [&](const wide<T>* x, wide<T>* y) {
          multiply(letters, wanted.n, system.start.data(), system.columns.data(), values, columns, x, wide<T>(0), y);
        },
        [&](const T* r, T* d) {
          std::int64_t replaced;
          correction.b = r;
          correction.x = d;
          return factor_and_solve(correction, replaced);
        },
        of_block);
    end.corrections = std::max(end.corrections, of_block.corrections);
    end.is_useless = end.is_useless || of_block.is_useless;
    return result;
  };
  const factor_place place = system.factors[call.factor_number - 1].place;
  const factor_reads from = place == factor_place::disk ? factor_reads::disk : factor_reads::memory;
  std::int64_t at_once = columns_at_once<T>(wanted.n, from);
  if (wanted.spares_exact && from == factor_reads::memory) at_once = std::min(at_once, near_columns<T>(wanted.n, call.threads));
  return each_column_block(call.columns, at_once, correct);
}

}  // namespace nuq::solver
