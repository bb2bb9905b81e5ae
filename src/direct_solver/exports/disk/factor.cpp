/*
 * Runs factorisations whose panels go to disk, one function for each row of factor.def. Each reads
 * its addresses through driver_arguments, runs ooc_factorisation on the call made from them, and
 * leaves the status and pivot counts with the caller.
 */
#include "direct_solver/exports/disk/factor.hpp"

#include "direct_solver/disk/factorisation.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver {
namespace {

template <matrix_kind kind, driver_form form, class T, class I>
void factor_on_disk(void* const* addresses) {
  const driver_arguments<T, I> arguments(addresses, kind, form);
  pivot_counts counts;
  // Reported before anything can fail, since the return below skips the second report.
  arguments.report(counts);
  *arguments.error() = status::out_of_memory;
  // The error word already says out_of_memory, so a bare return is enough.
  const work_array<I> unused_pivots = make_work<I>(arguments.columns());
  if (!unused_pivots) return;
  const ooc_factor_call<T, I> call = arguments.call(unused_pivots.get(), counts);
  *arguments.error() = static_cast<I>(ooc_factorisation<T, I>(call).run());
  arguments.report(counts);
}

}  // namespace
}  // namespace nuq::solver

#define K(name, kind, form, T, I) \
  NUQ_EXPORT_AS(                  \
      name,                       \
      nuq::family::as_list<nuq::solver::factor_on_disk<nuq::solver::matrix_kind::kind, nuq::solver::driver_form::form, T, I>>)
#include "direct_solver/exports/disk/factor.def"
#undef K
