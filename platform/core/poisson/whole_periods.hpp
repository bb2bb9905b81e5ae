#pragma once

#include <nuq/fft.h>

#include "platform/core/poisson/problem.hpp"

namespace nuq::poisson {

// Small grids without ends, transformed along all axes at once: between both ways a frequency is divided by its eigenvalue.
// Larger ones would come from memory more often than with sweeps along the last axis.
class whole_periods {
 public:
  void plan(const problem& s);
  // Returns a status of the solver.
  int solve(nuq_dft_handle transform, float* grid) const;
  int solve(nuq_dft_handle transform, double* grid) const;

 private:
  template <class R>
  int solve_with(nuq_dft_handle transform, R* grid) const;

  int dimensions_ = 0;
  std::array<index_t, 3> intervals_{};
  std::vector<double> reciprocals_;  // of the eigenvalues, in the order of the frequencies
};

}  // namespace nuq::poisson
