#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "platform/core/poisson/sweep.hpp"
#include "poisson/buffers.hpp"
#include "poisson/trig_plan.hpp"

// What is known before there are values: the grid, its ends and the diagonals of the swept systems.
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
  // How many axes of a small grid one call transforms, out of the grid: all, or all but the last. 0: each axis has its steps.
  int together = 0;
  std::vector<double> layer_factors;         // of the layers' sweeps, group by group, unless some solutions are waves
  std::array<std::vector<double>, 3> modes;  // of each transformed axis, in units of the last axis' step
  std::vector<index_t> integers = std::vector<index_t>(128);

  const axis& last() const { return axes[dimensions - 1]; }

  // They are periodic. A longer last axis is swept sooner than it is transformed, and may have a large prime factor.
  void choose_together() {
    constexpr double most_points = 1 << 15;  // of more, threads do better with a layer each
    constexpr index_t longest_last = 64;
    double points = static_cast<double>(last().intervals);
    for (int a = 0; a + 1 < dimensions; ++a) {
      if (axes[a].pair != ends::pp) return;
      points *= static_cast<double>(axes[a].intervals);
    }
    if (points > most_points) return;
    together = last().pair == ends::pp && last().intervals <= longest_last ? dimensions : dimensions - 1;
  }
  bool transforms_all() const { return together == dimensions; }
  // Frequencies are complex then, and their parts are swept side by side.
  bool transforms_layers() const { return together == dimensions - 1; }
  index_t half_row() const { return axes[0].intervals / 2 + 1; }
  // The layers with unknowns of their own.
  index_t first_swept() const { return last().is_given(false) ? 1 : 0; }
  index_t swept_layers() const { return last().intervals + last().has_slope(true) - first_swept(); }
  // Numbers in a layer of frequencies.
  index_t frequency_parts() const { return 2 * half_row() * (dimensions == 3 ? axes[1].intervals : 1); }

  // Where the transform steps look for what they do along an axis. The section of real numbers is empty.
  static constexpr int section_of(int a) { return a == 0 ? 40 : 60; }
  void describe_axes() {
    constexpr trig_kind kinds[] = {trig_kind::sine, trig_kind::staggered, trig_kind::staggered, trig_kind::cosine,
                                   trig_kind::periods};
    std::fill_n(integers.begin() + 19, 10, 1);  // where sections of reals begin
    for (int a = 0; a + 1 < dimensions; ++a) {
      integers[section_of(a)] = static_cast<index_t>(kinds[static_cast<int>(axes[a].pair)]);
      integers[section_of(a) + 1] = axes[a].intervals;
    }
  }

  void find_modes() {
    const double h2 = last().h * last().h;
    const double harmless = 4 + std::abs(q) * h2;  // no sweep stumbles over it
    for (int a = 0; a < std::max(together, dimensions - 1); ++a) {
      const axis& own = axes[a];
      const double ratio = h2 / (own.h * own.h);
      for (index_t i = 0; i <= own.intervals; ++i) {
        const index_t number = together > 0 ? i : mode_at(own.pair, i, own.intervals);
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
