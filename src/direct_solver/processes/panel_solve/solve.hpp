#pragma once

#include "direct_solver/processes/panel_solve/levels.hpp"
#include "direct_solver/processes/panel_solve/right_hand_side.hpp"
#include "platform/core/processes/agreement.hpp"
#include "threading/paying_threads.hpp"

namespace nuq::solver {

template <class T, class I>
int paying_threads_for(const spread_solve<T, I>& call, int threads) {
  double stored = 0;
  for (I s = 1; s <= call.kept.all.count; ++s) {
    if (call.kept.level_of(s) < 0) continue;
    const panel<T, I> p = call.kept.at(s);
    stored += static_cast<double>(p.width) * static_cast<double>(p.height);
  }
  return paying_threads(threads, 4 * stored * static_cast<double>(call.x.count()), 2 * stored * sizeof(T));
}

// Solves with right-hand sides of which each process has its own rows, and zeros in all others. Its rows become those of the
// solutions. All processes call it alike and get the same status. Nothing writes to the factor.
template <class T, class I>
int solve_own_rows(const distributed::group& all, const spread_solve<T, I>& call, int threads) {
  threads = paying_threads_for(call, threads);
  solve_walk<T, I> walk(call);
  if (!distributed::all_have(all, walk.allocate(threads))) return status::out_of_memory;
  walk.run(threads);
  return status::done;
}

// The same for whole vectors, whose solutions process 0 gets. give_rows(row exchange, threads) leaves every process its own
// rows and zeros.
template <class T, class I, class GiveRows>
int solve_together(const distributed::group& all, const spread_solve<T, I>& call, int threads, const GiveRows& give_rows) {
  threads = paying_threads_for(call, threads);
  row_exchange<T, I> rows(all, call.tree, call.kept.all.first_column, call.kept.all.shape, call.x);
  solve_walk<T, I> walk(call);
  const bool has_memory = rows.allocate() && walk.allocate(threads);
  if (!distributed::all_have(all, has_memory)) return status::out_of_memory;
  give_rows(rows, threads);
  walk.run(threads);
  rows.gather(threads);
  return status::done;
}

// The right-hand sides stand on process 0; on the others x is room for the rows that they touch.
template <class T, class I>
int solve_from_root(const distributed::group& all, const spread_solve<T, I>& call, int threads) {
  return solve_together(all, call, threads, [](const row_exchange<T, I>& rows, int team) { rows.share_out(team); });
}
// Every process has them.
template <class T, class I>
int solve_from_copies(const distributed::group& all, const spread_solve<T, I>& call, int threads) {
  return solve_together(all, call, threads, [](const row_exchange<T, I>& rows, int team) { rows.keep_own(team); });
}

}  // namespace nuq::solver
