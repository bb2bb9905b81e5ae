#pragma once

#include <optional>

#include "direct_solver/processes/panels/process_tree.hpp"
#include "platform/core/processes/group.hpp"

namespace nuq::solver {

// For each level the processes of this one's node, where it shares one.
class level_groups {
 public:
  // All processes call it.
  template <class I>
  level_groups(const process_tree<I>& tree, const distributed::group& all) : all_(all) {
    for (I level = 0; level < tree.levels(); ++level) {
      bool is_shared = false;
      for (I rank = 0; rank < tree.processes(); ++rank) is_shared |= tree.node_of(rank, level).is_shared();
      const process_node<I> own = tree.node_of(all.rank(), level);
      if (is_shared && own.size() < tree.processes()) groups_[level].emplace(all.split(static_cast<int>(own.low)));
    }
  }
  const distributed::group& operator[](std::int64_t level) const { return groups_[level] ? *groups_[level] : all_; }

 private:
  const distributed::group& all_;
  std::optional<distributed::group> groups_[32];
};

}  // namespace nuq::solver
