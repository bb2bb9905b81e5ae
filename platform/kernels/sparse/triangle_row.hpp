#pragma once

#include "platform/kernels/sparse/rows.hpp"

// A row of a triangle as it mostly is: its diagonal stands at the end next to it, and all other entries beside it. Solves that
// know this need no question for each entry, which would take as long as its part in the solve.
namespace nuq::sparse {

template <class T, class I>
struct triangle_row {
  bool has_diagonal;           // where it mostly stands
  const T *diagonal, *values;  // of the others
  const I* columns;
  index_t count, base;
  I row;  // numbered like the columns

  index_t column(index_t i) const { return columns[i] - base; }

  // Four columns are looked at together, or up to three in three looks; their differences can't overflow.
  template <bool upper>
  [[gnu::always_inline]] bool all_stand_beside() const {
    typedef I numbers __attribute__((vector_size(4 * sizeof(I)), aligned(sizeof(I)), may_alias));
    if (count < 4) {
      if (count < 1) return true;
      const I first = columns[0], middle = columns[count / 2], last = columns[count - 1];
      return (upper ? (first - (row + 1)) | (middle - (row + 1)) | (last - (row + 1))
                    : ((row - 1) - first) | ((row - 1) - middle) | ((row - 1) - last)) >= 0;
    }
    const numbers& last = *reinterpret_cast<const numbers*>(columns + count - 4);
    numbers wrong = upper ? last - (row + 1) : (row - 1) - last;
#pragma clang loop unroll(disable)
    for (index_t i = 0; i + 4 < count; i += 4) {
      const numbers& four = *reinterpret_cast<const numbers*>(columns + i);
      wrong |= upper ? four - (row + 1) : (row - 1) - four;
    }
    return __builtin_reduce_or(wrong) >= 0;
  }
};

template <bool upper, class T, class I>
[[gnu::always_inline]] inline triangle_row<T, I> triangle_row_of(const csr_rows<T, I>& a, index_t i) {
  const index_t first = a.starts[i] - a.origin, count = a.ends[i] - a.origin - first;
  triangle_row<T, I> r;
  r.values = a.values + first, r.columns = a.columns + first;
  r.count = count, r.base = a.base, r.row = static_cast<I>(i + a.base);
  const index_t near = upper ? 0 : count - 1;
  r.has_diagonal = false, r.diagonal = r.values;
  // Called likely, so that the loop over the others needn't wait for the look.
  if (count > 0 && r.columns[near] == r.row) [[likely]] {
    r.has_diagonal = true, r.diagonal = r.values + near;
    r.values += upper, r.columns += upper, --r.count;
  }
  return r;
}

// Skylines have no other rows.
template <class T>
struct skyline_row {
  static constexpr bool has_diagonal = true;
  const T *diagonal, *values;
  index_t count, first;

  index_t column(index_t i) const { return first + i; }
  template <bool upper>
  static constexpr bool all_stand_beside() {
    return true;
  }
};
template <bool upper, class T, class I>
[[gnu::always_inline]] inline skyline_row<T> triangle_row_of(const sky_rows<T, I>& a, index_t i) {
  const index_t first = a.pointers[i] - a.pointers[0], count = a.pointers[i + 1] - a.pointers[i] - 1;
  return {a.values + first + count, a.values + first, count, i - count};
}

}  // namespace nuq::sparse
