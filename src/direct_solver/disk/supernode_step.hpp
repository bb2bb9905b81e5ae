/*
 * Does one thread's work on panels in the buffers: it puts the matrix's entries in, applies
 * updates from other panels, factors, and hands the result on for writing. For a target,
 * assemble() comes first, then begin_updates() and the update() calls that rely on its row map,
 * and factor_and_write() last. Each thread number has its own parts of the call's work arrays,
 * while finished panels, errors and progress are reported through the shared ooc_team.
 */
#pragma once

#include "direct_solver/disk/call.hpp"
#include "direct_solver/disk/write_runs.hpp"
#include "direct_solver/factor/progress.hpp"
#include "platform/core/solver/supernode/update.hpp"

namespace nuq::solver {

// What the threads of one factorisation share.
template <class T, class I>
struct ooc_team {
  const ooc_factor_call<T, I>& call;
  panel_states<I>& states;
  factor_progress& progress;
  write_runs<I>& writes;

  // A failed transfer ends everything, whichever panel it was for.
  void fail(int transfer_error) const { states.fail(0, transfer_error); }
  bool gives_up() const { return states.gives_up(std::numeric_limits<I>::max()); }
};

// What one thread does to a panel, wherever that stands in the buffers.
template <class T, class I>
class supernode_step {
 public:
  // Work arrays are cut into equal parts by thread number. In the unsymmetric case a part of the
  // sources has two slices, L's and then U's: with slices of 1000, thread 2 begins at 4000 and its
  // U list at 5000.
  supernode_step(const ooc_team<T, I>& team, int thread, bool reports)
      : team_(team),
        call_(team.call),
        reports_(reports),
        slice_(call_.record->entry_slice),
        map_(call_.maps + thread * position{call_.order}),
        places_(call_.places + thread * position{call_.order}),
        work_(call_.work + thread * call_.work_length),
        targets_(call_.targets + thread * slice_),
        sources_(call_.sources + thread * lists() * slice_) {
    if (call_.rules.unsymmetric) u_targets_ = call_.u_targets + thread * slice_;
    if (call_.scaling != nullptr) scale_indices_ = call_.scale_indices + thread * lists() * slice_;
  }

  // The panels from `first` on, up to `end`, whose lists of entries fit into a thread's slices. At least one.
  I last_to_assemble(I first, I end) const {
    // The first panel isn't tested, so a slice must have room for the lists of any single panel.
    I last = first;
    while (last < end && fit(first, last + 1)) ++last;
    return last;
  }
  // The matrix's entries go into these panels, which stand one behind the other.
  bool assemble(I first, I last, T* values, T* u_values) {
    if (!read_entries(first, last)) return false;
    const I column = call_.first_column[first - 1], last_column = call_.first_column[last] - 1;
    factor<T, I> to;
    to.column_start = call_.column_start;
    // Starts count from 1 over the whole factor, but the buffer begins with this column. If the
    // column starts at 501, the pointer moves back by 500, so that the factor's own indices can be
    // used. The lists of entries are shifted in the same way.
    to.values = values - (call_.column_start[column - 1] - 1);
    const I first_entry = call_.entry_start[column - 1] - 1;
    value_map<I> map;
    map.column_start = call_.entry_start;
    map.target = targets_ - first_entry;
    map.source = sources_ - first_entry;
    if (scale_indices_ != nullptr) map.scale_index = scale_indices_ - first_entry;
    map.entry_column = call_.a_columns;
    if (call_.rules.unsymmetric) {
      const I first_in_u = call_.u_entry_start[column - 1] - 1;
      to.u_column_start = call_.u_column_start;
      to.u_values = u_values - (call_.u_column_start[column - 1] - 1);
      map.u_column_start = call_.u_entry_start;
      map.u_target = u_targets_ - first_in_u;
      map.u_source = sources_ + slice_ - first_in_u;
      if (scale_indices_ != nullptr) map.u_scale_index = scale_indices_ + slice_ - first_in_u;
    }
    solver::assemble(to, map, call_.matrix_column, call_.order, call_.rules, {call_.a_values, call_.scaling, false}, column,
                     last_column);
    // Without symmetry it isn't known yet which entries become pivots, so keep_diagonals() sees to
    // that after the panel is factored.
    if (call_.matrix_diagonal != nullptr && !call_.rules.unsymmetric) keep_matrix_diagonal(column, last_column);
    return true;
  }

