#pragma once

#include "direct_solver/call/kept_system.hpp"

namespace nuq::solver {

// The rows that a caller names: their number, then two words for each, the first of which is the row, counted from 0.
template <class I>
class row_list {
 public:
  explicit row_list(const I* words) : words_(words) {}
  I count() const { return words_[0]; }
  I operator[](I i) const { return words_[1 + 2 * std::int64_t{i}]; }
  bool is_valid(I order) const {
    for (I i = 0; i < count(); ++i) {
      if ((*this)[i] < 0 || (*this)[i] >= order) return false;
    }
    return count() >= 0;
  }

 private:
  const I* words_;
};

// Without changes a factor stays, wherever it is, and nobody looks at values. `changed_rows` null: all may have changed.
template <class I>
bool stays(const kept_factor<I>& set, const I* changed_rows) {
  return changed_rows != nullptr && row_list<I>(changed_rows).count() == 0 && set.complete && set.extras.has_plain_factor();
}

// Compares the named rows of a matrix with the values behind its factor, and finds the panels that a changed value reaches: the
// one that holds it, and all that are updated from such a panel.
template <class T, class I>
class changed_panels {
 public:
  changed_panels(const kept_system<I>& system, const kept_factor<I>& set)
      : system_(system), record_(system.record), kept_(set.matrix.template values<T>()) {}

  // Takes the new values over. `stays` gets for each panel whether it is as before. A status: with `refuses_nan` one that isn't
  // a number is an error.
  int find(const row_list<I>& rows, const T* values, bool refuses_nan, I* stays) const {
    const work_array<I> places = rows.count() > 0 ? places_of_rows() : nullptr;
    if (rows.count() > 0 && !places) return status::out_of_memory;
    std::fill_n(stays, record_.supernode_count, I(1));
    for (I i = 0; i < rows.count(); ++i) {
      const I row = rows[i];
      for (I e = system_.start[row] - 1; e < system_.start[row + 1] - 1; ++e) {
        if (values[e] == kept_[e]) continue;
        if (refuses_nan && values[e] != values[e]) return status::stopped;
        const I column = record_.inverse_permutation[system_.columns[e] - 1];
        stays[record_.column_supernode[std::min(places[row], column) - 1] - 1] = 0;
        kept_[e] = values[e];
      }
    }
    spread(stays);
    return status::done;
  }

 private:
  // In the factor, where the rows may have gone another way than the columns.
  work_array<I> places_of_rows() const {
    work_array<I> places = make_work<I>(record_.order);
    if (!places) return places;
    for (I place = 0; place < record_.order; ++place) {
      const I row = record_.second_permutation ? record_.second_permutation[place] : place + 1;
      places[row - 1] = record_.inverse_permutation[place];
    }
    return places;
  }

  void spread(I* stays) const {
    const update_lists<I> updates = record_.updates();
    for (I s = 0; s < record_.supernode_count; ++s) {
      for (position u = updates.start[s]; stays[s] != 0 && u < updates.start[s + 1]; ++u) {
        stays[s] = stays[updates.source[u] - 1];
      }
    }
  }

  const kept_system<I>& system_;
  const solver_record<I>& record_;
  T* kept_;
};

}  // namespace nuq::solver
