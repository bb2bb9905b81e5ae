#pragma once

#include "direct_solver/disk/call.hpp"
#include "threading/barrier.hpp"

namespace nuq::solver {

// How many numbers the buffers of rows, values and U's values take.
using buffer_lengths = std::array<position, 3>;

// A team's ways through a factor on disk, one after the other. Panels come in runs as long as the buffers allow; one thread
// reads while the others wait. A way back begins with the panels that are still there.
//
// It knows itself what its buffers hold, so that several solves can read one factor at the same time.
template <class T, class I>
class panel_sweep {
 public:
  panel_sweep(const ooc_factor_call<T, I>& panels, const buffer_lengths& lengths)
      : panels_(panels),
        windows_{{{panel_data::rows, panels.row_buffer, lengths[0], {}},
                  {panel_data::values, panels.value_buffer, lengths[1], {}},
                  {panel_data::u_values, panels.u_value_buffer, lengths[2], {}}}} {}

  // All threads of the team call it: visit(panel) for each panel, from the last one on if `backwards`. U's values are there
  // only `with_u`. False after a transfer that failed, here or on an earlier way.
  template <class Visit>
  bool walk(int rank, int size, bool backwards, bool with_u, Visit&& visit) {
    const I count = panels_.panels, step = backwards ? -1 : 1;
    for (I s = backwards ? count : 1; s >= 1 && s <= count;) {
      meet(rank, size);
      if (rank == 0 && error_ == transfer::done) error_ = bring(s, backwards, with_u);
      meet(rank, size);
      if (error_ != transfer::done) return false;
      for (const I end = run_end_ + step; s != end; s += step) {
        visit(panels_.panel_at(s, at(0, panels_.row_buffer, s), at(1, panels_.value_buffer, s),
                               with_u ? at(2, panels_.u_value_buffer, s) : nullptr));
      }
    }
    return true;
  }

  // One of `transfer`.
  int error() const { return error_; }

 private:
  struct window {
    panel_data kind;
    void* buffer;
    position length;
    panel_run<I> held;
  };

  void meet(int rank, int size) { nuq_barrier_wait(&barrier_, rank, static_cast<std::uint64_t>(size)); }

  template <class Number>
  Number* at(int place, Number* buffer, I s) const {
    const window& w = windows_[place];
    return buffer + (panels_.store()[w.kind].start()(s) - w.held.shift);
  }

  // The panels from `s` to run_end_ stand in the buffers then.
  int bring(I s, bool backwards, bool with_u) {
    const I last = backwards ? 1 : panels_.panels;
    run_end_ = last;
    for (window& w : windows_) {
      if (w.kind == panel_data::u_values && !with_u) continue;
      if (!w.held.has(s)) {
        if (const int error = fill(w, s, last); error != transfer::done) return error;
      }
      run_end_ = backwards ? std::max(run_end_, w.held.first) : std::min(run_end_, w.held.last);
    }
    return transfer::done;
  }
  // With as many panels as fit, from `s` towards `end`.
  int fill(window& w, I s, I end) {
    panel_stream<I>& stream = panels_.store()[w.kind];
    const panel_starts<I>& start = stream.start();
    const I count = start.count_that_fit(s, end, w.length);
    if (count == 0) return transfer::no_window;
    const I first = s <= end ? s : s - count + 1;
    w.held = {};
    const int error = stream.read(first, first + count - 1, w.buffer);
    if (error == transfer::done) w.held = {first, first + count - 1, start(first)};
    return error;
  }

  const ooc_factor_call<T, I>& panels_;
  std::array<window, 3> windows_;
  I run_end_ = 0;
  int error_ = transfer::done;
  nuq_barrier barrier_{};
};

}  // namespace nuq::solver
