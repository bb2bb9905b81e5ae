#pragma once

#include "direct_solver/processes/panel_solve/shared_node.hpp"

namespace nuq::solver {

// Before the forward sweep of a node, each process gets what those of higher rank have collected in its rows. The lower ranks
// send theirs later, together with what their panels of this node change there: to these sums they add zeros.
template <class T, class I>
void sum_from_higher_ranks(const shared_node<T, I>& node) {
  const int rank = node.processes.rank();
  for (int member = 0; member + 1 < node.processes.size(); ++member) {
    const auto rows = node.rows_of(member);
    if (rows.count == 0) continue;
    T* values = node.buffer;
    if (rank < member) {
      std::fill_n(values, node.x.count * rows.count, T(0));
    } else {
      values = node.pack(rows);
    }
    node.processes.sum_at(member, values, node.x.count * rows.count);
    if (rank == member) node.unpack(rows);
  }
}

}  // namespace nuq::solver
