// Solves with a factor or a part of it, step by step: into the factor's order, the sweeps there, and back.

#include "direct_solver/parallel/drivers.hpp"
#include "direct_solver/parallel/paged_solve.hpp"
#include "direct_solver/solve/permuted_solve.hpp"

namespace nuq::solver {
namespace {

// Which panels the caller's parameters leave of a phase's steps. The rows that come last have panels of their own.
template <class I>
solve_part<I> part_of(const phase_call<I>& call) {
  const I panels = call.record->supernode_count, first = call.first_last_panel();
  // With 10 panels, the last rows' beginning at 8, `before` is 1 to 7 and `last` is 8 to 10.
  const supernode_range<I> before{1, first - 1}, last{first, panels};
  solve_part<I> part(call.step(), panels);
  if (call.extras->lacks_last_rows || call.schur_mode() == 1) {
    part.forward = common(part.forward, before);
    part.diagonal = common(part.diagonal, before);
    part.backward = common(part.backward, before);
  } else if (call.schur_mode() == 2 && call.phase == phase::forward) {
    // Set outright, not cut down: the forward phase also divides by the diagonal of panels 1 to 7
    // in the example above, and the diagonal phase is left with 8 to 10. Together they divide each
    // panel once.
    part.diagonal = before;
  } else if (call.schur_mode() == 2 && call.phase == phase::diagonal) {
    part.diagonal = last;
  }
  const I partial = call.parameter(parameter::partial_solve);
  // Any other value means a full solve. 1 shortens both sweeps to the last panels, 2 only the
  // forward one, 3 only the backward one.
  if (partial < 1 || partial > 3) return part;
  // The number of rows before the last ones: an order of 100 with 10 last rows gives 90.
  const std::int64_t first_row = call.record->scalar_order - call.record->last_rows;
  // Holds for all three values. With 1 and 2 the earlier entries are still 0 after the forward
  // sweep; with 3 the shortened backward sweep needs nothing from them.
  part.diagonal = common(part.diagonal, last);
  if (partial != 3) {  // the others' right-hand sides are 0
    part.forward = common(part.forward, last);
    part.first_read = first_row;
  }
  if (partial != 2) {  // nobody wants the others' solutions
    part.backward = common(part.backward, last);
    part.first_written = first_row;
  }
  return part;
}

template <class I>
solve_rules rules_of(const phase_call<I>& call) {
  // Any value but 0 sets the first flag below, and 1 alone sets the second too: 0 gives false and
  // false, 1 true and true, 2 true and false.
  solve_rules rules(call.record->kind, call.pivoting_kind());
  const I transposed = call.parameter(parameter::transposed);
  rules.solve_with(transposed != 0, transposed == 1);
  return rules;
}

template <class T, class I, class Run>
int with_solve(const phase_call<I>& call, Run&& run) {
  // The rules and the solver live only until `run` returns, so callers do all their work inside it
  // and hand back just a status.
  const solve_rules rules = rules_of(call);
  return run(permuted_solve<T, I>(*call.record, *call.set, rules, call.threads), part_of(call));
}

template <class T, class I>
int gather(const phase_call<I>& call) {
  // Only process 0 reads the caller's b; the others report success at once. What is gathered goes
  // to `inner`, where the sweeps work in place and from where `scatter` takes the solution, so the
  // three must run in this order.
  if (call.process != 0) return status::done;
  return with_solve<T>(call, [&](const permuted_solve<T, I>& solve, const solve_part<I>& part) {
    solve.gather(part, call.columns, static_cast<const T*>(call.b), static_cast<T*>(call.inner));
    return status::done;
  });
}

template <class T, class I>
int sweep(const phase_call<I>& call, I columns) {
  // Checked before the sweeps, so that an unfinished factor leaves `inner` as it was.
  if (!call.set->complete) return status::invalid;
  return with_solve<T>(call, [&](const permuted_solve<T, I>& solve, const solve_part<I>& part) {
    // Columns of `inner` lie scalar_order numbers apart. `columns` comes from the entry point and
    // may be fewer than call.columns.
    const solve_call<T, I> sweeps = solve.sweeps(part, {static_cast<T*>(call.inner), call.record->scalar_order, columns});
    if (!call.extras->paged.in_use) return solve_on_team(sweeps, call.threads);
    return paged_solve<T, I>(sweeps, call.extras->paged, call.threads).run();
  });
}

template <class T, class I>
int scatter(const phase_call<I>& call) {
  if (call.process != 0) return status::done;
  // Any value but 0 sends the solution to b, over the right-hand sides, and x is not written.
  void* const to = call.parameter(parameter::solution_replaces_rhs) != 0 ? call.b : call.x;
  return with_solve<T>(call, [&](const permuted_solve<T, I>& solve, const solve_part<I>& part) {
    solve.scatter(part, call.columns, static_cast<const T*>(call.inner), static_cast<T*>(to));
    return status::done;
  });
}

}  // namespace
}  // namespace nuq::solver

// The driver without nrhs sweeps the first column of `inner` only, whatever call->columns says,
// while the two permutations always handle call->columns of them.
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
