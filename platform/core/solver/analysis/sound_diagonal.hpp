#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>
#include <utility>

#include "platform/core/solver/analysis/matrix_rows.hpp"
#include "platform/core/solver/analysis/power_of_two.hpp"

namespace nuq::solver {

// Whether a matrix's own diagonal gives sound pivots, even where they are small. Then rows had better stay: where something
// flows, exchanged ones follow the current, and the factor fills up. On grids it takes up to four times as long then. The
// arrays count from 1, rows may be in any order.
template <class T, class I>
class own_diagonal {
 public:
  own_diagonal(I n, const I* start, const I* columns, const T* values)
      : n_(n), start_(start), columns_(columns), values_(values) {}

  // Comes first. False: no memory.
  [[nodiscard]] bool read() {
    diagonal_ = make_work<T>(n_);
    in_row_ = make_work<T>(n_);
    unit_ = make_work<real>(n_);
    known_ = make_work<I>(n_);
    if (!diagonal_ || !in_row_ || !unit_ || !known_) return false;
    std::fill_n(diagonal_.get(), n_, T(0));
    std::fill_n(in_row_.get(), n_, T(0));
    return by_columns_.write(n_, [&](const auto& take) {
      for (I i = 0; i < n_; ++i)
        each_in(i, [&](I j, T value) {
          take(j, i, value);
          if (i == j) diagonal_[i] = value;
        });
    });
  }

  // Nearly all of it.
  bool is_sound() const {
    const I most_others = n_ / 10;
    I others = 0;
    for (I i = 0; i < n_ && others <= most_others; ++i) {
      if (diagonal_[i] == T(0)) continue;
      I unpaired = 0;
      each_in(i, [&](I j, T value) {
        in_row_[j] = value;
        unpaired += value != T(0);
      });
      others += !leaves_pivots(i, unpaired);
      each_in(i, [&](I j, T) { in_row_[j] = 0; });
    }
    return others <= most_others;
  }

  bool is_in_symmetric_matrix() const {
    return all_pairs_are([](I, I, T there, T back) { return there == back; });
  }

  // There are units for the rows in which each entry is about as large as the one on the other side of the diagonal. Chains and
  // trees have such units whatever their entries are: matrices as thin as these don't count.
  bool has_mirror_images() {
    std::fill_n(unit_.get(), n_, real(1));
    if (is_mirrored()) return true;
    if (start_[n_] / 4 <= n_) return false;
    find_units();
    return is_mirrored();
  }
  // What row i is multiplied by.
  real_of<T> unit(I i) const { return unit_[i]; }

 private:
  using real = real_of<T>;

  template <class Visit>
  void each_in(I i, const Visit& visit) const {
    for (I p = start_[i] - 1; p < start_[i + 1] - 1; ++p) visit(columns_[p] - 1, values_[p]);
  }

  bool is_mirrored() const {
    return all_pairs_are([&](I i, I j, T there, T back) {
      const real size = std::abs(there) * unit_[i], other = std::abs(back) * unit_[j];
      return (there == T(0) && back == T(0)) || (size > 0 && size <= 2 * other && other <= 2 * size);
    });
  }
  // Whether `fits(i, j, a_ij, a_ji)` holds for all entries, none of which stands on one side only.
  template <class Fits>
  bool all_pairs_are(const Fits& fits) const {
    bool are = true;
    for (I i = 0; i < n_ && are; ++i) {
      each_pair(i, [&](I j, T there, T back) { are = are && fits(i, j, there, back); });
      each_in(i, [&](I j, T) { are = std::exchange(in_row_[j], T(0)) == T(0) && are; });
    }
    return are;
  }
  // Entries that tie rows to those whose units are known tell theirs.
  void find_units() {
    const real most = power_of_two<real>(std::numeric_limits<real>::max_exponent);  // that a factor can hold
    std::fill_n(unit_.get(), n_, real(0));
    for (I first = 0; first < n_; ++first) {
      if (unit_[first] != 0) continue;
      unit_[first] = 1;
      known_[0] = first;
      for (I next = 0, count = 1; next < count; ++next) {
        const I i = known_[next];
        each_pair(i, [&](I j, T there, T back) {
          if (there == T(0) || back == T(0) || unit_[j] != 0) return;
          unit_[j] = std::clamp(unit_[i] * (std::abs(there) / std::abs(back)), 1 / most, most);
          known_[count++] = j;
        });
        each_in(i, [&](I j, T) { in_row_[j] = 0; });
      }
    }
  }
  // visit(j, a_ij, a_ji) for all a_ji. What is left in the row stands on one side only.
  template <class Visit>
  void each_pair(I i, const Visit& visit) const {
    each_in(i, [&](I j, T value) { in_row_[j] = value; });
    by_columns_.each_in(i, [&](I j, T back) { visit(j, std::exchange(in_row_[j], T(0)), back); });
  }

  // Of each other pivot a_jj row i takes away a_ij a_ji / a_ii, which adds to it where the two entries have opposite signs, as
  // those of a current have. No more than half of a pivot may get lost. An entry that stands on one side only belongs to a
  // chain, where nothing has its place on the diagonal.
  bool leaves_pivots(I i, I unpaired) const {
    bool leaves_all = true;
    by_columns_.each_in(i, [&](I j, T back) {
      const T there = in_row_[j], other = diagonal_[j];
      if (there == T(0) || back == T(0)) return;
      --unpaired;
      if (j != i && other != T(0)) leaves_all = leaves_all && std::real(there / diagonal_[i] * (back / other)) <= 0.5;
    });
    return leaves_all && unpaired == 0;
  }

  I n_;
  const I *start_, *columns_;
  const T* values_;
  matrix_rows<T, I> by_columns_;
  work_array<T> diagonal_, in_row_;
  work_array<real> unit_;
  work_array<I> known_;  // rows that have their unit, as found
};

}  // namespace nuq::solver
