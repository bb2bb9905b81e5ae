#pragma once

#include "direct_solver/call/crew.hpp"
#include "direct_solver/call/on_disk.hpp"
#include "direct_solver/call/orthogonal_factor.hpp"
#include "direct_solver/call/parameters.hpp"
#include "direct_solver/call/wanted_phases.hpp"
#include "direct_solver/factor/of_record.hpp"
#include "direct_solver/refinement/solve_known.hpp"
#include "platform/core/solver/analysis/analyse.hpp"
#include "platform/core/solver/analysis/prepare_pivots.hpp"

namespace nuq::solver {

// The phases of a call that wants nothing of the factor but solutions, wherever `choose_place` puts it. All answer with a
// status.
template <class T, class I>
class classic_phases {
 public:
  classic_phases(kept_system<I>& system, const call_parameters<I>& parameters, const T* values, int threads, crew<I>* helpers)
      : system_(system),
        record_(system.record),
        parameters_(parameters),
        values_(values),
        threads_(threads),
        helpers_(helpers) {}

  // `last_rows` marks with 1 those that callers see apart from the others: then no row may take another's place. Null: none.
  // `needs_all_pivots`: another order has left these values poor ones, and nothing but large entries on the diagonal helps.
  int analyse(matrix_kind kind, I order, const I* last_rows, bool needs_all_pivots) {
    matrix_pattern<I> matrix;
    matrix.kind = kind;
    matrix.order = order;
    matrix.start = system_.start.data();
    matrix.columns = system_.columns.data();
    matrix.last = last_rows;
    matrix.needs_all_pivots = needs_all_pivots && last_rows == nullptr;
    if (!is_valid(matrix)) return status::invalid;
    if (const int error = check_rows(matrix); error != status::done) return error;
    const bool is_sound = values_ != nullptr && !system_.has_nan(values_);
    if (values_ != nullptr && !is_sound && checks_values()) return status::stopped;
    const T* const numbers = is_sound ? values_ : nullptr;  // those that tell something
    if (needs_all_pivots && numbers == nullptr) return status::invalid;
    array<I> group;
    // Beside chosen rows few matrices need more than their own pivots, and a factor shows which.
    if (last_rows == nullptr || needs_all_pivots) {
      const bool scales = needs_all_pivots || parameters_[parameter::scaling] > 0;
      if (scales && numbers != nullptr && !is_positive(kind)) system_.known.paired(numbers);
      if (const int error = prepare_pivots(record_, matrix, group, numbers, scales); error != status::done) return error;
      if (record_.lacks_pivots) system_.known.proved_singular(numbers);
    }
    return solver::analyse(record_, matrix, settings());
  }

  // `changed_rows`: null when all values may be new.
  int factor_and_refine(const wanted_phases& wanted, I number, const I* changed_rows, I message_level, std::int64_t columns,
                        T* b, T* x) const {
    kept_factor<I>& set = system_.factors[number - 1];
    const std::int64_t numbers = columns * record_.scalar_order;
    work_array<T> copy_of_b;  // corrections need it after the solution has taken its place
    if (wanted.solution && b == x && corrects(wanted.step)) {
      copy_of_b = make_work<T>(numbers);
      if (!copy_of_b) {
        if (wanted.factorisation) set.complete = false;  // it doesn't know the new values
        return status::out_of_memory;
      }
      std::copy_n(b, numbers, copy_of_b.get());
    }
    const factor_solve_call<T, I> call{
        .system = system_,
        .factor_number = number,
        .rules = {record_.kind, parameters_.pivoting_of(record_.kind), parameters_[parameter::transposed]},
        .threads = threads_,
        .helpers = helpers_,
        .factors = wanted.factorisation,
        .values = values_,
        .changed_rows = changed_rows,
        .pivot_digits = parameters_[parameter::pivot_digits],
        .refuses_nan = checks_values(),
        .can_be_analysed = true,
        .prints_progress = message_level != 0,
        .prints_times = message_level == 1,
        .solves = wanted.solution,
        .step = wanted.step,
        .columns = columns,
        .b = copy_of_b ? copy_of_b.get() : b,
        .x = x};
    const int result = run(call, set);
    if (result != status::done && copy_of_b) std::copy_n(copy_of_b.get(), numbers, b);
    if (result == status::done && wanted.solution && parameters_[parameter::solution_replaces_rhs] != 0)
      std::copy_n(x, numbers, b);
    return result;
  }

 private:
  using outcome = refinement<T>::outcome;

  // After a failure x may be anything.
  int run(const factor_solve_call<T, I>& call, kept_factor<I>& set) const {
    // Such a factor needs the matrix to solve anything.
    if (!call.factors && set.has_overflown && !corrects(call.step)) return status::not_positive;
    if (call.factors && !choose_place(set)) return status::out_of_memory;
    outcome end;
    int error = solve_with_corrections(call, set, end);
    if (call.factors) report_pivots(set, [&](int word, std::int64_t value) { parameters_.report(word, value); });
    if (error != status::done || !call.solves) return error;
    if (!is_positive(record_.kind) && wants_another_factor(end)) error = solve_orthogonally(call, set, end);
    parameters_.report(parameter::refinement_done, end.corrections);
    return error == status::done && end.is_useless ? +status::not_positive : error;
  }
  // Factors first, where the call wants it.
  int solve_with_corrections(const factor_solve_call<T, I>& call, const kept_factor<I>& set, outcome& end) const {
    const int error = solver::factor_and_solve(call);
    return error == status::done && call.solves ? correct(call, set.replaced_pivots > 0, end) : error;
  }

