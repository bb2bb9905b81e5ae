#pragma once

#include "direct_solver/processes/panels/own_range.hpp"
#include "platform/core/solver/supernode/update.hpp"

namespace nuq::solver {

// A process's own panels where memory has no room for all of them: chunk by chunk, each as long as half of the memory allows.
// A chunk first gets its updates from earlier panels, which pass through the other half in their order, then those from its
// own. So whatever comes from the disk changes a whole chunk, not one panel.
template <class T, class I>
class own_chunks {
 public:
  own_chunks(const process_call<T, I>& call, const panel_states<I>& states) : call_(call), states_(states) {}

  // On every thread of the process.
  void factor(const supernode_range<I>& own, const panel_thread& thread, own_panel_worker<T, I>& worker) const {
    for (I first = own.first, last; first <= own.last; first = last + 1) {
      last = end_of_half(first, own.last);
      const I end = std::min(first, call_.schur.first_panel);  // later ones may not change what the caller wants to see
      for (I from; (from = next_source(first, last)) < end;) {
        const I to = end_of_half(from, end - 1);
        thread.begin(first);
        for (std::int64_t s; (s = thread.take()) <= last;) update(static_cast<I>(s), to, thread.rank);
        thread.meet();
      }
      thread.begin(first);
      factor_own_range(worker, thread, last);
      thread.meet();
    }
  }

 private:
  I end_of_half(I first, I last) const {
    const panels_on_disk& disk = *call_.kept.all.on_disk;
    const std::int64_t most = std::max<std::int64_t>(disk.most_held() / 2, 1);
    I end = first;
    while (end < last && disk.block_of(end + 1) - disk.block_of(first) < most) ++end;
    return end;
  }

  I next_source(I first, I last) const {
    I source = std::numeric_limits<I>::max();
    for (I s = first; s <= last; ++s) {
      if (call_.reached[s - 1] < call_.updates.start[s]) source = std::min(source, call_.updates.source[call_.reached[s - 1]]);
    }
    return source;
  }

  void update(I s, I last_source, int stretch) const {
    position& next = call_.reached[s - 1];
    const auto has_more = [&] { return next < call_.updates.start[s] && call_.updates.source[next] <= last_source; };
    if (!has_more()) return;
    const auto target = call_.to_change(s);
    position* const map = call_.maps + stretch * position{call_.order};
    map_rows(target.row_count, target.rows, map);
    for (; has_more(); ++next) {
      if (states_.gives_up(s)) continue;
      update_panel(target, call_.at(call_.updates.source[next]), call_.updates.rows[next], call_.rules, call_.all.shape, map,
                   call_.places + stretch * position{call_.order}, call_.work + stretch * call_.work_length);
    }
  }

  const process_call<T, I>& call_;
  const panel_states<I>& states_;
};

}  // namespace nuq::solver
