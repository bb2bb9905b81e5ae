/*
 * Divides a factorisation on disk into passes, going through the groups of levels in order and,
 * within a group, branch by branch. A branch's panels stay in the buffers while the panels below
 * them are read through a window, one pass for each window; a last pass without a window then
 * factors what is final. The caller has to hand the same branch_pass to next() each time, since
 * the next call reads from it which nodes were final. Failures go to the team, and next() then
 * answers false as it does at the end.
 */
#pragma once

#include "direct_solver/disk/forward_step.hpp"
#include "direct_solver/disk/memory_plan.hpp"
#include "direct_solver/disk/supernode_step.hpp"

namespace nuq::solver {

// One step that all threads take together: panels in memory take updates from some that are there too.
template <class I>
struct branch_pass {
  static constexpr int most = panel_stream<I>::most_nodes;

  int node_count = 0;
  supernode_range<I> nodes[most];  // from the lowest level to the highest
  bool is_final[most] = {};        // its panels are factored now
  bool is_new[most] = {};          // its panels haven't got the matrix's entries yet
  supernode_range<I> window;       // empty: updates come from the final nodes themselves
};

// Walks through the dissection, as memory_plan has it. Only one thread calls it, while the others wait.
template <class T, class I>
class branch_schedule {
 public:
  branch_schedule(const ooc_team<T, I>& team, const fused_forward<T, I>& forward)
      : team_(team), call_(team.call), forward_(forward), levels_(static_cast<int>(call_.record->tree_levels)) {}

  // False: all is done, or something failed.
  bool next(branch_pass<I>& pass) {
    // The branch stays the same, so its nodes got their entries in an earlier pass and mustn't get
    // them again.
    if (leaf_ > 0 && !has_ended_branch_) {
      std::fill_n(pass.is_new, pass.node_count, false);
      return !team_.gives_up() && continue_branch(pass);
    }
    // The final panels of the pass before are factored by now. They are solved with while they
    // still stand in the buffers, before begin_branch() gives places to the next nodes.
    if (leaf_ > 0) solve_forward(pass);
    return !team_.gives_up() && next_leaf() && begin_branch(pass) && continue_branch(pass);
  }

 private:
  template <class Number>
  const Number* array(int code) const {
    return static_cast<const Number*>((*call_.record->arrays)[code]);
  }
  int group_begin() const { return static_cast<int>(array<I>(kept_arrays::group_levels)[group_]); }
  int group_end() const { return static_cast<int>(array<I>(kept_arrays::group_levels)[group_ + 1]); }
  supernode_range<I> range(I node) const { return {call_.node_pairs[2 * (node - 1)], call_.node_pairs[2 * (node - 1) + 1]}; }

  // The last leaf below each node of the group's lowest level stands for it.
  bool next_leaf() {
    // With 4 levels there are 8 leaves. A group that begins at level 3 steps by 4 and visits
    // leaves 4 and 8; one that begins at level 1 visits all 8.
    const I leaves = I{1} << (levels_ - 1);
    if (leaf_ >= leaves) {
      ++group_;
      leaf_ = 0;
    }
    if (group_ >= call_.record->level_groups) return false;
    leaf_ += I{1} << (group_begin() - 1);
    return true;
  }

  bool begin_branch(branch_pass<I>& pass) {
    const I* const nodes = array<I>(kept_arrays::branch_nodes) + (leaf_ - 1) * levels_ + group_begin() - 1;
    const I step = I{1} << (group_begin() - 1);
    pass.node_count = group_end() - group_begin();
    for (panel_data kind : {panel_data::rows, panel_data::values, panel_data::u_values}) {
      if (kind == panel_data::u_values && !call_.rules.unsymmetric) continue;
      if (!call_.store()[kind].hold_nodes(pass.node_count, nodes, call_.node_pairs)) return fail(transfer::no_window);
    }
    panel_stream<I>& rows = call_.store()[panel_data::rows];
    for (int i = 0; i < pass.node_count; ++i) {
      pass.nodes[i] = range(nodes[i]);
      // The previous branch's nodes stand `step` rows earlier in the table. A node that was there
      // too keeps the updates it has taken, and its rows aren't read again.
      pass.is_new[i] = leaf_ == step || nodes[i - step * levels_] != nodes[i];
      if (!pass.is_new[i] || pass.nodes[i].empty()) continue;
      const int error =
          rows.read(pass.nodes[i].first, pass.nodes[i].last, call_.row_buffer + rows.place(pass.nodes[i].first) - 1);
      if (error != transfer::done) return fail(error);
    }
    find_panels_below(nodes[0]);
    has_ended_branch_ = false;
    return true;
  }

