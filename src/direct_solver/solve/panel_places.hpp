/*
 * Turns a factor's tables, which count from 1, into pointers and places from 0, for a panel number
 * s that itself counts from 1.
 */
#pragma once

#include "platform/core/solver/supernode/panel.hpp"

namespace nuq::solver {

// Where the panels of a factor without blocks stand. Places count from 0.
template <class T, class I>
struct panel_places {
  const factor<T, I>& all;

  position first_of(I s) const { return all.first_column[s - 1] - 1; }
  position width_of(I s) const { return all.first_column[s] - all.first_column[s - 1]; }
  // Takes the panel's first place, not its number. The length of that column is also the distance
  // between the panel's columns.
  position height_at(position first) const { return all.column_start[first + 1] - all.column_start[first]; }
  const T* values_at(position first) const { return all.values + all.column_start[first] - 1; }
  const T* u_values_at(position first) const { return all.u_values + all.u_column_start[first] - 1; }
  const I* rows_of(I s) const { return all.rows + all.row_start[s - 1] - 1; }
};

}  // namespace nuq::solver
