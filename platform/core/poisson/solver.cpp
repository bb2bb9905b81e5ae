// The Poisson solver that users call: transforms along all axes but the last turn the grid into tridiagonal systems along that
// one. The threading layer makes the steps.

#include <nuq/poisson.h>
#include <nuq/service.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <new>
#include <vector>

#include "blas/split.hpp"
#include "poisson/block.hpp"
#include "poisson/kernels/stubs.hpp"
#include "poisson/line_solve.hpp"
#include "poisson/trig_plan.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

using nuq::index_t;
using nuq::pdepl_parallel_block;
using nuq::poisson::ends;

extern "C" {
#define NUQ_STEPS(name)                                            \
  std::int64_t nuq_pdepl_##name##_dd(const pdepl_parallel_block*); \
  std::int64_t nuq_pdepl_##name##_dn(const pdepl_parallel_block*); \
  std::int64_t nuq_pdepl_##name##_nd(const pdepl_parallel_block*); \
  std::int64_t nuq_pdepl_##name##_nn(const pdepl_parallel_block*); \
  std::int64_t nuq_pdepl_##name##_pp(const pdepl_parallel_block*);
#define NUQ_PRECISION_STEPS(p)                                                                                         \
  NUQ_STEPS(p##_lu_2d)                                                                                                 \
  NUQ_STEPS(p##_lu_3d) NUQ_STEPS(p##_ft_2d) NUQ_STEPS(p##_inv_ft_2d) NUQ_STEPS(p##_ft_3d_x) NUQ_STEPS(p##_inv_ft_3d_x) \
      NUQ_STEPS(p##_ft_3d_y) NUQ_STEPS(p##_inv_ft_3d_y)
NUQ_PRECISION_STEPS(s)
NUQ_PRECISION_STEPS(d)
}

namespace {

using step = std::int64_t(const pdepl_parallel_block*);
using steps_by_pair = std::array<step*, 5>;  // in the order of `ends`
struct step_table {
  steps_by_pair sweep_2d, sweep_3d, forward[3], backward[3];  // x of two dimensions, x and y of three
};
#define NUQ_PAIRS(name) \
  {nuq_pdepl_##name##_dd, nuq_pdepl_##name##_dn, nuq_pdepl_##name##_nd, nuq_pdepl_##name##_nn, nuq_pdepl_##name##_pp}
#define NUQ_STEP_TABLE(p)                                                                                                 \
  {                                                                                                                       \
    NUQ_PAIRS(p##_lu_2d), NUQ_PAIRS(p##_lu_3d), {NUQ_PAIRS(p##_ft_2d), NUQ_PAIRS(p##_ft_3d_x), NUQ_PAIRS(p##_ft_3d_y)}, { \
      NUQ_PAIRS(p##_inv_ft_2d), NUQ_PAIRS(p##_inv_ft_3d_x), NUQ_PAIRS(p##_inv_ft_3d_y)                                    \
    }                                                                                                                     \
  }
constexpr step_table single_steps = NUQ_STEP_TABLE(s), double_steps = NUQ_STEP_TABLE(d);

// Eigenvalue of the second difference that belongs to a place of the transformed line. Places without a mode get one that no
// sweep stumbles over.
double mode(ends pair, index_t place, index_t n) {
  constexpr double harmless = 4;
  const double at = static_cast<double>(place), length = static_cast<double>(n);
  const auto value = [](double turn) { return 4 * std::pow(std::sin(M_PI * turn / 2), 2); };
  switch (pair) {
    case ends::dd: return place == 0 || place == n ? harmless : value(at / length);
    case ends::nn: return value(at / length);
    case ends::pp: return place == n ? harmless : value(2 * at / length);
    default: return place == n ? harmless : value((at + 0.5) / length);
  }
}

struct axis {
  index_t intervals;
  double h;
  ends pair;
  bool is_given(bool at_end) const {
    return at_end ? pair == ends::dd || pair == ends::nd : pair == ends::dd || pair == ends::dn;
  }
  bool has_slope(bool at_end) const { return pair != ends::pp && !is_given(at_end); }
};

}  // namespace

struct nuq_poisson_solver {
  int dimensions;
  std::array<axis, 3> axes;  // the last one is swept
  double q;
  bool is_singular = true;
  std::array<void*, 2> single_plans{}, double_plans{};
  std::array<std::vector<double>, 2> modes;
  std::array<std::vector<float>, 2> modes_32;
  std::vector<index_t> integers = std::vector<index_t>(128);

  ~nuq_poisson_solver() {
    for (void*& plan : single_plans) nuq_pdett__free_trig_transform(&plan, nullptr, nullptr);
    for (void*& plan : double_plans) nuq_pdett_free_trig_transform(&plan, nullptr, nullptr);
  }

  const axis& last() const { return axes[dimensions - 1]; }

  // The sections of integers stand where the transform steps look for them; the real ones are empty.
  bool plan_axis(int a) {
    using nuq::poisson::trig_kind;
    const axis& own = axes[a];
    const bool is_periodic = own.pair == ends::pp;
    const index_t length = is_periodic ? own.intervals / 2 : own.intervals;
    const trig_kind kind = own.pair == ends::dd || is_periodic ? trig_kind::sine
                           : own.pair == ends::nn              ? trig_kind::cosine
                                                               : trig_kind::staggered;
    const int main = a == 0 ? 40 : 60, even = a == 0 ? 80 : 100;
    integers[main] = static_cast<index_t>(kind);
    integers[even] = static_cast<index_t>(trig_kind::cosine);
    integers[main + 1] = integers[even + 1] = length;
    index_t status = 0;
    nuq_pdett_s_commit_trig_transform(nullptr, &single_plans[a], &integers[main], nullptr, &status);
    nuq_pdett_d_commit_trig_transform(nullptr, &double_plans[a], &integers[main], nullptr, &status);
    return status == 0 && single_plans[a] && double_plans[a];
  }

  // Diagonals of the swept systems, in units of the last axis' step. In three dimensions two shares of each are added up.
  void find_modes() {
    const double h2 = last().h * last().h;
    for (int a = 0; a + 1 < dimensions; ++a) {
      const axis& own = axes[a];
      const double ratio = h2 / (own.h * own.h), share = (2 + q * h2) / (dimensions - 1);
      for (index_t i = 0; i <= own.intervals; ++i) modes[a].push_back(share + ratio * mode(own.pair, i, own.intervals));
      modes_32[a].assign(modes[a].begin(), modes[a].end());
    }
  }

  template <class R>
  int solve(R* grid, const R* const* slopes) const;
};

namespace {

// The points of a grid, and what the steps need of them.
template <class R>
class grid_view {
 public:
  grid_view(const nuq_poisson_solver& solver, R* grid) : s_(solver), grid_(grid) {
    for (int a = 0; a < s_.dimensions; ++a) {
      stride_[a] = points_;
      size_[a] = s_.axes[a].intervals + 1;
      points_ *= size_[a];
    }
  }
  index_t points() const { return points_; }

  // visit(point, number) for one end of an axis, its points numbered in the grid's order.
  template <class Visit>
  void for_end(int a, bool at_end, const Visit& visit) const {
    const index_t blocks = points_ / (stride_[a] * size_[a]), first = at_end ? (size_[a] - 1) * stride_[a] : 0;
    for (index_t block = 0, number = 0; block < blocks; ++block) {
      for (index_t i = 0; i < stride_[a]; ++i, ++number) visit(grid_[first + block * stride_[a] * size_[a] + i], number);
    }
  }
  index_t end_points(int a) const { return points_ / size_[a]; }

  // What an end's condition adds to the right-hand side: its values beside it, or its slopes on it.
  void add_condition(int a, bool at_end, const R* values, const R* slopes) const {
    const axis& own = s_.axes[a];
    if (values) {
      const R factor = static_cast<R>(1 / (own.h * own.h));
      const index_t inwards = at_end ? -stride_[a] : stride_[a];
      for_end(a, at_end, [=](R& point, index_t number) { (&point)[inwards] += factor * values[number]; });
    } else if (own.has_slope(at_end) && slopes) {
      const R factor = static_cast<R>(2 / own.h);
      for_end(a, at_end, [=](R& point, index_t number) { point += factor * slopes[number]; });
    }
  }

  // The sweeps' right-hand side: times the square of their step, half on each end with a slope.
  void scale(R factor) const {
    const double bytes = static_cast<double>(points_) * 2 * sizeof(R);
    const int threads = nuq::paying_threads(nuq_serv_get_max_threads(), 0, bytes);
    nuq::run_team(threads, [&](int rank, int size) {
      const nuq::range own = nuq::split::balanced(points_, size, rank);
      for (index_t i = own.start; i < own.end(); ++i) grid_[i] *= factor;
    });
    for (int a = 0; a < s_.dimensions; ++a) {
      for (const bool at_end : {false, true}) {
        if (s_.axes[a].has_slope(at_end)) for_end(a, at_end, [](R& point, index_t) { point *= R(0.5); });
      }
    }
  }

 private:
  const nuq_poisson_solver& s_;
  R* const grid_;
  index_t points_ = 1;
  std::array<index_t, 3> stride_{}, size_{};
};

}  // namespace

template <class R>
int nuq_poisson_solver::solve(R* grid, const R* const* slopes) const {
  constexpr bool is_single = sizeof(R) == sizeof(float);
  const grid_view<R> view(*this, grid);
  // Given values are overwritten on the way.
  std::array<nuq::work_array<R>, 6> kept;
  for (int end = 0; end < 2 * dimensions; ++end) {
    if (!axes[end / 2].is_given(end % 2 != 0)) continue;
    kept[end] = nuq::make_work<R>(view.end_points(end / 2));
    if (!kept[end]) return NUQ_POISSON_NO_MEMORY;
    view.for_end(end / 2, end % 2 != 0, [&](R& point, index_t number) { kept[end][number] = point; });
  }
  for (int end = 0; end < 2 * dimensions; ++end)
    view.add_condition(end / 2, end % 2 != 0, kept[end].get(), slopes ? slopes[end] : nullptr);
  view.scale(static_cast<R>(last().h * last().h));

  pdepl_parallel_block block{};
  const auto set = [](double*& wide, float*& narrow, const std::vector<double>& values, const std::vector<float>& values_32) {
    wide = const_cast<double*>(values.data());
    narrow = const_cast<float*>(values_32.data());
  };
  if constexpr (is_single)
    block.values_32 = grid;
  else
    block.values = grid;
  dimensions == 2 ? set(block.modes, block.modes_32, modes[0], modes_32[0])
                  : set(block.x_modes, block.x_modes_32, modes[0], modes_32[0]);
  if (dimensions == 3) set(block.y_modes, block.y_modes_32, modes[1], modes_32[1]);
  block.integers = const_cast<index_t*>(integers.data());
  block.nx = axes[0].intervals;
  block.ny = axes[1].intervals;
  block.nz = dimensions == 3 ? axes[2].intervals : 0;
  block.is_singular = is_singular;
  const auto& plans = is_single ? single_plans : double_plans;
  (dimensions == 2 ? block.transform_2d : block.transform_x) = plans[0];
  block.transform_y = plans[1];

  const step_table& steps = is_single ? single_steps : double_steps;
  const auto run = [&](const steps_by_pair& by_pair, int a) { return by_pair[static_cast<int>(axes[a].pair)](&block) == 0; };
  const int first = dimensions == 2 ? 0 : 1;  // of the transforms in the table
  bool has_memory = true;
  for (int a = 0; a + 1 < dimensions; ++a) has_memory = has_memory && run(steps.forward[first + a], a);
  if (!has_memory) return NUQ_POISSON_NO_MEMORY;
  const bool is_solved = run(dimensions == 2 ? steps.sweep_2d : steps.sweep_3d, dimensions - 1);
  for (int a = dimensions - 2; a >= 0; --a) has_memory = has_memory && run(steps.backward[first + a], a);

  for (int end = 0; end < 2 * dimensions; ++end) {
    if (kept[end]) view.for_end(end / 2, end % 2 != 0, [&](R& point, index_t number) { point = kept[end][number]; });
  }
  return !has_memory ? NUQ_POISSON_NO_MEMORY : is_solved ? NUQ_POISSON_DONE : NUQ_POISSON_NO_SOLUTION;
}

namespace {

bool read_pair(const char* letters, ends& pair) {
  constexpr const char* pairs[] = {"DD", "DN", "ND", "NN", "PP"};
  for (int i = 0; i < 5; ++i) {
    if (std::strncmp(letters, pairs[i], 2) == 0) return pair = static_cast<ends>(i), true;
  }
  return false;
}

}  // namespace

extern "C" {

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
  for (int a = 0; a < dimensions; ++a) {
    axis& own = solver->axes[a];
    if (!read_pair(sides + 2 * a, own.pair) || intervals[a] < 2 || !(lengths[a] > 0)) return NUQ_POISSON_WRONG_ARGUMENT;
    if (own.pair == ends::pp && intervals[a] % 2 != 0) return NUQ_POISSON_WRONG_ARGUMENT;
    own.intervals = intervals[a];
    own.h = lengths[a] / static_cast<double>(intervals[a]);
    solver->is_singular &= own.pair == ends::nn || own.pair == ends::pp;
  }
  std::fill_n(solver->integers.begin() + 19, 10, 1);  // positions in the empty array of reals
  for (int a = 0; a + 1 < dimensions; ++a) {
    if (!solver->plan_axis(a)) return NUQ_POISSON_NO_MEMORY;
  }
  solver->find_modes();
  *handle = solver.release();
  return NUQ_POISSON_DONE;
} catch (const std::bad_alloc&) {
  return NUQ_POISSON_NO_MEMORY;
}

int nuq_poisson_d_solve(nuq_poisson_handle handle, double* grid, const double* const* slopes) {
  return handle && grid ? handle->solve(grid, slopes) : NUQ_POISSON_WRONG_ARGUMENT;
}
int nuq_poisson_s_solve(nuq_poisson_handle handle, float* grid, const float* const* slopes) {
  return handle && grid ? handle->solve(grid, slopes) : NUQ_POISSON_WRONG_ARGUMENT;
}
void nuq_poisson_free(nuq_poisson_handle* handle) {
  if (!handle) return;
  delete *handle;
  *handle = nullptr;
}

}  // extern "C"
