#pragma once

#include <algorithm>

#include "direct_solver/disk/call.hpp"

namespace nuq::solver {

// Neighbours in the factor's order are often parent and child, of which one has to wait. So threads take the panels of a node
// by their height in the elimination tree: those that wait for nobody first.
template <class T, class I>
class work_order {
 public:
  // `nodes` ranges of panels in call.node_pairs, once the lists of updates are filled. False: no memory.
  [[nodiscard]] bool sort(const ooc_factor_call<T, I>& call, I nodes) {
    panels_ = make_work<I>(call.panels);
    const work_array<I> height = make_work<I>(call.panels);
    if (!panels_ || !height) return false;
    for (I s = 1; s <= call.panels; ++s) {
      panels_[s - 1] = s;
      height[s - 1] = 0;
      for (position u = call.update_start[s - 1] - 1; u < call.update_end(s); ++u) {
        const I source = call.column_supernode[call.update_column[u] - 1];
        height[s - 1] = std::max(height[s - 1], height[source - 1] + 1);
      }
    }
    const auto is_lower = [&](I a, I b) { return std::pair(height[a - 1], a) < std::pair(height[b - 1], b); };
    for (I node = 0; node < nodes; ++node) {
      const I first = call.node_pairs[2 * node], last = call.node_pairs[2 * node + 1];
      if (first <= last) std::sort(panels_.get() + first - 1, panels_.get() + last, is_lower);
    }
    return true;
  }

  // What stands at this place of the factor's order.
  I operator[](I place) const { return panels_[place - 1]; }

 private:
  work_array<I> panels_;
};

}  // namespace nuq::solver
