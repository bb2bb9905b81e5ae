#pragma once

#include "direct_solver/distributed/group.hpp"
#include "direct_solver/distributed/panels/own_range.hpp"
#include "direct_solver/distributed/panels/target_lists.hpp"
#include "platform/core/solver/supernode/update.hpp"

namespace nuq::solver {

// The panels of one node that several processes share, from first to last: the owner factors each and sends it to the whole
// node, then every process updates its own later ones. Processes whose panels are all done go on receiving: so all of them
// stay in step without groups that shrink, and after a failure too.
template <class T, class I>
class shared_range {
 public:
  // `l` and `u` have room for any panel of the node.
  shared_range(const process_call<T, I>& call, const target_lists<I>& targets, const I* column_panel, I level,
               const distributed::group& processes, I lowest_rank, T* l, T* u)
      : call_(call),
        targets_(targets),
        column_panel_(column_panel),
        level_(level),
        processes_(processes),
        lowest_rank_(lowest_rank),
        l_(l),
        u_(u),
        own_(call.kept.shares.of(call.kept.rank, level)),
        kept_(call.kept.at_level(level)) {}

  // On every thread of the process. Only thread 0 sends messages.
  void run(supernode_range<I> panels, const panel_thread& thread, int stretch, panel_states<I>& states,
           factor_progress& progress, bool reports, pivot_counts& counts) const {
    for (I s = panels.first; s <= panels.last; ++s) {
      thread.meet();
      const panel<T, I> p = own_.has(s) ? panel_of(kept_, s) : panel_of(call_.kept.in_buffers(level_, s, l_, u_), s);
      if (thread.rank == 0) {
        if (own_.has(s)) finish(p, s, stretch, states, progress, reports, counts);
        send(p, s);
      }
      thread.begin(targets_.start[s - 1]);
      for (std::int64_t k; (k = thread.take()) < targets_.start[s];) {
        const I target = column_panel_[targets_.column[k - 1] - 1];
        if (own_.has(target) && !states.gives_up(target)) update(panel_of(kept_, target), p, targets_.rows[k - 1], stretch);
      }
    }
    thread.meet();
  }

  // For threads that have no work of their own, but that the others wait for.
  static void only_meet(supernode_range<I> panels, const target_lists<I>& targets, const panel_thread& thread) {
    for (I s = panels.first; s <= panels.last; ++s) {
      thread.meet();
      thread.begin(targets.start[s - 1]);
    }
    thread.meet();
  }

 private:
  position* map(int stretch) const { return call_.maps + stretch * position{call_.order}; }
  T* work(int stretch) const { return call_.work + stretch * call_.work_length; }

  void finish(const panel<T, I>& p, I s, int stretch, panel_states<I>& states, factor_progress& progress, bool reports,
              pivot_counts& counts) const {
    if (states.gives_up(s)) return;
    const std::int64_t failed = factor_panel(p, call_.rules, call_.smallest_pivot, counts, work(stretch));
    if (failed != 0) return states.fail(s, call_.matrix_row(p, failed));
    states.finish(s);
    progress.add(p.width * p.row_count);
    if (reports && !progress.report()) states.stop();
  }

  void send(const panel<T, I>& p, I s) const {
    if (processes_.size() == 1) return;
    I level = level_;
    const int owner = static_cast<int>(call_.kept.shares.owner(s, level, level_) - lowest_rank_);
    processes_.broadcast(p.values, p.height * p.width, owner);
    if (call_.rules.positive) return;
    processes_.broadcast(p.pivots, p.width, owner);
    if (!call_.rules.unsymmetric) return;
    processes_.broadcast(p.column_pivots, p.width, owner);
    processes_.broadcast(p.u_values, p.below() * p.width, owner);
  }

  void update(const panel<T, I>& target, const panel<T, I>& source, I rows, int stretch) const {
    map_rows(target.row_count, target.rows, map(stretch));
    update_panel(target, source, rows, call_.rules, call_.all.shape, map(stretch),
                 call_.places + stretch * position{call_.order}, work(stretch));
  }

  const process_call<T, I>& call_;
  const target_lists<I>& targets_;
  const I* column_panel_;
  I level_;
  const distributed::group& processes_;
  I lowest_rank_;
  T *l_, *u_;
  supernode_range<I> own_;
  factor<T, I> kept_;
};

}  // namespace nuq::solver
