#pragma once

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/chosen_rows/paged_solve.hpp"
#include "direct_solver/solve/permuted_solve.hpp"

namespace nuq::solver {

// Solves with a factor whose values stand on disk, or for all rows but those that come last. A status.
template <class T, class I>
class solve_with_extras {
 public:
  solve_with_extras(const factor_solve_call<T, I>& call, kept_factor<I>& set)
      : call_(call), record_(call.system.record), paged_(set.extras.paged), solve_(record_, set, call.rules, call.threads) {}

  int run() {
    const solve_part<I> whole(call_.step, record_.supernode_count);
    const int result = solve_.run(
        whole, call_.columns, call_.b, call_.x,
        [&](const columns_view<T>& x) { return call_.without_last_rows ? solve_others(whole, x) : sweep(whole, x); },
        paged_.in_use ? factor_reads::disk : factor_reads::memory);
    return is_transfer_error(result) ? status::disk_failed : result;
  }

 private:
  int sweep(const solve_part<I>& part, const columns_view<T>& x) {
    const solve_call<T, I> sweeps = solve_.sweeps(part, x);
    return paged_.in_use ? paged_solve<T, I>(sweeps, paged_, call_.threads).run() : solve_on_team(sweeps, call_.threads);
  }

  // What the way down leaves in the last rows would count on the way up.
  int solve_others(const solve_part<I>& whole, const columns_view<T>& x) {
    const supernode_range<I> others{1, record_.first_last_panel() - 1};
    solve_part<I> down = whole, up = whole;
    down.forward = down.diagonal = up.backward = others;
    down.backward = up.forward = up.diagonal = {};
    if (const int error = sweep(down, x); error != status::done) return error;
    for (std::int64_t column = 1; column <= x.count; ++column)
      std::fill_n(x.values + column * x.ld - record_.last_rows, record_.last_rows, T(0));
    return sweep(up, x);
  }

  const factor_solve_call<T, I>& call_;
  const solver_record<I>& record_;
  paged_factor<I>& paged_;
  permuted_solve<T, I> solve_;
};

}  // namespace nuq::solver
