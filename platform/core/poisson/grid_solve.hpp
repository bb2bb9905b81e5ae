#pragma once

#include <nuq/poisson.h>

#include <algorithm>

#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "platform/core/poisson/plans.hpp"
#include "platform/core/poisson/sweep.hpp"
#include "platform/core/poisson/waves.hpp"
#include "platform/core/poisson/workers.hpp"
#include "poisson/loop.hpp"
#include "threading/near_work.hpp"

namespace nuq::poisson {

// One solve. The grid is a row of layers across the last axis: rows of a rectangle, planes of a box. On the way to the sweeps
// and back, a thread does all that a layer needs while it is in its cache.
template <class R>
class grid_solve {
 public:
  grid_solve(const problem& s, const plans<R>& transforms, R* grid, const R* const* slopes)
      : s_(s), transforms_(transforms), grid_(grid), slopes_(slopes) {
    for (int a = 0; a < s_.dimensions; ++a) {
      stride_[a] = points_;
      size_[a] = s_.axes[a].intervals + 1;
      points_ *= size_[a];
    }
    fill_block();
  }

  int run() {
    if (s_.transforms_layers()) return run_periodic_layers();
    if (!make_room()) return NUQ_POISSON_NO_MEMORY;
    // The first and the last layer change before others ask for them.
    keep_ends(last_, {0, layers()});
    const int forward = run_layers([&](range layers, const pdepl_parallel_block& own) {
      for (int a = 0; a < last_; ++a) keep_ends(a, layers);
      for (int a = 0; a <= last_; ++a) add_conditions(a, layers);
      scale(layers);
      bool is_done = true;
      for (int a = 0; a < last_; ++a) is_done &= transform(false, a, layers, own);
      return is_done;
    });
    if (forward != NUQ_POISSON_DONE) return forward;
    if (sweep(in_grid()) != loop_status::done) return NUQ_POISSON_NO_MEMORY;
    const int backward = run_layers([&](range layers, const pdepl_parallel_block& own) {
      bool is_done = true;
      for (int a = last_ - 1; a >= 0; --a) is_done &= transform(true, a, layers, own);
      for (int a = 0; a < last_; ++a) close_period(a, layers);
      for (int a = 0; a < last_; ++a) restore_ends(a, layers);
      return is_done;
    });
    close_period(last_, {0, layers()});
    restore_ends(last_, {0, layers()});
    return backward;
  }

 private:
  index_t layers() const { return size_[last_]; }

  // Of small layers, one call for all takes less time than a call for each. Given ones stay as they are.
  int run_periodic_layers() {
    const range all{0, layers()}, swept{s_.first_swept(), s_.swept_layers()};
    const index_t parts = s_.frequency_parts();
    const near_work<R> frequencies(parts * layers());
    if (!frequencies.get()) return NUQ_POISSON_NO_MEMORY;
    for (const bool at_end : {false, true}) {
      if (!s_.last().is_given(at_end)) continue;
      const index_t layer = at_end ? s_.last().intervals : 0;
      given_[2 * last_ + at_end] = grid_ + layer * stride_[last_];
      std::fill_n(frequencies.get() + layer * parts, parts, R(0));  // sweeps with waves pass over it
    }
    add_conditions(last_, all);
    halve_slopes(last_, all);
    const nuq_dft_handle transform = transforms_.together;
    R *const first = grid_ + swept.start * stride_[last_], *const first_frequencies = frequencies.get() + swept.start * parts;
    const bool is_done = DftComputeForward(transform, first, first_frequencies) == 0 &&
                         sweep_frequencies(frequencies.get(), parts) &&
                         DftComputeBackward(transform, first_frequencies, first) == 0;
    if (!is_done) return NUQ_POISSON_NO_MEMORY;
    for (int a = 0; a < last_; ++a) close_period(a, swept);
    close_period(last_, all);
    return NUQ_POISSON_DONE;
  }
  bool sweep_frequencies(R* values, index_t parts) const {
    constexpr index_t few_points = 1 << 14;  // one thread sweeps them before others would begin
    const index_t together = std::min(most_lines, parts);
    const double* const all_factors = s_.layer_factors.empty() ? nullptr : s_.layer_factors.data();
    if (!all_factors || parts * layers() > few_points)
      return sweep({values, parts, parts, together, together, all_factors}) == loop_status::done;
    const near_work<double> room(most_lines * layers());
    for (index_t i = 0; i < parts && room.get(); i += most_lines) {
      const index_t lines = std::min(most_lines, parts - i);
      poisson::sweep(
          swept_lines<R>{values + i, parts, lines, s_.last().intervals, s_.last().pair, nullptr, all_factors + i * layers()},
          room.get());
    }
    return room.get() != nullptr;
  }

