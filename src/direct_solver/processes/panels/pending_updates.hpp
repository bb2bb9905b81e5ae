#pragma once

#include "direct_solver/factor/progress.hpp"
#include "direct_solver/processes/panels/kept_panels.hpp"
#include "direct_solver/processes/panels/panel_thread.hpp"
#include "platform/core/solver/supernode/update.hpp"

namespace nuq::solver {

// Takes from a range of shared panels what this process's panels of lower levels have in their columns. target_of(panel) is in
// the range itself where the process has it, else in a buffer with zeros; the sum over all processes is the whole update. All
// threads of the process call it; each target belongs to one of them, and gets its updates in the order of its list.
template <class T, class I, class TargetOf>
void add_pending_updates(const process_call<T, I>& call, const TargetOf& target_of, I level, supernode_range<I> range,
                         const panel_thread& thread, int stretch, const panel_states<I>& states) {
  position* const map = call.maps + stretch * position{call.order};
  position* const places = call.places + stretch * position{call.order};
  T* const work = call.work + stretch * call.work_length;
  thread.begin(range.first);
  for (std::int64_t taken; (taken = thread.take()) <= range.last;) {
    const I s = static_cast<I>(taken);
    if (states.gives_up(s)) continue;
    const auto target = target_of(s);
    map_rows(target.row_count, target.rows, map);
    for (position u = call.updates.begin(s); u < call.updates.start[s]; ++u) {
      const I source = call.updates.source[u];
      const I from = source > 0 ? call.kept.level_of(source) : -1;  // lists may have empty entries
      if (from < 0 || from >= level) continue;
      update_panel(target, held_panel<T, I>(call.kept.at_level(from), source, false), call.updates.rows[u], call.rules,
                   call.all.shape, map, places, work);
    }
  }
}

}  // namespace nuq::solver
