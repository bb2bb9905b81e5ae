#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/factor/growth.hpp"
#include "platform/core/solver/analysis/matching.hpp"

namespace nuq::solver {

// An analysis belongs to values: the pivots that it leaves to others may be poor. This tells whether another one could help a
// factor, for the values that it was made of.
template <class T, class I>
class another_analysis {
 public:
  another_analysis(kept_system<I>& system, const kept_factor<I>& set, const T* values)
      : system_(system), record_(system.record), set_(set), values_(values) {}

  // `result`: that of the factorisation.
  bool may_help(int result) {
    if (is_positive(record_.kind) || (result != status::done && result != status::not_positive)) return false;
    if (!has_poor_pivots() || is_needed_by_others()) return false;
    if (system_.hash_of(values_) != system_.paired_values) return !has_best_diagonal() && !system_.lacks_pivots(values_);
    if (set_.complete) {  // it has done for them what it can
      system_.replaced_of_paired = set_.replaced_others();
      system_.always_grows = has_lost_digits();
    }
    return false;
  }

 private:
  // Singular matrices always have pivots to replace: only what is worse than that counts.
  bool has_poor_pivots() const {
    if (!set_.complete) return can_have_factor();
    if (!system_.always_grows && has_lost_digits()) return true;
    return set_.replaced_others() > system_.replaced_of_paired && set_.replaced_others() > rows_without_values();
  }

  // Only looks where the analysis's scale factors don't suit, so that its pairs may not either, and beside small pivots. Chosen
  // rows that aren't factored keep their units, and may have large values all the same: there lost_digits.hpp has looked.
  bool has_lost_digits() const {
    if (set_.extras.lacks_last_rows) return set_.extras.has_lost_digits;
    return (set_.scaling || set_.small_pivots > 0) && set_.values && has_grown<T>(record_, set_);
  }

  // In another order. None helps where a value is no finite number, or where a row has no value: but that may be a chosen one,
  // which the others don't need.
  bool can_have_factor() const {
    if (record_.last_rows > 0) return true;
    return std::all_of(values_, values_ + system_.columns.size(), is_finite<T>) && rows_without_values() == 0;
  }

  // No order finds a pivot for them. Counts rows or columns, whichever are more.
  std::int64_t rows_without_values() const {
    const I n = record_.order;
    const work_array<bool> has_value = make_work<bool>(2 * std::int64_t{n});
    if (!has_value) return 0;
    bool* const in_rows = has_value.get();
    bool* const in_columns = is_unsymmetric(record_.kind) ? in_rows + n : in_rows;
    std::fill_n(in_rows, 2 * std::int64_t{n}, false);
    for (I i = 0; i < n; ++i)
      for (I e = system_.start[i] - 1; e < system_.start[i + 1] - 1; ++e)
        if (values_[e] != T(0)) in_rows[i] = in_columns[system_.columns[e] - 1] = true;
    return std::max(std::count(in_rows, in_rows + n, false), std::count(in_columns, in_columns + n, false));
  }

  // Other factors.
  bool is_needed_by_others() const {
    const kept_factor<I>* const first = system_.factors.get();
    return std::any_of(first, first + system_.factor_count,
                       [&](const kept_factor<I>& factor) { return factor.complete && &factor != &set_; });
  }

  // Each of its values is the largest one of its row and its column: nothing has been exchanged or paired, and nothing would
  // be.
  bool has_best_diagonal() const {
    if (record_.second_permutation) return false;
    const work_array<real_of<T>> sizes = make_work<real_of<T>>(record_.order);
    return sizes && has_large_diagonal(record_.order, system_.start.data(), system_.columns.data(), values_, true, sizes.get());
  }

  kept_system<I>& system_;
  const solver_record<I>& record_;
  const kept_factor<I>& set_;
  const T* values_;
};

}  // namespace nuq::solver
