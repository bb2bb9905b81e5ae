#pragma once

#include "direct_solver/factor/panel.hpp"
#include "direct_solver/processes/panels/kept_panels.hpp"
#include "direct_solver/processes/panels/panel_thread.hpp"

namespace nuq::solver {

template <class T, class I>
using own_panel_worker = panel_worker<T, I, process_call<T, I>>;

// Panels that no other process changes, as far as the thread's group hasn't taken them yet: as on one machine.
template <class T, class I>
void factor_own_range(own_panel_worker<T, I>& worker, const panel_thread& group, I last) {
  for (std::int64_t panel; (panel = group.take()) <= last;) worker.run(static_cast<I>(panel));
}

}  // namespace nuq::solver
