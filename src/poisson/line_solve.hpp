#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/kernels/blas/processor_clones.hpp"
#include "poisson/block.hpp"

// Tridiagonal systems of neighbouring lines: -u(k-1) + d u(k) - u(k+1) = f(k), with a d for each line. Row by row, all lines at
// once: their elements follow each other, and no line waits for its own division.
namespace nuq::poisson {

// The boundary conditions at both ends: Dirichlet (the end value is 0 and no unknown), Neumann (a half row), or periodic.
enum class ends { dd, dn, nd, nn, pp };
constexpr bool starts_with_neumann(ends pair) { return pair == ends::nd || pair == ends::nn; }
constexpr bool ends_with_neumann(ends pair) { return pair == ends::dn || pair == ends::nn; }

template <class R>
struct line_group {
  R* values;       // row 0 of the first line; lines follow each other
  index_t stride;  // from row to row
  index_t lines;
  index_t rows;     // intervals
  index_t outward;  // rows by which Dirichlet ends move outward: 0 or 1
  const R* diagonal;
  bool first_is_free;  // the first line's solution has a free constant: 0 is its last value
  bool may_be_free;    // so has any line that ends with a pivot and a right-hand side of 0
};

// How many lines go side by side. An array of the work area has a value for each row and line.
inline constexpr index_t most_lines = 16;

// solve(lines): of a full group the compiler knows the number, and keeps the last row in registers.
template <class Solve>
NUQ_INLINE_IN_CLONES bool with_lines(index_t lines, const Solve& solve) {
  return lines == most_lines ? solve(std::integral_constant<index_t, most_lines>()) : solve(lines);
}

// Open lines; a has rows + 1 rows. Returns whether every pivot was usable; a bad one is replaced, which spoils its own line
// only.
template <ends pair, class R, class Lines>
NUQ_INLINE_IN_CLONES bool solve_open(const line_group<R>& g, R* a, Lines n) {
#pragma clang fp contract(off)  // a pivot of 0 is one on every processor
  const index_t top = g.rows;
  const index_t first = starts_with_neumann(pair) ? 0 : 1 - g.outward;
  const index_t last = ends_with_neumann(pair) ? top - 1 : top - 1 + g.outward;  // of the rows that are eliminated
  bool is_sound = true;

  R a0[most_lines] = {}, b0[most_lines] = {};  // of the row before
  for (index_t k = first; k <= last; ++k) {
    R* const f = g.values + k * g.stride;
    const R factor = starts_with_neumann(pair) && k == 0 ? R(2) : R(1);
    bool is_bad = false;
#pragma omp simd reduction(| : is_bad)
    for (index_t l = 0; l < n; ++l) {
      const R pivot = g.diagonal[l] - a0[l];
      is_bad |= pivot == 0;
      a0[l] = pivot == 0 ? R(1) : factor / pivot;
      f[l] = b0[l] = (b0[l] + f[l]) * a0[l];
      a[k * n + l] = a0[l];
    }
    is_sound &= !is_bad;
  }

  R u[most_lines] = {};
  if (ends_with_neumann(pair)) {
    R* const f = g.values + top * g.stride;
    for (index_t l = 0; l < n; ++l) {
      const double half = static_cast<double>(g.diagonal[l]) * 0.5;
      const R right = b0[l] + f[l];
      if (a0[l] != half) {
        u[l] = static_cast<R>(right / (half - a0[l]));
      } else if ((g.may_be_free && right == 0) || (pair == ends::nn && g.first_is_free && l == 0)) {
        u[l] = 0;
      } else {
        u[l] = g.diagonal[l];
        is_sound = false;
      }
      f[l] = u[l];
    }
  }
  for (index_t k = last; k >= first; --k) {
    R* const row = g.values + k * g.stride;
#pragma omp simd
    for (index_t l = 0; l < n; ++l) row[l] = u[l] = a[k * n + l] * u[l] + row[l];
  }
  return is_sound;
}

// Periodic lines: rows 0 to rows - 1 are unknown, and the last one repeats the first. Every unknown is followed as b + p z,
// where z is the last one. a, b and p have as many rows as unknowns.
template <class R, class Lines>
NUQ_INLINE_IN_CLONES bool solve_periodic(const line_group<R>& g, R* a, R* b, R* p, Lines n) {
#pragma clang fp contract(off)
  const index_t last = g.rows - 1;
  bool is_sound = true;
  R a0[most_lines] = {}, b0[most_lines] = {}, p0[most_lines];
  std::fill_n(p0, most_lines, R(1));
  for (index_t k = 0; k <= last; ++k) {
    const R* const f = g.values + k * g.stride;
    bool is_bad = false;
#pragma omp simd reduction(| : is_bad)
    for (index_t l = 0; l < n; ++l) {
      const R pivot = g.diagonal[l] - a0[l];
      is_bad |= pivot == 0;
      a0[l] = pivot == 0 ? R(1) : 1 / pivot;
      p0[l] *= a0[l];
      b0[l] = (b0[l] + f[l]) * a0[l];
      a[k * n + l] = a0[l];
      b[k * n + l] = b0[l];
      p[k * n + l] = p0[l];
    }
    is_sound &= !is_bad;
  }
  for (index_t l = 0; l < n; ++l) p[(last - 1) * n + l] += a[(last - 1) * n + l];
  for (index_t k = last - 2; k >= 0; --k) {
#pragma omp simd
    for (index_t i = k * n; i < (k + 1) * n; ++i) {
      b[i] += a[i] * b[i + n];
      p[i] += a[i] * p[i + n];
    }
  }
  R z[most_lines];
  for (index_t l = 0; l < n; ++l) {
    const R product = a0[l] * p[l];
    const R closing = static_cast<R>(1.0 - p0[l] - product);
    // The closing pivot of a line with a free constant is 0 but for rounding.
    const bool is_free =
        g.first_is_free && l == 0 && std::abs(closing) <= 4 * static_cast<R>(g.rows) * std::numeric_limits<R>::epsilon();
    z[l] = is_free || closing == 0 ? R(0) : (a0[l] * b[l] + b0[l]) / closing;
    is_sound &= is_free || closing != 0;
  }
  for (index_t k = 0; k < last; ++k) {
    R* const u = g.values + k * g.stride;
#pragma omp simd
    for (index_t l = 0; l < n; ++l) u[l] = z[l] * p[k * n + l] + b[k * n + l];
  }
  std::copy_n(z, n, g.values + last * g.stride);
  std::copy_n(g.values, n, g.values + g.rows * g.stride);
  return is_sound;
}

// The fewest intervals between the ends.
constexpr index_t least_rows(ends pair) { return pair == ends::dn || pair == ends::pp ? 2 : pair == ends::nn ? 1 : 0; }

}  // namespace nuq::poisson
