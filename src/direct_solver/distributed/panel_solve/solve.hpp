#pragma once

#include "direct_solver/distributed/agreement.hpp"
#include "direct_solver/distributed/panel_solve/levels.hpp"
#include "direct_solver/distributed/panel_solve/right_hand_side.hpp"
#include "threading/paying_threads.hpp"

namespace nuq::solver {

// Solves with right-hand sides that stand on process 0, in the factor's order, and leaves the solutions there; on the others x
// is room of the same size. All processes call it alike and get the same status. Nothing writes to the factor.
template <class T, class I>
int solve_from_root(const distributed::group& all, const spread_solve<T, I>& call, int threads) {
  double stored = 0;
  for (I s = 1; s <= call.kept.all.count; ++s) {
    if (call.kept.level_of(s) < 0) continue;
    const panel<T, I> p = call.kept.at(s);
    stored += static_cast<double>(p.width) * static_cast<double>(p.height);
  }
  threads = paying_threads(threads, 4 * stored * static_cast<double>(call.x.count), 2 * stored * sizeof(T));
  row_exchange<T, I> rows(all, call.tree, call.kept.all.first_column, call.kept.all.shape, call.x);
  solve_walk<T, I> walk(call);
  const bool has_memory = rows.allocate() && walk.allocate(threads);
  if (!distributed::all_have(all, has_memory)) return status::out_of_memory;
  rows.share_out(threads);
  walk.run(threads);
  rows.gather(threads);
  return status::done;
}

}  // namespace nuq::solver
