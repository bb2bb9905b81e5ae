#pragma once

#include "blas/round_up.hpp"
#include "direct_solver/processes/panel_solve/backward.hpp"
#include "direct_solver/processes/panel_solve/forward.hpp"
#include "direct_solver/processes/panel_solve/own_subtree.hpp"
#include "direct_solver/processes/panel_solve/reduction.hpp"
#include "direct_solver/processes/panel_solve/tree_vectors.hpp"
#include "direct_solver/processes/panels/levels.hpp"
#include "direct_solver/solve/solve_part.hpp"

namespace nuq::solver {

// A solve, or one step of it, with a factor of which each process has some panels.
template <class T, class I>
struct spread_solve {
  const kept_panels<T, I>& kept;
  const process_tree<I>& tree;
  const level_groups& groups;
  solve_rules rules;
  tree_vectors<T> x;  // on entry each process has its own rows, and zeros in all others
  solve_part<I> part;
};

// A process's way through the factor: from its leaves to the root, and back. Of one column, threads work on different leaves
// and share large panels of the process's own; of several, each thread has some to itself, all the way.
template <class T, class I>
class solve_walk {
 public:
  explicit solve_walk(const spread_solve<T, I>& call)
      : call_(call), kept_(call.kept), tree_(call.tree), x_(call.x), rank_(kept_.rank), in_slices_(x_.count() > 1) {}

  // For this process alone. Nothing can fail afterwards.
  [[nodiscard]] bool allocate(int threads) {
    position longest = 1;
    for (I level = 0; level < tree_.levels(); ++level) {
      const factor<T, I> all = kept_.at_level(level);
      const supernode_range<I> own = tree_.share(rank_, level);
      for (I s = own.first; s <= own.last; ++s) longest = std::max(longest, panel_of(all, s).below());
      const process_node<I> node = tree_.node_of(rank_, level);
      for (I other = node.low; node.is_shared() && other <= node.high; ++other) {
        const supernode_range<I> run = tree_.share(other, level);
        if (!run.empty()) longest = std::max(longest, first_row(run.last + 1) - first_row(run.first));
      }
    }
    buffer_length_ = longest;
    buffers_ = make_work<T>((in_slices_ ? x_.count() : paying(threads)) * longest);
    if (!buffers_) return false;
    const I groups = in_slices_ ? 1 : thread_groups(threads);
    if (groups == 1) return true;
    first_outside_ = first_row(tree_.separators().first);
    outside_length_ = first_row(kept_.all.count + 1) - first_outside_;
    outside_ = make_work<T>(groups * outside_length_);
    return outside_ != nullptr;
  }

  // At most as many threads as memory was allocated for.
  void run(int threads) {
    run_team(paying(threads), [&](int thread, int size) { walk(thread, size); });
  }

 private:
  static constexpr I most_groups = 64;

  void walk(int thread, int size) {
    const auto meet = [&] { nuq_barrier_wait(&barrier_, thread, size); };
    const index_t begin = in_slices_ ? x_.count() * thread / size : 0, end = in_slices_ ? x_.count() * (thread + 1) / size : 1;
    const part own{thread, size, x_.columns(begin, end), buffers_.get() + (in_slices_ ? begin : thread) * buffer_length_};
    const solve_part<I>& wanted = call_.part;
    meet();
    if (!wanted.forward.empty()) forward(own, meet);
    exchange_between(own, wanted.forward, wanted.diagonal);
    if (call_.rules.has_diagonal()) {
      each_own_panel(own, wanted.diagonal, [&](const factor<T, I>& all, const columns_view<T>& x, I s) {
        const panel_step<T, I> step(all, call_.rules, s);
        step.open(x);
        step.divide(x);
        step.close(x);
      });
    }
    exchange_between(own, wanted.diagonal, wanted.backward);
    meet();
    if (!wanted.backward.empty()) backward(own, meet);
  }

  struct part {
    int thread, size;
    tree_vectors<T> x;
    T* buffer;
  };

