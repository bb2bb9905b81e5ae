// Solves with a factor or a part of it, step by step: into the factor's order, the sweeps there, and back.

#include "direct_solver/call/wanted_phases.hpp"
#include "direct_solver/chosen_rows/drivers.hpp"
#include "direct_solver/chosen_rows/paged_solve.hpp"
#include "direct_solver/solve/permuted_solve.hpp"

namespace nuq::solver {
namespace {

// Solves in three separate steps that the caller runs in order: gather brings b into the factor's
// order, sweep works on it in place, and scatter brings the result back. The vectors pass from
// step to step only through call.inner. Each step works out the part and the rules anew from the
// call, so the parameters behind them must stay the same from gather to scatter.
template <class I>
solve_part<I> part_of(const phase_call<I>& call) {
  return chosen_part(*call.record, call.parameters, wanted_phases(call.phase).step, call.extras->lacks_last_rows);
}

// Pivoting comes from the set that holds the factor, not from the caller's parameter; only
// transposition is read from the parameters.
template <class T, class I>
permuted_solve<T, I> solve_of(const phase_call<I>& call) {
  const solve_rules rules(call.record->kind, call.set->pivoting, call.parameter(parameter::transposed));
  return {*call.record, *call.set, rules, call.threads};
}

template <class T, class I>
int gather(const phase_call<I>& call) {
  // Other processes don't have the caller's vectors, so for them doing nothing is a success.
  if (call.process != 0) return status::done;
  solve_of<T>(call).gather(part_of(call), call.columns, static_cast<const T*>(call.b), static_cast<T*>(call.inner));
  return status::done;
}

template <class T, class I>
int sweep(const phase_call<I>& call, I columns) {
  // A factorisation clears this mark when it starts, so a failed one is refused here.
  if (!call.set->complete) return status::invalid;
  const permuted_solve<T, I> solve = solve_of<T>(call);
  // The columns of inner lie scalar_order apart: with order 100 the third begins at number 200.
  const solve_call<T, I> sweeps =
      solve.sweeps(part_of(call), {static_cast<T*>(call.inner), call.record->scalar_order, columns});
  // With a factor on disk the values must be read run by run, and the result may then also be an
  // error of transfer.
  if (!call.extras->paged.in_use) return solve_on_team(sweeps, call.threads);
  return paged_solve<T, I>(sweeps, call.extras->paged, call.threads).run();
}

template <class T, class I>
int scatter(const phase_call<I>& call) {
  if (call.process != 0) return status::done;
  // When the parameter asks for it, the solution overwrites b and x isn't touched.
  void* const to = call.parameter(parameter::solution_replaces_rhs) != 0 ? call.b : call.x;
  solve_of<T>(call).scatter(part_of(call), call.columns, static_cast<const T*>(call.inner), static_cast<T*>(to));
  return status::done;
}

}  // namespace
}  // namespace nuq::solver

// The plain sweep driver takes one column whatever call->columns says, while the nrhs one takes
// them all. Gather and scatter go by call->columns in either case.
#define NUQ_PHASE_SOLVES(prefix, kind, T, I)                                                         \
  extern "C" std::int32_t prefix##pds_fwd_perm_sol_##kind(nuq::solver::phase_call<I>* call) {        \
    return nuq::solver::gather<T>(*call);                                                            \
  }                                                                                                  \
  extern "C" std::int32_t prefix##pds_slv_omp_driver_##kind(nuq::solver::phase_call<I>* call) {      \
    return nuq::solver::sweep<T, I>(*call, 1);                                                       \
  }                                                                                                  \
  extern "C" std::int32_t prefix##pds_slv_omp_driver_nrhs_##kind(nuq::solver::phase_call<I>* call) { \
    return nuq::solver::sweep<T, I>(*call, call->columns);                                           \
  }                                                                                                  \
  extern "C" std::int32_t prefix##pds_bwd_perm_sol_##kind(nuq::solver::phase_call<I>* call) {        \
    return nuq::solver::scatter<T>(*call);                                                           \
  }
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_PHASE_SOLVES)
