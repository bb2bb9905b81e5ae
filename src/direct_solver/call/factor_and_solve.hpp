#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// op(A), where a system is solved or multiplied.
enum class transposition { none, transposed, conjugate_transposed };

template <class I>
class crew;

// One call on a kept system: new values are factored, equations solved, or both. Nothing is refined: that takes several calls.
template <class T, class I>
struct factor_solve_call {
  kept_system<I>& system;
  std::int64_t factor_number = 1;  // from 1
  solve_rules rules;               // of the factor and of op(A)
  int threads = 1;
  crew<I>* helpers = nullptr;  // other processes that work on this call; null: the caller has called this one alone

  bool factors = false;
  const T* values = nullptr;
  const I* changed_rows = nullptr;             // as row_list reads them; null: all
  const real_of<T>* smallest_pivot = nullptr;  // for the values as they are; null: `pivot_digits` say it of those near to 1
  std::int64_t pivot_digits = 0;
  bool refuses_nan = false;
  bool can_be_analysed = false;  // again, for these values: where that could help, the call ends with the factor
  bool prints_progress = false;
  bool prints_times = false;
  bool prints_idle_times = false;  // also of a factorisation that had nothing to do

  bool solves = false;
  std::int64_t step = step::all;
  std::int64_t columns = 1;
  const T* b = nullptr;
  T* x = nullptr;
  factor_elsewhere* other_factor = nullptr;  // solves in place of the system's own

  pivot_limits limits() const {
    return smallest_pivot != nullptr ? *smallest_pivot : limits_of_pivots<real_of<T>>(1, pivot_digits);
  }
};

// In place of a status.
inline constexpr int wants_analysis = 1;

// A status; after a failure x is as it was. `replaced_pivots` gets what this call's panels had.
template <class T, class I>
int factor_and_solve(const factor_solve_call<T, I>& call, std::int64_t& replaced_pivots);
template <class T, class I>
int factor_and_solve(const factor_solve_call<T, I>& call) {
  std::int64_t replaced_pivots;
  return factor_and_solve(call, replaced_pivots);
}

}  // namespace nuq::solver