  position first_row(I panel) const { return kept_.all.shape.before(kept_.all.first_column[panel - 1]); }
  // Threads without leaves of their own would only help with large panels, which gains nothing here: four processes need 5.9 ms
  // for a cube of 40³ points with one thread each, and 5.8 with two. Where cores are busy, such threads cost more than they do.
  int paying(int threads) const {
    return static_cast<int>(in_slices_ ? std::min<index_t>(threads, x_.count()) : thread_groups(threads));
  }
  I thread_groups(int threads) const { return std::min(tree_.thread_groups(rank_, static_cast<I>(threads)), most_groups); }
  bool shares(I level) const { return tree_.node_of(rank_, level).is_shared(); }
  supernode_range<I> own_separators() const {
    return tree_.levels() > 1 && !shares(1) ? tree_.share(rank_, 1) : supernode_range<I>{};
  }

  // Each panel has its thread, whatever is taken: steps that follow each other need no meeting.
  template <class Visit>
  void each_own_panel(const part& own, const supernode_range<I>& taken, Visit&& visit) const {
    for (I level = 0; level < tree_.levels(); ++level) {
      const factor<T, I> all = kept_.at_level(level);
      const supernode_range<I> run = tree_.share(rank_, level);
      for (I s = run.first + (in_slices_ ? 0 : own.thread); s <= run.last; s += in_slices_ ? 1 : own.size) {
        if (taken.has(s)) visit(all, own.x.at_level(level), s);
      }
    }
  }

  // The sweeps leave and expect the rows of indefinite blocks in the order of their pivots. Where a panel has one step and not
  // the next, its rows go back to the factor's order, which is what callers see.
  void exchange_between(const part& own, const supernode_range<I>& before, const supernode_range<I>& after) const {
    if (!call_.rules.has_diagonal() || (before.first == after.first && before.last == after.last)) return;
    each_own_panel(own, all_panels<I>, [&](const factor<T, I>& all, const columns_view<T>& x, I s) {
      const bool was = before.has(s);
      if (was == after.has(s)) return;
      const panel<T, I> p = panel_of(all, s);
      exchange_rows(call_.rules.bunch_kaufman(), was, p.width, p.pivots, x.count,
                    x.values + kept_.all.shape.before(p.first_column), x.ld);
    });
  }

  template <class Meet>
  void forward(const part& own, const Meet& meet) {
    I level = 0;
    if (!shares(0)) {
      in_slices_ ? forward_alone(own) : forward_together(own, meet);
      do ++level;
      while (level < tree_.levels() && !shares(level));
    }
    for (; level < tree_.levels(); ++level) {
      const shared_node<T, I> node = node_at(level);
      const factor<T, I> all = kept_.at_level(level);
      if (in_slices_) meet();
      if (level > 0 && own.thread == 0) sum_from_higher_ranks(node);
      if (in_slices_) {
        forward_in_node(node, all, call_.rules, own.x.at_level(level), own.x.separators, own.buffer, own.thread == 0, meet,
                        call_.part.forward);
      } else if (own.thread == 0) {
        forward_in_node(node, all, call_.rules, own.x.at_level(level), own.x.separators, own.buffer, true, meet_nobody,
                        call_.part.forward);
      }
    }
    meet();
  }
  void forward_alone(const part& own) const {
    const sweep_team<decltype(meet_nobody)> alone{0, 1, meet_nobody};
    forward_in_run(kept_.at_level(0), call_.rules, common(tree_.share(rank_, 0), call_.part.forward), own.x.leaves,
                   own.x.separators, own.buffer, alone);
    forward_in_run(kept_.at_level(1), call_.rules, common(own_separators(), call_.part.forward), own.x.separators,
                   own.x.separators, own.buffer, alone);
  }

