#pragma once

#include "poisson/line_solve.hpp"

// The solver's own sweeps: -u(k-1) + (2 + excess) u(k) - u(k+1) = f(k) for neighbouring lines, with an excess >= 0 for each.
// They only add and multiply numbers of one sign, so that an excess far below the rounding of 2 keeps all its digits. Single
// grids are swept in double precision: the sums are as long as a line.
namespace nuq::poisson {

template <class R>
struct swept_lines {
  R* values;       // row 0 of the first line; lines follow each other
  index_t stride;  // from row to row
  index_t lines;   // at most most_lines
  index_t rows;    // intervals
  ends pair;
  const double* excess;
  const double* factors = nullptr;  // of open lines, if they are known: `find_all_factors`
};

// What a sweep needs. Values between its passes stand there too: the grid's rows are far apart, and others use their ends.
constexpr index_t sweep_bytes(ends pair, index_t lines, index_t rows) {
  return (pair == ends::pp ? 1 : 2) * lines * (rows + 1) * static_cast<index_t>(sizeof(double));
}

// What open lines' sums are multiplied by, for rows 0 to `rows`. Of small grids, most of a sweep's time is that of the
// divisions which lead to them, one after the other.
void find_all_factors(ends pair, index_t rows, index_t lines, const double* excess, double* factors);

void sweep(const swept_lines<float>& lines, double* room);
void sweep(const swept_lines<double>& lines, double* room);

}  // namespace nuq::poisson
