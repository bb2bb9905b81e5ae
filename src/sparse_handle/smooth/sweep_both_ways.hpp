#pragma once

#include "sparse_blas/split.hpp"
#include "sparse_handle/solve/walk.hpp"
#include "threading/team.hpp"

namespace nuq {

// One step of a smoother: a sweep over the graph's blocks from the first on, and one back, by a team or alone. What comes
// before and after needs no order: step.begin(blocks) and step.finish(blocks) get each thread's share.
template <class I, class Step>
void sweep_both_ways(const task_graph<I>& graph, int threads, const Step& step) {
  const auto forward = [&](index_t block) { step.forward(block); };
  const auto backward = [&](index_t block) { step.backward(block); };
  if (threads > 1) {
    graph_walk<I> down(graph, true), up(graph, false);
    nuq_barrier barrier;
    return run_team(threads, [&](int rank, int size) {
      const auto meet = [&] { nuq_barrier_wait(&barrier, rank, static_cast<std::uint64_t>(size)); };
      const range share = split::proportional(graph.blocks, size, rank);
      step.begin(share);
      meet();
      down.run(rank, size, forward);
      meet();
      up.run(rank, size, backward);
      meet();
      step.finish(share);
    });
  }
  const range all{0, graph.blocks};
  step.begin(all);
  for (index_t block = 0; block < graph.blocks; ++block) forward(block);
  for (index_t block = graph.blocks - 1; block >= 0; --block) backward(block);
  step.finish(all);
}

}  // namespace nuq
