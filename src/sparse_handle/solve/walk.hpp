#pragma once

#include <atomic>

#include "sparse_handle/solve/task_graph.hpp"
#include "threading/barrier.hpp"

namespace nuq {

// One walk of a team over a task graph, from the first row to the last or back. Each member has its part of every long colour:
// on a grid it finds most of what it needs in its own cache, and begins with a colour while others are still busy with the one
// before. For each colour the walk tells how many blocks are done; others only look again when what they saw last isn't enough.
// All that belongs to the walk, so that several solves may use one graph at the same time.
template <class I>
class graph_walk {
 public:
  graph_walk(const task_graph<I>& graph, bool forward)
      : graph_(graph), forward_(forward), reached_(make_work<own_line>(graph.colors)) {
    for (index_t color = 0; reached_ && color < graph.colors; ++color) reached_[color].steps = 0;
  }
  explicit operator bool() const { return reached_ != nullptr; }

  // Every member of the team calls this once; solve(block) runs for each block after all that it needs.
  template <class Solve>
  void run(int rank, int size, const Solve& solve) {
    const block_edges<I>& needs = forward_ ? graph_.before : graph_.after;
    index_t seen_color = -1, seen = 0;
    const auto wait = [&](index_t color, index_t wanted) {
      if (color == seen_color && seen >= wanted) return;
      const std::atomic_ref<index_t> steps(reached_[color].steps);
      spin_until([&] { return (seen = steps.load(std::memory_order_acquire)) >= wanted; });
      seen_color = color;
    };
    for (index_t taken = 0; taken < graph_.colors; ++taken) {
      const index_t color = forward_ ? taken : graph_.colors - 1 - taken, length = graph_.length[color];
      const range own = share(color, rank, size);
      if (own.start > 0 && own.length > 0) wait(color, own.start);
      for (index_t i = own.start; i < own.end(); ++i) {
        const index_t block = graph_.first_block[color] + (forward_ ? i : length - 1 - i);
        const range others = needs.of(block);
        for (index_t e = others.start; e < others.end(); ++e) {
          const index_t needed = needs.list[e], its_color = graph_.color[needed];
          wait(its_color, steps_to(needed, its_color));
        }
        solve(block);
        std::atomic_ref<index_t>(reached_[color].steps).store(i + 1, std::memory_order_release);
      }
    }
  }

 private:
  struct alignas(64) own_line {
    index_t steps;
  };

  // Members without a part of one short colour have one of the next.
  range share(index_t color, int rank, int size) const {
    const index_t length = graph_.length[color];
    if (length >= size) return split::proportional(length, size, rank);
    const index_t place = (rank + color) % size;
    return {place, place < length ? 1 : 0};
  }
  // How many blocks of its colour are done when this one is.
  index_t steps_to(index_t block, index_t color) const {
    const index_t place = block - graph_.first_block[color];
    return forward_ ? place + 1 : graph_.length[color] - place;
  }

  const task_graph<I>& graph_;
  bool forward_;
  work_array<own_line> reached_;
};

}  // namespace nuq
