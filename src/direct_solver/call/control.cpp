/*
 * Finds the solver's functions by name and runs the calls made through them. find_entry takes a
 * name apart and returns the address of solve or initialise for 32- or 64-bit integers, or of
 * solve_together. solve packs its arguments into a solver_call, whose run checks them, picks the
 * number type and goes through the wanted phases. What lasts between calls hangs on the caller's
 * handle, as a kept_system and its pattern, so an analysis has to put a system there before a call
 * can factor or solve.
 */
#include <new>
#include <string_view>

#include "direct_solver/call/chosen_rows.hpp"
#include "direct_solver/call/classic.hpp"
#include "direct_solver/call/on_processes.hpp"
#include "direct_solver/call/wanted_phases.hpp"
#include "platform/core/solver/find_entry.hpp"
#include "platform/core/solver/threads.hpp"

namespace nuq::solver {
namespace {

// What the values are: some names of the solver's main function say it, for the others a parameter does.
enum class values_are { told, single_precision, double_precision };

// The arguments of one call as pointers to the caller's own memory; nothing is copied. solve fills
// this aggregate by position, so the fields must keep the order in which it lists them.
template <class I>
struct solver_call {
  void** handle;
  const I *factors, *factor, *kind, *phase, *n;
  const void* values;
  const I *rows, *columns, *permutation, *nrhs;
  I* parameters;
  const I* message_level;
  void *b, *x;
  values_are precision;

  // Release comes before the other checks because it needs the handle and the phase alone: a
  // caller may leave kind and n null for it.
  int run() const {
    if (handle == nullptr || phase == nullptr) return status::invalid;
    if (*phase == phase::release) return release();
    const wanted_phases wanted(*phase);
    const call_parameters<I> given(parameters);
    if (wanted.none() || kind == nullptr || n == nullptr || *n < 1 || !is_known(type()) || !given.are_supported()) {
      return status::invalid;
    }
    // The parameter counts only where the function's name left the precision open. A name that
    // says double gives double even if the parameter is 1.
    const bool is_single =
        precision == values_are::single_precision || (precision == values_are::told && given[parameter::single_precision] == 1);
    if (is_complex_kind(type())) return is_single ? run_with<cfloat>(wanted, given) : run_with<cdouble>(wanted, given);
    return is_single ? run_with<float>(wanted, given) : run_with<double>(wanted, given);
  }

 private:
  template <class T>
  static constexpr bool is_single = std::is_same_v<real_of<T>, float>;

  matrix_kind type() const { return static_cast<matrix_kind>(*kind); }
  kept_system<I>* system() const { return static_cast<kept_system<I>*>(handle[system_word]); }
  // Null unless a crew has met for this call and has more than one process. With null the phases
  // run on this process alone.
  crew<I>* helpers() const {
    crew<I>* const others = static_cast<crew<I>*>(handle[processes_word]);
    return others != nullptr && others->is_met() && others->processes().size() > 1 ? others : nullptr;
  }
  I factor_number() const { return factor != nullptr ? *factor : 1; }
  // Also works on a handle without a system, since deleting null does nothing. Both words become
  // null, so a second release has no effect. The pattern word is only cleared: it is a copy of a
  // pointer that the system holds.
  int release() const {
    delete system();
    handle[system_word] = handle[pattern_word] = nullptr;
    return status::done;
  }

  // Analyses if wanted, then runs the rest. Where the factorisation answers that another analysis
  // could help, it analyses for the values at hand and runs the rest a second time.
  template <class T>
  int run_with(wanted_phases wanted, const call_parameters<I>& given) const {
    if (wanted.analysis) {
      if (const int error = analyse<T>(given); error != status::done) return error;
    }
    const int result = run_after_analysis<T>(wanted, given);
    // Not a status but a request from factor_and_solve, which comes before anything has been
    // solved.
    if (result != wants_analysis) return result;
    const int error = analyse_again<T>(given);
    if (error == status::out_of_memory) return error;
    // A failed analysis has not touched the handle, so system() is still the old one with its
    // factor. If that factor is complete, only the solution is left to do; if not, the call ends
    // here.
    if (error != status::done) {  // the factor that there is has to do
      if (!system()->factors[factor_number() - 1].complete) return status::not_positive;
      system()->known.proved_singular(static_cast<const T*>(values));
      wanted.factorisation = false;
    }
    return run_after_analysis<T>(wanted, given);
  }

