#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/call/parameters.hpp"
#include "direct_solver/call/wanted_phases.hpp"

namespace nuq::solver {

// A call for factors and solves that aren't plain ones: with the Schur complement of chosen rows, for parts of the solution,
// with inverted diagonal blocks, and such factors on disk.
template <class T, class I>
struct parallel_call {
  kept_system<I>& system;
  kept_factor<I>& set;
  I* parameters;  // all 64 of them
  I phase;
  int threads;
  I message_level;
  const T* values;
  I columns;
  T* b;
  T* x;  // without a solution it gets the Schur complement
};

// Both answer with a status.
template <class T, class I>
int factor_in_parallel(const parallel_call<T, I>& call);
template <class T, class I>
int solve_in_parallel(const parallel_call<T, I>& call);

// A plain solve also corrects its solution. A factor on disk has no other, also for parts of the solution.
template <class I>
bool is_plain_solve(const wanted_phases& wanted, const call_parameters<I>& given, const kept_factor<I>& set) {
  if (given[parameter::partial_solve] != 0) return set.place == factor_place::disk && wanted.step == step::all;
  return set.extras.has_plain_factor() &&
         (given[parameter::schur_complement] == 0 || (given[parameter::schur_complement] == 2 && wanted.step == step::all));
}

}  // namespace nuq::solver
