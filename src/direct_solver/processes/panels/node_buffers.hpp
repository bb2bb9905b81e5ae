#pragma once

#include "direct_solver/processes/panels/kept_panels.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// Where panels of other processes stand while they are needed, in L or in U. No length: there is room for one of any size.
template <class T>
struct panel_room {
  T* values = nullptr;
  position length = 0;
};

// Room for any two runs of a shared node: for what processes add to each other's, and for panels on their way.
template <class T, class I>
class node_buffers {
 public:
  // Of longer runs than `most` numbers, there is only room for parts.
  [[nodiscard]] bool allocate(const process_tree<I>& tree, const factor<T, I>& all,
                              position most = std::numeric_limits<position>::max()) {
    position l = 1, u = 1;
    for (I level = 0; level < tree.levels(); ++level) {
      for (I rank = 0; rank < tree.processes(); ++rank) {
        const supernode_range<I> range = tree.share(rank, level);
        if (range.empty() || !tree.node_of(rank, level).is_shared()) continue;
        const I first = all.first_column[range.first - 1], end = all.first_column[range.last];
        l = std::max(l, l_before(all, end) - l_before(all, first));
        u = std::max(u, u_before(all, end) - u_before(all, first));
      }
    }
    l = std::min(l, most);
    u = std::min(u, most);
    l_ = make_work<T>(2 * l);
    u_ = make_work<T>(2 * u);
    l_length_ = 2 * l;
    u_length_ = 2 * u;
    return l_ && u_;
  }

  panel_room<T> l() const { return {l_.get(), l_length_}; }
  panel_room<T> u() const { return {u_.get(), u_length_}; }

 private:
  work_array<T> l_, u_;
  position l_length_ = 0, u_length_ = 0;
};

}  // namespace nuq::solver