  // Takes the way that suits what the caller wants to see of the factor.
  template <class T>
  int run_after_analysis(wanted_phases wanted, const call_parameters<I>& given) const {
    const T* const a = static_cast<const T*>(values);
    kept_system<I>* const kept = system();
    const I number = factor_number();
    // The kept arrays were made for one kind, order and precision, so a call must agree in all
    // three: after an analysis in float, a call in double is invalid. has_factor has to accept the
    // number before it serves as an index below.
    if (kept == nullptr || kept->record.kind != type() || kept->record.order != *n || kept->is_single != is_single<T> ||
        !kept->has_factor(number)) {
      return status::invalid;
    }
    if (wanted.solution && (nrhs == nullptr || *nrhs < 1 || b == nullptr || x == nullptr)) return status::invalid;
    // A call without right-hand sides leaves the count that an earlier call has set.
    if (nrhs != nullptr && *nrhs > 0) kept->record.rhs_count = *nrhs;
    const int threads = solver_threads();
    const I messages = message_level != nullptr ? *message_level : 0;
    const I count = nrhs != nullptr ? *nrhs : 0;
    kept_factor<I>& set = kept->factors[number - 1];
    const call_with_extras<T, I> call{
        *kept, set, number, parameters, *phase, threads, messages, a, count, static_cast<T*>(b), static_cast<T*>(x)};
    // Once the factor with extras is made, the flag is cleared, so that the solution below works
    // on it and does not factor again.
    if (wanted.factorisation && given.want_more_than_a_factor()) {
      const int error = factor_with_extras(call);
      if (error != status::done || !wanted.solution) return error;
      wanted.factorisation = false;
    }
    // Reached with a factor from an earlier call or from just above. A solution that is plain
    // falls through to the classic phases, as does a factorisation without extras.
    if (!wanted.factorisation && wanted.solution) {
      if (needs_whole_solution(wanted, given, set)) return find_whole_solution(call, helpers());
      if (!is_plain_solve(wanted, given, *kept, set)) return solve_with_extras(call);
    }
    // The caller's permutation argument has several uses. Here it names the changed rows, and only
    // if the parameter is 1; otherwise null stands for all rows.
    return classic_phases<T, I>(*kept, given, a, threads, helpers())
        .factor_and_refine(wanted, number, given[parameter::changed_rows] == 1 ? permutation : nullptr, messages, count,
                           static_cast<T*>(b), static_cast<T*>(x));
  }

  // An earlier system of the handle goes first: its memory may be what the new one needs.
  template <class T>
  int analyse(const call_parameters<I>& given) const {
    release();
    const I count = factors != nullptr ? *factors : 1, base = given[parameter::zero_based] == 1 ? 0 : 1;
    // The first row start has to equal the base, which catches a wrong setting: an array that
    // starts with 1 is refused when zero_based is 1. The earlier system has been released by then,
    // also for a call that is refused.
    if (rows == nullptr || columns == nullptr || count < 1 || rows[0] != base) return status::invalid;
    // The permutation argument marks the last rows only for a partial solve or a Schur complement.
    // Otherwise it is not read here.
    const bool chooses_rows = given[parameter::partial_solve] != 0 || given[parameter::schur_complement] != 0;
    return analyse<T>(given, count, {rows, columns, base}, chooses_rows ? permutation : nullptr, false);
  }
  // For the values at hand. The system and its factor stay until all has gone well.
  template <class T>
  int analyse_again(const call_parameters<I>& given) const {
    // Pattern, factor count and marked rows come from the old system, not from the caller's
    // arguments. The kept pattern counts from 1 whatever base the caller uses, hence the fixed 1
    // below.
    const kept_system<I>& old = *system();
    const solver_record<I>& record = old.record;
    const work_array<I> last_rows = marks_of_last_rows(record);
    if (!last_rows) return status::out_of_memory;
    return analyse<T>(given, old.factor_count, {old.start.data(), old.columns.data(), 1},
                      record.last_rows > 0 ? last_rows.get() : nullptr, true);
  }

