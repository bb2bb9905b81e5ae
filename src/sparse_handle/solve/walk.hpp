#pragma once

#include <atomic>

#include "sparse_handle/solve/task_graph.hpp"
#include "threading/barrier.hpp"

namespace nuq {

// One walk of a team over a task graph, from the first row to the last or back. Its counters are its own, so that several
// solves may use one graph at the same time.
template <class I>
class graph_walk {
 public:
  graph_walk(const task_graph<I>& graph, bool forward)
      : graph_(graph), forward_(forward), missing_(make_work<I>(graph.blocks)) {
    if (!missing_) return;
    const block_edges<I>& needs = forward ? graph.before : graph.after;
    for (index_t block = 0; block < graph.blocks; ++block) missing_[block] = static_cast<I>(needs.of(block).length);
  }
  explicit operator bool() const { return missing_ != nullptr; }

  // Every member of the team calls this once; solve(rows) runs for each block after all that it needs.
  template <class Solve>
  void run(const Solve& solve) {
    const block_edges<I>& needed_by = forward_ ? graph_.after : graph_.before;
    for (index_t taken; (taken = next_.fetch_add(1, std::memory_order_relaxed)) < graph_.colors;) {
      const index_t color = forward_ ? taken : graph_.colors - 1 - taken, length = graph_.length[color];
      for (index_t i = 0; i < length; ++i) {
        const index_t block = graph_.first_block[color] + (forward_ ? i : length - 1 - i);
        const std::atomic_ref<I> missing(missing_[block]);
        spin_until([&] { return missing.load(std::memory_order_acquire) == 0; });
        solve(graph_.rows(block));
        const range others = needed_by.of(block);
        for (index_t e = others.start; e < others.end(); ++e)
          std::atomic_ref<I>(missing_[needed_by.list[e]]).fetch_sub(1, std::memory_order_acq_rel);
      }
    }
  }

 private:
  const task_graph<I>& graph_;
  bool forward_;
  work_array<I> missing_;  // blocks that each one still waits for
  alignas(64) std::atomic<index_t> next_ = 0;
};

}  // namespace nuq
