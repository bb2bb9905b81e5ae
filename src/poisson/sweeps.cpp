// Sweeps across the modes of a Cartesian grid: every mode has a tridiagonal system along the last axis.

#include "poisson/steps.hpp"

namespace nuq::poisson {

// One function for each kind of ends, since templates can't be compiled for several kinds of processor.
template <ends pair>
using ends_constant = std::integral_constant<ends, pair>;
// The first argument carries no data; its type picks the overload, so the sweeps choose a solver
// at compile time. An open system keeps its recurrence in buffer 0 alone.
#define NUQ_SOLVE_OPEN(R, pair)                                                                                           \
  NUQ_PROCESSOR_CLONES bool solve(ends_constant<ends::pair>, const line_group<R>& g, const pdepl_parallel_block& block) { \
    R* const a = static_cast<R*>(block.scratch[0].at);                                                                    \
    return with_lines(g.lines,                                                                                            \
                      [&](auto lines) __attribute__((always_inline)) { return solve_open<ends::pair>(g, a, lines); });    \
  }
// Periodic systems work in buffers 2, 3 and 4 instead of 0. These numbers have to agree with what
// sweep_buffers asks for, since a thread gets memory just for buffers with a size.
#define NUQ_SOLVES(R)                                                                                                   \
  NUQ_SOLVE_OPEN(R, dd)                                                                                                 \
  NUQ_SOLVE_OPEN(R, dn)                                                                                                 \
  NUQ_SOLVE_OPEN(R, nd)                                                                                                 \
  NUQ_SOLVE_OPEN(R, nn)                                                                                                 \
  NUQ_PROCESSOR_CLONES bool solve(ends_constant<ends::pp>, const line_group<R>& g, const pdepl_parallel_block& block) { \
    const auto array = [&](int k) { return static_cast<R*>(block.scratch[k].at); };                                     \
    return with_lines(g.lines, [&](auto lines) __attribute__((always_inline)) {                                         \
      return solve_periodic(g, array(2), array(3), array(4), lines);                                                    \
    });                                                                                                                 \
  }
NUQ_SOLVES(float)
NUQ_SOLVES(double)

namespace {

// As many neighbouring lines as the thread's buffers have room for; 0 when not even one fits.
template <class R>
index_t lines_at_once(const pdepl_parallel_block& block, ends pair, index_t rows) {
  // The size covers most_lines lines, so the quotient is the share of one.
  const buffers own = sweep_buffers<R>(pair, rows);
  // The cap also keeps sweep_3d inside its array `diagonal`, which has most_lines elements.
  return std::min(block.lines_in(own.first, own.bytes / most_lines), most_lines);
}

constexpr bool is_valid(ends pair, index_t rows, index_t outward) {
  return rows >= least_rows(pair) && (outward == 0 || outward == 1);
}

// Solves the systems of x modes first to last, both included, along y. An empty range succeeds
// before anything is checked.
template <class R, ends pair>
index_t sweep_2d(index_t first, index_t last, const pdepl_parallel_block& b) {
  if (first > last) return 0;
  const index_t most = lines_at_once<R>(b, pair, b.ny);
  if (!is_valid(pair, b.ny, 0) || most < 1) return -1;
  const R* const modes = b.twin<R>(b.modes, b.modes_32);
  bool is_sound = true;
  // With most = 16, first = 0 and last = 36 the groups start at 0, 16 and 32 and have 16, 16 and 5
  // lines.
  for (index_t i = first; i <= last; i += most) {
    const index_t lines = std::min(most, last + 1 - i);
    // Lines of a group are neighbours in x, and a row of the system is nx + 1 elements from the
    // next. Just the group that starts at mode 0 can be marked singular.
    is_sound &= solve(
        ends_constant<pair>(),
        line_group<R>{b.grid<R>() + i, b.nx + 1, lines, b.ny, 0, modes + i, b.is_singular == 1 && i == 0, pair == ends::dn}, b);
  }
  // A line that fails doesn't stop the others: all are solved before the failure is reported.
  return is_sound ? 0 : -1;
}

// Here first and last count rows of y modes, and each row brings nx + 1 systems along z.
template <class R, ends pair>
index_t sweep_3d(index_t first, index_t last, const pdepl_parallel_block& b) {
  if (first > last) return 0;
  const index_t most = lines_at_once<R>(b, pair, b.nz);
  const bool moves = sizeof(R) == sizeof(float) && pair != ends::nn && pair != ends::pp;  // only these solvers ask for it
  // For the other solvers end_ext is ignored, whatever it holds, so it can't make the check below
  // fail.
  const index_t outward = moves ? b.end_ext : 0;
  if (!is_valid(pair, b.nz, outward) || most < 1) return -1;
  const R *const x_modes = b.twin<R>(b.x_modes, b.x_modes_32), *const y_modes = b.twin<R>(b.y_modes, b.y_modes_32);
  // With nx = 4 and ny = 3 a row has 5 elements and a plane 20: the line ix = 2, iy = 1 has its
  // points at 7, 27, 47 and so on.
  const index_t row = b.nx + 1, plane = row * (b.ny + 1);
  bool is_sound = true;
  for (index_t iy = first; iy <= last; ++iy) {
    for (index_t ix = 0; ix <= b.nx; ix += most) {
      const index_t lines = std::min(most, b.nx + 1 - ix);
      R diagonal[most_lines];
      // The two modes of a line add up to one term, made anew for each group.
      for (index_t l = 0; l < lines; ++l) diagonal[l] = x_modes[ix + l] + y_modes[iy];
      // Periodic ends mark the first group of every iy, the others just that of iy = 0.
      const bool is_free = b.is_singular == 1 && ix == 0 && (iy == 0 || pair == ends::pp);
      is_sound &= solve(ends_constant<pair>(),
                        line_group<R>{b.grid<R>() + ix + iy * row, plane, lines, b.nz, outward, diagonal, is_free, true}, b);
    }
  }
  return is_sound ? 0 : -1;
}

template <class R, ends pair>
index_t start_2d(const pdepl_parallel_block* b, pdepl_worker_fn* worker) {
  return run_step(b, worker, b->nx + 1, sweep_buffers<R>(pair, b->ny));
}
// The loop deals out values of iy, so a part is never less than a whole row of x modes. The
// buffers follow nz, the length of the systems.
template <class R, ends pair>
index_t start_3d(const pdepl_parallel_block* b, pdepl_worker_fn* worker) {
  return run_step(b, worker, b->ny + 1, sweep_buffers<R>(pair, b->nz));
}

}  // namespace
}  // namespace nuq::poisson

// The parentheses keep the commas between template arguments from splitting the macro's own
// arguments.
#define NUQ_SWEEP(p, R, pair)                                                               \
  NUQ_POISSON_STEP(p##_lu_2d_##pair, (nuq::poisson::sweep_2d<R, nuq::poisson::ends::pair>), \
                   (nuq::poisson::start_2d<R, nuq::poisson::ends::pair>))                   \
  NUQ_POISSON_STEP(p##_lu_3d_##pair, (nuq::poisson::sweep_3d<R, nuq::poisson::ends::pair>), \
                   (nuq::poisson::start_3d<R, nuq::poisson::ends::pair>))
#define NUQ_SWEEPS(p, R) NUQ_SWEEP(p, R, dd) NUQ_SWEEP(p, R, dn) NUQ_SWEEP(p, R, nd) NUQ_SWEEP(p, R, nn) NUQ_SWEEP(p, R, pp)
NUQ_SWEEPS(s, float)
NUQ_SWEEPS(d, double)