  void fill_block() {
    if constexpr (is_single)
      block_.values_32 = grid_;
    else
      block_.values = grid_;
    if (is_box_) {
      block_.transform_x = transforms_.by_axis[0];
      block_.transform_y = transforms_.by_axis[1];
    } else {
      block_.transform_2d = transforms_.by_axis[0];
    }
    block_.integers = const_cast<index_t*>(s_.integers.data());
    block_.nx = s_.axes[0].intervals;
    block_.ny = s_.axes[1].intervals;
    block_.nz = is_box_ ? s_.axes[2].intervals : 0;
  }

  // For the given values, which are overwritten on the way.
  bool make_room() {
    for (int end = 0; end < 2 * s_.dimensions; ++end) {
      if (!s_.axes[end / 2].is_given(end % 2 != 0)) continue;
      kept_[end] = make_work<R>(points_ / size_[end / 2]);
      given_[end] = kept_[end].get();
      if (!kept_[end]) return false;
    }
    return true;
  }

  // visit(point, number) for the points at one position of an axis, in some of the layers. They are numbered in the grid's
  // order.
  template <class Visit>
  void for_position(int a, index_t position, range layers, const Visit& visit) const {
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
  void for_kept_ends(int a, range layers, const Visit& visit) const {
    for (const bool at_end : {false, true}) {
      R* const kept = kept_[2 * a + at_end].get();
      if (kept) for_position(a, at_end ? size_[a] - 1 : 0, layers, [=](R& point, index_t i) { visit(point, kept[i]); });
    }
  }
  void keep_ends(int a, range layers) const {
    for_kept_ends(a, layers, [](const R& point, R& kept) { kept = point; });
  }
  void restore_ends(int a, range layers) const {
    for_kept_ends(a, layers, [](R& point, const R& kept) { point = kept; });
  }

  // What the conditions at both ends add to the right-hand side: given values beside them, slopes on them.
  void add_conditions(int a, range layers) const {
    const axis& own = s_.axes[a];
    for (const bool at_end : {false, true}) {
      const index_t end = at_end ? size_[a] - 1 : 0, beside = at_end ? size_[a] - 2 : 1;
      const R *const values = given_[2 * a + at_end], *const slopes = slopes_ ? slopes_[2 * a + at_end] : nullptr;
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
  void scale(range layers) const {
    const R factor = static_cast<R>(s_.last().h * s_.last().h);
    for (index_t i = layers.start * stride_[last_]; i < layers.end() * stride_[last_]; ++i) grid_[i] *= factor;
    for (int a = 0; a <= last_; ++a) halve_slopes(a, layers);
  }
  void halve_slopes(int a, range layers) const {
    for (const bool at_end : {false, true}) {
      if (!s_.axes[a].has_slope(at_end)) continue;
      for_position(a, at_end ? size_[a] - 1 : 0, layers, [](R& point, index_t) { point *= R(0.5); });
    }
  }

  bool transform(bool backward, int a, range layers, const pdepl_parallel_block& own) const {
    const ends pair = s_.axes[a].pair;
    if (pair == ends::pp) return transform_periods(backward, a, layers);
    const workers(&by_axis)[3] = backward ? table_.backward : table_.forward;
    return by_axis[is_box_ ? a + 1 : 0][static_cast<int>(pair)](layers.start, layers.end() - 1, own) == 0;
  }

  // In the grid itself, but for what repeats the beginning of another period.
  bool transform_periods(bool backward, int a, range layers) const {
    const auto transform = [&] {
      if constexpr (is_single)
        return backward ? nuq_pdett_s_backward_trig_transform : nuq_pdett_s_forward_trig_transform;
      else
        return backward ? nuq_pdett_d_backward_trig_transform : nuq_pdett_d_forward_trig_transform;
    }();
    period_section section{trig_kind::periods, s_.axes[a].intervals, stride_[a], size_[0], layers.length};
    if (is_box_) section.lines = a == 0 ? different_points(1) : different_points(0);
    if (a > 0) section.distance = 1;
    const index_t layer = stride_[last_], blocks = is_box_ ? layers.length : 1;
    index_t status = 0;
    for (index_t i = 0; i < blocks; ++i) {
      transform(grid_ + (layers.start + i) * layer, &transforms_.by_axis[a], reinterpret_cast<const index_t*>(&section),
                nullptr, &status);
    }
    return status == 0;
  }
  index_t different_points(int a) const { return s_.axes[a].pair == ends::pp ? size_[a] - 1 : size_[a]; }

  void close_period(int a, range layers) const {
    if (s_.axes[a].pair != ends::pp) return;
    const index_t period = s_.axes[a].intervals * stride_[a];
    for_position(a, 0, layers, [=](R& point, index_t) { (&point)[period] = point; });
  }

  // Layers whose values are given stay as they are, and so does one that repeats the first.
  template <class Make>
  int run_layers(const Make& make) const {
    const range all{s_.first_swept(), s_.swept_layers()};
    pdepl_parallel_block block = block_;
    for (int a = 0; a < last_; ++a) {
      if (s_.axes[a].pair != ends::pp) ask_for(block, transform_buffers<R>(s_.axes[a].pair, s_.axes[a].intervals));
    }
    const index_t together = is_box_ ? 1 : group_of_lines<R>;
    const auto status =
        run_parts(block, quotient_up(all.length, together), last_, [&](index_t part, const pdepl_parallel_block& own) {
          const range some = clipped(part * together, together, all.length);
          return make({all.start + some.start, some.length}, own);
        });
    return status == loop_status::done ? NUQ_POISSON_DONE : NUQ_POISSON_NO_MEMORY;
  }

  // Lines along the last axis. Those of a row but for its end belong to one part of the work.
  struct swept_layers {
    R* first;
    index_t size;  // from layer to layer
    index_t lines, row, in_row;
    const double* factors = nullptr;  // of the sweeps, if they are known
  };
  // By rows of a plane, or by groups of neighbouring lines.
  swept_layers in_grid() const {
    const index_t in_row = different_points(0);
    if (is_box_) return {grid_, stride_[last_], size_[0] * different_points(1), size_[0], in_row};
    return {grid_, stride_[last_], in_row, std::min(most_lines, size_[0]), in_row};
  }

  loop_status sweep(const swept_layers& swept) const {
    const index_t at_most = std::min(most_lines, swept.row);
    // Of very long lines fewer go side by side: the threads' buffers would be larger than the grid.
    constexpr index_t longest = 1 << 22;
    const index_t together = std::min(std::max<index_t>(longest / layers(), 4), at_most);
    const index_t bytes = sweep_bytes(s_.last().pair, together, s_.last().intervals);
    pdepl_parallel_block block = block_;
    ask_for(block, {for_sweeps, 1, bytes});
    if (s_.q < 0) ask_for(block, {for_waves, 1, together * layers() * static_cast<index_t>(sizeof(double))});
    return run_parts(block, quotient_up(swept.lines, swept.row), 1, [&](index_t part, const pdepl_parallel_block& own) {
      const range all = clipped(part * swept.row, swept.row, swept.lines);
      const index_t count = std::min(all.length, swept.in_row);
      for (index_t i = 0; i < count; i += together) {
        sweep(swept, {all.start + i, std::min(together, count - i)}, static_cast<double*>(own.scratch[for_sweeps].at),
              static_cast<double*>(own.scratch[for_waves].at));
      }
      return true;
    });
  }

  void sweep(const swept_layers& swept, range lines, double* room, double* waves) const {
    double excess[most_lines];
    for (index_t l = 0; l < lines.length; ++l) excess[l] = s_.excess(lines.start + l);
    const swept_lines<R> group{swept.first + lines.start,
                               swept.size,
                               lines.length,
                               s_.last().intervals,
                               s_.last().pair,
                               excess,
                               swept.factors ? swept.factors + lines.start * layers() : nullptr};
    s_.q < 0 ? sweep_with_waves(group, excess, room, waves) : poisson::sweep(group, room);
  }

  // Whose solutions are waves are solved apart. Where signs alternate from row to row, solutions are smooth but for these
  // signs.
  void sweep_with_waves(const swept_lines<R>& group, double* excess, double* room, double* waves) const {
    bool alternates[most_lines], is_apart[most_lines];
    for (index_t l = 0; l < group.lines; ++l) {
      alternates[l] = excess[l] < -2;
      if (alternates[l]) {
        excess[l] = -4 - excess[l];
        change_signs(group, l, 0);
      }
      is_apart[l] = is_wave(excess[l]);
      if (!is_apart[l]) continue;
      wave_line<R>(group.pair, group.rows, excess[l], group.values + l, group.stride, waves + l * layers()).solve();
      excess[l] = 1;  // harmless
    }
    poisson::sweep(group, room);
    for (index_t l = 0; l < group.lines; ++l) {
      R* const line = group.values + l;
      for (index_t k = 0; is_apart[l] && k < layers(); ++k) line[k * group.stride] = static_cast<R>(waves[l * layers() + k]);
      if (alternates[l]) change_signs(group, l, 1);
    }
  }
  static void change_signs(const swept_lines<R>& group, index_t line, index_t first) {
    for (index_t k = first; k <= group.rows; k += 2) group.values[line + k * group.stride] *= -1;
  }

  static void ask_for(pdepl_parallel_block& block, buffers needed) {
    for (int i = needed.first; i < needed.first + needed.count; ++i)
      block.scratch[i].bytes = std::max(block.scratch[i].bytes, needed.bytes);
  }

  static constexpr int for_sweeps = 0, for_waves = 1;  // scratch words
  static constexpr bool is_single = sizeof(R) == sizeof(float);
  static constexpr const worker_table& table_ = is_single ? single_workers : double_workers;
  const problem& s_;
  const plans<R>& transforms_;
  R* const grid_;
  const R* const* const slopes_;
  const int last_ = s_.dimensions - 1;
  const bool is_box_ = s_.dimensions == 3;
  index_t points_ = 1;
  std::array<index_t, 3> stride_{}, size_{};
  std::array<work_array<R>, 6> kept_;
  std::array<const R*, 6> given_{};
  pdepl_parallel_block block_{};
};

}  // namespace nuq::poisson
