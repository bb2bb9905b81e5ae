/*
 * Runs panel_graph, which hands out the updates of a factorization by panels, without any
 * numerical work. Threads fetch a task with next, enter it in accounts and commit it, until they
 * are told that all is finished. accounts checks for each task that what it depends on has
 * happened, and at the end that nothing is missing. Two more tests cover stopping and a failed
 * allocation.
 */
#include "lapack/sched/panel_graph.hpp"

#include <vector>

#include "lapack/common/region.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

struct graph_case {
  const char* name;
  index_t columns, factored, copies;
};

const graph_case cases[] = {
    {"one panel", 1, 1, panel_graph::all_copies},
    {"square", 12, 12, panel_graph::all_copies},
    {"wide", 15, 4, panel_graph::all_copies},
    {"one panel for many columns", 9, 1, panel_graph::all_copies},
    {"one copy", 12, 12, 1},
    {"two copies, wide", 15, 6, 2},
    {"no copy counts as one", 5, 5, 0},
};

// A factorization that only keeps accounts. Plain variables stand for the panels' elements, so that tsan sees a task that runs
// before what it depends on.
struct accounts {
  // The number of copies is limited as 1 to columns, so 0 gives one slot. Panel 0 depends on no
  // update and no task factors it, hence it counts as factored from the start.
  explicit accounts(const graph_case& c)
      : sizes(c), received(c.columns, 0), is_factored(c.columns, 0), copies(std::clamp<index_t>(c.copies, 1, c.columns), -1) {
    factor(0);
  }

  void factor(index_t k) {
    is_factored[k] = 1;
    // Panels share the slots in turn: with 2 copies panel 2 replaces panel 0, which is allowed
    // only when nobody needs panel 0 any more.
    copies[k % copies.size()] = k;
  }

  void run(const panel_task& task) {
    // The update from the direct predecessor is the last one a panel needs, so the same task
    // factors it, unless it lies beyond the factored ones.
    const bool is_last = task.target < sizes.factored && task.source == task.target - 1;
    is_sound = is_sound && received[task.target] == task.source && is_factored[task.source] &&
               copies[task.source % copies.size()] == task.source &&
               task.kind == (is_last ? panel_task::update_and_factor : panel_task::update);
    ++received[task.target];
    if (task.kind == panel_task::update_and_factor) factor(task.target);
  }

  bool are_complete() const {
    for (index_t k = 0; k < sizes.columns; ++k) {
      // For 15 columns with 4 factored, panel 2 receives 2 updates and is factored; panel 10
      // receives 4 and is not.
      if (received[k] != std::min(k, sizes.factored) || is_factored[k] != (k < sizes.factored)) return false;
    }
    return true;
  }

  const graph_case& sizes;
  std::vector<index_t> received;
  std::vector<int> is_factored;
  std::vector<index_t> copies;
  std::atomic<bool> is_sound{true};
};

TEST(PanelGraph, HandsOutEveryUpdateOnceAndInOrder) {
  for (const graph_case& c : cases) {
    SCOPED_TRACE(c.name);
    in_every_team([&] {
      for (int run = 0; run < 50; ++run) {
        accounts panels(c);
        panel_graph graph(c.columns, c.factored, c.copies);
        run_region(8, [&](int, int) {
          panel_task task;
          while ((task = graph.next(task.target)).kind != panel_task::finished) {
            panels.run(task);
            // Only after the commit may others build on this task, so it must follow the run.
            graph.commit(task);
          }
        });
        ASSERT_TRUE(panels.is_sound);
        ASSERT_TRUE(panels.are_complete());
      }
    });
  }
}

TEST(PanelGraph, AStopReachesThoseWhoWait) {
  panel_graph graph(5, 5);
  const panel_task first = graph.take(0);
  // These tasks stay uncommitted, so that the threads below find nothing to do and wait for the
  // stop.
  for (index_t k = 2; k < 5; ++k) graph.take(k);
  run_region(3, [&](int rank, int) {
    if (rank == 0) graph.stop();
    EXPECT_EQ(graph.next(0).kind, panel_task::finished);
  });
  // A commit that comes after the stop must not bring the graph back to life.
  graph.commit(first);
  EXPECT_EQ(graph.next(0).kind, panel_task::finished);
}

TEST(PanelGraph, TellsThatMemoryRanOut) {
  const with<std::int64_t> no_memory(controls().fail_allocation, 1);
  EXPECT_FALSE(panel_graph(5, 5));
}

}  // namespace
}  // namespace nuq::test
