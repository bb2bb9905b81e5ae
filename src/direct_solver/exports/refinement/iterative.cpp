// Refinement of solutions with the factor behind a caller's handle.

#include "direct_solver/exports/behind_handle/system.hpp"
#include "direct_solver/exports/refinement/exports.hpp"
#include "direct_solver/refinement/solutions.hpp"

namespace nuq::solver {
namespace {

// Finds the kept system, translates the caller's parameters into rules and limits, and leaves the
// corrections themselves to refine_solutions. The result is a status, and x is corrected in place.
template <class T, class I>
int refine_behind_handle(bool on_calling_thread, bool several, I number, I* parameters, const T* values, T* x, const T* b,
                         void* const* handle, I message_level) {
  kept_system<I>* const kept = system_behind<T, I>(handle);
  // Returns before the parameters are written, so the number of corrections done keeps its old
  // value in this case.
  if (kept == nullptr || parameters == nullptr || values == nullptr) return status::invalid;
  const matrix_kind kind = kept->record.kind;
  // Pivoting and transposition come from the parameters of this call, but the kind of matrix from
  // the kept record. The caller has to pass the parameters that the solve had, or the factor would
  // be applied by other rules.
  const solve_rules rules(kind, pivoting::from_parameter(parameters[parameter::pivoting_kind]),
                          parameters[parameter::transposed]);
  refinement<T> wanted;
  wanted.allowed = parameters[parameter::refinement_allowed];
  typename refinement<T>::outcome end;
  // With `several`, the number of columns comes from the kept record and not from an argument, so
  // x and b need room for that many.
  const int result = refine_solutions<T, I>({.system = *kept,
                                             .factor_number = number,
                                             .rules = rules,
                                             .threads = on_calling_thread ? 1 : threads_for(kept->record.order),
                                             .values = values,
                                             .prints_times = message_level == 1,
                                             .columns = several ? kept->record.rhs_count.load() : 1,
                                             .b = b,
                                             .x = x},
                                            wanted, end);
  // Written whatever the result is, also when the refinement failed.
  parameters[parameter::refinement_done] = static_cast<I>(end.corrections);
  return result;
}

}  // namespace
}  // namespace nuq::solver

// The status goes out twice, as return value and through `error`. The factor's number and the
// message level are read before any test, so they must not be null, unlike the parameters and
// values.
#define NUQ_REFINEMENT(name, T, I, on_calling_thread, several)                                                               \
  I name(const I* factor_number, const I*, I* parameters, const I*, const I*, const T* values, const nuq::real_of<T>*,       \
         const I*, T* x, const T* b, void* const* handle, const I* message_level, I* error) {                                \
    return *error = static_cast<I>(nuq::solver::refine_behind_handle(on_calling_thread, several, *factor_number, parameters, \
                                                                     values, x, b, handle, *message_level));                 \
  }
#define NUQ_REFINEMENTS(prefix, kind, T, I)                           \
  NUQ_REFINEMENT(prefix##iter_ref_par_##kind, T, I, false, false)     \
  NUQ_REFINEMENT(prefix##iter_ref_seq_##kind, T, I, true, false)      \
  NUQ_REFINEMENT(prefix##iter_ref_par_nrhs_##kind, T, I, false, true) \
  NUQ_REFINEMENT(prefix##iter_ref_seq_nrhs_##kind, T, I, true, true)
#define NUQ_BUILD(prefix, R, I)       \
  NUQ_REFINEMENTS(prefix, real, R, I) \
  NUQ_REFINEMENTS(prefix, cmplx, std::complex<R>, I)
NUQ_FOR_EACH_REFINEMENT_BUILD(NUQ_BUILD)
