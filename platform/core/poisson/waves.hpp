#pragma once

#include <cmath>

#include "platform/core/poisson/problem.hpp"

// Lines whose solutions are waves: -u(k-1) + d u(k) - u(k+1) = f(k) with |d| < 2, which only a negative q brings. The sweeps'
// elimination meets pivots near 0 there and loses every digit, though the line has a solution.
namespace nuq::poisson {

constexpr bool is_wave(double diagonal) { return -2 < diagonal && diagonal < 2; }

// Each equation tells the next value from the two before. The first pass does that from zeros on, and the conditions at the
// ends stay open; then waves without a right-hand side close them: sin(k angle) and cos(k angle), whose values at the end are
// known without rounding on the way. `u` follows each other, and the line's intervals are n.
template <class R>
class wave_line {
 public:
  wave_line(ends pair, index_t n, double d, const R* f, index_t stride, R* u)
      : pair_(pair), n_(n), d_(d), f_(f), stride_(stride), u_(u) {}

  void solve() const {
    follow_equations();
    for (int i = 0; i < 2; ++i) add_wave(closing_wave());  // the second one closes what rounding has opened
    if (pair_ == ends::pp) u_[n_] = u_[0];
  }

 private:
  struct two_values {
    double first, second;
  };

  void follow_equations() const {
    two_values u{0, starts_with_neumann(pair_) ? -static_cast<double>(f_[0]) : 0};
    for (index_t k = 0; k < n_; ++k) {
      u_[k] = static_cast<R>(u.first);
      u = {u.second, d_ * u.second - u.first - f_[(k + 1) * stride_]};
    }
    u_[n_] = static_cast<R>(u.first);
  }

  void add_wave(two_values wave) const {
    for (index_t k = 0; k <= n_; ++k) {
      u_[k] = static_cast<R>(u_[k] + wave.first);
      wave = {wave.second, d_ * wave.second - wave.first};
    }
  }

  two_values closing_wave() const {
    const double cosine = d_ / 2, sine = std::sqrt((1 - cosine) * (1 + cosine)), angle = std::acos(cosine);
    const double whole = static_cast<double>(n_) * angle, half = whole / 2, end = u_[n_], before = u_[n_ - 1];
    const double missing = f_[n_ * stride_] + before - cosine * end;  // in the half row of a slope
    const auto from_slope = [=](double first) { return two_values{first, cosine * first}; };
    switch (pair_) {
      case ends::dd: return {0, -end * sine / std::sin(whole)};
      case ends::dn: return {0, missing / std::cos(whole)};
      case ends::nd: return from_slope(-end / std::cos(whole));
      case ends::nn: return from_slope(-missing / (std::sin(whole) * sine));
      default: break;
    }
    const double jump = end - u_[0], next_jump = d_ * end - before - f_[0] - u_[1], scale = 2 * std::sin(half) * sine;
    return {(std::cos(half) * next_jump - std::cos(half + angle) * jump) / scale,
            (std::cos(half - angle) * next_jump - std::cos(half) * jump) / scale};
  }

  ends pair_;
  index_t n_;
  double d_;
  const R* f_;
  index_t stride_;
  R* u_;
};

}  // namespace nuq::poisson