  // Each group of threads has its own leaves, and a vector for what they change in the separators.
  template <class Meet>
  void forward_together(const part& own, const Meet& meet) {
    const I groups = thread_groups(own.size), group = group_of(own.thread, own.size, groups);
    const int first = first_of(group, own.size, groups), size = first_of(group + 1, own.size, groups) - first;
    const auto meet_group = [&] { nuq_barrier_wait(&group_barriers_[group], own.thread - first, size); };
    const columns_view<T> outside = groups == 1 ? own.x.separators : outside_of(group);
    if (groups > 1 && own.thread == first) std::fill_n(outside.values + first_outside_, outside_length_, T(0));
    forward_in_run(kept_.at_level(0), call_.rules, common(tree_.group_share(rank_, group, groups), call_.part.forward),
                   own.x.leaves, outside, own.buffer, sweep_team<decltype(meet_group)>{own.thread - first, size, meet_group});
    meet();
    if (groups > 1) add_outside(own, groups);
    if (groups > 1) meet();
    forward_in_run(kept_.at_level(1), call_.rules, common(own_separators(), call_.part.forward), own.x.separators,
                   own.x.separators, own.buffer, sweep_team<Meet>{own.thread, own.size, meet});
    meet();
  }
  static I group_of(int thread, int size, I groups) { return static_cast<I>(std::int64_t{thread} * groups / size); }
  static int first_of(I group, int size, I groups) { return static_cast<int>(quotient_up(std::int64_t{group} * size, groups)); }
  columns_view<T> outside_of(I group) const { return {outside_.get() + group * outside_length_ - first_outside_, 0, 1}; }

  // In the groups' order.
  void add_outside(const part& own, I groups) const {
    const position begin = first_outside_ + outside_length_ * own.thread / own.size;
    const position end = first_outside_ + outside_length_ * (own.thread + 1) / own.size;
    for (I group = 0; group < groups; ++group) {
      const T* const from = outside_of(group).values;
      for (position i = begin; i < end; ++i) own.x.separators.values[i] += from[i];
    }
  }

  template <class Meet>
  void backward(const part& own, const Meet& meet) {
    for (I level = tree_.levels() - 1; level >= 0 && shares(level); --level) {
      const shared_node<T, I> node = node_at(level);
      const factor<T, I> all = kept_.at_level(level);
      const I last = tree_.node_of(rank_, level).panels.last;
      if (in_slices_) {
        backward_in_node(node, all, call_.rules, own.x.at_level(level), own.x.separators, own.buffer, last, own.thread == 0,
                         meet, call_.part.backward);
      } else if (own.thread == 0) {
        backward_in_node(node, all, call_.rules, own.x.at_level(level), own.x.separators, own.buffer, last, true, meet_nobody,
                         call_.part.backward);
      }
    }
    if (shares(0)) return meet();
    if (in_slices_ || own.thread == 0)
      backward_in_run(kept_.at_level(1), call_.rules, common(own_separators(), call_.part.backward), own.x.separators,
                      own.x.separators, own.buffer);
    meet();
    const I groups = in_slices_ ? 1 : thread_groups(own.size), group = group_of(own.thread, own.size, groups);
    if (in_slices_ || own.thread == first_of(group, own.size, groups))
      backward_in_run(kept_.at_level(0), call_.rules,
                      common(tree_.group_share(rank_, in_slices_ ? 0 : group, groups), call_.part.backward), own.x.leaves,
                      own.x.separators, own.buffer);
    meet();
  }

  shared_node<T, I> node_at(I level) const {
    return {call_.groups[level], kept_.shares,       level,         tree_.node_of(rank_, level).low, kept_.all.first_column,
            kept_.all.shape,     x_.at_level(level), buffers_.get()};
  }

  const spread_solve<T, I>& call_;
  const kept_panels<T, I>& kept_;
  const process_tree<I>& tree_;
  tree_vectors<T> x_;
  I rank_;
  bool in_slices_;

  position buffer_length_ = 0;  // for each thread, or column
  work_array<T> buffers_;
  position first_outside_ = 0, outside_length_ = 0;
  work_array<T> outside_;
  nuq_barrier barrier_;
  nuq_barrier group_barriers_[most_groups];
};

}  // namespace nuq::solver
