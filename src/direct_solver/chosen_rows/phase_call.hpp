#pragma once

#include "direct_solver/chosen_rows/factor_extras.hpp"
#include "direct_solver/solve/solve_part.hpp"

namespace nuq::solver {

// One call of a phase, for drivers that take nothing else: a matrix, its factor, the caller's parameters and vectors.
template <class I>
struct phase_call {
  solver_record<I>* record = nullptr;
  factor_set<I>* set = nullptr;
  factor_extras<I>* extras = nullptr;
  I* parameters = nullptr;
  I phase = 0;
  I columns = 1;  // of the vectors
  int threads = 1;
  int process = 0;            // the others don't have the caller's vectors
  I message_level = 0;        // not 0: prints how far a factorisation is; 1: its memory too
  bool wants_sparse = false;  // the Schur complement in `extras`, not in `x`

  const void* values = nullptr;  // of the matrix
  void* inner = nullptr;         // vectors in the factor's order
  void* b = nullptr;             // the caller's
  void* x = nullptr;

  const char* folder = nullptr;  // for a factor on disk
  position buffer_length = 0;    // numbers of L that may be in memory at a time, and as many of U

  I parameter(int number) const { return parameters[number]; }
  int schur_mode() const { return solver::schur_mode(*record, parameters); }
  bool on_disk() const { return parameters[parameter::out_of_core] != 0; }
  int pivoting_kind() const { return pivoting::from_parameter(parameters[parameter::pivoting_kind]); }
};

}  // namespace nuq::solver
