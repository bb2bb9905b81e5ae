#pragma once

#include <nuq/fft.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "platform/core/poisson/sweep.hpp"
#include "poisson/buffers.hpp"
#include "poisson/kernels/stubs.hpp"

// What is known before there are values: the grid, its ends, the transforms' plans and the diagonals of the swept systems.
namespace nuq::poisson {

// Whether a place of the transformed line belongs to a mode, and by which part of half a turn that mode goes on from point to
// point. Its eigenvalue of the second difference follows from that.
constexpr bool has_mode(ends pair, index_t place, index_t n) {
  return pair == ends::nn || (place != n && (pair != ends::dd || place != 0));
}
constexpr double turn_of_mode(ends pair, index_t place, index_t n) {
  const double at = static_cast<double>(place), length = static_cast<double>(n);
  return (pair == ends::pp ? 2 * at : pair == ends::dn || pair == ends::nd ? at + 0.5 : at) / length;
}
// Of a period's places, two belong to each frequency but the first and the highest one, which share a pair.
constexpr index_t mode_at(ends pair, index_t place, index_t n) {
  return pair != ends::pp ? place : place == 1 ? n / 2 : place / 2;
}
inline double mode(double turn) { return 4 * std::pow(std::sin(M_PI * turn / 2), 2); }

// A swept line's equations are -u(k-1) + (2 + excess) u(k) - u(k+1) = f(k). Whether it has no solution, or none that rounding
// by `error` leaves.
inline bool is_singular_line(ends pair, index_t n, double excess, double error) {
  if (excess > error || excess < -4 - error) return false;
  const double turn = 2 * std::asin(std::sqrt(std::clamp(-excess, 0.0, 4.0)) / 2) / M_PI;
  const double places = 1 / (turn_of_mode(pair, 1, n) - turn_of_mode(pair, 0, n));
  const index_t nearest = std::llround((turn - turn_of_mode(pair, 0, n)) * places);
  const index_t first = pair == ends::dd ? 1 : 0, last = pair == ends::nn ? n : n - 1;
  const double found = mode(turn_of_mode(pair, std::clamp(nearest, first, last), n));
  return std::abs(excess + found) <= error;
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

struct problem {
  int dimensions;
  std::array<axis, 3> axes;  // the last one is swept
  double q;
  bool is_singular = true;  // the solution has a free constant
  bool has_solution = true;
  std::array<void*, 2> single_plans{}, double_plans{};
  // Of small grids that have ends only along the last axis: all layers in one call, out of the grid. Frequencies are complex
  // then, and their parts are swept side by side.
  nuq_dft_handle single_layers = nullptr, double_layers = nullptr;
  std::vector<double> layer_factors;         // of their sweeps, group by group, unless some solutions are waves
  std::array<std::vector<double>, 2> modes;  // of each transformed axis, in units of the last axis' step
  std::vector<index_t> integers = std::vector<index_t>(128);

  ~problem() {
    for (nuq_dft_handle* layers : {&single_layers, &double_layers}) {
      if (*layers) DftFreeDescriptor(layers);
    }
    for (void*& plan : single_plans) nuq_pdett__free_trig_transform(&plan, nullptr, nullptr);
    for (void*& plan : double_plans) nuq_pdett_free_trig_transform(&plan, nullptr, nullptr);
  }

  const axis& last() const { return axes[dimensions - 1]; }

  bool suits_layers() const {
    constexpr double most_points = 1 << 15;  // of more, threads do better with a layer each
    double points = static_cast<double>(last().intervals);
    for (int a = 0; a + 1 < dimensions; ++a) {
      if (axes[a].pair != ends::pp) return false;
      points *= static_cast<double>(axes[a].intervals);
    }
    return points <= most_points;
  }
  bool transforms_layers() const { return double_layers != nullptr; }
  index_t half_row() const { return axes[0].intervals / 2 + 1; }
  // The layers with unknowns of their own.
  index_t first_swept() const { return last().is_given(false) ? 1 : 0; }
  index_t swept_layers() const { return last().intervals + last().has_slope(true) - first_swept(); }
  // Numbers in a layer of frequencies.
  index_t frequency_parts() const { return 2 * half_row() * (dimensions == 3 ? axes[1].intervals : 1); }

  bool plan_layers() {
    const index_t row = axes[0].intervals + 1, lengths[] = {axes[0].intervals, axes[1].intervals};
    const index_t points[] = {1, row}, frequencies[] = {1, half_row()};
    const index_t layer = dimensions == 3 ? row * (lengths[1] + 1) : row;
    const double scale = last().h * last().h / static_cast<double>(lengths[0] * (dimensions == 3 ? lengths[1] : 1));
    const auto is_made = [&](int64_t created, nuq_dft_handle layers) {
      return created == 0 && DftSetValue(layers, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE) == 0 &&
             DftSetValue(layers, NUQ_DFT_FORWARD_SCALE, scale) == 0 &&
             DftSetValue(layers, NUQ_DFT_TRANSFORMS, swept_layers()) == 0 &&
             DftSetValue(layers, NUQ_DFT_INPUT_STRIDES, points) == 0 &&
             DftSetValue(layers, NUQ_DFT_OUTPUT_STRIDES, frequencies) == 0 &&
             DftSetValue(layers, NUQ_DFT_INPUT_DISTANCE, layer) == 0 &&
             DftSetValue(layers, NUQ_DFT_OUTPUT_DISTANCE, frequency_parts() / 2) == 0 && DftCommitDescriptor(layers) == 0;
    };
    return is_made(DftCreateDescriptor_s_md(&single_layers, NUQ_DFT_REAL, dimensions - 1, lengths), single_layers) &&
           is_made(DftCreateDescriptor_d_md(&double_layers, NUQ_DFT_REAL, dimensions - 1, lengths), double_layers);
  }

  // The section of integers stands where the transform steps look for it; the real one is empty.
  bool plan_axis(int a) {
    constexpr trig_kind kinds[] = {trig_kind::sine, trig_kind::staggered, trig_kind::staggered, trig_kind::cosine,
                                   trig_kind::periods};
    index_t* const section = &integers[a == 0 ? 40 : 60];
    section[0] = static_cast<index_t>(kinds[static_cast<int>(axes[a].pair)]);
    section[1] = axes[a].intervals;
    index_t status = 0;
    nuq_pdett_s_commit_trig_transform(nullptr, &single_plans[a], section, nullptr, &status);
    nuq_pdett_d_commit_trig_transform(nullptr, &double_plans[a], section, nullptr, &status);
    return status == 0 && single_plans[a] && double_plans[a];
  }

  void find_modes() {
    const double h2 = last().h * last().h;
    const double harmless = 4 + std::abs(q) * h2;  // no sweep stumbles over it
    for (int a = 0; a + 1 < dimensions; ++a) {
      const axis& own = axes[a];
      const double ratio = h2 / (own.h * own.h);
      for (index_t i = 0; i <= own.intervals; ++i) {
        const index_t number = transforms_layers() ? i : mode_at(own.pair, i, own.intervals);
        const double turn = turn_of_mode(own.pair, number, own.intervals);
        modes[a].push_back(has_mode(own.pair, i, own.intervals) ? ratio * mode(turn) : harmless);
      }
    }
  }

  // Of a swept line, by its number in a layer. It may be 1e-14, and the solution grows as its inverse: it never joins the 2.
  double excess(index_t line) const {
    const index_t size = transforms_layers() ? half_row() : axes[0].intervals + 1;
    if (transforms_layers()) line /= 2;
    const double of_modes = dimensions == 2 ? modes[0][line] : modes[0][line % size] + modes[1][line / size];
    return of_modes + q * last().h * last().h;
  }

  void find_layer_factors() {
    const index_t lines = frequency_parts(), rows = last().intervals;
    layer_factors.resize(lines * (rows + 1));
    for (index_t first = 0; first < lines; first += most_lines) {
      std::array<double, most_lines> own;
      const index_t count = std::min(most_lines, lines - first);
      for (index_t l = 0; l < count; ++l) own[l] = excess(first + l);
      find_all_factors(last().pair, rows, count, own.data(), &layer_factors[first * (rows + 1)]);
    }
  }

  // Whether -q is an eigenvalue, but for the rounding of modes. A positive q is none, and 0 is one without given ends.
  bool lacks_solution() const {
    if (q >= 0) return false;
    const double error = 8 * std::numeric_limits<double>::epsilon() * (4 - q * last().h * last().h);
    const index_t in_grid = (axes[0].intervals + 1) * (dimensions == 3 ? axes[1].intervals + 1 : 1);
    const index_t lines = transforms_layers() ? frequency_parts() : in_grid;
    for (index_t line = 0; line < lines; ++line) {
      if (is_singular_line(last().pair, last().intervals, excess(line), error)) return true;
    }
    return false;
  }
};

}  // namespace nuq::poisson