  // update() relies on map_, so this must run for each new target before its updates.
  // factor_and_write() may overwrite the map.
  void begin_updates(const panel<T, I>& target) { map_rows(target.row_count, target.rows, map_); }
  void update(const panel<T, I>& target, const panel<T, I>& source, I rows) {
    update_panel(target, source, rows, call_.rules, blocks{}, map_, places_, work_);
  }

  // False: it isn't positive, or the disk failed.
  bool factor_and_write(const panel<T, I>& p, I s) {
    const std::int64_t failed = factor_panel(p, call_.rules, call_.limits, counts_, work_);
    if (failed != 0) {
      // Both numbers count from 1: a failure at column 3 of a panel that begins at column 11 is
      // column 13, which has index 12.
      team_.states.fail(s, call_.matrix_column[p.first_column + failed - 2]);
      return false;
    }
    keep_pivot_values(p);
    if (call_.factor_diagonal != nullptr && !keep_diagonals(p, s)) return false;
    // The panel is reported as finished before its values go to disk; its pivots and diagonals
    // have been kept by then.
    team_.states.finish(s);
    const int error = team_.writes.finish(s, p.values, p.u_values, call_.store());
    if (error != transfer::done) team_.fail(error);
    team_.progress.add(p.width * p.height);
    // A refused report stops the team, but the answer doesn't show it: that is only about this
    // panel and its transfer.
    if (reports_ && !team_.progress.report_growth()) team_.states.stop();
    return error == transfer::done;
  }

  const pivot_counts& counts() const { return counts_; }

 private:
  int lists() const { return call_.rules.unsymmetric ? 2 : 1; }
  // first_column[last] is where the panel after `last` begins, so the difference covers all
  // columns of the range.
  std::int64_t entries(const I* start, I first, I last) const {
    return start[call_.first_column[last] - 1] - start[call_.first_column[first - 1] - 1];
  }
  bool fit(I first, I last) const {
    return entries(call_.entry_start, first, last) <= slice_ &&
           (!call_.rules.unsymmetric || entries(call_.u_entry_start, first, last) <= slice_);
  }

  // Overwrites the thread's slices and stops at the first failure. each_in_block() finds entries
  // relative to its first column, so that must be the first column of what was read here last.
  bool read_entries(I first, I last) {
    const auto read = [&](panel_data kind, void* to) {
      const int error = call_.store()[kind].read(first, last, to);
      if (error != transfer::done) team_.fail(error);
      return error == transfer::done;
    };
    const bool scales = call_.scaling != nullptr;
    return read(panel_data::targets, targets_) && read(panel_data::sources, sources_) &&
           (!scales || read(panel_data::scale_indices, scale_indices_)) &&
           (!call_.rules.unsymmetric ||
            (read(panel_data::u_targets, u_targets_) && read(panel_data::u_sources, sources_ + slice_) &&
             (!scales || read(panel_data::u_scale_indices, scale_indices_ + slice_))));
  }

  // visit(row, column, value) for each entry that was read and stands in a diagonal block, both counted from the block's first
  // one. Values are the matrix's own, without scale factors.
  template <class Visit>
  void each_in_block(I first_column, I last_column, Visit&& visit) const {
    const I first_entry = call_.entry_start[first_column - 1];
    for (I column = first_column; column <= last_column; ++column) {
      const I begin = call_.first_column[call_.column_supernode[column - 1] - 1];
      const I width = call_.first_column[call_.column_supernode[column - 1]] - begin;
      for (I k = call_.entry_start[column - 1]; k < call_.entry_start[column]; ++k) {
        // Without its sign, a target is a place in the factor, counted from 1. If the column
        // starts at 501, target 503 is row 2, which belongs to the diagonal block of a panel at
        // least 3 wide.
        const position row = std::abs(targets_[k - first_entry]) - call_.column_start[column - 1];
        if (row < width) visit(begin, static_cast<I>(row), column - begin, call_.a_values[sources_[k - first_entry] - 1]);
      }
    }
  }

