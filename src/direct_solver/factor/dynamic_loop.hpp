#pragma once

#include "direct_solver/factor/panel.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

// The threads take the panels from one list, each the next one when it is free, and wait for those that aren't factored yet.
template <class T, class I>
class dynamic_loop {
 public:
  explicit dynamic_loop(const factor_call<T, I>& call) : call_(call) {}

  // A status, or the matrix's row at which a positive definite factorisation failed. `counts` are those of all panels that were
  // factored.
  std::int64_t run(int threads, pivot_counts& counts) const {
    if (threads > 1 && !sources_come_first()) return status::invalid;
    const I panels = call_.all.count;
    panel_states<I> states(call_.done);
    factor_progress progress(call_.total_work, call_.prints);
    std::atomic<std::int64_t> next{0};
    run_team(paying(threads), [&](int rank, int size) {
      panel_worker<T, I> worker(call_, states, progress, rank);
      for (std::int64_t k; (k = next.fetch_add(1, std::memory_order_relaxed)) < panels;) {
        worker.run(size > 1 ? std::abs(call_.order_of_work[k]) : static_cast<I>(k + 1));
      }
#pragma omp critical(nuq_pivovts)
      counts += worker.counts();
    });
    if (states.status() == status::done && !progress.complete()) states.stop();
    return states.status();
  }

 private:
  // Else the threads would wait for each other for ever.
  bool sources_come_first() const {
    const I panels = call_.all.count;
    const I* const order = call_.order_of_work;
    I rising = 0;
    while (rising < panels && std::abs(order[rising]) == rising + 1) ++rising;
    if (rising == panels) return true;
    position* const place = call_.maps;
    std::fill_n(place, panels, 0);
    for (I k = 0; k < panels; ++k) {
      const I s = std::abs(order[k]);
      if (s < 1 || s > panels || place[s - 1] != 0) return false;
      place[s - 1] = k + 1;
    }
    for (I s = 1; s <= panels; ++s) {
      for (position u = call_.updates.start[s - 1]; u < call_.updates.start[s]; ++u) {
        if (place[call_.updates.source[u] - 1] > place[s - 1]) return false;
      }
    }
    return true;
  }

  int paying(int threads) const {
    double operations = 0, values = 0;
    for (I s = 1; s <= call_.all.count; ++s) {
      const double rows = static_cast<double>(call_.all.row_start[s] - call_.all.row_start[s - 1]);
      const double columns = static_cast<double>(call_.all.first_column[s] - call_.all.first_column[s - 1]);
      operations += rows * rows * columns;
      values += rows * columns;
    }
    const double size = static_cast<double>(call_.all.shape.size);
    return paying_threads(threads, operations * size * size * size, values * size * size * sizeof(T));
  }

  const factor_call<T, I>& call_;
};

}  // namespace nuq::solver
