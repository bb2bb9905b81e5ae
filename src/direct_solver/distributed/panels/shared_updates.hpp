#pragma once

#include "direct_solver/distributed/panels/panel_relay.hpp"
#include "direct_solver/distributed/panels/pending_updates.hpp"

namespace nuq::solver {

// What a shared node gets from the levels below it. Each process has some of the panels there, and they change the node's
// panels of every rank. So in each step everyone adds up what its own panels change in the run of another rank, and sends that
// there, while a third one does the same for it.
template <class T, class I>
class shared_updates {
 public:
  // There is room for two runs.
  shared_updates(const process_call<T, I>& call, I level, I lowest_rank, const distributed::group& processes,
                 const panel_room<T>& l, const panel_room<T>& u)
      : call_(call), level_(level), lowest_rank_(lowest_rank), processes_(processes), l_(l), u_(u) {}

  // On every thread of the process. Only thread 0 sends messages.
  void run(const panel_thread& thread, const panel_states<I>& states) const {
    const int size = processes_.size(), rank = processes_.rank();
    const factor<T, I> kept = call_.kept.at_level(level_);
    const run_values own = values_of(rank);
    T *const l = l_.values + l_.length / 2, *const u = u_.values + u_.length / 2;  // where the others' sums arrive
    add_pending_updates(call_, kept, level_, own.panels, thread, thread.rank, states);
    for (int step = 1; step < size; ++step) {
      const int to = (rank + step) % size, from = (rank + size - step) % size;
      thread.meet();  // all have done with what arrived before
      distributed::message coming[2], going[2];
      if (thread.rank == 0) {  // messages that are expected arrive faster
        coming[0] = receive(l, own.l_length, from);
        coming[1] = receive(u, own.u_length, from);
      }
      const run_values other = values_of(to);
      each_share(thread, other.l_length, [&](position i) { l_.values[i] = 0; });
      each_share(thread, other.u_length, [&](position i) { u_.values[i] = 0; });
      add_pending_updates(call_, call_.kept.in_buffers(level_, other.panels.first, l_.values, u_.values), level_, other.panels,
                          thread, thread.rank, states);
      thread.meet();
      if (thread.rank == 0) {
        going[0] = send(l_.values, other.l_length, to);
        going[1] = send(u_.values, other.u_length, to);
        for (auto* messages : {coming, going}) messages[0].finish(), messages[1].finish();
      }
      thread.meet();
      each_share(thread, own.l_length, [&](position i) { kept.values[own.l_start + i] += l[i]; });
      each_share(thread, own.u_length, [&](position i) { kept.u_values[own.u_start + i] += u[i]; });
    }
  }

 private:
  struct run_values {
    supernode_range<I> panels;
    position l_start = 0, l_length = 0, u_start = 0, u_length = 0;
  };
  run_values values_of(int rank) const {
    const factor<T, I>& all = call_.kept.all;
    const supernode_range<I> panels = call_.kept.shares.of(lowest_rank_ + static_cast<I>(rank), level_);
    if (panels.empty()) return {panels};
    const I first = all.first_column[panels.first - 1], end = all.first_column[panels.last];
    return {panels, l_before(all, first), l_before(all, end) - l_before(all, first), u_before(all, first),
            u_before(all, end) - u_before(all, first)};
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
