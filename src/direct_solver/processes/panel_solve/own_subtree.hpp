#pragma once

#include "direct_solver/processes/panel_solve/panel_step.hpp"

// Solves with a run of panels that a process has for itself.
namespace nuq::solver {

// The threads that work on one run together. Meet() is their barrier.
template <class Meet>
struct sweep_team {
  int rank;
  int size;
  Meet meet;
};
inline constexpr auto meet_nobody = [] {};

// The first thread solves, and all share the rows below large panels. What changes behind the run goes to `outside`: threads
// that work on other runs at the same time change the same rows. Each thread has a buffer of its own. The last meeting is the
// caller's.
template <class T, class I, class Meet>
void forward_in_run(const factor<T, I>& all, const solve_rules& rules, supernode_range<I> run, const columns_view<T>& x,
                    const columns_view<T>& outside, T* buffer, const sweep_team<Meet>& team) {
  constexpr position least_shared_values = 1 << 14;  // a smaller panel is done before the other threads have come
  for (I s = run.first; s <= run.last; ++s) {
    const panel_step<T, I> step(all, rules, s);
    const std::int64_t below = step.end() - step.own_end();
    const bool is_shared = team.size > 1 && below >= team.size && step.of().below() * step.of().width >= least_shared_values;
    if (team.rank == 0) {
      step.open(x);
      step.forward(x);
    }
    if (is_shared) team.meet();
    if (is_shared || team.rank == 0) {
      const int rank = is_shared ? team.rank : 0, size = is_shared ? team.size : 1;
      const I begin = static_cast<I>(step.own_end() + below * rank / size);
      const I end = static_cast<I>(step.own_end() + below * (rank + 1) / size);
      const I border = std::clamp(step.place_of(all.first_column[run.last]), begin, end);
      step.change(x, begin, border, x, buffer);
      step.change(x, border, end, outside, buffer);
    }
    if (is_shared) team.meet();
    if (team.rank == 0) step.close(x);
  }
}

// On one thread. What lies behind the run stands in `outside`.
template <class T, class I>
void backward_in_run(const factor<T, I>& all, const solve_rules& rules, supernode_range<I> run, const columns_view<T>& x,
                     const columns_view<T>& outside, T* buffer) {
  for (I s = run.last; s >= run.first; --s) {
    const panel_step<T, I> step(all, rules, s);
    step.open(x);
    step.take(x, step.own_end(), step.place_of(all.first_column[run.last]), outside, step.end(), buffer);
    step.backward(x);
    step.close(x);
  }
}

}  // namespace nuq::solver
