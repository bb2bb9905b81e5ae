#pragma once

#include <algorithm>
#include <complex>
#include <numeric>

#include "threading/work_array.hpp"

namespace nuq::solver {

// Whether a matrix's own diagonal gives sound pivots, even where they are small. Then rows had better stay: where something
// flows, exchanged ones follow the current, and errors grow along it. Rows and columns count from 1, in any order.
template <class T, class I>
class own_diagonal {
 public:
  // False: no memory.
  [[nodiscard]] bool read(I n, const I* row_start, const I* columns, const T* values) {
    n_ = n;
    start_ = make_work<I>(n + std::int64_t{2});
    rows_ = make_work<I>(row_start[n] - 1);
    of_columns_ = make_work<T>(row_start[n] - 1);
    diagonal_ = make_work<T>(n);
    in_row_ = make_work<T>(n);
    if (!start_ || !rows_ || !of_columns_ || !diagonal_ || !in_row_) return false;
    std::fill_n(start_.get(), n + std::int64_t{2}, I{0});
    std::fill_n(diagonal_.get(), n, T(0));
    std::fill_n(in_row_.get(), n, T(0));
    for (I p = 0; p < row_start[n] - 1; ++p) ++start_[columns[p] + 1];
    std::partial_sum(start_.get(), start_.get() + n + 2, start_.get());
    for (I i = 0; i < n; ++i)
      for (I p = row_start[i] - 1; p < row_start[i + 1] - 1; ++p) {
        const I j = columns[p] - 1, place = start_[j + 1]++;  // starts move to where the next column begins
        rows_[place] = i;
        of_columns_[place] = values[p];
        if (i == j) diagonal_[i] = values[p];
      }
    return true;
  }

  // Nearly all of it.
  bool is_sound(const I* row_start, const I* columns, const T* values) const {
    const I most_others = n_ / 10;
    I others = 0;
    for (I i = 0; i < n_ && others <= most_others; ++i) {
      if (diagonal_[i] == T(0)) continue;
      I unpaired = 0;
      for (I p = row_start[i] - 1; p < row_start[i + 1] - 1; ++p) {
        in_row_[columns[p] - 1] = values[p];
        unpaired += values[p] != T(0);
      }
      others += !leaves_pivots(i, unpaired);
      for (I p = row_start[i] - 1; p < row_start[i + 1] - 1; ++p) in_row_[columns[p] - 1] = 0;
    }
    return others <= most_others;
  }

 private:
  // Of each other pivot a_jj row i takes away a_ij a_ji / a_ii, which adds to it where the two entries have opposite signs, as
  // those of a current have. No more than half of a pivot may get lost. An entry that stands on one side only belongs to a
  // chain, where nothing has its place on the diagonal.
  bool leaves_pivots(I i, I unpaired) const {
    for (I p = start_[i]; p < start_[i + 1]; ++p) {
      const I j = rows_[p];
      const T there = in_row_[j], back = of_columns_[p], other = diagonal_[j];
      if (there == T(0) || back == T(0)) continue;
      --unpaired;
      if (j != i && other != T(0) && !(std::real(there / diagonal_[i] * (back / other)) <= 0.5)) return false;
    }
    return unpaired == 0;
  }

  I n_ = 0;
  work_array<I> start_, rows_;
  work_array<T> of_columns_, diagonal_, in_row_;
};

}  // namespace nuq::solver
