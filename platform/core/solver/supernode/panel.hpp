#pragma once

#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// One supernode's part of a factor, wherever it stands: in the factor itself, in a window read from disk, in a message. Rows
// and columns of the structure are blocks, those of the values scalars.
template <class T, class I>
struct panel {
  T* values = nullptr;
  T* u_values = nullptr;  // null but for LU
  position height = 0;    // scalar rows, which is also the leading dimension
  position width = 0;     // scalar columns
  const I* rows = nullptr;
  I row_count = 0;
  I column_count = 0;
  I first_column = 0;
  const position* row_offset = nullptr;  // where blocks differ in size: scalar rows above each row of the list
  I* pivots = nullptr;                   // the panel's own entries
  I* column_pivots = nullptr;

  // Of a panel that others are updated with, only the last rows may be there. Then D comes apart, each column's number followed
  // by the one below it, or alone where no pivot takes two columns.
  bool has_own_rows = true;
  const T* diagonal = nullptr;

  position below() const { return has_own_rows ? height - width : height; }
  I last_column() const { return first_column + column_count - 1; }
  // Scalar rows above place i of the row list, counted from 0.
  position offset(position i, const blocks& shape) const { return row_offset != nullptr ? row_offset[i] : i * shape.size; }
};

template <class T, class I>
panel<T, I> panel_of(const factor<T, I>& all, I supernode) {
  const I first = all.first_column[supernode - 1], end = all.first_column[supernode];
  const position rows = all.row_start[supernode - 1] - 1, scalar = all.shape.before(first);
  const position area = all.shape.size * all.shape.size;
  panel<T, I> result;
  result.rows = all.rows + rows;
  result.first_column = first;
  result.column_count = end - first;
  result.width = all.shape.before(end) - scalar;
  if (all.places.value_start != nullptr) {
    const position* start = all.places.value_start + first - 1;
    result.values = all.values + start[0] - 1;
    result.height = (start[1] - start[0]) / all.shape.in(first);
    result.row_offset = all.places.row_offset + rows;
    result.row_count = result.column_count;  // solves have only the list to count them
    for (position above = result.width; above < result.height; ++result.row_count) {
      above += all.shape.in(result.rows[result.row_count]);
    }
  } else {
    result.values = all.values + (all.column_start[first - 1] - 1) * area;
    result.row_count = all.rows_of(supernode);
    result.height = result.row_count * all.shape.size;
  }
  if (all.u_column_start != nullptr) result.u_values = all.u_values + (all.u_column_start[first - 1] - 1) * area;
  result.pivots = all.pivots + scalar;
  if (all.column_pivots != nullptr) result.column_pivots = all.column_pivots + scalar;
  return result;
}

// For those who look at all panels and want no more of them.
struct panel_size {
  position height, width;
  position below() const { return height - width; }
};
template <class T, class I>
panel_size size_of_panel(const factor<T, I>& all, I supernode) {
  if (all.shape.scalar()) return {all.rows_of(supernode), all.first_column[supernode] - all.first_column[supernode - 1]};
  const panel<T, I> p = panel_of(all, supernode);
  return {p.height, p.width};
}

// do_(T, I) for each kind of factor. What many files do with factors is compiled once, in instances.cpp.
#define NUQ_EACH_FACTOR(do_)                                                                              \
  do_(float, std::int32_t) do_(double, std::int32_t) do_(cfloat, std::int32_t) do_(cdouble, std::int32_t) \
      do_(float, std::int64_t) do_(double, std::int64_t) do_(cfloat, std::int64_t) do_(cdouble, std::int64_t)

}  // namespace nuq::solver
