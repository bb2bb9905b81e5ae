#pragma once

#include "direct_solver/processes/panels/panel_relay.hpp"
#include "direct_solver/processes/panels/pending_updates.hpp"

namespace nuq::solver {

// What a shared node gets from the levels below it. Each process has some of the panels there, and they change the node's
// panels of every rank. So in each step everyone adds up what its own panels change in the run of another rank, and sends that
// there, while a third one does the same for it. Where there is no room for whole runs, they go part by part.
template <class T, class I>
class shared_updates {
 public:
  // There is room for two runs, or parts of them: of the same length on all processes.
  shared_updates(const process_call<T, I>& call, I level, I lowest_rank, const distributed::group& processes,
                 const panel_room<T>& l, const panel_room<T>& u)
      : call_(call), level_(level), lowest_rank_(lowest_rank), processes_(processes), l_(l), u_(u) {}

  // On every thread of the process. Only thread 0 sends messages.
  void run(const panel_thread& thread, const panel_states<I>& states) const {
    const int size = processes_.size(), rank = processes_.rank();
    const supernode_range<I> own = run_of(rank);
    add_pending_updates(call_, [&](I s) { return call_.to_change(s); }, level_, own, thread, thread.rank, states);
    thread.meet();
    for (int step = 1; step < size; ++step) {
      const int to = (rank + step) % size, from = (rank + size - step) % size;
      supernode_range<I> in = own, out = run_of(to);
      while (!in.empty() || !out.empty()) exchange(next_part(out), to, next_part(in), from, thread, states);
    }
  }

 private:
  struct run_part {
    supernode_range<I> panels;
    position l_start = 0, l_length = 0, u_start = 0, u_length = 0;
  };

  supernode_range<I> run_of(int rank) const { return call_.kept.shares.of(lowest_rank_ + static_cast<I>(rank), level_); }
  // As many panels as there is room for. They leave `run`.
  run_part next_part(supernode_range<I>& run) const {
    const factor<T, I>& all = call_.kept.all;
    run_part part;
    if (run.empty()) return part;
    part.panels = {run.first, run.first};
    const I first = all.first_column[run.first - 1];
    part.l_start = l_before(all, first);
    part.u_start = u_before(all, first);
    for (I s = run.first; s <= run.last; ++s) {
      const I end = all.first_column[s];
      const position l = l_before(all, end) - part.l_start, u = u_before(all, end) - part.u_start;
      if (s > run.first && (l > l_.length / 2 || u > u_.length / 2)) break;
      part.panels.last = s;
      part.l_length = l;
      part.u_length = u;
    }
    run.first = part.panels.last + 1;
    return part;
  }

  void exchange(const run_part& out, int to, const run_part& in, int from, const panel_thread& thread,
                const panel_states<I>& states) const {
    T *const l = l_.values + l_.length / 2, *const u = u_.values + u_.length / 2;  // where the others' sums arrive
    distributed::message coming[2], going[2];
    if (thread.rank == 0) {  // messages that are expected arrive faster
      coming[0] = receive(l, in.l_length, from);
      coming[1] = receive(u, in.u_length, from);
    }
    each_share(thread, out.l_length, [&](position i) { l_.values[i] = 0; });
    each_share(thread, out.u_length, [&](position i) { u_.values[i] = 0; });
    if (!out.panels.empty()) {
      const factor<T, I> sums = call_.kept.in_buffers(level_, out.panels.first, l_.values, u_.values);
      add_pending_updates(call_, [&](I s) { return panel_of(sums, s); }, level_, out.panels, thread, thread.rank, states);
    }
    thread.meet();
    if (thread.rank == 0) {
      going[0] = send(l_.values, out.l_length, to);
      going[1] = send(u_.values, out.u_length, to);
      for (auto* messages : {coming, going}) messages[0].finish(), messages[1].finish();
    }
    thread.meet();
    const factor<T, I> kept = call_.kept.at_level(level_), sums = call_.kept.in_buffers(level_, in.panels.first, l, u);
    for (I s = in.panels.first; s <= in.panels.last; ++s) {
      const held_panel<T, I> target(kept, s, true);
      const panel<T, I> sum = panel_of(sums, s);
      each_share(thread, target.height * target.width, [&](position i) { target.values[i] += sum.values[i]; });
      if (target.u_values == nullptr) continue;
      each_share(thread, target.below() * target.width, [&](position i) { target.u_values[i] += sum.u_values[i]; });
    }
    thread.meet();  // all have done with what arrived
  }

  distributed::message receive(T* values, position length, int from) const {
    return length > 0 ? processes_.start_receive(values, length, from) : distributed::message();
  }
  distributed::message send(const T* values, position length, int to) const {
    return length > 0 ? processes_.start_send(values, length, to) : distributed::message();
  }

  template <class Act>
  static void each_share(const panel_thread& thread, position length, Act&& act) {
    for (position i = length * thread.rank / thread.size, end = length * (thread.rank + 1) / thread.size; i < end; ++i) act(i);
  }

  const process_call<T, I>& call_;
  I level_, lowest_rank_;
  const distributed::group& processes_;
  panel_room<T> l_, u_;
};

}  // namespace nuq::solver
