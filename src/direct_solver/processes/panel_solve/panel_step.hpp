#pragma once

#include "direct_solver/processes/panels/held_panel.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// A solve with one panel whose rows below take part bit by bit: some of them in this vector, some in another, some later. With
// the conjugate of a factor, the panel's own rows are conjugated from `open` to `close`, and so is whatever goes to other rows
// or comes from them: the vector itself stays as it is, so that threads and processes can share it.
template <class T, class I>
class panel_step {
 public:
  panel_step(const factor<T, I>& all, const solve_rules& rules, I s)
      : panel_(all, s, false),
        solve_(panel_, rules, all.shape),
        conjugated_(rules.conjugated),
        own_(all.shape.before(panel_.first_column)) {}
  panel_step(const panel_step&) = delete;

  const panel<T, I>& of() const { return panel_; }
  I own_end() const { return panel_.column_count; }
  I end() const { return panel_.row_count; }
  // The place of the first row below the panel's own that is `row` or lies behind it.
  I place_of(I row) const {
    const I* const rows = panel_.rows;
    return static_cast<I>(std::lower_bound(rows + own_end(), rows + end(), row) - rows);
  }

  void open(const columns_view<T>& x) const {
    if (!conjugated_) return;
    for (index_t j = 0; j < x.count; ++j) conjugate_all(x.values + j * x.ld + own_, panel_.width);
  }
  void close(const columns_view<T>& x) const { open(x); }

  // Between open and close. `buffer`: as many numbers for each column as the panel has scalar rows below its own.
  void forward(const columns_view<T>& x) const { solve_.forward_own(x); }
  void divide(const columns_view<T>& x) const { solve_.diagonal(x); }
  void backward(const columns_view<T>& x) const { solve_.backward_own(x); }
  // Takes from `to` what the panel's rows of x change in the rows at places `first` to `last`.
  void change(const columns_view<T>& x, I first, I last, const columns_view<T>& to, T* buffer) const {
    if (first >= last || x.count == 0) return;
    solve_.find_changes(x, first, last, buffer);
    conjugate(buffer, first, last, x.count);
    solve_.spread(buffer, first, last, to);
  }
  // Takes from the panel's rows what those at places `first` to `last` give them. From `border` on they stand in `outside`.
  void take(const columns_view<T>& x, I first, I last, T* buffer) const { take(x, first, last, x, last, buffer); }
  void take(const columns_view<T>& x, I first, I border, const columns_view<T>& outside, I last, T* buffer) const {
    if (first >= last || x.count == 0) return;
    solve_.gather(x, first, border, buffer);
    solve_.gather(outside, border, last, buffer);
    conjugate(buffer, first, last, x.count);
    solve_.take(buffer, first, last, x, 0, panel_.width);
  }

 private:
  void conjugate(T* buffer, I first, I last, index_t columns) const {
    if (!conjugated_) return;
    const position begin = solve_.below_before(first), end = solve_.below_before(last);
    for (index_t j = 0; j < columns; ++j) conjugate_all(buffer + j * panel_.below() + begin, end - begin);
  }

  held_panel<T, I> panel_;
  panel_solve<T, I> solve_;
  bool conjugated_;
  position own_;
};

}  // namespace nuq::solver
