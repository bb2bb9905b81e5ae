#pragma once

#include "direct_solver/processes/panel_solve/panel_step.hpp"
#include "direct_solver/processes/panel_solve/shared_node.hpp"

namespace nuq::solver {

// Backward through a node that processes share: the highest rank finishes first and gives its rows to all, who use them at once
// for their own panels. In the end each process knows the solution in all rows of the node. Threads, `outside` and `taken`
// as in forward_in_node.
template <class T, class I, class Meet>
void backward_in_node(const shared_node<T, I>& node, const factor<T, I>& all, const solve_rules& rules,
                      const columns_view<T>& x, const columns_view<T>& outside, T* buffer, I last_panel, bool talks,
                      const Meet& meet, const supernode_range<I>& taken) {
  const int rank = node.processes.rank();
  const supernode_range<I> own = common(node.run_of(rank), taken);
  I known = std::numeric_limits<I>::max();  // from this row on, the panels have what they need
  const auto take_rows_from = [&](const columns_view<T>& source, I row, bool finishes) {
    for (I s = own.last; s >= own.first; --s) {
      const panel_step<T, I> step(all, rules, s);
      step.open(x);
      const I first = finishes ? step.own_end() : step.place_of(row);
      step.take(x, first, first, source, step.place_of(known), buffer);
      if (finishes) step.backward(x);
      step.close(x);
    }
    known = row;
  };
  take_rows_from(outside, all.first_column[last_panel], false);
  for (int from = node.processes.size() - 1; from >= 0; --from) {
    const auto rows = node.rows_of(from);
    if (from == rank) take_rows_from(x, 0, true);
    if (rows.count == 0) continue;
    meet();
    if (talks) {
      node.processes.broadcast(from == rank        ? node.pack(rows)
                               : node.x.count == 1 ? node.x.values + rows.first
                                                   : node.buffer,
                               node.x.count * rows.count, from);
      if (from != rank) node.unpack(rows);
    }
    meet();
    if (from > rank) take_rows_from(x, all.first_column[node.run_of(from).first - 1], false);
  }
}

}  // namespace nuq::solver
