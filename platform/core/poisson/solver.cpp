// The Poisson solver that users call: transforms along all axes but the last turn the grid into tridiagonal systems along that
// one. The threading layer makes the steps.

#include <cstring>
#include <new>

#include "platform/core/memory_size.hpp"
#include "platform/core/poisson/grid_solve.hpp"
#include "platform/core/poisson/whole_periods.hpp"
#include "sparse_handle/held.hpp"

using nuq::poisson::ends;

struct nuq_poisson_solver : nuq::poisson::problem {
  nuq::poisson::whole_periods whole;
  // Made for the first grid of either precision: mostly the other one never comes.
  nuq::made_once<nuq::poisson::plans<float>> single_plans;
  nuq::made_once<nuq::poisson::plans<double>> double_plans;

  // Null when memory is short.
  template <class R>
  const nuq::poisson::plans<R>* plans_of() const {
    const auto& own = [this]() -> auto& {
      if constexpr (sizeof(R) == sizeof(float))
        return single_plans;
      else
        return double_plans;
    }();
    if (own) return own.get();
    // Plans that were not made completely are dropped and nothing is kept, so the next solve tries
    // again.
    auto made = nuq::make_record<nuq::poisson::plans<R>>(*this);
    return made && made->are_made() ? own.offer(std::move(made)) : nullptr;
  }
};

namespace {

// The place in the list becomes the value of ends, "DN" giving 1, so both must keep the same
// order. Just two letters are compared, as the next axis' pair may follow.
bool read_pair(const char* letters, ends& pair) {
  constexpr const char* pairs[] = {"DD", "DN", "ND", "NN", "PP"};
  for (int i = 0; i < 5; ++i) {
    if (std::strncmp(letters, pairs[i], 2) == 0) return pair = static_cast<ends>(i), true;
  }
  return false;
}

template <class R>
int solve(nuq_poisson_handle handle, R* grid, const R* const* slopes) {
  if (!handle || !grid) return NUQ_POISSON_WRONG_ARGUMENT;
  if (!handle->has_solution) return NUQ_POISSON_NO_SOLUTION;
  const auto* const transforms = handle->plans_of<R>();
  if (!transforms) return NUQ_POISSON_NO_MEMORY;
  // Every axis is periodic here, so there are no ends whose slopes would have to be passed on.
  if (handle->transforms_all()) return handle->whole.solve(transforms->together, grid);
  return nuq::poisson::grid_solve(*handle, *transforms, grid, slopes).run();
}

}  // namespace

extern "C" {

// Once *handle is cleared, each failure leaves it null: the solver is handed over after the last
// step that can fail, and until then its owner frees it.
int nuq_poisson_create(nuq_poisson_handle* handle, int dimensions, const int64_t* intervals, const double* lengths,
                       const char* sides, double q) try {
  if (!handle) return NUQ_POISSON_WRONG_ARGUMENT;
  *handle = nullptr;
  const bool is_complete = intervals && lengths && sides && (dimensions == 2 || dimensions == 3) && std::isfinite(q);
  if (!is_complete || std::strlen(sides) != static_cast<std::size_t>(2 * dimensions)) return NUQ_POISSON_WRONG_ARGUMENT;
  auto solver = std::make_unique<nuq_poisson_solver>();
  solver->dimensions = dimensions;
  solver->q = q;
  solver->is_singular = q == 0;
  // Doubles, as the product of the counts may exceed 64 bits. For 100 by 200 intervals, bytes
  // become 4 * 101 * 201 = 81204.
  double bytes = sizeof(float), longest = 0;  // of the grid, and of a transformed line with its modes and plan
  for (int a = 0; a < dimensions; ++a) {
    nuq::poisson::axis& own = solver->axes[a];
    // Written as a negation, the test of the length refuses NaN too.
    if (!read_pair(sides + 2 * a, own.pair) || intervals[a] < 2 || !(lengths[a] > 0)) return NUQ_POISSON_WRONG_ARGUMENT;
    // The highest frequency of a period is n / 2, which mode_at and half_row take as a whole
    // number.
    if (own.pair == ends::pp && intervals[a] % 2 != 0) return NUQ_POISSON_WRONG_ARGUMENT;
    own.intervals = intervals[a];
    own.h = lengths[a] / static_cast<double>(intervals[a]);
    bytes *= static_cast<double>(intervals[a]) + 1;
    if (a + 1 < dimensions) longest = std::max(longest, 4 * sizeof(double) * static_cast<double>(intervals[a]));
    solver->is_singular &= own.pair == ends::nn || own.pair == ends::pp;
  }
  if (bytes > nuq::address_space || longest > nuq::memory_size()) return NUQ_POISSON_NO_MEMORY;
  // The order counts: the later steps depend on the choice of axes to transform together, and the
  // factors and the test for a solution read the modes.
  solver->choose_together();
  solver->describe_axes();
  solver->find_modes();
  if (solver->transforms_all()) solver->whole.plan(*solver);
  if (solver->transforms_layers() && q >= 0 && solver->last().pair != ends::pp) solver->find_layer_factors();
  // Such a solver is still handed over, and each solve reports it. With "DDDD", 2 by 2 intervals,
  // steps of 1 and q = -4, the middle line has the excess 2 - 4 = -2, which cancels the mode 2 of
  // the last axis: no solution.
  solver->has_solution = !solver->lacks_solution();
  *handle = solver.release();
  return NUQ_POISSON_DONE;
} catch (const std::bad_alloc&) {
  return NUQ_POISSON_NO_MEMORY;
}

int nuq_poisson_d_solve(nuq_poisson_handle handle, double* grid, const double* const* slopes) {
  return solve(handle, grid, slopes);
}
int nuq_poisson_s_solve(nuq_poisson_handle handle, float* grid, const float* const* slopes) {
  return solve(handle, grid, slopes);
}
// Takes the handle's address to clear it, so that a second call deletes nothing.
void nuq_poisson_free(nuq_poisson_handle* handle) {
  if (!handle) return;
  delete *handle;
  *handle = nullptr;
}

}  // extern "C"
