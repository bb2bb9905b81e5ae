#pragma once

#include <string_view>

#include "direct_solver/factor/growth.hpp"
#include "platform/core/solver/analysis/matching.hpp"
#include "platform/core/solver/supernode/pivots.hpp"

namespace nuq::solver {

template <class I>
struct kept_factor;
template <class I>
struct kept_system;

// What is known of the values that a system has had. An analysis belongs to values: the pivots that it leaves to others may be
// poor. Then another one helps, unless the first has left its own values as poor ones. Hashes stand for the caller's arrays.
template <class I>
class known_values {
 public:
  explicit known_values(const kept_system<I>& system) : system_(system) {}
  known_values(const known_values&) = delete;

  // An analysis has brought their large entries to the diagonal.
  void paired(const auto* values) { paired_ = hash_of(values); }
  // No order gives them all pivots, nor others that stand in the same places.
  void proved_singular(const auto* values) { singular_places_ = hash_of_places(values); }
  // They have a factor. The first one of paired values shows what the analysis can't spare them.
  void factored(const auto* values, const kept_factor<I>& set) {
    if (paired_ == 0 || knows_paired_factor_ || !set.complete || hash_of(values) != paired_) return;
    knows_paired_factor_ = true;
    always_grows_ = has_lost_digits(values, set);
    if (has_poor_pivots(values, set)) always_replaced_ = set.replaced_others();
  }

  bool are_singular(const auto* values) const { return singular_places_ != 0 && hash_of_places(values) == singular_places_; }
  // Whether another analysis may help their factor, whose factorisation had this result.
  bool need_analysis(const auto* values, const kept_factor<I>& set, int result) const {
    if (is_positive(system_.record.kind) || (result != status::done && result != status::not_positive)) return false;
    const bool is_poor = set.complete ? (!always_grows_ && has_lost_digits(values, set)) || has_poor_pivots(values, set)
                                      : can_have_factor(values);
    return is_poor && !is_needed_by_others(set) && hash_of(values) != paired_ && !has_best_diagonal(values) &&
           !are_singular(values);
  }

 private:
  // Singular matrices always have pivots to replace: only what is worse than that counts.
  bool has_poor_pivots(const auto* values, const kept_factor<I>& set) const {
    return set.replaced_others() > always_replaced_ && set.replaced_others() > rows_without_values(values);
  }

  // Only looks where the analysis's scale factors don't suit, so that its pairs may not either, and beside small pivots. Chosen
  // rows that aren't factored keep their units, and may have large values all the same: there lost_digits.hpp has looked.
  template <class T>
  bool has_lost_digits(const T*, const kept_factor<I>& set) const {
    if (set.extras.lacks_last_rows) return set.extras.has_lost_digits;
    return (set.scaling || set.small_pivots > 0) && set.values && has_grown<T>(system_.record, set);
  }

  // In another order. None helps where a value is no finite number, or where a row has no value: but that may be a chosen one,
  // which the others don't need.
  template <class T>
  bool can_have_factor(const T* values) const {
    if (system_.record.last_rows > 0) return true;
    return std::all_of(values, values + system_.columns.size(), is_finite<T>) && rows_without_values(values) == 0;
  }

  // No order finds a pivot for them. Counts rows or columns, whichever are more.
  template <class T>
  std::int64_t rows_without_values(const T* values) const {
    const I n = system_.record.order;
    const work_array<bool> has_value = make_work<bool>(2 * std::int64_t{n});
    if (!has_value) return 0;
    bool* const in_rows = has_value.get();
    bool* const in_columns = is_unsymmetric(system_.record.kind) ? in_rows + n : in_rows;
    std::fill_n(in_rows, 2 * std::int64_t{n}, false);
    for (I i = 0; i < n; ++i)
      for (I e = system_.start[i] - 1; e < system_.start[i + 1] - 1; ++e)
        if (values[e] != T(0)) in_rows[i] = in_columns[system_.columns[e] - 1] = true;
    return std::max(std::count(in_rows, in_rows + n, false), std::count(in_columns, in_columns + n, false));
  }

  // Other factors.
  bool is_needed_by_others(const kept_factor<I>& set) const {
    const kept_factor<I>* const first = system_.factors.get();
    return std::any_of(first, first + system_.factor_count,
                       [&](const kept_factor<I>& factor) { return factor.complete && &factor != &set; });
  }

  // Each of its values is the largest one of its row and its column: nothing has been exchanged or paired, and nothing would
  // be.
  template <class T>
  bool has_best_diagonal(const T* values) const {
    const I n = system_.record.order;
    if (system_.record.second_permutation) return false;
    const work_array<real_of<T>> sizes = make_work<real_of<T>>(n);
    return sizes && has_large_diagonal(n, system_.start.data(), system_.columns.data(), values, true, sizes.get());
  }

  std::size_t hash_of(const auto* values) const {
    const std::size_t bytes = system_.columns.size() * sizeof(*values);
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(values), bytes});
  }
  // Infinite ones tell as little as zeros. 0: no memory.
  template <class T>
  std::size_t hash_of_places(const T* values) const {
    const work_array<bool> has_value = make_work<bool>(system_.columns.size());
    if (!has_value) return 0;
    std::transform(values, values + system_.columns.size(), has_value.get(),
                   [](const T& value) { return value != T(0) && is_finite(value); });
    return hash_of(has_value.get());
  }

  const kept_system<I>& system_;
  std::size_t paired_ = 0, singular_places_ = 0;  // hashes; 0: of none
  // What the factor of paired values is like.
  bool knows_paired_factor_ = false, always_grows_ = false;
  std::int64_t always_replaced_ = 0;
};

}  // namespace nuq::solver
