#pragma once

#include "direct_solver/chosen_rows/paged_factor.hpp"
#include "direct_solver/solve/team.hpp"

namespace nuq::solver {

// Sweeps over a factor on disk: run by run of its panels, forwards and then backwards. While all threads work on one run, the
// system fetches the next. A status, or an error of `transfer`; the vectors are of no use then.
template <class T, class I>
class paged_solve {
 public:
  paged_solve(const solve_call<T, I>& call, paged_factor<I>& factor, int threads)
      : call_(call), window_(call.all, factor), threads_(threads) {
    factor.file->forget_error();  // of an earlier attempt
  }

  int run() {
    if (!window_.allocate()) return status::out_of_memory;
    const supernode_range<I> down = either(call_.forward, call_.diagonal), up = call_.backward;
    if (!down.empty()) {
      if (const int error = sweep(down.first, down.last, call_.forward, call_.diagonal, {}); error != status::done)
        return error;
    }
    return up.empty() ? status::done : sweep(up.last, up.first, {}, {}, up);
  }

 private:
  static supernode_range<I> either(const supernode_range<I>& a, const supernode_range<I>& b) {
    if (a.empty() || b.empty()) return a.empty() ? b : a;
    return {std::min(a.first, b.first), std::max(a.last, b.last)};
  }
  // The panels from one on in the direction of another.
  supernode_range<I> next_run(I from, I to) const {
    const I count = window_.count_that_fit(from, to);
    return from <= to ? supernode_range<I>{from, from + count - 1} : supernode_range<I>{from - count + 1, from};
  }

  int sweep(I from, I to, const supernode_range<I>& forward, const supernode_range<I>& diagonal,
            const supernode_range<I>& backward) {
    const I step = from <= to ? 1 : -1;
    supernode_range<I> run = next_run(from, to);
    for (;;) {
      if (const int error = window_.read(run.first, run.last); error != transfer::done) return error;
      const I after = step > 0 ? run.last + 1 : run.first - 1;
      const bool is_last = (to - after) * step < 0;
      const supernode_range<I> next = is_last ? supernode_range<I>{} : next_run(after, to);
      if (!is_last) window_.announce(next.first, next.last);
      solve_call<T, I> part{window_.panels(), call_.rules, call_.x};
      part.forward = common(forward, run);
      part.diagonal = common(diagonal, run);
      part.backward = common(backward, run);
      if (const int error = solve_on_team(part, threads_); error != status::done) return error;
      if (is_last) return status::done;
      run = next;
    }
  }

  const solve_call<T, I>& call_;
  panel_window<T, I> window_;
  int threads_;
};

}  // namespace nuq::solver
