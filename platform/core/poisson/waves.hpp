#pragma once

#include <cmath>

#include "platform/core/poisson/problem.hpp"

// Lines whose solutions are waves: -u(k-1) + (2 + excess) u(k) - u(k+1) = f(k) with an excess between -4 and 0, which only a
// negative q brings. Elimination meets pivots near 0 there and loses every digit, though the line has a solution.
namespace nuq::poisson {

constexpr bool is_wave(double excess) { return -4 < excess && excess < 0; }

// Each equation tells how the next step differs from the one before. The first pass follows them from zeros on, and the
// conditions at the ends stay open; then waves without a right-hand side close them: sin(k angle) and cos(k angle), whose
// values at the end are known without rounding on the way. `u` follows each other, and the line's intervals are n.
template <class R>
class wave_line {
 public:
  wave_line(ends pair, index_t n, double excess, const R* f, index_t stride, double* u)
      : pair_(pair), n_(n), excess_(excess), f_(f), stride_(stride), u_(u) {}

  void solve() const {
    follow_equations();
    for (int i = 0; i < 2; ++i) add_wave(closing_wave());  // the second one closes what rounding has opened
  }

 private:
  struct beginning {
    double value, step;  // to the next value
  };

  void follow_equations() const {
    double value = 0, step = starts_with_neumann(pair_) ? -static_cast<double>(f_[0]) : 0;
    for (index_t k = 0; k < n_; ++k) {
      u_[k] = value;
      value += step;
      step += excess_ * value - f_[(k + 1) * stride_];
    }
    u_[n_] = value;
  }

  void add_wave(beginning wave) const {
    for (index_t k = 0; k <= n_; ++k) {
      u_[k] += wave.value;
      wave.value += wave.step;
      wave.step += excess_ * wave.value;
    }
  }

  beginning closing_wave() const {
    const double half_sine = std::sqrt(-excess_) / 2, angle = 2 * std::asin(half_sine);
    const double sine = half_sine * std::sqrt(4 + excess_);
    const double whole = static_cast<double>(n_) * angle, end = u_[n_], last_step = end - u_[n_ - 1];
    const double missing = f_[n_ * stride_] - last_step - excess_ / 2 * end;  // in the half row of a slope
    const auto from_slope = [=, this](double first) { return beginning{first, excess_ / 2 * first}; };
    switch (pair_) {
      case ends::dd: return {0, -end * sine / std::sin(whole)};
      case ends::dn: return {0, missing / std::cos(whole)};
      case ends::nd: return from_slope(-end / std::cos(whole));
      case ends::nn: return from_slope(-missing / (std::sin(whole) * sine));
      default: break;
    }
    // Where the period closes, the values jump, and so do the steps.
    const double jump = end - u_[0], steps_jump = last_step + excess_ * end - f_[0] - (u_[1] - u_[0]);
    const double half = whole / 2, scale = 2 * std::sin(half) * sine;
    return {(std::cos(half) * steps_jump + 2 * half_sine * std::sin(half + angle / 2) * jump) / scale,
            2 * half_sine * (std::sin(half - angle / 2) * steps_jump - 2 * half_sine * std::cos(half) * jump) / scale};
  }

  ends pair_;
  index_t n_;
  double excess_;
  const R* f_;
  index_t stride_;
  double* u_;
};

}  // namespace nuq::poisson