  void keep_matrix_diagonal(I first_column, I last_column) const {
    each_in_block(first_column, last_column, [&](I begin, I row, I column, T value) {
      if (row == column) call_.matrix_diagonal[begin + column - 1] = value;
    });
  }

  // Bunch-Kaufman pivots may take two columns: then what stands below the diagonal is part of D.
  void keep_pivot_values(const panel<T, I>& p) const {
    // disk_solve::divide() expects this layout: one number for each column, or two with
    // Bunch-Kaufman pivots, the second from below the diagonal.
    T* const to = call_.pivot_values() + (call_.rules.bunch_kaufman() ? 2 : 1) * (p.first_column - 1);
    for (position c = 0; c < p.width; ++c) {
      const T* const pivot = p.values + c * (p.height + 1);
      if (call_.rules.bunch_kaufman()) {
        to[2 * c] = pivot[0];
        // In a panel without rows below its diagonal block, the last column has nothing under its
        // pivot, and pivot[1] would lie past the panel's end.
        to[2 * c + 1] = c + 1 < p.height ? pivot[1] : T(0);
      } else {
        // A Cholesky factor has the pivot's root on its diagonal: 3 there means 9 in D.
        to[c] = call_.rules.positive ? pivot[0] * pivot[0] : pivot[0];
      }
    }
  }

  bool keep_diagonals(const panel<T, I>& p, I s) {
    for (position c = 0; c < p.width; ++c) {
      const T value = p.values[c * (p.height + 1)];
      call_.factor_diagonal[p.first_column - 1 + c] = call_.squares_diagonal ? value * value : value;
    }
    if (call_.matrix_diagonal == nullptr || !call_.rules.unsymmetric) return true;
    return keep_pivots_of_matrix(p, s);
  }

  // The matrix's entries that have become pivots. Another thread may have assembled the panel, long ago, so they are read
  // again.
  bool keep_pivots_of_matrix(const panel<T, I>& p, I s) {
    if (!read_entries(s, s)) return false;
    // The panel's updates are over, so the row map and the places can serve as scratch space.
    position *const row_at = places_, *const place_of = map_;  // of rows at places, of columns the other way round
    std::iota(row_at, row_at + p.width, 0);
    std::iota(place_of, place_of + p.width, 0);
    each_exchange(false, false, p.width, p.pivots, [&](auto i, auto j) { std::swap(row_at[i], row_at[j]); });
    each_exchange(false, true, p.width, p.column_pivots, [&](auto i, auto j) { std::swap(place_of[i], place_of[j]); });
    T* const to = call_.matrix_diagonal + (p.first_column - 1);
    // Zeros remain where a pivot came from fill-in and the matrix has no entry.
    std::fill_n(to, p.width, T(0));
    each_in_block(p.first_column, p.last_column(), [&](I, I row, I column, T value) {
      // An entry is a pivot if its row and its column ended at the same place. If column 0 went to
      // place 2 and row_at[2] is 1, the entry in row 1 of column 0 is kept at place 2.
      if (row_at[place_of[column]] == row) to[place_of[column]] = value;
    });
    return true;
  }

  const ooc_team<T, I>& team_;
  const ooc_factor_call<T, I>& call_;
  bool reports_;
  position slice_;
  position *map_, *places_;
  T* work_;
  position *targets_, *u_targets_ = nullptr;
  I *sources_, *scale_indices_ = nullptr;
  pivot_counts counts_;
};

}  // namespace nuq::solver
