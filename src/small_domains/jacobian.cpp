// The derivatives of a user's function by central differences, a column for each variable.

#include <nuq/jacobian.h>
#include <nuq/service.h>

#include <cmath>

#include "blas/split.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// The point moves by eps times the variable, or by eps itself near zero. Single precision rounds once, from double.
template <class R>
struct difference {
  // With a negative x, forward lies below backward and the step is negative too: x = -10 and eps =
  // 0.001 give -10.01, -9.99 and -0.02, so the quotient keeps its sign.
  R forward, backward, step;
  difference(R x, R eps) {
    // For x = 0 and eps = 0.001 the points are 0.001 and -0.001 and the step is 0.002. A move
    // relative to x would be zero here, and the division by the step would fail.
    if (eps >= std::abs(x)) {
      forward = x + eps, backward = x - eps, step = 2 * eps;
    } else {
      const double wide = x, wide_eps = eps;
      forward = static_cast<R>(wide * (1 + wide_eps));
      backward = static_cast<R>(wide * (1 - wide_eps));
      step = static_cast<R>(wide * (2 * wide_eps));
    }
  }
};

// evaluate(m, n, x, f) calls the user's function.
template <class R, class Evaluate>
int jacobian(const Evaluate& evaluate, const index_t* n, const index_t* m, R* jac, const R* x, const R* eps) {
  // The pointers are tested before they are read. Written as !(*eps > 0), the last test also turns
  // away a NaN.
  if (!n || !m || !jac || !x || !eps || *n <= 0 || *m <= 0 || !(*eps > 0)) return NUQ_JACOBIAN_INVALID;
  // A column is the smallest share of work, so threads beyond the number of variables would have
  // nothing to do.
  const int threads = static_cast<int>(std::min<index_t>(nuq_serv_get_max_threads(), *n));
  const index_t values = *m, variables = *n;
  index_t each, all;
  // Each thread needs two vectors of values and one point: 3 values and 2 variables make 8
  // elements, 16 for two threads. A product that overflows is reported as lack of memory; wrapped
  // round, it would give a buffer that is too small.
  if (__builtin_mul_overflow(values, 2, &each) || __builtin_add_overflow(each, variables, &each) ||
      __builtin_mul_overflow(each, threads, &all)) {
    return NUQ_JACOBIAN_NO_MEMORY;
  }
  const work_array<R> work = make_work<R>(all);
  if (!work) return NUQ_JACOBIAN_NO_MEMORY;
  run_team(threads, [&](int rank, int size) {
    R *const after = work.get() + rank * each, *const before = after + values, *const point = before + values;
    // Each thread moves variables in its own copy, so x itself stays as it is. The user's function
    // may still run on several threads at once.
    std::copy_n(x, variables, point);
    const range own = split::balanced(variables, size, rank);
    for (index_t j = own.start; j < own.end(); ++j) {
      const difference<R> d(x[j], *eps);
      // Set anew for each column, so a function that writes to them can't change the loop bounds
      // or the next column.
      index_t own_m = values, own_n = variables;  // the user's function gets addresses
      point[j] = d.forward;
      evaluate(&own_m, &own_n, point, after);
      point[j] = d.backward;
      evaluate(&own_m, &own_n, point, before);
      // Taken from x again instead of undoing the move, so no rounding error is carried into the
      // next columns.
      point[j] = x[j];
      const R factor = 1 / d.step;
      // The result is stored column by column. Threads own different columns, so their writes
      // never meet.
      for (index_t i = 0; i < values; ++i) jac[i + j * values] = factor * (after[i] - before[i]);
    }
  });
  return NUQ_JACOBIAN_DONE;
}

}  // namespace
}  // namespace nuq

// Callers pass n (variables) before m (values), but the user's function receives m first. The form
// with a context hands it on unchanged and refuses a null one.
#define NUQ_JACOBIAN(p, R)                                                                                                    \
  int nuq_trs_##p##jacobi(void (*function)(int64_t*, int64_t*, R*, R*), const int64_t* n, const int64_t* m, R* derivatives,   \
                          const R* x, const R* eps) {                                                                         \
    if (!function) return NUQ_JACOBIAN_INVALID;                                                                               \
    return nuq::jacobian<R>(function, n, m, derivatives, x, eps);                                                             \
  }                                                                                                                           \
  int nuq_trs_##p##jacobix(void (*function)(int64_t*, int64_t*, R*, R*, void*), const int64_t* n, const int64_t* m,           \
                           R* derivatives, const R* x, const R* eps, void* context) {                                         \
    if (!function || !context) return NUQ_JACOBIAN_INVALID;                                                                   \
    return nuq::jacobian<R>([=](int64_t* m, int64_t* n, R* x, R* f) { function(m, n, x, f, context); }, n, m, derivatives, x, \
                            eps);                                                                                             \
  }
NUQ_JACOBIAN(s, float)
NUQ_JACOBIAN(d, double)