  // First the leaves, then the separators above them: two runs of panels.
  void find_panels_below(I top) {
    below_[0] = below_[1] = {};
    const I leaf = array<I>(kept_arrays::subtree_leaf)[top - 1];
    if (leaf < 1) return;
    // A subtree of height 3 has 4 leaves and, below its top, 2 separators: top - 2 and top - 1.
    // With height 2 the second span is empty.
    const I leaves = I{1} << (array<I>(kept_arrays::subtree_height)[top - 1] - 1);
    below_[0] = span(leaf, leaf + leaves - 1);
    below_[1] = span(top - (leaves - 2), top - 1);
  }
  supernode_range<I> span(I first, I last) const {
    supernode_range<I> all;
    for (I node = first; node <= last; ++node) {
      const supernode_range<I> own = range(node);
      if (own.empty()) continue;
      if (all.empty()) all.first = own.first;
      all.last = own.last;
    }
    return all;
  }

  bool continue_branch(branch_pass<I>& pass) {
    pass.window = {};
    // read_window() moves a run's first panel on, so each pass takes up where the last one
    // stopped, and separators follow once the leaves are through.
    for (supernode_range<I>& panels : below_) {
      if (!panels.empty()) return read_window(pass, panels);
    }
    const I* const flags = array<I>(kept_arrays::final_flags) + (leaf_ - 1) * levels_ + group_begin() - 1;
    for (int i = 0; i < pass.node_count; ++i) pass.is_final[i] = flags[i] != 0;
    has_ended_branch_ = true;
    return true;
  }

  bool read_window(branch_pass<I>& pass, supernode_range<I>& panels) {
    std::fill_n(pass.is_final, pass.node_count, false);
    panel_store<I>& store = call_.store();
    // The same panels must be in all buffers, so the tightest one decides. If the rows of 12
    // panels fit but the values of only 7, a run from 1 to 20 gives the window 1 to 7 and goes on
    // at 8.
    I count = std::min(store[panel_data::rows].count_that_fit(panels.first, panels.last),
                       store[panel_data::values].count_that_fit(panels.first, panels.last));
    if (call_.rules.unsymmetric) {
      count = std::min(count, store[panel_data::u_values].count_that_fit(panels.first, panels.last));
    }
    if (count == 0) return fail(transfer::no_window);
    pass.window = {panels.first, panels.first + count - 1};
    panels.first += count;
    const auto read = [&](panel_data kind, auto* buffer) {
      panel_stream<I>& data = store[kind];
      const int error = data.read_window(pass.window.first, pass.window.last, buffer + data.window_place() - 1);
      return error == transfer::done || fail(error);
    };
    return read(panel_data::rows, call_.row_buffer) && read(panel_data::values, call_.value_buffer) &&
           (!call_.rules.unsymmetric || read(panel_data::u_values, call_.u_value_buffer));
  }

  void solve_forward(const branch_pass<I>& pass) const {
    if (!forward_.is_wanted() || team_.gives_up()) return;
    for (int i = 0; i < pass.node_count; ++i) {
      if (!pass.is_final[i]) continue;
      // Nodes go from low to high and panels ascend, because a panel's forward step changes the
      // right-hand side that later ones start from.
      for (I s = pass.nodes[i].first; s <= pass.nodes[i].last; ++s) forward_.run(call_.panel_in_buffers(s));
    }
  }

  bool fail(int error) const {
    team_.fail(error);
    return false;
  }

  const ooc_team<T, I>& team_;
  const ooc_factor_call<T, I>& call_;
  const fused_forward<T, I>& forward_;
  int levels_;
  std::int64_t group_ = 0;
  I leaf_ = 0;                   // the branch's
  supernode_range<I> below_[2];  // what hasn't passed through the window yet
  bool has_ended_branch_ = true;
};

}  // namespace nuq::solver
