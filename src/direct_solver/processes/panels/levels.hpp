#pragma once

#include "direct_solver/processes/panels/level_groups.hpp"
#include "direct_solver/processes/panels/own_chunks.hpp"
#include "direct_solver/processes/panels/shared_range.hpp"
#include "direct_solver/processes/panels/shared_updates.hpp"
#include "platform/core/processes/agreement.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

// A process's way from its leaves to the root. First come the panels that it has for itself. Then, at each node that it shares,
// the processes sum up what all their panels change in the node, and factor it together.
template <class T, class I>
class level_walk {
 public:
  // There is room for any two runs of a shared node.
  level_walk(const process_call<T, I>& call, const process_tree<I>& tree, const target_lists<I>& targets, const I* column_panel,
             const level_groups& groups, const panel_room<T>& l, const panel_room<T>& u)
      : call_(call),
        tree_(tree),
        targets_(targets),
        column_panel_(column_panel),
        groups_(groups),
        l_(l),
        u_(u),
        rank_(call.kept.rank),
        states_(call.done),
        progress_(call.total_work, call.prints && rank_ == 0, work_done_, percent_, stage) {}

  // A status, or the factor's row at which a positive definite factorisation failed: this process's own, others may have met
  // another one. `counts` are those of its panels.
  std::int64_t run(int threads, pivot_counts& counts) {
    if (rank_ == 0) progress_.open();
    run_team(threads, [&](int thread, int size) {
      pivot_counts own;
      walk({&barrier_, thread, size, &next_}, own);
      counts.add_of_thread(own);
    });
    if (rank_ == 0 && states_.status() == status::done && !progress_.complete()) states_.stop();
    return own_status();
  }

 private:
  static constexpr std::string_view stage = "Zarelo for Clusters: factorization phase";

  std::int64_t own_status() const {
    const panels_on_disk* const on_disk = call_.kept.all.on_disk;
    return on_disk != nullptr && on_disk->error() != transfer::done ? status::disk_failed : states_.status();
  }

  void walk(const panel_thread& thread, pivot_counts& counts) {
    I level = 0;
    if (!tree_.node_of(rank_, 0).is_shared()) {
      factor_own_subtree(thread, counts);
      do ++level;
      while (level < tree_.levels() && !tree_.node_of(rank_, level).is_shared());
    }
    for (; level < tree_.levels(); ++level) factor_shared_node(level, thread, counts);
  }

  // Groups of threads begin at leaves of their own, then help the others. Panels wait for their sources, whoever has them.
  void factor_own_subtree(const panel_thread& thread, pivot_counts& counts) {
    own_panel_worker<T, I> worker(call_, states_, progress_, rank_ == 0 && thread.rank == 0, thread.rank);
    if (call_.reached != nullptr) {
      const own_chunks<T, I> chunks(call_, states_);
      chunks.factor(tree_.share(rank_, 0), thread, worker);
      chunks.factor(own_separators(), thread, worker);
      counts += worker.counts();
      return;
    }
    const I groups = std::min<I>(tree_.thread_groups(rank_, thread.size), most_groups);
    if (thread.rank == 0) {
      for (I group = 0; group < groups; ++group) group_next_[group] = tree_.group_share(rank_, group, groups).first;
      next_ = own_separators().first;
    }
    thread.meet();
    const I own = static_cast<I>(std::int64_t{thread.rank} * groups / thread.size);
    for (I i = 0; i < groups; ++i) {
      const I group = (own + i) % groups;
      panel_thread part = thread;
      part.next = &group_next_[group];
      factor_own_range(worker, part, tree_.group_share(rank_, group, groups).last);
    }
    factor_own_range(worker, thread, own_separators().last);
    counts += worker.counts();
  }
  supernode_range<I> own_separators() const {
    const bool has_some = tree_.levels() > 1 && !tree_.node_of(rank_, 1).is_shared();
    return has_some ? tree_.share(rank_, 1) : supernode_range<I>{};
  }

  // A failure ends the arithmetic at once, but not the messages, for which the others wait; at the next node they know.
  void factor_shared_node(I level, const panel_thread& thread, pivot_counts& counts) {
    const distributed::group& processes = groups_[level];
    thread.meet();
    if (thread.rank == 0) goes_on_ = distributed::agree(processes, own_status()) == status::done;
    thread.meet();
    if (!goes_on_) return;
    const process_node<I> node = tree_.node_of(rank_, level);
    if (level > 0) shared_updates<T, I>(call_, level, node.low, processes, l_, u_).run(thread, states_);
    shared_range<T, I>(call_, targets_, column_panel_, level, processes, node.low, l_, u_)
        .run(node.panels.first, thread, thread.rank, states_, progress_, rank_ == 0 && thread.rank == 0, counts);
  }

  static constexpr I most_groups = 64;

  const process_call<T, I>& call_;
  const process_tree<I>& tree_;
  const target_lists<I>& targets_;
  const I* column_panel_;
  const level_groups& groups_;
  panel_room<T> l_, u_;
  I rank_;

  panel_states<I> states_;
  std::int64_t work_done_ = 0;
  std::int32_t percent_ = 0;
  factor_progress progress_;
  nuq_barrier barrier_;
  std::int64_t next_ = 0;
  std::int64_t group_next_[most_groups];
  bool goes_on_ = true;
};

}  // namespace nuq::solver
