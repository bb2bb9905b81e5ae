#pragma once

#include "platform/core/solver/analysis/separator_tree.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// The two sweeps over some panels that follow each other, on the calling thread. Conjugated solves conjugate nothing but what
// they write: others may read the rest of x, and the factor.
template <class T, class I>
class range_sweep {
 public:
  // `buffer` holds for each column as many rows as any of the panels has below its own.
  range_sweep(const factor<T, I>& all, const solve_rules& rules, const supernode_range<I>& panels, const columns_view<T>& x,
              T* buffer)
      : all_(all), rules_(rules), panels_(panels), x_(x), buffer_(buffer) {}

  // What changes in the rows behind the panels is taken from `behind`.
  void forward(const columns_view<T>& behind) const {
    for (I s = panels_.first; s <= panels_.last; ++s) {
      const panel<T, I> p = panel_of(all_, s);
      const panel_solve<T, I> solve(p, rules_, all_.shape);
      conjugate_own(p);
      solve.forward(x_, buffer_);
      conjugate_own(p);
      if (rules_.conjugated) conjugate_all(buffer_, p.below() * x_.count);
      const I* const below = p.rows + p.column_count;
      const I inside = static_cast<I>(std::lower_bound(below, p.rows + p.row_count, all_.first_column[panels_.last]) - p.rows);
      solve.spread(buffer_, p.column_count, inside, x_);
      solve.spread(buffer_, inside, p.row_count, behind);
    }
  }

  // This sweep takes L or U transposed. Their conjugate is the other way to transpose them.
  void backward() const {
    solve_rules rules = rules_;
    if (rules.conjugated) rules.hermitian = !rules.hermitian;
    for (I s = panels_.last; s >= panels_.first; --s) {
      const panel<T, I> p = panel_of(all_, s);
      panel_solve<T, I>(p, rules, all_.shape).backward(x_, buffer_);
    }
  }

 private:
  void conjugate_own(const panel<T, I>& p) const {
    if (!rules_.conjugated) return;
    T* const own = x_.values + all_.shape.before(p.first_column);
    for (index_t j = 0; j < x_.count; ++j) conjugate_all(own + j * x_.ld, p.width);
  }

  const factor<T, I>& all_;
  const solve_rules& rules_;
  supernode_range<I> panels_;
  columns_view<T> x_;
  T* buffer_;
};

}  // namespace nuq::solver
