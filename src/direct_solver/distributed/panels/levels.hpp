#pragma once

#include "direct_solver/distributed/agreement.hpp"
#include "direct_solver/distributed/panels/level_groups.hpp"
#include "direct_solver/distributed/panels/pending_updates.hpp"
#include "direct_solver/distributed/panels/shared_range.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

// A process's way from its leaves to the root. First come the panels that it has for itself. Then, at each node that it shares,
// the processes sum up what all their panels change in the node, and factor it together.
template <class T, class I>
class level_walk {
 public:
  // `l` and `u` have room for any process's range of a shared node.
  level_walk(const process_call<T, I>& call, const process_tree<I>& tree, const target_lists<I>& targets, const I* column_panel,
             const level_groups& groups, T* l, T* u)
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
#pragma omp critical(nuq_pivovts)
      counts += own;
    });
    if (rank_ == 0 && states_.status() == status::done && !progress_.complete()) states_.stop();
    return states_.status();
  }

 private:
  static constexpr std::string_view stage = "Zarelo for Clusters: factorization phase";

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
    if (thread.rank == 0) goes_on_ = distributed::agree(processes, states_.status()) == status::done;
    thread.meet();
    if (!goes_on_) return;
    const process_node<I> node = tree_.node_of(rank_, level);
    for (I owner = node.low; level > 0 && owner <= node.high; ++owner) {
      sum_updates(level, tree_.share(owner, level), static_cast<int>(owner - node.low), owner == rank_, thread);
    }
    shared_range<T, I>(call_, targets_, column_panel_, level, processes, node.low, l_, u_)
        .run(node.panels, thread, thread.rank, states_, progress_, rank_ == 0 && thread.rank == 0, counts);
  }

  // The buffers hold what each process adds; the owner's also has the range itself.
  void sum_updates(I level, supernode_range<I> range, int owner, bool is_own, const panel_thread& thread) {
    if (range.empty()) return;
    const factor<T, I>& all = call_.kept.all;
    const I first = all.first_column[range.first - 1], end = all.first_column[range.last];
    const position length = l_before(all, end) - l_before(all, first), u_length = u_before(all, end) - u_before(all, first);
    const factor<T, I> kept = call_.kept.at_level(level);
    T* const l = is_own ? kept.values + l_before(all, first) : nullptr;
    T* const u = is_own && u_length > 0 ? kept.u_values + u_before(all, first) : nullptr;
    fill(l_, l, length, thread);
    fill(u_, u, u_length, thread);
    add_pending_updates(call_, call_.kept.in_buffers(level, range.first, l_, u_), level, range, thread, thread.rank, states_);
    thread.meet();
    if (thread.rank == 0) {
      groups_[level].sum_at(owner, l_, l, length);
      if (u_length > 0) groups_[level].sum_at(owner, u_, u, u_length);
    }
    thread.meet();
  }
  static void fill(T* values, const T* from, position length, const panel_thread& thread) {
    const position begin = length * thread.rank / thread.size, end = length * (thread.rank + 1) / thread.size;
    if (from != nullptr) {
      std::copy(from + begin, from + end, values + begin);
    } else {
      std::fill(values + begin, values + end, T(0));
    }
  }

  static constexpr I most_groups = 64;

  const process_call<T, I>& call_;
  const process_tree<I>& tree_;
  const target_lists<I>& targets_;
  const I* column_panel_;
  const level_groups& groups_;
  T *l_, *u_;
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
