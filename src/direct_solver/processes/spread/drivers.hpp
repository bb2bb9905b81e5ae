#pragma once

#include <nuq/export.h>

#include "direct_solver/processes/record.hpp"

// The numeric phases of a matrix whose rows are spread over processes, after its analysis and the way of its values. All
// processes call each driver with their own records, and get the same status.

// K(name, step, type of the numbers, type of the integers) for each build of one driver.
#define NUQ_SPREAD_BUILDS(K, stem, step)                            \
  K(nuq_cpds_##stem##_real, step, double, std::int64_t)             \
  K(nuq_cpds_##stem##_cmplx, step, nuq::cdouble, std::int64_t)      \
  K(nuq_cpds_sp_##stem##_real, step, float, std::int64_t)           \
  K(nuq_cpds_sp_##stem##_cmplx, step, nuq::cfloat, std::int64_t)    \
  K(nuq_cpds_lp64_##stem##_real, step, double, std::int32_t)        \
  K(nuq_cpds_lp64_##stem##_cmplx, step, nuq::cdouble, std::int32_t) \
  K(nuq_cpds_lp64_sp_##stem##_real, step, float, std::int32_t)      \
  K(nuq_cpds_lp64_sp_##stem##_cmplx, step, nuq::cfloat, std::int32_t)

// The same drivers by type.
namespace nuq::solver::spread {

template <class T, class I>
inline constexpr auto send_values = nullptr;  // to the panels, before each factorisation
template <class T, class I>
inline constexpr auto factor = nullptr;  // the panels, where the values stand
template <class T, class I>
inline constexpr auto take_b = nullptr;  // every process gets the right-hand sides in the factor's order
template <class T, class I>
inline constexpr auto solve_one = nullptr;  // there, for the first of them; process 0 gets the solution
template <class T, class I>
inline constexpr auto solve_all = nullptr;
template <class T, class I>
inline constexpr auto return_x = nullptr;  // the solutions in the matrix's order, from process 0
template <class T, class I>
inline constexpr auto refine = nullptr;  // corrects the solutions, while b still has the right-hand sides

}  // namespace nuq::solver::spread

#define NUQ_SPREAD_DRIVER(name, step, T, I) NUQ_SPREAD_FUNCTION(std::int32_t, name, step, T, I)
#define NUQ_REFINEMENT_DRIVER(name, step, T, I) NUQ_SPREAD_FUNCTION(I, name, step, T, I)
#define NUQ_SPREAD_FUNCTION(result, name, step, T, I)                             \
  extern "C" NUQ_VISIBLE result name(nuq::solver::distributed_record<I>* record); \
  template <>                                                                     \
  inline constexpr auto nuq::solver::spread::step<T, I> = name;
NUQ_SPREAD_BUILDS(NUQ_SPREAD_DRIVER, copy_a2l_value, send_values)
NUQ_SPREAD_BUILDS(NUQ_SPREAD_DRIVER, fct_omp_driver, factor)
NUQ_SPREAD_BUILDS(NUQ_SPREAD_DRIVER, fwd_perm_sol, take_b)
NUQ_SPREAD_BUILDS(NUQ_SPREAD_DRIVER, slv_omp_driver, solve_one)
NUQ_SPREAD_BUILDS(NUQ_SPREAD_DRIVER, slv_omp_driver_nrhs, solve_all)
NUQ_SPREAD_BUILDS(NUQ_SPREAD_DRIVER, bwd_perm_sol, return_x)
NUQ_SPREAD_BUILDS(NUQ_REFINEMENT_DRIVER, refinement, refine)
#undef NUQ_SPREAD_DRIVER
#undef NUQ_REFINEMENT_DRIVER
#undef NUQ_SPREAD_FUNCTION
