#pragma once

#include "direct_solver/processes/panels/own_range.hpp"
#include "direct_solver/processes/panels/panel_relay.hpp"
#include "direct_solver/processes/panels/target_lists.hpp"
#include "platform/core/solver/supernode/update.hpp"

namespace nuq::solver {

// The panels of one node that several processes share. Each process updates and factors its own, the first ones first: so what
// others wait for is on its way while everybody still works. After a failure the panels travel all the same, since others wait
// for them.
template <class T, class I>
class shared_range {
 public:
  shared_range(const process_call<T, I>& call, const target_lists<I>& targets, const I* column_panel, I level,
               const distributed::group& processes, I lowest_rank, const panel_room<T>& l, const panel_room<T>& u)
      : call_(call),
        targets_(targets),
        column_panel_(column_panel),
        level_(level),
        processes_(processes),
        lowest_rank_(lowest_rank),
        l_(l),
        u_(u),
        own_(call.kept.shares.of(call.kept.rank, level)) {}

  // On every thread of the process. Only thread 0 sends messages.
  void run(I first, const panel_thread& thread, int stretch, panel_states<I>& states, factor_progress& progress, bool reports,
           pivot_counts& counts) const {
    thread.begin(first - 1);
    if (!own_.empty()) {
      const passing_panels<T, I> passing(call_.kept, level_, first, own_.first, l_, u_);
      run_progress<I> run(call_.done, first, own_, thread.next);
      std::optional<panel_relay<T, I>> relay;
      if (thread.rank == 0) relay.emplace(call_, level_, lowest_rank_, processes_, passing, run);
      I lowest = own_.first;  // before it all are factored
      spin_until([&] {
        do {
          if (relay) relay->advance();
          const I before = lowest;
          while (lowest <= own_.last && run.is_there(lowest)) ++lowest;
          if (reports && lowest > before && !progress.report()) states.stop(lowest - 1);
        } while (bring_forward(lowest, run, passing, stretch, states, progress, counts));
        return lowest > own_.last && (!relay || relay->is_finished());
      });
    }
    thread.meet();
  }

  // For threads that have no work of their own, but that the others wait for.
  static void only_meet(I first, const panel_thread& thread) {
    thread.begin(first - 1);
    thread.meet();
  }

 private:
  // The first panel that can be. False: there is none.
  bool bring_forward(I lowest, run_progress<I>& run, const passing_panels<T, I>& passing, int stretch, panel_states<I>& states,
                     factor_progress& progress, pivot_counts& counts) const {
    for (I s = lowest, next; s <= own_.last; ++s) {
      if (!run.take(s, next)) continue;
      const held_panel<T, I> target = call_.to_change(s);
      if (next < s) map_rows(target.row_count, target.rows, map(stretch));
      for (; next < s && run.is_there(next); ++next) {
        keep_schur_part(target, s, next);
        const I rows = states.gives_up(s) || stays_unfactored(next) ? 0 : rows_for(s, next);
        if (rows > 0 && own_.has(next)) update(target, call_.at(next), rows, stretch);
        if (rows > 0 && !own_.has(next)) update(target, passing.at(next), rows, stretch);
      }
      if (next == s) {
        keep_schur_part(target, s, next);
        finish(target, s, stretch, states, progress, counts);
        ++next;
      }
      run.give_back(s, next);
      return true;
    }
    return false;
  }

  // How many of the source's last rows change the target. Most nodes are dense: then its place in the list is known.
  I rows_for(I target, I source) const {
    const position start = targets_.start[source - 1] - 1, length = targets_.start[source] - 1 - start;
    for (position i = 0; i < length; ++i) {
      const position k = start + (target - source - 1 + i) % length;
      if (column_panel_[targets_.column[k] - 1] == target) return targets_.rows[k];
    }
    return 0;
  }

  // Panels of the last rows may be wanted as they are once all others are eliminated, and may stay so.
  void keep_schur_part(const panel<T, I>& target, I s, I next) const {
    if (next == call_.schur.first_panel) call_.schur.store(target, call_.rules, call_.all.row_start[s - 1]);
  }
  bool stays_unfactored(I s) const { return s >= call_.schur.first_panel && !call_.schur.is_factored; }

  position* map(int stretch) const { return call_.maps + stretch * position{call_.order}; }
  T* work(int stretch) const { return call_.work + stretch * call_.work_length; }

  void finish(const panel<T, I>& p, I s, int stretch, panel_states<I>& states, factor_progress& progress,
              pivot_counts& counts) const {
    if (states.gives_up(s) || stays_unfactored(s)) return;
    const std::int64_t failed = factor_panel(p, call_.rules, call_.limits, counts, work(stretch));
    if (failed != 0) return states.fail(s, call_.matrix_row(p, failed));
    progress.add(p.width * p.row_count);
  }

  void update(const panel<T, I>& target, const panel<T, I>& source, I rows, int stretch) const {
    update_panel(target, source, rows, call_.rules, call_.all.shape, map(stretch),
                 call_.places + stretch * position{call_.order}, work(stretch));
  }

  const process_call<T, I>& call_;
  const target_lists<I>& targets_;
  const I* column_panel_;
  I level_;
  const distributed::group& processes_;
  I lowest_rank_;
  panel_room<T> l_, u_;
  supernode_range<I> own_;
};

}  // namespace nuq::solver
