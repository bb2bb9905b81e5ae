/* Solves -laplace(u) + q u = f on a rectangle or a box:
 *
 *   nuq_poisson_handle solver;
 *   const int64_t intervals[] = {512, 256};
 *   const double lengths[] = {2.0, 1.0};
 *   nuq_poisson_create(&solver, 2, intervals, lengths, "DNPP", 0.0);     // x: value and slope given, y: periodic
 *   nuq_poisson_d_solve(solver, grid, NULL);
 *   nuq_poisson_free(&solver);
 *
 * The grid has intervals + 1 points along each axis, x fastest. On entry it holds f, and at Dirichlet ends u itself; on return
 * u. The equations are those of the usual differences of second order, which the solution fulfils up to rounding. */
#ifndef NUQ_POISSON_H
#define NUQ_POISSON_H

#include <nuq/export.h>

#include <stdint.h>

typedef struct nuq_poisson_solver* nuq_poisson_handle;

enum {
  NUQ_POISSON_DONE = 0,
  NUQ_POISSON_NO_MEMORY = 1,
  NUQ_POISSON_WRONG_ARGUMENT = 2,
  /* -q is an eigenvalue of the grid: not every f has a solution, and none has only one. */
  NUQ_POISSON_NO_SOLUTION = 3
};

NUQ_FUNCTIONS_BEGIN

/* `sides` has two letters for each axis, at its begin and at its end: D (u is given), N (its slope is given) or, for both ends,
 * P (periodic: an even number of intervals, and the last point repeats the first). At least two intervals an axis. If q is 0
 * and no side has a D, f must fit the slopes, and u is found up to a constant. Nobody checks that: where f doesn't fit, such as
 * 1 without slopes, the status is 0 too, and the equations stay unfulfilled by the difference: those at the end of the last
 * axis, or all of them by the mean of f on some small grids that are periodic along all axes. */
int nuq_poisson_create(nuq_poisson_handle* handle, int dimensions, const int64_t* intervals, const double* lengths,
                       const char* sides, double q);
/* `slopes` has an array for each end that `sides` names, or null where the outward slope is 0 or the end has none; all of
 * `slopes` may be null. An array holds the points of that end, in the order of the grid. A handle may be used by several
 * threads at once. */
int nuq_poisson_d_solve(nuq_poisson_handle handle, double* grid, const double* const* slopes);
int nuq_poisson_s_solve(nuq_poisson_handle handle, float* grid, const float* const* slopes);
void nuq_poisson_free(nuq_poisson_handle* handle);

NUQ_FUNCTIONS_END

#endif
