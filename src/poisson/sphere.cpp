// Sweeps from pole to pole of a spherical grid, one system for each mode of longitude.

#include "poisson/steps.hpp"

namespace nuq::poisson {
namespace {

// The rows' weights w, and halfway between two rows their mean m. A mode c has the rows
//   w(k) [-m(k-½) u(k-1) + (m(k-½) + m(k+½) + q w(k)) u(k) - m(k+½) u(k+1)] + c u(k) = w(k) f(k),   u = 0 at the ends.
template <class R>
struct sphere {
  const R* w;
  R q;
  index_t rows;
  explicit sphere(const pdepl_parallel_block& b)
      : w(b.twin<R>(b.weights, b.weights_32)),
        q(sizeof(R) == sizeof(double) ? static_cast<R>(b.coefficient) : b.coefficient_32),
        rows(b.ny) {}
  R between(index_t k) const { return (w[k] + w[k + 1]) * R(0.5); }
};

template <class R>
bool solve_mode(const sphere<R>& s, R c, R* values, index_t stride, R* a, R* b) {
  bool is_sound = true;
  R a0 = 0, b0 = 0;
  for (index_t k = 1; k < s.rows; ++k) {
    const R before = s.between(k - 1), after = s.between(k), w = s.w[k];
    const R pivot = static_cast<R>(static_cast<double>(w) * ((1.0 - a0) * before + (s.q * w + after)) + c);
    const R t = pivot == 0 ? R(1) : w / pivot;
    is_sound &= pivot != 0;
    a[k] = a0 = after * t;
    b[k] = b0 = (b0 * before + values[k * stride]) * t;
  }
  R u = 0;
  for (index_t k = s.rows - 1; k >= 1; --k) values[k * stride] = u = a[k] * u + b[k];
  return is_sound;
}

// The mean over the longitudes has its poles as unknowns, with rows of their own. It stands in two columns.
template <class R>
bool solve_mean(const sphere<R>& s, R* values, index_t stride, R* a, R* b) {
  const index_t top = s.rows;
  bool is_sound = 4 + s.q != 0;
  const double first = is_sound ? 1 / (4.0 + s.q) : 1;
  R a0 = a[0] = static_cast<R>(4 * first), b0 = b[0] = static_cast<R>(values[0] * first);
  for (index_t k = 1; k < top; ++k) {
    const R before = s.between(k - 1), after = s.between(k);
    const double pivot = (1.0 - a0) * before + (s.w[k] * s.q + after);
    is_sound &= pivot != 0;
    const R t = static_cast<R>(pivot == 0 ? 1 : 1 / pivot);
    a[k] = a0 = after * t;
    b[k] = b0 = (b0 * before + values[k * stride]) * t;
  }
  const double last = (1 + s.q * 0.25) - a0;
  is_sound &= last != 0;
  R u = static_cast<R>(last == 0 ? 0 : (values[top * stride] * 0.25 + b0) / last);
  values[top * stride] = u;
  for (index_t k = top - 1; k >= 0; --k) values[k * stride] = u = a[k] * u + b[k];
  return is_sound;
}

template <class R, bool has_poles>
index_t sweep(index_t first, index_t last, const pdepl_parallel_block& block) {
  if (first > last) return 0;
  if (has_poles && block.ny < 1) return -1;
  const sphere<R> s(block);
  const index_t stride = block.nx + 1;
  const R* const modes = block.twin<R>(block.modes, block.modes_32);
  R *const values = block.grid<R>(), *const a = static_cast<R*>(block.scratch[0].at), *const b = a + block.ny + 1;
  bool is_sound = true;
  for (index_t i = first; i <= last; ++i) {
    if (has_poles && i == 0) {
      is_sound &= solve_mean(s, values, stride, a, b);
      is_sound &= solve_mean(s, values + block.nx, stride, a, b);
    } else {
      is_sound &= solve_mode(s, modes[i], values + i, stride, a, b);
    }
  }
  return is_sound ? 0 : -1;
}

template <class R, bool has_poles>
index_t start(const pdepl_parallel_block* b, pdepl_worker_fn* worker) {
  return run_step(b, worker, b->nx + (has_poles ? 0 : 1), buffers{0, 1, 2 * (b->ny + 1) * static_cast<index_t>(sizeof(R))});
}

}  // namespace
}  // namespace nuq::poisson

#define NUQ_SPHERE(p, R)                                                                               \
  NUQ_POISSON_STEP(p##_lu_sph_2d_dd, (nuq::poisson::sweep<R, false>), (nuq::poisson::start<R, false>)) \
  NUQ_POISSON_STEP(p##_lu_sph_2d_pp, (nuq::poisson::sweep<R, true>), (nuq::poisson::start<R, true>))
NUQ_SPHERE(s, float)
NUQ_SPHERE(d, double)
