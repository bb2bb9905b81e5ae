#pragma once

#include "direct_solver/fused/factor_solve.hpp"

// For the one file of each library that calls factor_and_solve.
namespace nuq::solver {

#define NUQ_FACTOR_AND_SOLVE(T)                                                                     \
  template int factor_and_solve(const factor_solve_call<T, std::int64_t>&, std::int64_t& replaced); \
  template int factor_and_solve(const factor_solve_call<T, std::int32_t>&, std::int64_t& replaced);
NUQ_FACTOR_AND_SOLVE(float)
NUQ_FACTOR_AND_SOLVE(double)
NUQ_FACTOR_AND_SOLVE(cfloat)
NUQ_FACTOR_AND_SOLVE(cdouble)
#undef NUQ_FACTOR_AND_SOLVE

}  // namespace nuq::solver
