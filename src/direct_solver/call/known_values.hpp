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
  bool are_singular(const auto* values) const { return singular_places_ != 0 && hash_of_places(values) == singular_places_; }

  // Whether another analysis may help their factor, whose factorisation had this result. Where it is that of the paired values,
  // others don't ask for one either before their factor is worse.
  template <class T>
  bool need_analysis(const T* values, const kept_factor<I>& set, int result) {
    if (is_positive(system_.record.kind) || (result != status::done && result != status::not_positive)) return false;
    const bool grows = set.complete && !always_grows_ && has_lost_digits<T>(set);
    // Without a factor another order may help, unless values are infinite or all are 0.
    const T* const end = values + system_.columns.size();
    const bool is_poor = set.complete ? grows || has_poor_pivots(values, set)
                                      : std::all_of(values, end, is_finite<T>) && std::count(values, end, T(0)) < end - values;
    if (!is_poor) return false;
    if (hash_of(values) != paired_) return !is_needed_by_others(set) && !has_best_diagonal(values) && !are_singular(values);
    if (set.complete) always_grows_ |= grows, always_replaced_ = set.replaced_others();
    return false;
  }

 private:
  // Only looks where the analysis's scale factors don't suit, so that its pairs may not either, and beside small pivots. Chosen
  // rows that aren't factored keep their units, and may have large values all the same: there lost_digits.hpp has looked.
  template <class T>
  bool has_lost_digits(const kept_factor<I>& set) const {
    if (set.extras.lacks_last_rows) return set.extras.has_lost_digits;
    return (set.scaling || set.small_pivots > 0) && set.values && has_grown<T>(system_.record, set);
  }

  // Singular matrices always have pivots to replace, and no order finds one for a row or column without values: only what is
  // worse than that counts.
  template <class T>
  bool has_poor_pivots(const T* values, const kept_factor<I>& set) const {
    if (set.replaced_others() <= always_replaced_) return false;
    const I n = system_.record.order;
    const work_array<bool> has_value = make_work<bool>(2 * std::int64_t{n});
    if (!has_value) return true;
    bool* const in_rows = has_value.get();
    bool* const in_columns = is_unsymmetric(system_.record.kind) ? in_rows + n : in_rows;
    std::fill_n(in_rows, 2 * std::int64_t{n}, false);
    for (I i = 0; i < n; ++i)
      for (I e = system_.start[i] - 1; e < system_.start[i + 1] - 1; ++e)
        if (values[e] != T(0)) in_rows[i] = in_columns[system_.columns[e] - 1] = true;
    return set.replaced_others() >
           std::max(std::count(in_rows, in_rows + n, false), std::count(in_columns, in_columns + n, false));
  }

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
  // What the paired values' factor is like.
  bool always_grows_ = false;
  std::int64_t always_replaced_ = 0;
};

}  // namespace nuq::solver
