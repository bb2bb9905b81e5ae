#pragma once

#include <nuq/fft.h>

#include "platform/core/poisson/problem.hpp"

namespace nuq::poisson {

// Small grids without ends, transformed along all axes at once: between both ways a frequency is divided by its eigenvalue.
// Larger ones would come from memory more often than with sweeps along the last axis.
class whole_periods {
 public:
  static bool suits(const problem& s);
  whole_periods() = default;
  ~whole_periods();
  bool plan(const problem& s);
  bool is_planned() const { return !reciprocals_.empty(); }
  // Returns a status of the solver.
  int solve(float* grid) const;
  int solve(double* grid) const;

 private:
  template <class R>
  int solve_with(nuq_dft_handle transform, R* grid) const;

  int dimensions_ = 0;
  std::array<index_t, 3> intervals_{};
  nuq_dft_handle single_ = nullptr, double_ = nullptr;
  std::vector<double> reciprocals_;  // of the eigenvalues, in the order of the frequencies
};

}  // namespace nuq::poisson
