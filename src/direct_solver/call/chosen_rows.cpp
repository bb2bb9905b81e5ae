#include "direct_solver/call/chosen_rows.hpp"

#include "direct_solver/call/on_disk.hpp"
#include "direct_solver/chosen_rows/drivers.hpp"
#include "direct_solver/factor/equilibrate.hpp"

namespace nuq::solver {
namespace {

// The drivers by type.
template <class T, class I>
struct phase_drivers;
#define NUQ_PHASE_DRIVERS(prefix, kind, T, I)                              \
  template <>                                                              \
  struct phase_drivers<T, I> {                                             \
    static constexpr auto* factor = prefix##pds_fct_omp_driver_##kind;     \
    static constexpr auto* gather = prefix##pds_fwd_perm_sol_##kind;       \
    static constexpr auto* sweep = prefix##pds_slv_omp_driver_nrhs_##kind; \
    static constexpr auto* scatter = prefix##pds_bwd_perm_sol_##kind;      \
  };
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_PHASE_DRIVERS)

int as_status(int result) { return is_transfer_error(result) ? status::disk_failed : result; }

template <class T, class I>
phase_call<I> describe(const parallel_call<T, I>& call) {
  phase_call<I> result;
  result.record = &call.system.record;
  result.set = &call.set;
  result.extras = &call.set.extras;
  result.parameters = call.parameters;
  result.phase = call.phase;
  result.columns = call.columns;
  result.threads = call.threads;
  result.message_level = call.message_level;
  result.values = call.values;
  result.b = call.b;
  result.x = call.x;
  return result;
}

}  // namespace

template <class T, class I>
int factor_in_parallel(const parallel_call<T, I>& call) {
  const bool solves_too = wanted_phases(call.phase).solution;
  phase_call<I> factorisation = describe(call);
  if (solves_too) {
    if (factorisation.schur_mode() == 1) return status::invalid;  // there is no factor to solve with, and x can't have both
    factorisation.x = nullptr;
  }
  const std::int64_t entries = call.system.columns.size();
  if (call.values != nullptr && call.parameters[parameter::check_values] == 1 &&
      std::any_of(call.values, call.values + entries, [](const T& value) { return value != value; })) {
    return status::stopped;
  }
  if (!call.system.record.rows) return status::invalid;  // a factor on disk has taken the record's lists along
  if (!call.set.move_to(factor_place::memory)) return status::out_of_memory;
  if (call.values != nullptr && !equilibrate(call.system, call.set, call.values, factorisation.schur_mode() == 1)) {
    return status::out_of_memory;
  }
  call.set.matrix.release();
  call.set.counts.release();  // the next factorisation can't begin with this one
  factorisation.folder = folder_for_factors();
  // L and U, each with the panels that are factored and those that update them.
  factorisation.buffer_length =
      memory_for_buffers() / static_cast<std::int64_t>(sizeof(T)) / (is_unsymmetric(call.system.record.kind) ? 4 : 2);
  return as_status(phase_drivers<T, I>::factor(&factorisation));
}

template <class T, class I>
int solve_in_parallel(const parallel_call<T, I>& call) {
  const bool has_parameters = call.parameters != nullptr && call.parameters[parameter::are_set] != 0;
  if (!call.set.complete || call.set.elsewhere != nullptr || !has_parameters) return status::invalid;
  const work_array<T> inner = make_work<T>(call.system.record.scalar_order * std::int64_t{call.columns});
  if (!inner) return status::out_of_memory;
  phase_call<I> solve = describe(call);
  solve.inner = inner.get();
  using drivers = phase_drivers<T, I>;
  for (auto* driver : {drivers::gather, drivers::sweep, drivers::scatter}) {
    if (const int error = driver(&solve); error != status::done) return as_status(error);
  }
  call.parameters[parameter::refinement_done] = 0;
  if (call.parameters[parameter::solution_replaces_rhs] == 0) return status::done;
  solve.b = call.x;  // which gets the solution too
  return as_status(drivers::scatter(&solve));
}

#define NUQ_PARALLEL_PHASES(prefix, kind, T, I)                \
  template int factor_in_parallel(const parallel_call<T, I>&); \
  template int solve_in_parallel(const parallel_call<T, I>&);
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_PARALLEL_PHASES)

}  // namespace nuq::solver