  analysis_settings settings() const {
    if (is_for_disk()) return settings_for_disk;
    if (helpers_ != nullptr) return helpers_->settings(threads_);
    return {.tries_minimum_degree = true, .is_factored_once = parameters_[parameter::factored_once] == -1};
  }
  bool is_for_disk() const { return parameters_[parameter::out_of_core] != 0; }
  // False: no memory. A system whose lists have gone to disk stays there.
  bool choose_place(kept_factor<I>& set) const {
    if (is_for_disk() || !record_.rows) return set.move_to(factor_place::disk, new_factor_on_disk<T, I>);
    if (helpers_ != nullptr && record_.last_rows == 0 && pays_for_helpers())
      return set.move_to(factor_place::processes, new_factor_of_crew<T, I>);
    return set.move_to(factor_place::memory);
  }
  // It takes half a millisecond to call other processes: with their help a grid of 12³ points takes twice as long, one of 20³
  // less.
  bool pays_for_helpers() const { return nuq_core_least_share <= 0 || record_.total_work >= 500'000; }
  bool checks_values() const { return parameters_[parameter::check_values] == 1; }
  bool corrects(std::int64_t wanted_step) const { return wanted_step == step::all && values_ != nullptr; }

  static bool wants_another_factor(const outcome& end) { return end.is_doubtful || end.is_rough; }
  // For what the factor doesn't solve as well as it should. x and its outcome stay as they are where Q and R find nothing
  // better. In single precision they may do harm: rounding errors make redundant ties independent, and Q and R find the huge
  // forces that solve such a system. These hide the loads.
  int solve_orthogonally(factor_solve_call<T, I> call, const kept_factor<I>& set, outcome& so_far) const {
    if (!pays_for_orthogonal_factor(record_, set, so_far)) return status::done;
    call.factors = call.prints_times = false;
    if ((is_wide<T> || !so_far.is_doubtful) && loses_known_solution(call, set, so_far.is_useless)) return status::done;
    const std::int64_t numbers = call.columns * record_.scalar_order;
    const work_array<T> x = make_work<T>(numbers);
    const std::unique_ptr<factor_elsewhere> factor = new_orthogonal_factor<T, I>();
    T* const wanted = std::exchange(call.x, x.get());
    call.other_factor = factor.get();
    int error = x && factor != nullptr ? factor->factor(&call) : +status::out_of_memory;
    if (error == status::done) error = solver::factor_and_solve(call);
    outcome end;
    if (error == status::done) error = correct(call, true, end);
    if (error != status::done || end.is_useless) return so_far.is_useless ? error : +status::done;
    const bool is_worse = (end.has_few_digits && !so_far.has_few_digits) || (end.is_doubtful && !so_far.is_doubtful);
    if (!so_far.is_useless && is_worse) return status::done;
    std::copy_n(x.get(), numbers, wanted);
    so_far = end;
    return status::done;
  }
  // Of a system that has a known solution, the factor finds another one that is right as well: so A is singular, and the factor
  // good enough to find what solutions there are. In single precision it can't tell that from a system that only needs more
  // digits. Beside a useless x it has to find that one at once: a pivot that was replaced in its midst costs corrections.
  bool loses_known_solution(const factor_solve_call<T, I>& call, const kept_factor<I>& set, bool is_useless) const {
    constexpr real_of<T> near = 1e-3;
    units_by_size<T, I> find_units(system_, values_, solved_by(call.rules) != transposition::none);
    system_units<real_of<T>> units;
    if (!find_units(units)) return false;
    outcome end;
    bool comes_back;
    const auto solve = [&](const factor_solve_call<T, I>& known) { return solve_with_corrections(known, set, end); };
    const int error = solve_known(call, units, near, solve, comes_back);
    const bool is_good = !wants_another_factor(end) && (!is_useless || end.corrections == 0);
    return error == status::done && is_good && !comes_back;
  }
  int correct(const factor_solve_call<T, I>& call, bool doubts_factor, outcome& end) const {
    if (!corrects(call.step)) return status::done;
    factor_solve_call<T, I> silent = call;
    silent.prints_times = false;
    refinement<T> wanted;
    wanted.allow(parameters_[parameter::refinement_allowed], doubts_factor);
    return refine_solutions(silent, wanted, end);
  }

  // Symmetric kinds have one triangle. Of several values for one place the factor would keep only one.
  static int check_rows(const matrix_pattern<I>& matrix) {
    const work_array<I> latest_row = make_work<I>(matrix.order);  // with an entry in each column
    if (!latest_row) return status::out_of_memory;
    std::fill_n(latest_row.get(), matrix.order, I(0));
    const bool has_both_triangles = is_unsymmetric(matrix.kind);
    for (I row = 1; row <= matrix.order; ++row) {
      for (I e = matrix.start[row - 1]; e < matrix.start[row]; ++e) {
        const I column = matrix.columns[e - 1];
        if ((column < row && !has_both_triangles) || latest_row[column - 1] == row) return status::invalid;
        latest_row[column - 1] = row;
      }
    }
    return status::done;
  }

  kept_system<I>& system_;
  solver_record<I>& record_;
  const call_parameters<I>& parameters_;
  const T* values_;
  int threads_;
  crew<I>* helpers_;
};

}  // namespace nuq::solver
