#pragma once

#include <algorithm>
#include <complex>

namespace nuq::solver {

// An entry of a matrix whose rows and columns count from 1; 0 where there is none.
template <class T, class I>
T entry_at(const I* start, const I* columns, const T* values, I row, I column) {
  const I *const first = columns + start[row - 1] - 1, *const end = columns + start[row] - 1;
  const I* const found = std::lower_bound(first, end, column);
  return found != end && *found == column ? values[found - columns] : T(0);
}

// Whether row i may be eliminated with its own diagonal entry, even a small one. Of each other pivot a_jj that takes away
// a_ij a_ji / a_ii, which adds to it where the two entries have opposite signs, as those of a current have. No more than half
// of a pivot may get lost. An entry that stands on one side only belongs to a chain, where nothing has its place on the
// diagonal.
template <class T, class I>
bool leaves_pivots(const I* start, const I* columns, const T* values, I i, T own) {
  for (I p = start[i - 1] - 1; p < start[i] - 1; ++p) {
    const I j = columns[p];
    if (j == i || values[p] == T(0)) continue;
    const T back = entry_at(start, columns, values, j, i), other = entry_at(start, columns, values, j, j);
    if (back == T(0)) return false;
    if (other != T(0) && !(std::real(values[p] / own * (back / other)) <= 0.5)) return false;
  }
  return true;
}

// Whether nearly all diagonal entries are such pivots. Then rows had better stay: where something flows, exchanged ones follow
// the current, and errors grow along it.
template <class T, class I>
bool has_sound_diagonal(I n, const I* start, const I* columns, const T* values) {
  constexpr I one_of = 10;
  I others = 0;
  for (I i = 1; i <= n && others <= n / one_of; ++i) {
    const T own = entry_at(start, columns, values, i, i);
    others += own != T(0) && !leaves_pivots(start, columns, values, i, own);
  }
  return others <= n / one_of;
}

}  // namespace nuq::solver
