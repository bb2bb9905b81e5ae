/*
 * Factors a system kept behind a handle, solves with it, or does both in one call. Each exported
 * function packs its fixed choices of matrix kind, pivoting, transposition and threading into a
 * member and passes it to run. There the handle is turned into the kept system and checked against
 * the kind, and the choices are joined with the caller's parameters into one request for
 * factor_and_solve. The kept record supplies the order and the number of right-hand sides, so it
 * must have been set up before.
 */
#include "direct_solver/exports/behind_handle/factor_and_solve.hpp"
#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/call/wanted_phases.hpp"
#include "direct_solver/exports/behind_handle/system.hpp"

namespace nuq::solver::fused {
namespace {

// What a function's name says.
struct member {
  // Must equal the kind in the kept record, or run returns status::invalid.
  matrix_kind kind;
  int pivoting;  // of an indefinite matrix; the caller's parameters choose that of an unsymmetric one
  transposition solved;
  // The first fixes the work at one thread; the second takes the number of right-hand sides from
  // the record instead of 1.
  bool on_calling_thread, takes_several;
};

// A caller's word, whether the others are set or not.
template <class I>
bool is_on(const I* parameters, int number) {
  // Null parameters mean that everything is off, and any value other than 1 counts as off too.
  return parameters != nullptr && parameters[number] == 1;
}

template <class T, class I>
int run(const member& m, const I* number, const I* phase, I* parameters, const T* values, const real_of<T>* smallest_pivot,
        const I* changes, T* x, const T* b, void* const* handle, const I* message_level) {
  kept_system<I>* const kept = system_behind<T, I>(handle);
  const wanted_phases wanted(*phase);
  // The null test has to come first, as the record is read right after it. A phase that asks for
  // neither factorisation nor solution is refused as well, before x or the parameters are written.
  if (kept == nullptr || kept->record.kind != m.kind || (!wanted.factorisation && !wanted.solution)) {
    return status::invalid;
  }
  const call_parameters<I> given(parameters);
  solve_rules rules(m.kind, is_unsymmetric(m.kind) ? given.pivoting_of(m.kind) : m.pivoting);
  // The first flag is set for both transposed forms, the second only for the conjugate one: plain
  // transposition gives true, false.
  rules.solve_with(m.solved != transposition::none, m.solved == transposition::conjugate_transposed);
  const solver_record<I>& record = kept->record;
  std::int64_t replaced;
  // changes is passed on only when its parameter is 1, so an array given without it has no effect.
  // Likewise, smallest_pivot goes through as it is, with no parameter to switch it.
  const int result = factor_and_solve<T, I>({.system = *kept,
                                             .factor_number = *number,
                                             .rules = rules,
                                             .threads = m.on_calling_thread ? 1 : threads_for(record.order),
                                             .factors = wanted.factorisation,
                                             .values = values,
                                             .changed_rows = is_on(parameters, parameter::changed_rows) ? changes : nullptr,
                                             .smallest_pivot = smallest_pivot,
                                             .refuses_nan = is_on(parameters, parameter::check_values),
                                             .prints_times = *message_level == 1,
                                             .prints_idle_times = true,
                                             .solves = wanted.solution,
                                             .step = wanted.step,
                                             .columns = m.takes_several ? record.rhs_count.load() : 1,
                                             .b = b,
                                             .x = x},
                                            replaced);
  // Added to what stands there, not stored: 3 from earlier calls and 2 replaced now give 5. A
  // caller that wants the count of one call must clear it first.
  if (parameters != nullptr) parameters[parameter::replaced_pivots] += static_cast<I>(replaced);
  return result;
}

}  // namespace
}  // namespace nuq::solver::fused

// A call that only factors and has changes[0] == 0 under changed_rows returns 0 before the handle
// is looked at, and leaves error unwritten. In all other cases error and the return value are the
// same. The two unnamed arguments are ignored.
#define NUQ_DEFINE(name, T, I, on_calling_thread, takes_several, kind, pivots, solved)                                       \
  extern "C" I name(const I* factor_number, const I* phase, I* parameters, const I*, const I*, const T* values,              \
                    const nuq::real_of<T>* smallest_pivot, const I* changes, T* x, const T* b, void* const* handle,          \
                    const I* message_level, I* error) {                                                                      \
    using namespace nuq::solver;                                                                                             \
    const fused::member m{matrix_kind::kind, pivoting::pivots, transposition::solved, on_calling_thread, takes_several};     \
    if (*phase == phase::factor && fused::is_on(parameters, parameter::changed_rows) && changes[0] == 0) return 0;           \
    return *error = static_cast<I>(fused::run<T, I>(m, factor_number, phase, parameters, values, smallest_pivot, changes, x, \
                                                    b, handle, message_level));                                              \
  }
// Has to be defined before the include below, whose list is expanded through it into the exported
// functions.
#define K(name, end, ...) NUQ_FUSED_NAMES(NUQ_DEFINE, name, end, __VA_ARGS__)
#include "direct_solver/exports/behind_handle/factor_and_solve.def"
