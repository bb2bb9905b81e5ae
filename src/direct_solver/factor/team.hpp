#pragma once

#include "direct_solver/factor/panel.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

// Of `threads`, how many a factorisation pays for. `size`: scalars behind a row; `bytes`: of a number.
template <class I>
int paying_threads_for(const supernodes<I>& all, double size, double bytes, int threads) {
  if (threads <= 1) return paying_threads(threads, 0, 0);
  double operations = 0, values = 0;
  for (I s = 1; s <= all.count; ++s) {
    const double rows = static_cast<double>(all.rows_of(s));
    const double columns = static_cast<double>(all.first_column[s] - all.first_column[s - 1]);
    operations += rows * rows * columns;
    values += rows * columns;
  }
  return paying_threads(threads, operations * size * size * size, values * size * size * bytes);
}

template <class T, class I>
int paying_threads_for(const factor_call<T, I>& call, int threads) {
  return paying_threads_for(call.all, static_cast<double>(call.all.shape.size), sizeof(T), threads);
}

// take_panels(worker, rank, size) runs on each thread and together takes every panel once. Answers with a status, or the
// matrix's row at which a positive definite factorisation failed; `counts` are those of all panels that were factored.
// `threads`: no more than pay.
template <class T, class I, class TakePanels>
std::int64_t factor_on_team(const factor_call<T, I>& call, int threads, pivot_counts& counts, TakePanels&& take_panels) {
  panel_states<I> states(call.done);
  std::int64_t work_done = 0;
  std::int32_t percent = 0;
  factor_progress progress(call.total_work, call.prints, work_done, percent, "Zarelo: factorization phase", threads <= 1);
  progress.open();
  run_team(threads, [&](int rank, int size) {
    panel_worker<T, I> worker(call, states, progress, rank == 0, rank);
    take_panels(worker, rank, size);
    counts.add_of_thread(worker.counts());
  });
  if (states.status() == status::done && !progress.complete()) states.stop();
  return states.status();
}

}  // namespace nuq::solver
