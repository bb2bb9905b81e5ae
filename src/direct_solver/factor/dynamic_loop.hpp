#pragma once

#include "direct_solver/factor/panel_runs.hpp"
#include "direct_solver/factor/team.hpp"

namespace nuq::solver {

// The threads take panels from one list, each the next ones when it is free, and wait for those that aren't factored yet.
template <class T, class I>
class dynamic_loop {
 public:
  explicit dynamic_loop(const factor_call<T, I>& call) : call_(call) {}

  // A status, or the matrix's row at which a positive definite factorisation failed. `counts` are those of all panels that were
  // factored.
  std::int64_t run(int threads, pivot_counts& counts) const {
    if (threads > 1 && !sources_come_first()) return status::invalid;
    threads = paying_threads_for(call_, threads);  // one alone goes from the first panel on, and so ends at once where it fails
    std::atomic<std::int64_t> next{0};
    panel_runs<I> runs;
    if (threads > 1 && runs.find(call_, threads)) {
      return factor_on_team(call_, threads, counts, [&](panel_worker<T, I>& worker, int, int) {
        for (std::int64_t k; (k = next.fetch_add(1, std::memory_order_relaxed)) < runs.count();)
          for (I s = runs[k].first; s <= runs[k].last; ++s) worker.run(s);
      });
    }
    return factor_on_team(call_, threads, counts, [&](panel_worker<T, I>& worker, int, int size) {
      for (I s = 1; size == 1 && s <= call_.all.count; ++s) worker.run(s);
      for (std::int64_t k; size > 1 && (k = next.fetch_add(1, std::memory_order_relaxed)) < call_.all.count;)
        worker.run(std::abs(call_.order_of_work[k]));
    });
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
      for (position u = call_.updates.begin(s); u < call_.updates.start[s]; ++u) {
        if (place[call_.updates.source[u] - 1] > place[s - 1]) return false;
      }
    }
    return true;
  }

  const factor_call<T, I>& call_;
};

}  // namespace nuq::solver
