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

#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "poisson/buffers.hpp"
#include "poisson/kernels/stubs.hpp"
#include "poisson/loop.hpp"
#include "threading/work_array.hpp"

using nuq::index_t;
using nuq::pdepl_parallel_block;
using nuq::poisson::ends;

extern "C" {
#define NUQ_DECLARE_WORKER(name) nuq::pdepl_worker_fn name;
#define NUQ_WORKERS(prefix, suffix)       \
  NUQ_DECLARE_WORKER(prefix##_dd##suffix) \
  NUQ_DECLARE_WORKER(prefix##_dn##suffix) \
  NUQ_DECLARE_WORKER(prefix##_nd##suffix) NUQ_DECLARE_WORKER(prefix##_nn##suffix) NUQ_DECLARE_WORKER(prefix##_pp##suffix)
#define NUQ_PRECISION_WORKERS(p)                                                                        \
  NUQ_WORKERS(nuq_pdepl_##p##_lu_2d, _with_mp)                                                          \
  NUQ_WORKERS(nuq_pdepl_##p##_lu_3d, _with_mp)                                                          \
  NUQ_WORKERS(nuq_pdepl_##p##_ft_2d, _with_mp) NUQ_WORKERS(nuq_pdepl_##p##_inv_ft_2d, _with_mp)         \
      NUQ_WORKERS(nuq_pdepl_##p##_ft_3d_x, _with_mp) NUQ_WORKERS(nuq_pdepl_##p##_inv_ft_3d_x, _with_mp) \
          NUQ_WORKERS(nuq_pdepl_##p##_ft_3d_y, _with_mp) NUQ_WORKERS(nuq_pdepl_##p##_inv_ft_3d_y, _with_mp)
NUQ_PRECISION_WORKERS(s)
NUQ_PRECISION_WORKERS(d)
NUQ_DECLARE_WORKER(s_inv_ft_2d_dd_with_mp)
}

namespace {

using worker = nuq::pdepl_worker_fn;
using workers = std::array<worker*, 5>;  // in the order of `ends`
struct worker_table {
  workers sweep_2d, sweep_3d, forward[3], backward[3];  // x of two dimensions, x and y of three
};
#define NUQ_BUT_DD(name) \
  nuq_pdepl_##name##_dn_with_mp, nuq_pdepl_##name##_nd_with_mp, nuq_pdepl_##name##_nn_with_mp, nuq_pdepl_##name##_pp_with_mp
#define NUQ_PAIRS(name) {nuq_pdepl_##name##_dd_with_mp, NUQ_BUT_DD(name)}
#define NUQ_WORKER_TABLE(p, inverse_2d_dd)                                                                                \
  {                                                                                                                       \
    NUQ_PAIRS(p##_lu_2d), NUQ_PAIRS(p##_lu_3d), {NUQ_PAIRS(p##_ft_2d), NUQ_PAIRS(p##_ft_3d_x), NUQ_PAIRS(p##_ft_3d_y)}, { \
      {inverse_2d_dd, NUQ_BUT_DD(p##_inv_ft_2d)}, NUQ_PAIRS(p##_inv_ft_3d_x), NUQ_PAIRS(p##_inv_ft_3d_y)                  \
    }                                                                                                                     \
  }
constexpr worker_table single_workers = NUQ_WORKER_TABLE(s, s_inv_ft_2d_dd_with_mp);
constexpr worker_table double_workers = NUQ_WORKER_TABLE(d, nuq_pdepl_d_inv_ft_2d_dd_with_mp);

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
};

namespace {

// One solve. The grid is a row of layers across the last axis: rows of a rectangle, planes of a box. On the way to the sweeps
// and back, a thread does all that a layer needs while it is in its cache.
template <class R>
class grid_solve {
 public:
  grid_solve(const nuq_poisson_solver& solver, R* grid, const R* const* slopes) : s_(solver), grid_(grid), slopes_(slopes) {
    for (int a = 0; a < s_.dimensions; ++a) {
      stride_[a] = points_;
      size_[a] = s_.axes[a].intervals + 1;
      points_ *= size_[a];
    }
    fill_block();
  }

  int run() {
    if (!make_room()) return NUQ_POISSON_NO_MEMORY;
    // The first and the last layer change before others ask for them.
    keep_ends(last_, {0, layers()});
    const int forward = run_layers([&](nuq::range layers, const pdepl_parallel_block& own) {
      for (int a = 0; a < last_; ++a) keep_ends(a, layers);
      for (int a = 0; a <= last_; ++a) add_conditions(a, layers);
      scale(layers);
      bool is_done = true;
      for (int a = 0; a < last_; ++a) is_done &= transform(table_.forward, a, layers, own);
      return is_done;
    });
    if (forward != NUQ_POISSON_DONE) return forward;
    const nuq::poisson::loop_status swept = sweep();
    const int backward = run_layers([&](nuq::range layers, const pdepl_parallel_block& own) {
      bool is_done = true;
      for (int a = last_ - 1; a >= 0; --a) is_done &= transform(table_.backward, a, layers, own);
      for (int a = 0; a <= last_; ++a) restore_ends(a, layers);
      return is_done;
    });
    if (swept == nuq::poisson::loop_status::no_memory) return NUQ_POISSON_NO_MEMORY;
    return backward != NUQ_POISSON_DONE                 ? backward
           : swept == nuq::poisson::loop_status::failed ? NUQ_POISSON_NO_SOLUTION
                                                        : NUQ_POISSON_DONE;
  }

 private:
  index_t layers() const { return size_[last_]; }

  void fill_block() {
    if constexpr (is_single)
      block_.values_32 = grid_;
    else
      block_.values = grid_;
    const auto set = [](double*& wide, float*& narrow, const std::vector<double>& values, const std::vector<float>& values_32) {
      wide = const_cast<double*>(values.data());
      narrow = const_cast<float*>(values_32.data());
    };
    const auto& plans = is_single ? s_.single_plans : s_.double_plans;
    if (is_box_) {
      set(block_.x_modes, block_.x_modes_32, s_.modes[0], s_.modes_32[0]);
      set(block_.y_modes, block_.y_modes_32, s_.modes[1], s_.modes_32[1]);
      block_.transform_x = plans[0];
      block_.transform_y = plans[1];
    } else {
      set(block_.modes, block_.modes_32, s_.modes[0], s_.modes_32[0]);
      block_.transform_2d = plans[0];
    }
    block_.integers = const_cast<index_t*>(s_.integers.data());
    block_.nx = s_.axes[0].intervals;
    block_.ny = s_.axes[1].intervals;
    block_.nz = is_box_ ? s_.axes[2].intervals : 0;
    block_.is_singular = s_.is_singular;
  }

  // For the given values, which are overwritten on the way.
  bool make_room() {
    for (int end = 0; end < 2 * s_.dimensions; ++end) {
      if (!s_.axes[end / 2].is_given(end % 2 != 0)) continue;
      kept_[end] = nuq::make_work<R>(points_ / size_[end / 2]);
      if (!kept_[end]) return false;
    }
    return true;
  }

  // visit(point, number) for the points at one position of an axis, in some of the layers. They are numbered in the grid's
  // order.
  template <class Visit>
  void for_position(int a, index_t position, nuq::range layers, const Visit& visit) const {
    const index_t stride = stride_[a], block = stride * size_[a];
    if (a == last_) {
      if (position < layers.start || position >= layers.end()) return;
      for (index_t i = 0; i < stride; ++i) visit(grid_[position * stride + i], i);
      return;
    }
    const index_t blocks = stride_[last_] / block;  // in a layer
    for (index_t k = layers.start * blocks; k < layers.end() * blocks; ++k) {
      for (index_t i = 0; i < stride; ++i) visit(grid_[k * block + position * stride + i], k * stride + i);
    }
  }
  template <class Visit>
  void for_kept_ends(int a, nuq::range layers, const Visit& visit) const {
    for (const bool at_end : {false, true}) {
      R* const kept = kept_[2 * a + at_end].get();
      if (kept) for_position(a, at_end ? size_[a] - 1 : 0, layers, [=](R& point, index_t i) { visit(point, kept[i]); });
    }
  }
  void keep_ends(int a, nuq::range layers) const {
    for_kept_ends(a, layers, [](const R& point, R& kept) { kept = point; });
  }
  void restore_ends(int a, nuq::range layers) const {
    for_kept_ends(a, layers, [](R& point, const R& kept) { point = kept; });
  }

  // What the conditions at both ends add to the right-hand side: given values beside them, slopes on them.
  void add_conditions(int a, nuq::range layers) const {
    const axis& own = s_.axes[a];
    for (const bool at_end : {false, true}) {
      const index_t end = at_end ? size_[a] - 1 : 0, beside = at_end ? size_[a] - 2 : 1;
      const R *const values = kept_[2 * a + at_end].get(), *const slopes = slopes_ ? slopes_[2 * a + at_end] : nullptr;
      if (values) {
        const R factor = static_cast<R>(1 / (own.h * own.h));
        for_position(a, beside, layers, [=](R& point, index_t i) { point += factor * values[i]; });
      } else if (own.has_slope(at_end) && slopes) {
        const R factor = static_cast<R>(2 / own.h);
        for_position(a, end, layers, [=](R& point, index_t i) { point += factor * slopes[i]; });
      }
    }
  }

  // The sweeps' right-hand side: times the square of their step, half on each end with a slope.
  void scale(nuq::range layers) const {
    const R factor = static_cast<R>(s_.last().h * s_.last().h);
    for (index_t i = layers.start * stride_[last_]; i < layers.end() * stride_[last_]; ++i) grid_[i] *= factor;
    for (int a = 0; a <= last_; ++a) {
      for (const bool at_end : {false, true}) {
        if (!s_.axes[a].has_slope(at_end)) continue;
        for_position(a, at_end ? size_[a] - 1 : 0, layers, [](R& point, index_t) { point *= R(0.5); });
      }
    }
  }

  bool transform(const workers (&by_axis)[3], int a, nuq::range layers, const pdepl_parallel_block& own) const {
    return by_axis[is_box_ ? a + 1 : 0][static_cast<int>(s_.axes[a].pair)](layers.start, layers.end() - 1, own) == 0;
  }

  template <class Make>
  int run_layers(const Make& make) const {
    pdepl_parallel_block block = block_;
    for (int a = 0; a < last_; ++a) ask_for(block, nuq::poisson::transform_buffers<R>(s_.axes[a].pair, s_.axes[a].intervals));
    const index_t together = is_box_ ? 1 : nuq::poisson::group_of_lines<R>;
    const auto status = nuq::poisson::run_parts(block, nuq::quotient_up(layers(), together), last_,
                                                [&](index_t part, const pdepl_parallel_block& own) {
                                                  return make(nuq::clipped(part * together, together, layers()), own);
                                                });
    return status == nuq::poisson::loop_status::done ? NUQ_POISSON_DONE : NUQ_POISSON_NO_MEMORY;
  }

  // By rows of a plane, or by groups of neighbouring lines.
  nuq::poisson::loop_status sweep() const {
    pdepl_parallel_block block = block_;
    const ends pair = s_.last().pair;
    ask_for(block, nuq::poisson::sweep_buffers<R>(pair, s_.last().intervals));
    const index_t lines = size_[last_ - 1], together = is_box_ ? 1 : nuq::poisson::most_lines;
    worker* const own_worker = (is_box_ ? table_.sweep_3d : table_.sweep_2d)[static_cast<int>(pair)];
    return nuq::poisson::run_parts(block, nuq::quotient_up(lines, together), 1,
                                   [&](index_t part, const pdepl_parallel_block& own) {
                                     const nuq::range some = nuq::clipped(part * together, together, lines);
                                     return own_worker(some.start, some.end() - 1, own) == 0;
                                   });
  }

  static void ask_for(pdepl_parallel_block& block, nuq::poisson::buffers needed) {
    for (int i = needed.first; i < needed.first + needed.count; ++i)
      block.scratch[i].bytes = std::max(block.scratch[i].bytes, needed.bytes);
  }

  static constexpr bool is_single = sizeof(R) == sizeof(float);
  static constexpr const worker_table& table_ = is_single ? single_workers : double_workers;
  const nuq_poisson_solver& s_;
  R* const grid_;
  const R* const* const slopes_;
  const int last_ = s_.dimensions - 1;
  const bool is_box_ = s_.dimensions == 3;
  index_t points_ = 1;
  std::array<index_t, 3> stride_{}, size_{};
  std::array<nuq::work_array<R>, 6> kept_;
  pdepl_parallel_block block_{};
};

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
  return handle && grid ? grid_solve(*handle, grid, slopes).run() : NUQ_POISSON_WRONG_ARGUMENT;
}
int nuq_poisson_s_solve(nuq_poisson_handle handle, float* grid, const float* const* slopes) {
  return handle && grid ? grid_solve(*handle, grid, slopes).run() : NUQ_POISSON_WRONG_ARGUMENT;
}
void nuq_poisson_free(nuq_poisson_handle* handle) {
  if (!handle) return;
  delete *handle;
  *handle = nullptr;
}

}  // extern "C"
