// Sweeps along x of a grid with uneven steps, in single precision, one for each line of a plane. The recurrences run in double
// precision.

#include "poisson/steps.hpp"

namespace nuq::poisson {
namespace {

// Rows -l u(x-1) + (c + l + r) u(x) - r u(x+1) = f(x), from the reciprocal steps h on both sides of x. A Neumann end is half a
// row: (h² + c/2) u - h² u(neighbour) = f.
struct weights {
  double left, right;
  weights(float before, float after) {
    // Reciprocal steps 1 and 3 give both = 2 * 1 * 3 / 4 = 1.5, so left = 1.5 and right = 4.5.
    // Equal steps give h² on both sides. This factor is rounded to single precision before the
    // products are taken in double.
    const float both = 2 * before * after / (before + after);
    left = static_cast<double>(before) * both;
    right = static_cast<double>(after) * both;
  }
};

// One line along x, solved in place: `values` holds the right-hand side and then the result. The
// last two fields matter to solve_periodic alone.
struct uneven_line {
  float* values;
  const float* h;
  index_t nx, outward;
  double c;
  float sign;  // of the result
  bool is_free;
  double end_value;  // what a periodic line with a bad closing pivot gets
};

// The product is rounded to single precision before it is widened.
double square(float h) { return h * h; }

// Elimination upward leaves u(x) = a[x] u(x+1) + b[x], and the way back down fills in the values.
// A zero pivot makes the result false, but the line is still finished.
template <ends pair>
bool solve_open(const uneven_line& line, float* a, float* b) {
  const index_t e = pair == ends::nn ? 0 : line.outward, top = line.nx;
  // Neumann ends have half rows of their own outside this range. Between Dirichlet ends the rows
  // are 1 to nx - 1, or 0 to nx when the ends are moved outward.
  const index_t first = starts_with_neumann(pair) ? 1 : 1 - e, last = ends_with_neumann(pair) ? top - 1 : top + e - 1;
  const index_t shift = pair == ends::dd || pair == ends::dn ? e : 0;  // the interval below row 0 comes first then
  bool is_sound = true;
  double a0 = 0, b0 = 0;
  // The recurrence goes on with the doubles; the arrays keep rounded copies for the way back.
  // After a zero pivot both become 1, which avoids the division.
  const auto keep = [&](index_t x, double pivot, double next, double right) {
    is_sound &= pivot != 0;
    a0 = pivot == 0 ? 1 : next / pivot;
    b0 = pivot == 0 ? 1 : right / pivot;
    a[x] = static_cast<float>(a0);
    b[x] = static_cast<float>(b0);
  };
  if (starts_with_neumann(pair)) keep(0, square(line.h[0]) + 0.5 * line.c, square(line.h[0]), line.values[0]);
  for (index_t x = first; x <= last; ++x) {
    const weights w(line.h[x - 1 + shift], line.h[x + shift]);
    // Putting u(x-1) = a0 u(x) + b0 into the row gives this pivot. With unit steps, c = 0 and a
    // Dirichlet start, the pivots are 2, then 2 - 1/2 = 1.5, so a is 1/2, then 2/3.
    keep(x, line.c + w.left + w.right - w.left * a0, w.right, w.left * b0 + line.values[x]);
  }
  double u = 0;
  if (ends_with_neumann(pair)) {
    float& end = line.values[top];
    const double h2 = square(line.h[top - 1 + shift]), pivot = h2 + 0.5 * line.c - h2 * a0, right = end + h2 * b0;
    // With c = 0 and Neumann ends on both sides a0 stays at 1, up to rounding, and this pivot
    // vanishes. If the right side is zero too, u = 0 is a solution and counts as sound; otherwise
    // there is none.
    if (pivot != 0) {
      u = right / pivot;
    } else if (right != 0) {
      is_sound = false;
      // The sign is applied twice, here and below, and so cancels.
      if (pair == ends::dn) u = line.sign * end;  // which stays as it is
    }
    end = static_cast<float>(line.sign * u);
  }
  // u carries on without the sign, which goes into the stored values alone.
  for (index_t x = last; x >= (starts_with_neumann(pair) ? 0 : first); --x) {
    u = a[x] * u + b[x];
    line.values[x] = static_cast<float>(line.sign * u);
  }
  return is_sound;
}

// The cyclic system is an open one and a correction of rank one: v solves it for f, w for the correction's vector.
bool solve_periodic(const uneven_line& line, float* v, float* w, float* a) {
  // Unknowns are points 0 to n - 1. Row 0 has row `last` as its left neighbour, across the
  // interval h[last].
  const index_t n = line.nx + line.outward, last = n - 1;
  const float* const h = line.h;
  const weights start(h[last], h[0]), end(h[last - 1], h[last]);
  const double first_pivot = line.c + start.left + start.right;
  bool is_sound = first_pivot != 0;
  // Row 0 gets twice its pivot d in the open system, and the correction's vector starts with -d,
  // hence w0 = -d / 2d = -0.5. Unlike in solve_open, a0 has a minus sign, so the way back
  // subtracts.
  double a0 = is_sound ? -start.right / (2 * first_pivot) : 1, v0 = is_sound ? line.values[0] / (2 * first_pivot) : 1;
  double w0 = is_sound ? -0.5 : 0;
  const auto keep = [&](index_t x) {
    a[x] = static_cast<float>(a0);
    v[x] = static_cast<float>(v0);
    w[x] = static_cast<float>(w0);
  };
  keep(0);
  for (index_t x = 1; x < last; ++x) {
    const weights side(h[x - 1], h[x]);
    const double pivot = line.c + side.right + side.left + a0 * side.left;
    is_sound &= pivot != 0;
    a0 = pivot == 0 ? 1 : -side.right / pivot;
    v0 = pivot == 0 ? 1 : (line.values[x] + v0 * side.left) / pivot;
    w0 = pivot == 0 ? 1 : w0 * side.left / pivot;
    keep(x);
  }
  const double corner = first_pivot == 0 ? 0 : start.left / first_pivot;
  // The term with `corner` makes up for what the rank-one correction takes from the last diagonal
  // element.
  const double pivot = line.c + end.right + corner * end.right + end.left + a0 * end.left;
  is_sound &= pivot != 0;
  v[last] = static_cast<float>(pivot == 0 ? 1 : (line.values[last] + v0 * end.left) / pivot);
  w[last] = static_cast<float>(pivot == 0 ? 1 : (w0 * end.left - end.right) / pivot);
  for (index_t x = last - 1; x >= 0; --x) {
    v[x] -= a[x] * v[x + 1];
    w[x] -= a[x] * w[x + 1];
  }
  const double closing = w[last] * corner + 1 + w[0];
  double z = 0;
  // In a singular system `closing` is zero but for rounding, so the bound grows with n: for n =
  // 100 it is about 4.8e-5. Then z stays 0 and v is the result.
  const bool is_free = line.is_free && std::abs(closing) <= 4 * static_cast<double>(n) * std::numeric_limits<float>::epsilon();
  if (!is_free && closing != 0) {
    z = (v[0] + v[last] * corner) / closing;
  } else if (!is_free) {
    z = line.end_value;
    is_sound = false;
  }
  for (index_t x = 0; x < n; ++x) line.values[x] = static_cast<float>(line.sign * (v[x] - w[x] * z));
  // Without an outward end, point nx repeats point 0 and isn't an unknown.
  if (line.outward == 0) line.values[line.nx] = line.values[0];
  return is_sound;
}

template <ends pair>
index_t sweep(index_t first, index_t last, const pdepl_parallel_block& b) {
  if (first > last) return 0;
  const index_t e = pair == ends::nn ? 0 : b.end_ext;
  // The periodic solver reads h[last - 1], and a Neumann end at the top reads the interval below
  // it, so shorter lines would reach before the array.
  const bool is_long_enough = pair == ends::pp ? b.nx + e >= 2 : b.nx >= (ends_with_neumann(pair) ? 1 : 0);
  if (!is_long_enough || (e != 0 && e != 1)) return -1;
  // `shift` is a place in reals_32, the other two are places in integers. integers[steps] is
  // itself an offset into reals_32, where the reciprocal steps begin.
  constexpr int shift = 3, steps = 120, negates = 3;  // where the parameters stand
  const auto array = [&](int k) { return static_cast<float*>(b.scratch[k].at); };
  bool is_sound = true;
  for (index_t iz = first; iz <= last; ++iz) {
    for (index_t iy = 0; iy <= b.ny; ++iy) {
      // x is the swept axis here, so x_modes_32 is indexed by z.
      const float modes = b.y_modes_32[iy] + b.x_modes_32[iz];
      const uneven_line line{b.values_32 + (b.nx + 1) * (iy + (b.ny + 1) * iz),
                             b.reals_32 + b.integers[steps],
                             b.nx,
                             e,
                             static_cast<double>(modes) + b.reals_32[shift],
                             b.integers[negates] != 0 ? -1.0f : 1.0f,
                             b.is_singular == 1 && iy == 0 && iz == 0,
                             modes};
      // The buffers are used again for each line, and nothing in them outlasts it.
      if constexpr (pair == ends::pp)
        is_sound &= solve_periodic(line, array(2), array(3), array(4));
      else
        is_sound &= solve_open<pair>(line, array(0), array(0) + b.nx + 1);
    }
  }
  return is_sound ? 0 : -1;
}

template <ends pair>
index_t start(const pdepl_parallel_block* b, pdepl_worker_fn* worker) {
  const index_t row = sizeof(float);
  // An open line has a and b one after the other in buffer 0: for nx = 9 that is 2 * 4 * 10 = 80
  // bytes, with b from element 10 on. The numbers must match those that sweep uses.
  const buffers needed = pair == ends::pp ? buffers{2, 3, row * (b->nx + 2)} : buffers{0, 1, 2 * row * (b->nx + 1)};
  return run_step(b, worker, b->nz + 1, needed);
}

}  // namespace
}  // namespace nuq::poisson

#define NUQ_UNEVEN(pair)                                                                     \
  NUQ_POISSON_STEP(s_lu_nonuniform_3d_##pair, nuq::poisson::sweep<nuq::poisson::ends::pair>, \
                   nuq::poisson::start<nuq::poisson::ends::pair>)
NUQ_UNEVEN(dd)
NUQ_UNEVEN(dn)
NUQ_UNEVEN(nd)
NUQ_UNEVEN(nn)
NUQ_UNEVEN(pp)
