/*
 * Factors a matrix in passes over nodes of the dissection, with the whole team inside one shared
 * object. Rank 0 gets the next pass from the schedule while the others wait; then all assemble the
 * nodes marked new, and after that bring updates into the panels and factor those of final nodes.
 * The pass, its counters and the barrier are shared, so the meetings between these steps keep one
 * step's writes apart from the next one's reads.
 */
#pragma once

#include "direct_solver/disk/schedule.hpp"
#include "direct_solver/disk/work_order.hpp"

namespace nuq::solver {

// The threads take the panels of a branch one by one, each the next one when it is free, and add updates in the order of their
// sources: so the result depends neither on the threads' number nor on their speed.
template <class T, class I>
class branch_walk {
 public:
  branch_walk(const ooc_team<T, I>& team, const work_order<T, I>& order, const fused_forward<T, I>& forward)
      : team_(team), call_(team.call), order_(order), schedule_(team, forward) {}

  // Every thread of the team calls this on the same object and with the same `size`, or the
  // barrier doesn't open. Each gets its own counts, which the caller adds up.
  pivot_counts run(int rank, int size) {
    supernode_step<T, I> step(team_, rank, rank == 0);
    const auto meet = [&] { nuq_barrier_wait(&barrier_, rank, static_cast<std::uint64_t>(size)); };
    for (;;) {
      if (rank == 0) plan();
      meet();
      if (!goes_on_) return step.counts();
      if (has_new_nodes()) {
        assemble(step);
        // One thread may update a panel that another has assembled, so all entries must be in
        // before the first update.
        meet();
      }
      work(step, size > 1);
      // Rank 0 overwrites the pass and its counters next, so nobody may still be reading them.
      meet();
    }
  }

 private:
  void plan() {
    goes_on_ = schedule_.next(pass_);
    next_panel_ = 0;
    for (int i = 0; i < pass_.node_count; ++i) next_new_[i] = pass_.nodes[i].first;
  }

  bool has_new_nodes() const { return std::any_of(pass_.is_new, pass_.is_new + pass_.node_count, std::identity{}); }

  void assemble(supernode_step<T, I>& step) {
    for (int i = 0; i < pass_.node_count; ++i) {
      if (!pass_.is_new[i]) continue;
      const I end = pass_.nodes[i].last;
      for (I first = next_new_[i]; first <= end && !team_.gives_up();) {
        const I last = step.last_to_assemble(first, end);
        // A failed exchange puts the current start into `first`, and the stretch is measured again
        // from there. If two threads see 5 and one takes 5 to 8, the other goes on from 9.
        if (!next_new_[i].compare_exchange_weak(first, last + 1)) continue;
        const panel<T, I> p = call_.panel_in_buffers(first);
        if (!step.assemble(first, last, p.values, p.u_values)) return;
        first = next_new_[i];
      }
    }
  }

  void work(supernode_step<T, I>& step, bool is_shared) {
    I before = 0;
    int node = 0;
    // The counter runs through the nodes as if they were one list. A thread's numbers only grow,
    // so `node` and `before` never go back. With nodes 5 to 7 and 10 to 11, k = 3 gives place 10
    // and k = 5 ends the work.
    for (I k; (k = next_panel_.fetch_add(1, std::memory_order_relaxed)), true;) {
      for (; node < pass_.node_count && k - before >= count(node); ++node) before += count(node);
      if (node == pass_.node_count) return;
      const I place = pass_.nodes[node].first + (k - before);
      work_on(is_shared ? order_[place] : place, node, step);
    }
  }
  I count(int node) const { return pass_.nodes[node].last - pass_.nodes[node].first + 1; }

  void work_on(I s, int node, supernode_step<T, I>& step) {
    if (team_.states.gives_up(s)) return;
    const panel<T, I> target = call_.panel_in_buffers(s);
    position next = call_.update_start[s - 1] - 1;
    bool is_mapped = false;
    const auto take_updates = [&](const supernode_range<I>& sources) {
      const position end = call_.update_end(s);
      // The list is sorted by the sources' columns, so the sources of one range stand together,
      // and the search can start where the last range ended.
      next = std::lower_bound(call_.update_column + next, call_.update_column + end, call_.first_column[sources.first - 1]) -
             call_.update_column;
      for (; next < end && call_.update_column[next] < call_.first_column[sources.last]; ++next) {
        if (!is_mapped) step.begin_updates(target);
        is_mapped = true;
        const I source = call_.column_supernode[call_.update_column[next] - 1];
        if (!team_.states.wait_for(source, s)) return false;
        step.update(target, call_.panel_in_buffers(source), call_.update_rows[next]);
      }
      return true;
    };
    // With a window, the target gets only the updates from there and isn't factored in this pass.
    if (!pass_.window.empty()) {
      take_updates(pass_.window);
      return;
    }
    for (int i = 0; i <= node; ++i) {
      if (pass_.is_final[i] && !pass_.nodes[i].empty() && !take_updates(pass_.nodes[i])) return;
    }
    if (pass_.is_final[node]) step.factor_and_write(target, s);
  }

  const ooc_team<T, I>& team_;
  const ooc_factor_call<T, I>& call_;
  const work_order<T, I>& order_;
  branch_schedule<T, I> schedule_;
  branch_pass<I> pass_;
  bool goes_on_ = false;
  alignas(64) std::atomic<I> next_panel_{0};  // apart from what all read all the time
  std::atomic<I> next_new_[branch_pass<I>::most];
  nuq_barrier barrier_{};
};

}  // namespace nuq::solver
