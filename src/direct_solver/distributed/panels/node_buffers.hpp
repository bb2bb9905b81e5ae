#pragma once

#include "direct_solver/distributed/panels/kept_panels.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// Room for any process's range of a shared node: for what the others add to it, and for its panels on their way.
template <class T, class I>
class node_buffers {
 public:
  [[nodiscard]] bool allocate(const process_tree<I>& tree, const factor<T, I>& all) {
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
    l_ = make_work<T>(l);
    u_ = make_work<T>(u);
    return l_ && u_;
  }

  T* l() const { return l_.get(); }
  T* u() const { return u_.get(); }

 private:
  work_array<T> l_, u_;
};

}  // namespace nuq::solver
