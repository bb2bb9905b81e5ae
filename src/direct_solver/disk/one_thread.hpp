/*
 * Factors the panels in ascending order, with one target and one source in the buffers at a time.
 * Each target is read, assembled, updated by panels read back from the store, factored and
 * written, then used for the forward step if that is wanted. A failed transfer is passed to the
 * team and ends the walk.
 */
#pragma once

#include "direct_solver/disk/forward_step.hpp"
#include "direct_solver/disk/supernode_step.hpp"

namespace nuq::solver {

// For very little memory: one panel stands at the beginning of the buffers, and behind it, one after the other, the rows of
// those that update it.
template <class T, class I>
class panel_by_panel {
 public:
  panel_by_panel(const ooc_team<T, I>& team, const fused_forward<T, I>& forward)
      : team_(team), call_(team.call), forward_(forward), step_(team, 0, true) {}

  pivot_counts run() {
    for (I s = 1; s <= call_.panels && !team_.gives_up() && run(s); ++s) {
    }
    return step_.counts();
  }

 private:
  bool run(I s) {
    const panel<T, I> target = call_.panel_at(s, call_.row_buffer, call_.value_buffer, call_.u_value_buffer);
    if (!is_done(call_.store()[panel_data::rows].read(s, s, call_.row_buffer)) ||
        !step_.assemble(s, s, target.values, target.u_values)) {
      return false;
    }
    step_.begin_updates(target);
    // The update lists count from 1, hence the shift. Each source overwrites the one before it, so
    // its update must finish before the next read.
    for (position next = call_.update_start[s - 1] - 1; next < call_.update_end(s); ++next) {
      panel<T, I> source;
      if (!read_source(call_.column_supernode[call_.update_column[next] - 1], call_.update_rows[next], source)) return false;
      step_.update(target, source, source.row_count);
    }
    if (!step_.factor_and_write(target, s)) return false;
    // The forward step needs the factored target, which stays in memory only until the next panel
    // is read.
    if (forward_.is_wanted()) forward_.run(target);
    return true;
  }

  bool read_source(I s, I rows, panel<T, I>& source) {
    panel_store<I>& store = call_.store();
    const position slot = call_.record->value_slot;
    I* const list = call_.row_buffer + call_.record->row_slot;
    source = call_.panel_at(s, list, call_.value_buffer + slot, nullptr);
    // Taken before `height` is cut down below: these are the column lengths in the file. With
    // height 10, width 4 and 3 rows wanted, rows 8 to 10 of each column are read and packed into
    // 12 numbers.
    const position height = source.height, below = source.below();
    if (!is_done(store[panel_data::rows].read_rows(s, rows, height, 1, list)) ||
        !is_done(store[panel_data::values].read_rows(s, rows, height, source.width, source.values))) {
      return false;
    }
    if (call_.rules.unsymmetric) {
      source.u_values = call_.u_value_buffer + slot;
      if (!is_done(store[panel_data::u_values].read_rows(s, rows, below, source.width, source.u_values))) return false;
    }
    source.has_own_rows = false;
    source.height = source.row_count = rows;
    // Pivot values stay in memory for all columns: first column 5 begins at offset 8 with two
    // numbers per column, otherwise at 4.
    source.diagonal = call_.pivot_values() + (call_.rules.bunch_kaufman() ? 2 : 1) * (source.first_column - 1);
    return true;
  }

  bool is_done(int error) const {
    if (error != transfer::done) team_.fail(error);
    return error == transfer::done;
  }

  const ooc_team<T, I>& team_;
  const ooc_factor_call<T, I>& call_;
  const fused_forward<T, I>& forward_;
  supernode_step<T, I> step_;
};

}  // namespace nuq::solver
