#pragma once

#include "direct_solver/chosen_rows/find_lost_digits.hpp"
#include "direct_solver/factor/equilibrate.hpp"
#include "direct_solver/factor/of_record.hpp"
#include "direct_solver/processes/analysis/analyse.hpp"
#include "direct_solver/processes/analysis/together.hpp"
#include "direct_solver/processes/spread/drivers.hpp"
#include "direct_solver/processes/spread/lost_digits.hpp"
#include "direct_solver/processes/spread/prepare_pivots.hpp"
#include "direct_solver/processes/spread/solutions.hpp"

namespace nuq::solver {

// A system whose matrix never stands in one place. Each process has some rows of it, which follow each other by rank, and some
// panels of its factors. All processes call every function alike and get the same status.
template <class I>
class spread_system {
 public:
  spread_system(std::int64_t communicator, matrix_kind kind, I order, bool is_single) : is_single_(is_single) {
    meet(communicator);
    record_.whole.kind = kind;
    record_.order = order;
  }

  distributed_record<I>& record() { return record_; }
  bool is_single() const { return is_single_; }
  I factor_count() const { return factor_count_; }
  bool has_factor(I number) const { return number >= 1 && number <= factor_count_; }

  // Whether solves can use this factor. On process 0 it stands for all.
  bool is_factored(I number) const {
    if (!has_factor(number)) return false;
    if (number == current_) return record_.whole.factored.complete && !record_.lacks_last_rows;
    return factors_[number - 1].set.complete && !factors_[number - 1].lacks_last_rows;
  }

  // Process 0 takes some factors over: then neither they nor their matrices are here any more.
  bool gave_up(std::int64_t number) const { return number >= 1 && number <= factor_count_ && factors_[number - 1].is_given_up; }
  void give_up(I number) {
    take(number);
    record_.whole.factored = {};
    record_.on_disk = nullptr;
    factors_[number - 1].matrix.release();
    factors_[number - 1].is_given_up = true;
  }
  bool has_factors() const {
    return record_.whole.factored.complete ||
           std::any_of(factors_.get(), factors_.get() + factor_count_, [](const parked_factor& f) { return f.set.complete; });
  }

  // Whether another analysis could help the last factor, or with chosen rows, corrections, which nothing here makes of them.
  bool has_poor_pivots() const {
    const std::int64_t replaced = record_.whole.factored.replaced_pivots;
    return record_.whole.last_rows > 0 ? replaced > 0 || has_lost_digits_ : replaced > usual_replaced_pivots_;
  }

  // At the beginning of each call.
  void meet(std::int64_t communicator) { record_.processes = distributed::group(communicator); }

  // `rows` are the caller's, and may be gone afterwards. Process 0 also has `marks`, if any: those with 1 come last.
  int analyse(const own_rows<I>& rows, I factors, bool are_marked, const I* marks) {
    record_.own = rows;
    array<I> last, exchanged;
    if (const int error = agree_on_memory(record_, exchange_columns(record_.whole, record_.own, exchanged));
        error != status::done) {
      return error;
    }
    if (are_marked) {
      const bool has_room = last.allocate(record_.order, record_.whole.memory);
      if (const int error = agree_on_memory(record_, has_room); error != status::done) return error;
      if (marks != nullptr) std::copy_n(marks, record_.order, last.data());
      record_.processes.broadcast(last.data(), record_.order);
      record_.last = last.data();
    }
    const int result = analyse_spread(record_);
    record_.last = nullptr;
    if (result != status::done) return result;
    record_.own = {rows.first, rows.count};
    if (const int error = agree_on_memory(record_, restore_columns(record_.whole)); error != status::done) return error;
    if (const int error = ways_.find(record_, rows); error != status::done) return error;
    return agree_on_memory(record_, make_factors(factors));
  }

  // This process's part of what was analysed.
  const own_matrix<I>& matrix() const { return ways_.matrix; }
  // Those that a factor was made of.
  const value_array& values(I number) const { return factors_[number - 1].matrix; }

  // The values belong to these rows. A Schur complement goes to the record's x.
  template <class T>
  int factor(I number, const T* values, bool refuses_nan) {
    const std::int64_t entries = matrix().entries();
    int error = values != nullptr || entries == 0 ? status::done : status::invalid;
    if (error == status::done && refuses_nan && std::any_of(values, values + entries, [](const T& v) { return v != v; })) {
      error = status::stopped;
    }
    if ((error = agree_on(record_, error)) != status::done) return error;
    take(number);
    value_array& kept = factors_[number - 1].matrix;
    array<T> scaled;
    const bool has_memory =
        (kept || kept.template allocate<T>(entries, record_.whole.memory)) && scaled.allocate(entries, record_.whole.memory);
    if ((error = agree_on_memory(record_, has_memory)) != status::done) return error;
    std::copy_n(values, entries, kept.template values<T>());
    if ((error = scale(values, scaled.data())) != status::done) return error;
    record_.own.values = scaled.data();
    error = spread::send_values<T, I>(&record_);
    scaled.release();
    if (error == status::done) error = spread::factor<T, I>(&record_);
    if (error == status::done) error = find_lost_digits(values);
    factor_set<I>& set = record_.whole.factored;
    set.complete = error == status::done;
    if (set.complete && !set.scaling) usual_replaced_pivots_ = set.replaced_pivots;
    return error;
  }