  // A view of a pattern that belongs to the caller or to the old system; it must stay alive until
  // the analysis is done.
  struct given_pattern {
    const I *rows, *columns;
    I base;
  };
  // Builds the new system apart from the handle. Each early return frees it and leaves the handle
  // as it was, which analyse_again relies on.
  template <class T>
  int analyse(const call_parameters<I>& given, I count, const given_pattern& pattern, const I* last_rows,
              bool needs_all_pivots) const {
    std::unique_ptr<kept_system<I>> fresh(new (std::nothrow) kept_system<I>);
    if (fresh == nullptr) return status::out_of_memory;
    fresh->is_single = is_single<T>;
    if (const int error = fresh->begin(count, *n, pattern.rows, pattern.columns, pattern.base); error != status::done) {
      return error;
    }
    if (const int error = classic_phases<T, I>(*fresh, given, static_cast<const T*>(values), solver_threads(), helpers())
                              .analyse(type(), *n, last_rows, needs_all_pivots);
        error != status::done) {
      return error;
    }
    // Only now may the old system go: in a repeated analysis the pattern read above lies in its
    // memory. The pattern word is set first because fresh is null once it has given up its
    // pointer.
    release();
    handle[pattern_word] = fresh->pattern;
    handle[system_word] = fresh.release();
    return status::done;
  }
};

// The precision is a template argument so that all variants share one argument list and can be
// reached through a plain address. The status is returned and, where the caller gave a place for
// it, stored there too.
template <class I, values_are precision>
std::int64_t solve(void* handle, const I* factors, const I* factor, const I* kind, const I* phase, const I* n,
                   const void* values, const I* rows, const I* columns, I* permutation, const I* nrhs, I* parameters,
                   const I* message_level, void* b, void* x, I* error) {
  const int status = solver_call<I>{static_cast<void**>(handle),
                                    factors,
                                    factor,
                                    kind,
                                    phase,
                                    n,
                                    values,
                                    rows,
                                    columns,
                                    permutation,
                                    nrhs,
                                    parameters,
                                    message_level,
                                    b,
                                    x,
                                    precision}
                         .run();
  if (error != nullptr) *error = static_cast<I>(status);
  return status;
}

// A handle as before its first call, and the parameters that a caller gets who sets none.
template <class I>
std::int64_t initialise(void** handle, const I* kind, I* parameters) {
  if (handle == nullptr || kind == nullptr || parameters == nullptr) return status::invalid;
  constexpr int words_of_handle = 64;
  // The words are overwritten and nothing they point to is freed, so a handle that holds a system
  // has to be released first.
  std::fill_n(handle, words_of_handle, nullptr);
  // Made from no parameters, this object supplies the default for each index.
  const call_parameters<I> defaults(nullptr);
  for (int i = 0; i < parameter::count; ++i) parameters[i] = defaults[i];
  // These two replace what the loop wrote. The pivoting depends on the matrix kind, and the
  // comparison stores 1 for Bunch-Kaufman and 0 for anything else.
  parameters[parameter::are_set] = 1;
  parameters[parameter::pivoting_kind] = defaults.pivoting_of(static_cast<matrix_kind>(*kind)) == pivoting::bunch_kaufman;
  return status::done;
}

template <class I>
void* main_function(values_are precision) {
  switch (precision) {
    case values_are::single_precision: return reinterpret_cast<void*>(&solve<I, values_are::single_precision>);
    case values_are::double_precision: return reinterpret_cast<void*>(&solve<I, values_are::double_precision>);
    default: return reinterpret_cast<void*>(&solve<I, values_are::told>);
  }
}

// Shortens the name only if it starts with the part, so attempts can be chained with || and the
// first match alone takes effect.
bool skip(std::string_view& name, std::string_view part) {
  if (!name.starts_with(part)) return false;
  name.remove_prefix(part.size());
  return true;
}

}  // namespace

// Reads the name from left to right: prefix, integer width, function, precision, width again,
// layout. Thus nuq_pds_lp64_zarelo_s_2d gives 32-bit integers in single precision, while
// nuq_pds_zarelo gives 64-bit integers and a precision told by the parameter. Any other name gives
// null. The argument itself must not be null, as a string_view is made from it.
void* find_entry(const char* given) {
  std::string_view name = given;
  const bool on_processes = skip(name, "nuq_cpds_");
  if (!on_processes && !skip(name, "nuq_pds_")) return nullptr;
  bool narrow = skip(name, "lp64_");
  if (on_processes) {
    if (name != "zarelo") return nullptr;
    return narrow ? reinterpret_cast<void*>(&solve_together<std::int32_t>)
                  : reinterpret_cast<void*>(&solve_together<std::int64_t>);
  }
  // Compared whole before "zarelo" is skipped; afterwards "init" would be left over and the name
  // refused.
  if (name == "zareloinit")
    return narrow ? reinterpret_cast<void*>(&initialise<std::int32_t>) : reinterpret_cast<void*>(&initialise<std::int64_t>);
  if (!skip(name, "zarelo")) return nullptr;
  // The longer endings are tried first. If "_s" came before "_sc", a "c" would be left and the
  // name would not be found.
  const values_are precision = skip(name, "_sc") || skip(name, "_s")   ? values_are::single_precision
                               : skip(name, "_dc") || skip(name, "_d") ? values_are::double_precision
                                                                       : values_are::told;
  // This ending wins over lp64_ and gives 64-bit integers.
  if (skip(name, "_64")) narrow = false;
  skip(name, "_2d");  // how the caller declares b and x
  if (!name.empty()) return nullptr;
  return narrow ? main_function<std::int32_t>(precision) : main_function<std::int64_t>(precision);
}

}  // namespace nuq::solver
