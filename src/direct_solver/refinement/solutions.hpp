#pragma once

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/refinement/accuracy.hpp"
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

// op(A) for any number of vectors, one behind the other, as refinement wants it.
template <class T, class I>
struct refined_matrix {
  const accuracy_check<T, I>& matrix;
  std::int64_t columns;

  void operator()(const T* x, T* y) const { multiply_values(matrix.values, x, y); }
  bool with_terms(const summing_team& team, const T* x, const T* sizes_of_x, T* y, T* terms) const {
    // Threads share two products better than one pass. The size alone decides: results don't depend on their number.
    constexpr std::int64_t few_entries = 1 << 18;
    if (matrix.start[matrix.n] <= few_entries)
      return matrix.multiply_with_terms(team.threads, columns, x, sizes_of_x, y, terms);
    return matrix_with_values{matrix.values, matrix.start[matrix.n] - 1,
                              [this](const T* values, const T* from, T* to) { multiply_values(values, from, to); }}
        .with_terms(team, x, sizes_of_x, y, terms);
  }

 private:
  void multiply_values(const T* values, const T* x, T* y) const {
    multiply(matrix.letters, matrix.n, matrix.start, matrix.columns, values, columns, x, T(0), y);
  }
};

// Corrects some columns of what a call has made of its right-hand sides, with the call's own factor. `wanted` is for all of
// them, and `end` as well.
template <class T, class I>
int refine_columns(const factor_solve_call<T, I>& call, const accuracy_check<wide<T>, I>& check, refinement<T> wanted,
                   std::int64_t first, std::int64_t columns, typename refinement<T>::outcome& end) {
  factor_solve_call<T, I> correction = call;
  correction.factors = false;
  correction.solves = true;
  correction.step = step::all;
  correction.columns = wanted.columns = columns;
  wanted.b = call.b + first * wanted.n;
  wanted.x = call.x + first * wanted.n;
  typename refinement<T>::outcome of_columns;
  const int result = wanted.run(
      refined_matrix<wide<T>, I>{check, columns},
      [&](const T* r, T* d) {
        correction.b = r;
        correction.x = d;
        return factor_and_solve(correction);
      },
      of_columns);
  end.add(of_columns);
  return result;
}

// Corrects all that need it. `wanted` says how many corrections there may be, and the goal.
template <class T, class I>
int refine_solutions(const factor_solve_call<T, I>& call, refinement<T> wanted, typename refinement<T>::outcome& end) {
  const kept_system<I>& system = call.system;
  end = {};
  if (!system.has_factor(call.factor_number)) return status::invalid;
  if (wanted.allowed <= 0) return status::done;
  work_array<wide<T>> room;
  const wide<T>* const values = as_wide(call.threads, system.columns.size(), call.values, room);
  const work_array<bool> is_exact = make_work<bool>(call.columns);
  if (values == nullptr || !is_exact) return status::out_of_memory;
  const accuracy_check<wide<T>, I> check(system, solved_by(call.rules), values);
  std::fill_n(is_exact.get(), call.columns, false);
  if constexpr (is_wide<T>) {
    if (wanted.measures_rows && !wanted.doubts_factor) check.run(call.threads, call.columns, call.b, call.x, is_exact.get());
  }
  if (std::all_of(is_exact.get(), is_exact.get() + call.columns, [](bool exact) { return exact; })) return status::done;

  units_by_size<T, I> units(system, call.values, solved_by(call.rules) != transposition::none);
  wanted.n = system.record.scalar_order;
  wanted.team = call.threads;
  wanted.limits = check.limits;
  wanted.lacks_pivots = wanted.doubts_factor && system.known.are_singular(call.values) && system.record.last_rows == 0;
  wanted.find_units = std::ref(units);
  const kept_factor<I>& set = system.factors[call.factor_number - 1];
  const bool on_disk = set.place == factor_place::disk || set.extras.paged.in_use;
  std::int64_t at_once = columns_at_once<T>(wanted.n, on_disk ? factor_reads::disk : factor_reads::memory);
  // A search has two vectors for each direction: so many columns that these take about as much memory as b and x.
  if (wanted.doubts_factor) at_once = std::min(at_once, std::max(call.columns / wanted.most_directions, least_at_once));
  for (std::int64_t first = 0, next = 0; first < call.columns; first = next) {
    while (next < call.columns && is_exact[next] == is_exact[first]) ++next;
    if (is_exact[first]) continue;
    const int error = each_column_block(next - first, at_once, [&](std::int64_t begin, std::int64_t columns) {
      return refine_columns(call, check, wanted, first + begin, columns, end);
    });
    if (error != status::done) return error;
  }
  return status::done;
}

}  // namespace nuq::solver