  // What its factorisation has told the caller.
  void report(I number) {
    take(number);
    report_pivots(record_.whole.factored,
                  [&](int place, std::int64_t value) { record_.whole.parameters[place] = static_cast<I>(value); });
  }

  // One step of a solve, or all.
  template <class T>
  int solve(I number, std::int64_t step, const callers_vectors<T>& vectors) {
    take(number);
    record_.own.values = factors_[number - 1].matrix.template values<T>();
    if (has_poor_steps()) step = step == step::all || step == step::backward ? step::all : step::none;
    record_.vectors = {.step = step};
    I* const parameters = record_.whole.parameters;
    refinement<T> wanted;
    if (can_be_corrected()) wanted.allow(parameters[parameter::refinement_allowed], record_.whole.factored.replaced_pivots > 0);
    typename refinement<T>::outcome end;
    const int error = spread_solutions<T, I>(record_, ways_, vectors).run(wanted, false, end);
    parameters[parameter::refinement_done] = static_cast<I>(end.corrections);
    return error == status::done && end.is_useless ? status::not_positive : error;
  }

 private:
  // For the same reason as in a kept_factor. The last step finds the whole solution then, from b, which the others hand on.
  bool has_poor_steps() const {
    const solver_record<I>& whole = record_.whole;
    return whole.last_rows > 0 && whole.factored.small_pivots > 0 && !record_.lacks_last_rows;
  }
  bool can_be_corrected() const {
    const solver_record<I>& whole = record_.whole;
    return record_.vectors.step == step::all && !record_.lacks_last_rows && whole.parameters[parameter::partial_solve] == 0 &&
           schur_mode(whole, whole.parameters) != 1;
  }

  template <class T>
  int find_lost_digits(const T* values) {
    const solver_record<I>& whole = record_.whole;
    const spread_lost_digits<T, I> digits(record_, ways_, values);
    return solver::find_lost_digits(
        whole, whole.factored, whole.parameters, has_lost_digits_,
        [&](bool& found) { return digits.find_in_complement(static_cast<const T*>(record_.vectors.x), found); },
        [&](bool& found) { return digits.find_in_solution(found); });
  }

  struct all_processes {
    const distributed::group& group;

    bool all_have(bool mine) const { return distributed::all_have(group, mine); }
    void share_largest(double* sizes, std::int64_t count) const {
      for (std::int64_t i = 0; i < count; ++i) sizes[i] = -sizes[i];
      group.least(sizes, count);
      for (std::int64_t i = 0; i < count; ++i) sizes[i] = -sizes[i];
    }
  };

  struct parked_factor {
    factor_set<I> set;  // empty while the record has it
    std::unique_ptr<panels_on_disk> on_disk;
    value_array matrix;  // this process's values
    bool lacks_last_rows = false;
    bool is_given_up = false;
  };

  // What the factor is made of.
  template <class T>
  int scale(const T* values, T* scaled) {
    solver_record<I>& whole = record_.whole;
    if (is_positive(whole.kind)) {
      std::copy_n(values, matrix().entries(), scaled);
      return status::done;
    }
    equilibration<T, I> factors(whole, whole.factored, schur_mode(whole, whole.parameters) == 1);
    whole.factored.complete = false;
    const int found = factors.run(values, matrix(), all_processes{record_.processes});
    if (found != status::done) return found;
    const real_of<T>* const of_columns = whole.template scaling_of<real_of<T>>(whole.factored);
    const real_of<T>* const of_rows = of_columns + (is_unsymmetric(whole.kind) ? whole.scalar_order : 0);
    matrix().each([&](std::int64_t row, std::int64_t first, std::int64_t end) {
      for (std::int64_t e = first; e < end; ++e) scaled[e] = values[e] * of_columns[matrix().column(e)] * of_rows[row];
    });
    return status::done;
  }

  bool make_factors(I count) {
    factors_.reset(new (std::nothrow) parked_factor[count]);
    factor_count_ = count;
    return factors_ != nullptr;
  }
  void take(I number) {
    if (number == current_) return;
    factors_[current_ - 1].set = std::move(record_.whole.factored);
    factors_[current_ - 1].on_disk = std::move(record_.on_disk);
    factors_[current_ - 1].lacks_last_rows = record_.lacks_last_rows;
    record_.whole.factored = std::exchange(factors_[number - 1].set, {});
    record_.on_disk = std::move(factors_[number - 1].on_disk);
    record_.lacks_last_rows = factors_[number - 1].lacks_last_rows;
    current_ = number;
  }

  distributed_record<I> record_;
  bool is_single_;
  row_ways<I> ways_;
  std::unique_ptr<parked_factor[]> factors_;
  I factor_count_ = 0, current_ = 1;  // the record has the current one
  // Of values that the analysis's own scale factors suit: so does its order, and singular matrices always have some.
  std::int64_t usual_replaced_pivots_ = 0;
  bool has_lost_digits_ = false;  // the last factor, as far as anyone has looked
};

}  // namespace nuq::solver
