#pragma once

#include <array>
#include <atomic>

#include "sparse_handle/solve/task_graph.hpp"
#include "threading/barrier.hpp"

namespace nuq {

// One walk of a team over a task graph that may be shared, from the first row to the last or back. Each member tells which step
// it has done last: it takes its blocks in the order of all, so that this says whether any other one is done. All that belongs
// to the walk, so that several solves may use one graph at the same time.
template <class I>
class graph_walk {
 public:
  graph_walk(const task_graph<I>& graph, bool forward) : graph_(graph), forward_(forward) {}

  // Every member of the team calls this once; solve(block) runs for each block after all that it needs.
  template <class Solve>
  void run(int rank, int size, const Solve& solve) {
    if (graph_.level_count > 0) return run_by_levels(rank, size, solve);
    const lane_waits<I>& waits = forward_ ? graph_.forward : graph_.backward;
    const range own = split::proportional(lane_count, size, rank);
    if (own.length < 1) return;
    std::array<index_t, lane_count> head;  // the first lane of whoever has this one
    for (int member = 0; member < size; ++member) {
      const range lanes = split::proportional(lane_count, size, member);
      std::fill_n(&head[0] + lanes.start, lanes.length, lanes.start);
    }
    std::array<index_t, lane_count> seen{};
    for (index_t taken = 0; taken < graph_.stages; ++taken) {
      const index_t stage = forward_ ? taken : graph_.stages - 1 - taken;
      const index_t start = graph_.lane_start(stage, own.start), end = graph_.lane_start(stage, own.end());
      for (index_t i = 0; i < end - start; ++i) {
        const index_t block = forward_ ? start + i : end - 1 - i, step = forward_ ? block : graph_.blocks - 1 - block;
        for (index_t w = waits.starts[step]; w < waits.starts[step + 1]; ++w) {
          const auto [lane, needed] = waits.list[w];
          const index_t other = head[lane];
          if (other == own.start || seen[other] > needed) continue;
          spin_until([&] { return (seen[other] = steps_[other].done.load(std::memory_order_acquire)) > needed; });
        }
        solve(block);
        // Nobody else is told: the line that the others read would have to come back each time.
        const auto [first, last] = waits.waiting[step];
        if (first < own.start || last >= own.end()) steps_[own.start].done.store(step + 1, std::memory_order_release);
      }
    }
  }

 private:
  // Whatever a block needs on the way back has needed it on the way here: the levels serve both, in opposite order.
  template <class Solve>
  void run_by_levels(int rank, int size, const Solve& solve) {
    for (index_t i = 0; i < graph_.level_count; ++i) {
      const range level = graph_.levels.of(forward_ ? i : graph_.level_count - 1 - i);
      const range own = split::proportional(level.length, size, rank);
      for (index_t k = own.start; k < own.end(); ++k) solve(graph_.levels.list[level.start + k]);
      nuq_barrier_wait(&barrier_, rank, static_cast<std::uint64_t>(size));
    }
  }

  struct alignas(64) own_line {
    std::atomic<index_t> done = 0;
  };

  const task_graph<I>& graph_;
  bool forward_;
  std::array<own_line, lane_count> steps_;  // by heads
  nuq_barrier barrier_;                     // between levels
};

}  // namespace nuq
