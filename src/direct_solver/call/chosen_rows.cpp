/*
 * Factors and solves systems for callers who also want a Schur complement, parts of a solution or
 * single solve steps. A call is packed into a phase_call for the drivers of its types; the
 * factorisation then looks for lost digits, may ask for another analysis, and otherwise prepares
 * corrections. What these need stays in the kept factor: a copy of the values, `others` and
 * `whole`. Later solves read them there to choose between the drivers, a way for single steps and
 * a corrected whole solution, so a factorisation must have completed first.
 */
#include "direct_solver/call/chosen_rows.hpp"

#include "direct_solver/call/classic.hpp"
#include "direct_solver/chosen_rows/drivers.hpp"
#include "direct_solver/chosen_rows/find_lost_digits.hpp"
#include "direct_solver/chosen_rows/lost_digits.hpp"
#include "direct_solver/chosen_rows/other_rows.hpp"
#include "direct_solver/chosen_rows/part_of_whole.hpp"
#include "direct_solver/factor/equilibrate.hpp"

namespace nuq::solver {
namespace {

// The drivers by type.
template <class T, class I>
struct phase_drivers;
// Ties the C names of the drivers to T and I, so that the templates below can pick them at compile
// time. A pair of types that the list leaves out has no definition and doesn't compile.
#define NUQ_PHASE_DRIVERS(prefix, kind, T, I)                              \
  template <>                                                              \
  struct phase_drivers<T, I> {                                             \
    static constexpr auto* factor = prefix##pds_fct_omp_driver_##kind;     \
    static constexpr auto* gather = prefix##pds_fwd_perm_sol_##kind;       \
    static constexpr auto* sweep = prefix##pds_slv_omp_driver_nrhs_##kind; \
    static constexpr auto* scatter = prefix##pds_bwd_perm_sol_##kind;      \
  };
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_PHASE_DRIVERS)

template <class T, class I>
phase_call<I> describe(const call_with_extras<T, I>& call) {
  // Holds pointers into the call's system and set, so it must not outlive them. The folder, the
  // buffer length and the inner array are left to the callers, as only one phase needs each.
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

// Offers two ways of looking, one in the complement and one by solving. Without a complement the
// first reports success and leaves `found` as it was.
template <class T, class I>
int find_lost_digits(const call_with_extras<T, I>& call, const T* complement) {
  const solve_rules rules(call.system.record.kind, call.set.pivoting, call.parameters[parameter::transposed]);
  const factor_solve_call<T, I> solve_call{.system = call.system,
                                           .factor_number = call.number,
                                           .rules = rules,
                                           .threads = call.threads,
                                           .values = call.values,
                                           .solves = true};
  const lost_digits<T, I> digits(call.system, call.set);
  return as_status(find_lost_digits(
      call.system.record, call.set, call.parameters, call.set.extras.has_lost_digits,
      [&](bool& found) {
        return complement != nullptr ? digits.find_in_complement(call.values, complement, found) : +status::done;
      },
      [&](bool& found) { return digits.find_in_solution(solve_call, found); }));
}

// The others are factored even where no complement is wanted, because single solve steps use them
// later. A null `complement` only skips the last step, the writing.
template <class T, class I>
int correct_complement(const call_with_extras<T, I>& call, T* complement) {
  other_rows<T, I> others(call, call.values, 0);
  int error = others.read();
  if (error == status::done) error = others.factor();
  if (error != status::done || call.set.others == nullptr || complement == nullptr) return error;
  return others.write_complement(complement);
}

// What chosen rows have taken from others.
template <class T, class I>
int correct_factor(const call_with_extras<T, I>& call, int schur_mode, T* complement) {
  kept_factor<I>& set = call.set;
  const kept_system<I>& system = call.system;
  // Mode 1 leaves no factor to solve with, so it never needs a whole system. With mode 2, three
  // last rows and one replaced pivot among the others, `needs_whole` is true.
  const bool needs_others = schur_mode != 0 && set.has_poor_complement();
  const bool needs_whole = schur_mode != 1 && system.record.last_rows > 0 && set.replaced_others() > 0;
  // What an earlier factorisation left belongs to its own values. If `whole` stayed,
  // find_whole_solution would solve with it instead of the new factor.
  if (!needs_others) set.others = nullptr;
  if (!needs_whole) set.whole = nullptr;
  int error = status::done;
  if (set.has_poor_steps()) {  // the steps of later solves need them too
    const std::int64_t entries = system.columns.size();
    if (!set.matrix.template allocate<T>(entries, call.system.record.memory)) return status::out_of_memory;
    std::copy_n(call.values, entries, set.matrix.template values<T>());
  }
  if (needs_others) error = correct_complement(call, complement);
  if (needs_whole && error == status::done) {
    error = factor_in_own_order(call, set.whole, system.start.data(), system.columns.data(), call.values);
  }
  return error;
}

// With the values that the factor was made of: those of the call may be missing.
template <class T, class I>
int solve_step_for_others(const call_with_extras<T, I>& call) {
  other_rows<T, I> others(call, call.set.matrix.template values<T>(), call.parameters[parameter::transposed]);
  const std::int64_t numbers = call.system.record.scalar_order * call.columns;
  int error = others.read();
  if (error != status::done) return error;
  // Forward and backward work on the others; a step between them has nothing to do there and hands
  // b on unchanged in x.
  switch (call.phase) {
    case phase::forward: error = others.reduce(call.columns, call.b, call.x); break;
    case phase::backward: error = others.complete(call.columns, call.b, call.x); break;
    default: std::copy_n(call.b, numbers, call.x);
  }
  call.parameters[parameter::refinement_done] = 0;
  if (error == status::done && call.parameters[parameter::solution_replaces_rhs] != 0) std::copy_n(call.x, numbers, call.b);
  return error;
}

// Where the chosen rows are factored too, only whole solutions can be corrected: the last step finds them, from b, which the
// other steps hand on.
template <class T, class I>
int solve_in_last_step(call_with_extras<T, I> call) {
  // The call is taken by value, so its values can be replaced by the kept ones here without
  // touching the caller's.
  if (call.phase == phase::backward) {
    call.values = call.set.matrix.template values<T>();
    return find_whole_solution<T, I>(call, nullptr);
  }
  std::copy_n(call.b, call.system.record.scalar_order * call.columns, call.x);
  call.parameters[parameter::refinement_done] = 0;
  return status::done;
}

}  // namespace

template <class T, class I>
int factor_with_extras(const call_with_extras<T, I>& call) {
  const bool solves_too = wanted_phases(call.phase).solution;
  phase_call<I> factorisation = describe(call);
  if (solves_too) {
    if (factorisation.schur_mode() == 1) return status::invalid;  // there is no factor to solve with, and x can't have both
    // x is meant for the solution here. With null, `complement` below is null too, and nothing is
    // checked in it or written to it.
    factorisation.x = nullptr;
  }
  if (call.values != nullptr && call.parameters[parameter::check_values] == 1 && call.system.has_nan(call.values))
    return status::stopped;
  if (!call.system.record.rows) return status::invalid;  // a factor on disk has taken the record's lists along
  if (!call.set.move_to(factor_place::memory)) return status::out_of_memory;
  // Stays false until the end, so that after any early return from here on solve_with_extras
  // refuses the set instead of using a half-made factor.
  call.set.complete = false;
  const int found =
      call.values != nullptr ? equilibrate(call.system, call.set, call.values, factorisation.schur_mode() == 1) : +status::done;
  if (found != status::done) return found;
  // These values belong to the previous factor. correct_factor keeps new ones only if the steps
  // are poor, and solve_with_extras takes an empty matrix as a sign that the drivers will do.
  call.set.matrix.release();
  call.set.counts.release();  // the next factorisation can't begin with this one
  // The buffer length below counts values of T, not bytes: 64 MiB hold 8,388,608 reals of 8 bytes,
  // which gives 2,097,152 for each of four buffers if the kind is unsymmetric, else 4,194,304 for
  // each of two.
  factorisation.folder = folder_for_factors();
  // L and U, each with the panels that are factored and those that update them.
  factorisation.buffer_length =
      memory_for_buffers() / static_cast<std::int64_t>(sizeof(T)) / (is_unsymmetric(call.system.record.kind) ? 4 : 2);
  int result = as_status(phase_drivers<T, I>::factor(&factorisation));
  T* const complement = static_cast<T*>(factorisation.x);
  // Comes before the question about another analysis, since another_analysis reads
  // `has_lost_digits` where the last rows aren't factored.
  if (result == status::done) result = find_lost_digits(call, complement);
  // Leaves before any correction is made: that work would be for a factor about to be replaced.
  if (call.system.known.need_analysis(call.values, call.set, result)) return wants_analysis;
  if (result == status::done) result = correct_factor(call, factorisation.schur_mode(), complement);
  call.set.complete = result == status::done;
  return result;
}

template <class T, class I>
int solve_with_extras(const call_with_extras<T, I>& call) {
  const bool has_parameters = call.parameters != nullptr && call.parameters[parameter::are_set] != 0;
  // The drivers below work on a factor in memory; one that is kept elsewhere has to go through
  // find_whole_solution.
  if (!call.set.complete || call.set.elsewhere != nullptr || !has_parameters) return status::invalid;
  // Single steps only: a call for all of them goes on to the drivers even if the steps are poor.
  if (wanted_phases(call.phase).step != step::all && call.set.has_poor_steps() && call.set.matrix) {
    if (!call.set.extras.lacks_last_rows) return solve_in_last_step(call);
    if (call.set.others != nullptr) return solve_step_for_others(call);
  }
  // Carries the numbers from one driver to the next. The product is made in 64 bits: 100,000 rows
  // with 30,000 columns are 3,000,000,000 numbers, too many for a 32-bit index.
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
  // Relies on `inner` still holding the swept solution, so scattering again is enough and nothing
  // is solved twice.
  solve.b = call.x;  // which gets the solution too
  return as_status(drivers::scatter(&solve));
}

// Widens b to a whole right-hand side, solves and corrects through classic_phases, then writes out
// the wanted part. The values must be those of the factor, as corrections compare with them.
template <class T, class I>
int find_whole_solution(const call_with_extras<T, I>& call, crew<I>* helpers) {
  const call_parameters<I> parameters(call.parameters);
  const part_of_whole<T, I> part(call.system.record, parameters[parameter::partial_solve], call.columns);
  if (!part.has_memory()) return status::out_of_memory;
  part.read(call.b);
  const auto solve = [&](kept_system<I>& system, I number, crew<I>* others) {
    return classic_phases<T, I>(system, parameters, call.values, call.threads, others)
        .factor_and_refine(wanted_phases(phase::solve), number, nullptr, call.message_level, call.columns, part.b.get(),
                           part.x.get());
  };
  // `whole` is a system of its own with a single factor, hence number 1, and gets no helpers.
  // Otherwise the call's own factor is used.
  const int error = call.set.whole != nullptr ? solve(*call.set.whole, 1, nullptr) : solve(call.system, call.number, helpers);
  if (error != status::done) return error;
  part.write(call.x);
  if (parameters[parameter::solution_replaces_rhs] != 0) part.write(call.b);
  return status::done;
}

// The header only declares these templates, so other sources link to the instances made here. The
// list is the one that defines phase_drivers, which keeps both in step.
#define NUQ_PHASES_WITH_EXTRAS(prefix, kind, T, I)                \
  template int factor_with_extras(const call_with_extras<T, I>&); \
  template int solve_with_extras(const call_with_extras<T, I>&);  \
  template int find_whole_solution(const call_with_extras<T, I>&, crew<I>*);
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_PHASES_WITH_EXTRAS)

}  // namespace nuq::solver
