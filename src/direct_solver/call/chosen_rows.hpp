#pragma once

#include "direct_solver/call/crew.hpp"
#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/call/parameters.hpp"
#include "direct_solver/call/wanted_phases.hpp"

namespace nuq::solver {

// A call for factors and solves that aren't plain ones: with the Schur complement of chosen rows, for parts of the solution,
// with inverted diagonal blocks, and such factors on disk.
template <class T, class I>
struct call_with_extras {
  kept_system<I>& system;
  kept_factor<I>& set;
  I number;       // of the factor, from 1
  I* parameters;  // all 64 of them
  I phase;
  int threads;
  I message_level;
  const T* values;
  I columns;
  T* b;
  T* x;  // without a solution it gets the Schur complement
};

// Both answer with a status. A factorisation may want another analysis for its values.
template <class T, class I>
int factor_with_extras(const call_with_extras<T, I>& call);
template <class T, class I>
int solve_with_extras(const call_with_extras<T, I>& call);

// Solves for a whole solution, which can be corrected, also where only parts of it or of b are wanted.
template <class T, class I>
int find_whole_solution(const call_with_extras<T, I>& call, crew<I>* helpers);

// Where a part would need corrections, or another factor is better. On disk it is the only way: a solve reads the whole factor.
template <class I>
bool needs_whole_solution(const wanted_phases& wanted, const call_parameters<I>& given, const kept_factor<I>& set) {
  if (wanted.step != step::all || !set.complete || set.extras.lacks_last_rows) return false;
  return set.whole != nullptr ||
         (given[parameter::partial_solve] != 0 && (set.elsewhere != nullptr || set.needs_corrections()));
}

// A plain solve also corrects its solution. Its steps don't: those beside chosen rows, which may need it, have a way of their
// own.
template <class I>
bool is_plain_solve(const wanted_phases& wanted, const call_parameters<I>& given, const kept_system<I>& system,
                    const kept_factor<I>& set) {
  if (set.extras.lacks_last_rows || given[parameter::partial_solve] != 0) return false;
  const I schur_mode = given[parameter::schur_complement];
  if (wanted.step == step::all) return schur_mode == 0 || schur_mode == 2;
  return schur_mode == 0 && (system.record.last_rows == 0 || !set.has_poor_steps());
}

}  // namespace nuq::solver
