#pragma once

#include <array>
#include <cmath>
#include <vector>

#include "poisson/buffers.hpp"
#include "poisson/kernels/stubs.hpp"

// What is known before there are values: the grid, its ends, the transforms' plans and the diagonals of the swept systems.
namespace nuq::poisson {

// Eigenvalue of the second difference that belongs to a place of the transformed line. Places without a mode get one that no
// sweep stumbles over.
inline double mode(ends pair, index_t place, index_t n) {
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

struct problem {
  int dimensions;
  std::array<axis, 3> axes;  // the last one is swept
  double q;
  bool is_singular = true;
  std::array<void*, 2> single_plans{}, double_plans{};
  std::array<std::vector<double>, 2> modes;
  std::array<std::vector<float>, 2> modes_32;
  std::vector<index_t> integers = std::vector<index_t>(128);

  ~problem() {
    for (void*& plan : single_plans) nuq_pdett__free_trig_transform(&plan, nullptr, nullptr);
    for (void*& plan : double_plans) nuq_pdett_free_trig_transform(&plan, nullptr, nullptr);
  }

  const axis& last() const { return axes[dimensions - 1]; }

  // The sections of integers stand where the transform steps look for them; the real ones are empty.
  bool plan_axis(int a) {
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

}  // namespace nuq::poisson
