/*
 * Factorises matrices whose factor goes to disk, with one entry point for each K in factor.def. An
 * entry point gathers its addresses in one array, from which `driver_arguments` makes the call
 * that `ooc_factorisation` runs. The table at the end keeps the entry points in the order of
 * factor.def, which factor_jumps.S relies on.
 */
#include "direct_solver/out_of_core/factor.hpp"

#include "direct_solver/out_of_core/factorisation.hpp"

namespace nuq::solver {
namespace {

template <class T, class I>
void factor_on_disk(void* const* addresses, matrix_kind kind, driver_form form) {
  const driver_arguments<T, I> arguments(addresses, kind, form);
  pivot_counts counts;
  arguments.report(counts);
  *arguments.error() = status::out_of_memory;
  // The error already reads out_of_memory here, so a plain return reports it.
  const work_array<I> unused_pivots = make_work<I>(arguments.columns());
  if (!unused_pivots) return;
  const ooc_factor_call<T, I> call = arguments.call(unused_pivots.get(), counts);
  *arguments.error() = static_cast<I>(ooc_factorisation<T, I>(call).run());
  arguments.report(counts);
}

// The same type for every index: a pack of argument_count(Form) indices thus becomes as many void*
// parameters.
template <std::size_t>
using address = void*;

template <matrix_kind Kind, driver_form Form, class T, class I, class = std::make_index_sequence<argument_count(Form)>>
struct driver;
template <matrix_kind Kind, driver_form Form, class T, class I, std::size_t... i>
struct driver<Kind, Form, T, I, std::index_sequence<i...>> {
  static void run(address<i>... arguments) {
    void* const all[] = {arguments...};
    factor_on_disk<T, I>(all, Kind, Form);
  }
};

}  // namespace
}  // namespace nuq::solver

// factor_jumps.S reads it by position.
extern "C" constinit const struct {
#define K(name, kind, form, T, I)                                                             \
  nuq::family::addresses<nuq::solver::argument_count(nuq::solver::driver_form::form)>* name = \
      nuq::solver::driver<nuq::solver::matrix_kind::kind, nuq::solver::driver_form::form, T, I>::run;
#include "direct_solver/out_of_core/factor.def"
#undef K
} nuq_disk_factorisations{};
