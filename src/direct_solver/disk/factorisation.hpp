/*
 * Runs a factorisation with its factor on disk, from the lists on disk to a status. It first reads
 * the lists by source and sorts them into one list of updates for each panel, since both ways of
 * factoring look up a panel's sources there. Then either a team walks through the branches of the
 * dissection or one thread goes panel by panel. Both share the panels' states, the progress, the
 * planned writes and the forward step, which live in factor() until the work has ended.
 */
#pragma once

#include "direct_solver/disk/branches.hpp"
#include "direct_solver/disk/one_thread.hpp"
#include "direct_solver/factor/team.hpp"

namespace nuq::solver {

template <class T, class I>
class ooc_factorisation {
 public:
  explicit ooc_factorisation(const ooc_factor_call<T, I>& call) : call_(call) {}

  // A status, an error of `transfer`, or the matrix's column at which a positive definite factorisation failed.
  std::int64_t run() const {
    const std::int64_t path = call_.record->path;
    const bool has_branches = path == paging::threads || path == paging::threads_too;
    if (!has_branches && path != paging::one_thread) return status::done;
    // A positive result may be a column of the matrix, so only transfer errors are also noted in
    // the record.
    const std::int64_t result = factor(has_branches);
    if (is_transfer_error(result)) call_.record->error = ooc_record<I>::panel_store_failed;
    return result;
  }

 private:
  static constexpr position run_bytes = 1 << 20;  // of one transfer of small panels

  std::int64_t factor(bool has_branches) const {
    const work_array<I> done = make_work<I>(call_.panels);
    write_runs<I> writes;
    fused_forward<T, I> forward(call_);
    const I every_panel[] = {1, call_.panels};
    const I* const pairs = has_branches ? call_.node_pairs : every_panel;
    // A full binary tree: 3 levels have 8 - 1 = 7 nodes. There must be at least one level. One
    // thread takes all panels as a single node.
    const I nodes = has_branches ? (I{2} << (call_.record->tree_levels - 1)) - 1 : 1;
    if (!done || !writes.cut(call_.panels, pairs, nodes, call_.store()[panel_data::values].start(),
                             has_branches ? run_bytes / static_cast<position>(sizeof(T)) : 0)) {
      return status::out_of_memory;
    }
    std::fill_n(done.get(), call_.panels, I{0});
    if (const int error = fill_update_lists(); error != transfer::done) return error;
    work_order<T, I> order;
    if (has_branches && !order.sort(call_, nodes)) return status::out_of_memory;

    alignas(64) std::int64_t work_done = 0;
    std::int32_t percent = 0;
    factor_progress progress(call_.factor_entries, call_.prints, work_done, percent);
    if (!progress.open_with_handler()) return status::invalid;
    if (!forward.begin()) return status::out_of_memory;
    panel_states<I> states(done.get());
    const ooc_team<T, I> team{call_, states, progress, writes};
    *call_.counts = {};
    // The team's threads add to the counts, so these are cleared before; the single thread's
    // counts replace them.
    has_branches ? take_branches(team, order, forward) : void(*call_.counts = panel_by_panel<T, I>(team, forward).run());
    forward.end();
    // What stopped a panel comes before the question whether the progress is complete, which is
    // asked only of a team.
    if (states.status() != status::done) return states.status();
    return has_branches && !progress.complete() ? status::invalid : status::done;
  }

  void take_branches(const ooc_team<T, I>& team, const work_order<T, I>& order, const fused_forward<T, I>& forward) const {
    branch_walk<T, I> walk(team, order, forward);
    // All threads share this one walk, and the size that they are given here is what its barrier
    // counts to.
    run_team(paying_threads_for(call_.structure(), 1, sizeof(T), call_.threads),
             [&](int rank, int size) { call_.counts->add_of_thread(walk.run(rank, size)); });
  }

  // Sources come in their order, so each panel finds them in order too.
  int fill_update_lists() const {
    panel_stream<I>&targets = call_.store()[panel_data::ancestors], &rows = call_.store()[panel_data::ancestor_rows];
    // Begins as the start of each panel's list and moves on with each update. In the end it holds
    // the lists' ends, which update_end() reads.
    position* const next = call_.update_fill;
    std::copy_n(call_.update_start, call_.panels, next);
    const position room = call_.record->row_slot * call_.threads;
    for (I first = 1, last; first <= call_.panels; first = last + 1) {
      const position begin = call_.ancestor_start[first - 1];
      // Takes as many panels as the buffer holds: with room for 10 and the starts 1, 5, 9 and 14,
      // panels 1 and 2 go together and 3 begins the next part. The first is taken unchecked, so
      // `row_slot` must hold the longest list.
      for (last = first; last < call_.panels && call_.ancestor_start[last + 1] - begin <= room;) ++last;
      if (const int error = targets.read(first, last, call_.ancestors); error != transfer::done) return error;
      if (const int error = rows.read(first, last, call_.ancestor_rows); error != transfer::done) return error;
      for (I s = first; s <= last; ++s) {
        for (position p = call_.ancestor_start[s - 1] - begin; p < call_.ancestor_start[s] - begin; ++p) {
          // An ancestor is given by its first column, which leads to its panel. Positions count
          // from 1 in `next` and from 0 in the lists.
          const position to = next[call_.column_supernode[call_.ancestors[p] - 1] - 1]++ - 1;
          call_.update_column[to] = call_.first_column[s - 1];
          call_.update_rows[to] = call_.ancestor_rows[p];
        }
      }
    }
    return transfer::done;
  }

  const ooc_factor_call<T, I>& call_;
};

}  // namespace nuq::solver
