#pragma once

#include "direct_solver/solve/solve_part.hpp"

namespace nuq::solver {

// Looks for lost digits where the caller wants more than refined solutions. With replaced pivots parts of solutions need
// corrections anyway. in_complement(found) and in_solution(found) look, and answer with a status like this.
template <class I, class InComplement, class InSolution>
int find_lost_digits(const solver_record<I>& record, const factor_set<I>& set, const I* parameters, bool& found,
                     const InComplement& in_complement, const InSolution& in_solution) {
  found = false;
  if (is_positive(record.kind) || record.last_rows == 0) return status::done;
  const int schur = schur_mode(record, parameters);
  if (schur != 0) {
    if (const int error = in_complement(found); error != status::done || found) return error;
  }
  if (schur == 1 || parameters[parameter::partial_solve] == 0 || set.replaced_pivots > 0) return status::done;
  return in_solution(found);
}

}  // namespace nuq::solver
