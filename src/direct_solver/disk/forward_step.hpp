#pragma once

#include "direct_solver/disk/call.hpp"

namespace nuq::solver {

// The forward step for one right-hand side, while the panels are in memory: they come in the factor's order.
template <class T, class I>
class fused_forward {
 public:
  explicit fused_forward(const ooc_factor_call<T, I>& call) : call_(call), is_wanted_(call.solves_forward()) {}

  // False: no memory.
  [[nodiscard]] bool begin() {
    if (!is_wanted_) return true;
    changes_ = make_work<T>(most_rows());
    if (changes_) conjugate();
    return changes_ != nullptr;
  }
  void end() {
    if (changes_) conjugate();
  }

  bool is_wanted() const { return is_wanted_; }
  void run(const panel<T, I>& p) const {
    const columns_view<T> x{call_.rhs, call_.columns(), 1};
    const panel_solve<T, I> solve(p, call_.solve, scalars_);
    solve.forward(x, changes_.get());
    solve.spread(changes_.get(), p.column_count, p.row_count, x);
  }

 private:
  position most_rows() const {
    I most = 0;
    for (I s = 1; s <= call_.panels; ++s) most = std::max(most, call_.structure().rows_of(s));
    return most;
  }
  void conjugate() const {
    if (call_.solve.conjugated) conjugate_all(call_.rhs, call_.columns());
  }

  const ooc_factor_call<T, I>& call_;
  bool is_wanted_;
  blocks scalars_;
  work_array<T> changes_;
};

}  // namespace nuq::solver
