#pragma once

#include "direct_solver/processes/panel_solve/panel_step.hpp"
#include "direct_solver/processes/panel_solve/shared_node.hpp"

namespace nuq::solver {

// Forward through a node that processes share, in the order of their ranks. Each one first changes the rows of the next, which
// can go on at once, then those of the one after it. Every thread of a process calls it with its own columns `x` of the
// node's and a buffer for them; the first thread talks to the others. What lies behind the node stands in `outside`. `all`
// leads to the process's own panels of the node, of which only those in `taken` take part.
template <class T, class I, class Meet>
void forward_in_node(const shared_node<T, I>& node, const factor<T, I>& all, const solve_rules& rules, const columns_view<T>& x,
                     const columns_view<T>& outside, T* buffer, bool talks, const Meet& meet, const supernode_range<I>& taken) {
  constexpr int tag = 62;
  const int rank = node.processes.rank(), size = node.processes.size();
  const supernode_range<I> own = node.run_of(rank);
  const supernode_range<I> panels = common(own, taken);
  const auto own_rows = node.rows_of(rank);
  for (int from = 0; talks && own_rows.count > 0 && from < rank; ++from) {
    node.processes.receive(node.buffer, node.x.count * own_rows.count, from, tag);
    node.add_from_buffer(own_rows);
  }

  I done_before = own.empty() ? 0 : all.first_column[own.first - 1];  // rows before this one have all changes
  bool is_first = true;
  for (int to = rank + 1; to <= size; ++to) {
    const bool is_last = to == size;
    if (!is_last && node.run_of(to).empty()) continue;
    meet();
    for (I s = panels.first; s <= panels.last; ++s) {
      const panel_step<T, I> step(all, rules, s);
      step.open(x);
      if (is_first) step.forward(x);
      const I end = is_last ? step.end() : step.place_of(all.first_column[node.run_of(to).last]);
      const I first = step.place_of(done_before);
      const I border = is_last ? std::max(first, step.place_of(all.first_column[own.last])) : end;
      step.change(x, first, border, x, buffer);
      step.change(x, border, end, outside, buffer);
      step.close(x);
    }
    meet();
    is_first = false;
    if (is_last) return;
    done_before = all.first_column[node.run_of(to).last];
    if (!talks) continue;
    const auto rows = node.rows_of(to);
    node.processes.send(node.pack(rows), node.x.count * rows.count, to, tag);
  }
}

}  // namespace nuq::solver
