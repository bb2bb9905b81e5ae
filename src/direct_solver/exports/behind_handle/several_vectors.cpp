// Solves behind a caller's handle for as many right-hand sides as its record says, and counters of panels.

#include <atomic>

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/exports/behind_handle/several_vectors.hpp"
#include "direct_solver/exports/behind_handle/system.hpp"

namespace nuq::solver {
namespace {

// Solves with the factor kept behind the handle and gives back the status. The pivoting and the
// system come from the caller's parameters, the matrix kind and the number of columns from the
// kept record.
template <class T, class I>
int solve_behind_handle(I number, I* parameters, T* x, const T* b, void* const* handle, I message_level) {
  // A handle whose system is real where T is complex, or of the other precision, gives null here,
  // so its numbers are never read as the wrong type.
  kept_system<I>* const kept = system_behind<T, I>(handle);
  if (kept == nullptr) return status::invalid;
  // The 0 is never used: the time is printed only at the same message level for which the clock is
  // read here.
  const double begin = message_level == 1 ? nuq_serv_dsecnd() : 0;
  // Which system is solved doesn't depend on whether the caller sets the other parameters.
  const I trans = parameters != nullptr ? parameters[parameter::transposed] : 0;
  const solve_rules rules(kept->record.kind, call_parameters<I>(parameters).pivoting_of(kept->record.kind), trans);
  std::int64_t threads;
  nuq_pds_pds_get_num_threads(&threads);
  std::int64_t replaced;
  // The call wants a place for the count of replaced pivots; nothing here reads it afterwards.
  const int result = factor_and_solve<T, I>({.system = *kept,
                                             .factor_number = number,
                                             .rules = rules,
                                             .threads = static_cast<int>(threads),
                                             .solves = true,
                                             .columns = kept->record.rhs_count.load(),
                                             .b = b,
                                             .x = x},
                                            replaced);
  if (message_level == 1 && result == status::done) {
    nuq_serv_printf_s("\n\nForward and Backward substitution time : %1.7f sec", nuq_serv_dsecnd() - begin);
  }
  return result;
}

// Each thread gets another number, whichever way the counter goes.
void take_panel(std::int64_t* panel, std::int64_t* counter, std::int32_t selector, std::int64_t step) {
  // fetch_add gives the value before the step. With the counter at 5, a step of 1 hands out 5 and
  // leaves 6, a step of -1 hands out 5 and leaves 4. Relaxed order is enough for distinct numbers,
  // but it orders no other memory between the threads.
  if (selector == 0 || selector == 1) *panel = std::atomic_ref(*counter).fetch_add(step, std::memory_order_relaxed);
}

}  // namespace
}  // namespace nuq::solver

// The unnamed arguments are the phase, the matrix, the smallest pivot and the changes. They are
// ignored, and stand here only so that the functions have the type fused::function. The status
// goes both to `error` and to the result, on failure too.
#define NUQ_SOLVE_SEVERAL(name, T, I)                                                                                          \
  extern "C" I name(const I* number, const I*, I* parameters, const I*, const I*, const T*, const nuq::real_of<T>*, const I*,  \
                    T* x, const T* b, void* const* handle, const I* message_level, I* error) {                                 \
    return *error = static_cast<I>(nuq::solver::solve_behind_handle<T, I>(*number, parameters, x, b, handle, *message_level)); \
  }
#define NUQ_SOLVES_OF_BUILD(prefix, kind, T, I)            \
  NUQ_SOLVE_SEVERAL(prefix##pds_slv_nrhs_par_##kind, T, I) \
  NUQ_SOLVE_SEVERAL(prefix##pds_slv_nrhs_seq_##kind, T, I)
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_SOLVES_OF_BUILD)

#define NUQ_PANEL_COUNTERS(prefix)                                                                           \
  extern "C" void prefix##get_panel(std::int64_t* panel, std::int64_t* counter, std::int32_t selector) {     \
    nuq::solver::take_panel(panel, counter, selector, 1);                                                    \
  }                                                                                                          \
  extern "C" void prefix##get_inv_panel(std::int64_t* panel, std::int64_t* counter, std::int32_t selector) { \
    nuq::solver::take_panel(panel, counter, selector, -1);                                                   \
  }
NUQ_PANEL_COUNTERS(nuq_pds_)
NUQ_PANEL_COUNTERS(nuq_pds_sp_)
NUQ_PANEL_COUNTERS(nuq_pds_lp64_)
NUQ_PANEL_COUNTERS(nuq_pds_lp64_sp_)
