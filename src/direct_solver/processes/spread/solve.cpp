// Solves with the factor of a spread matrix, for vectors in its own order.

#include "direct_solver/processes/panel_solve/solve.hpp"
#include "direct_solver/processes/spread/disk_room.hpp"
#include "direct_solver/processes/spread/drivers.hpp"

namespace nuq::solver {
namespace {

// Works in place: the columns in vectors.inner, each scalar_order long, go in as right-hand sides
// and come out as solutions. Without a complete factor it returns before touching them.
template <class T, class I>
int solve_inner(distributed_record<I>& record, std::int64_t columns) {
  const solver_record<I>& whole = record.whole;
  if (!whole.factored.complete) return status::invalid;
  solve_rules rules(whole.kind, whole.factored.pivoting);
  const I transposed = whole.parameters[parameter::transposed];
  // With 0 both arguments are false, with 1 both are true, and with 2 only the first is:
  // transposed, but not conjugated.
  rules.solve_with(transposed != 0, transposed == 1);
  const solve_vectors& vectors = record.vectors;
  const columns_view<T> x{static_cast<T*>(vectors.inner), whole.scalar_order, columns};
  const solve_part<I> part = chosen_part(whole, whole.parameters, vectors.step, record.lacks_last_rows);
  int threads = static_cast<int>(record.threads);
  if (record.on_disk) {
    // The error is read again after the solve, so one left by an earlier call would make this one
    // fail.
    record.on_disk->forget_error();
    threads = disk_room<T, I>(record).threads_to_solve(threads);
  }
  const int error = solve_from_copies<T, I>(
      record.processes, {record.template kept<T>(), record.tree(), *record.groups, rules, x, part}, threads);
  if (error != status::done || !record.on_disk) return error;
  // Reads can fail on one process alone. All have to agree here, so that none returns done while
  // another reports disk_failed.
  return distributed::all_have(record.processes, record.on_disk->error() == transfer::done) ? status::done
                                                                                            : status::disk_failed;
}

}  // namespace
}  // namespace nuq::solver

// One column, whatever rhs_count says; solve_once takes this entry only where that is 1.
#define NUQ_SOLVE_ONE(name, step, T, I)                                      \
  extern "C" std::int32_t name(nuq::solver::distributed_record<I>* record) { \
    return nuq::solver::solve_inner<T, I>(*record, 1);                       \
  }
#define NUQ_SOLVE_ALL(name, step, T, I)                                      \
  extern "C" std::int32_t name(nuq::solver::distributed_record<I>* record) { \
    return nuq::solver::solve_inner<T, I>(*record, record->whole.rhs_count); \
  }
NUQ_SPREAD_BUILDS(NUQ_SOLVE_ONE, slv_omp_driver, solve_one)
NUQ_SPREAD_BUILDS(NUQ_SOLVE_ALL, slv_omp_driver_nrhs, solve_all)
