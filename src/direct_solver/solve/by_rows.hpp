#pragma once

#include "direct_solver/solve/strip.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// Solves for several vectors whose rows stand together. The rows below a narrow panel lie anywhere: this way each of them
// brings a number for every vector.
template <class T, class I>
struct solve_by_rows {
  const factor<T, I>& all;
  const solve_rules& rules;
  const T* inverse;  // of each pivot

  // Pivots of order 2 know vectors only as columns.
  static bool suits(const solve_rules& rules, const blocks& shape) {
    return !rules.has_diagonal() && !rules.conjugated && shape.scalar();
  }
  void run(strip<T>* x) const;
};

#define NUQ_SOLVE_BY_ROWS(T, I) extern template struct solve_by_rows<T, I>;
NUQ_EACH_FACTOR(NUQ_SOLVE_BY_ROWS)
#undef NUQ_SOLVE_BY_ROWS

}  // namespace nuq::solver
