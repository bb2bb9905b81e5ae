#pragma once

#include "direct_solver/processes/panels/process_tree.hpp"
#include "platform/core/solver/supernode/panel.hpp"

namespace nuq::solver {

// The matrix's values for a process's panels on disk: each panel gets its own when its turn comes, so that nobody has to write
// and read it before.
template <class I>
class waiting_values {
 public:
  // `u_starts`: null, but for LU. `places`: of each value in the process's storage, which has L before U, from 0. False: no
  // memory.
  template <class T>
  [[nodiscard]] bool take(const process_tree<I>& tree, I rank, const position* l_starts, const position* u_starts,
                          const array<position>& places, const T* values, memory_use& memory) {
    std::int64_t count = 0;
    for (I level = 0; level < tree.levels(); ++level) count += size_of(tree.share(rank, level));
    if (!panels_.allocate(count, memory) || !l_.allocate(count, memory) || !u_.allocate(count, memory) ||
        !end_.allocate(count, memory, 0) || !left_.allocate(count, memory, 0) || !places_.allocate(places.size(), memory) ||
        !values_.template allocate<T>(places.size(), memory)) {
      return false;
    }
    position l = 0, u = tree.length(l_starts, rank);
    std::int64_t next = 0;
    for (I level = 0; level < tree.levels(); ++level) {
      const supernode_range<I> own = tree.share(rank, level);
      for (I s = own.first; s <= own.last; ++s, ++next) {
        panels_[next] = s;
        l_[next] = l;
        u_[next] = u;
        l += tree.length(l_starts, {s, s});
        if (u_starts != nullptr) u += tree.length(u_starts, {s, s});
      }
    }

    each(places, [&](position, std::int64_t panel) { ++left_[panel]; });
    for (std::int64_t i = 1; i < count; ++i) end_[i] = end_[i - 1] + left_[i - 1];
    each(places, [&](position k, std::int64_t panel) {
      places_[end_[panel]] = places[k];
      values_.template values<T>()[end_[panel]++] = values[k];
    });
    return true;
  }

  // Once for each panel, whoever asks first.
  template <class T>
  void put(I number, const panel<T, I>& to) const {
    const std::int64_t i = std::lower_bound(panels_.begin(), panels_.end(), number) - panels_.begin();
    const T* const values = values_.template values<T>();
    for (position k = end_[i] - std::exchange(left_[i], 0); k < end_[i]; ++k) {
      const bool is_in_l = places_[k] < u_[0];
      (is_in_l ? to.values[places_[k] - l_[i]] : to.u_values[places_[k] - u_[i]]) = values[k];
    }
  }

 private:
  static std::int64_t size_of(const supernode_range<I>& range) { return range.empty() ? 0 : range.last - range.first + 1; }

  // visit(number of the value, place of its panel among the process's own). Neighbours mostly belong to one panel.
  template <class Visit>
  void each(const array<position>& places, const Visit& visit) const {
    const position u_begin = u_.size() > 0 ? u_[0] : 0;
    const array<position>* starts = &l_;
    position begin = 0, end = 0;
    std::int64_t panel = 0;
    for (position k = 0; k < places.size(); ++k) {
      const position place = places[k];
      if (place < begin || place >= end) {
        starts = place < u_begin ? &l_ : &u_;
        const position* const after = std::upper_bound(starts->begin(), starts->end(), place);
        panel = after - starts->begin() - 1;
        begin = (*starts)[panel];
        end = after != starts->end() ? *after : starts == &l_ ? u_begin : std::numeric_limits<position>::max();
      }
      visit(k, panel);
    }
  }

  array<I> panels_;                   // those of the process; they increase
  array<position> l_, u_;             // where each one's values start in the storage
  mutable array<std::int64_t> left_;  // how many of the values below it has still to get, and where they end
  array<std::int64_t> end_;
  array<position> places_;
  value_array values_;
};

}  // namespace nuq::solver
