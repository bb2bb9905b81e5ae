#pragma once

#include "direct_solver/solve/call.hpp"
#include "direct_solver/solve/narrow_panels.hpp"
#include "threading/barrier.hpp"

namespace nuq::solver {

// What the threads of one solve share. The leaves of the dissection don't touch each other: each is one thread's work, and what
// it changes in the separators waits in a vector of its own. Behind the leaves come the separators, with large panels: there
// the threads work on the same one.
template <class T, class I>
struct shared_solve {
  const solve_call<T, I>& call;
  int parts = 1;  // of a panel that all work on; those of one thread may be several
  I leaves = 0;   // that are worked on apart
  I first_shared = 1;
  T* changes = nullptr;       // by the leaves, in the rows from the first shared panel on
  position changed_rows = 0;  // for each leaf and column

  std::atomic<I> next_forward{0}, next_backward{0};
  nuq_barrier barrier{};

  // The leaf's changes; their rows count as in the whole vector.
  columns_view<T> changes_by(I leaf) const {
    return {changes + leaf * call.x.count * changed_rows - call.rows_before(first_shared), changed_rows, call.x.count};
  }
};

template <class T, class I>
class solve_worker {
 public:
  // `buffer` holds for each column as many rows as any panel has below its own.
  solve_worker(shared_solve<T, I>& shared, T* buffer, int rank, int size)
      : shared_(shared),
        call_(shared.call),
        x_(call_.x),
        narrow_(call_.all, call_.rules, x_),
        buffer_(buffer),
        rank_(rank),
        size_(size) {}

  void run() {
    conjugate_share();
    if (!call_.forward.empty()) forward();
    exchange_between(call_.forward, call_.diagonal);
    divide();
    exchange_between(call_.diagonal, call_.backward);
    if (!call_.backward.empty()) backward();
    conjugate_share();
  }

 private:
  // A smaller panel is done before the other threads have come.
  static constexpr position least_shared_values = 1 << 14;

  void meet() { nuq_barrier_wait(&shared_.barrier, rank_, size_); }
  // Of what is the same for every cut.
  template <class N>
  N share_begin(N count, int rank) const {
    return static_cast<N>(std::int64_t{count} * rank / size_);
  }
  template <class N>
  N part_begin(N count, int part) const {
    return static_cast<N>(std::int64_t{count} * part / shared_.parts);
  }
  template <class Visit>
  void each_own_part(Visit&& visit) const {
    for (int part = rank_; part < shared_.parts; part += size_) visit(part);
  }
  columns_view<T> columns_of(int part) const {
    const index_t begin = part_begin(x_.count, part);
    return {x_.values + begin * x_.ld, x_.ld, part_begin(x_.count, part + 1) - begin};
  }
  bool is_shared(const panel<T, I>& p) const {
    return shared_.parts > 1 && p.below() * p.width >= least_shared_values && p.row_count - p.column_count >= shared_.parts;
  }
  panel_solve<T, I> solve_with(const panel<T, I>& p) const { return {p, call_.rules, call_.all.shape}; }
  supernode_range<I> shared_panels() const { return {shared_.first_shared, call_.all.count}; }

  void conjugate_share() {
    if (!call_.rules.conjugated) return;
    const position n = call_.scalar_order(), begin = share_begin(n, rank_), end = share_begin(n, rank_ + 1);
    for (index_t j = 0; j < x_.count; ++j) conjugate_all(x_.values + j * x_.ld + begin, end - begin);
    meet();
  }

  // The sweeps leave and expect the rows of indefinite blocks in the order of their pivots. Where a panel has one step and not
  // the next, its rows go back to the factor's order, which is what callers see.
  void exchange_between(const supernode_range<I>& before, const supernode_range<I>& after) {
    if (!call_.rules.has_diagonal() || (before.first == after.first && before.last == after.last)) return;
    each_panel_of_share([&](I s) {
      const bool was = before.has(s);
      if (was == after.has(s)) return;
      const position first = call_.rows_before(s);
      exchange_rows(call_.rules.bunch_kaufman(), was, call_.rows_before(s + 1) - first, call_.all.pivots + first, x_.count,
                    x_.values + first, x_.ld);
    });
    meet();
  }

  void divide() {
    if (call_.diagonal.empty() || !call_.rules.has_diagonal()) return;
    each_panel_of_share([&](I s) {
      if (!call_.diagonal.has(s)) return;
      narrow_.has(s) ? narrow_.divide(s) : solve_with(panel_of(call_.all, s)).diagonal(x_);
    });
    meet();
  }

  template <class Visit>
  void each_panel_of_share(Visit&& visit) const {
    for (I s = 1 + rank_; s <= call_.all.count; s += size_) visit(s);
  }

  void forward() {
    for (I k; (k = shared_.next_forward.fetch_add(1, std::memory_order_relaxed)) < shared_.leaves;) forward_in_leaf(k);
    meet();
    if (shared_.leaves > 0) add_changes();
    const supernode_range<I> panels = common(shared_panels(), call_.forward);
    for (I s = panels.first; s <= panels.last; ++s) {
      if (!narrow_.has(s)) {
        forward_together(panel_of(call_.all, s));
      } else if (rank_ == 0) {
        narrow_.forward(s);
      }
    }
    meet();
  }

  void forward_in_leaf(I number) {
    const columns_view<T> outside = shared_.changes_by(number);
    for (index_t j = 0; j < x_.count; ++j) {
      std::fill_n(outside.values + j * outside.ld + call_.rows_before(shared_.first_shared), shared_.changed_rows, T(0));
    }
    const I first_outside = call_.all.first_column[shared_.first_shared - 1];
    const supernode_range<I> panels = common(call_.leaf(number), call_.forward);
    for (I s = panels.first; s <= panels.last; ++s) {
      if (narrow_.has(s)) {
        narrow_.forward(s, outside.values, first_outside);
        continue;
      }
      const panel<T, I> p = panel_of(call_.all, s);
      const panel_solve<T, I> solve = solve_with(p);
      solve.forward(x_, buffer_);
      const I* const below = p.rows + p.column_count;
      const I inside = static_cast<I>(std::lower_bound(below, p.rows + p.row_count, first_outside) - p.rows);
      solve.spread(buffer_, p.column_count, inside, x_);
      solve.spread(buffer_, inside, p.row_count, outside);
    }
  }

  // In the leaves' order, whoever worked on them.
  void add_changes() {
    const position first = call_.rows_before(shared_.first_shared), begin = first + share_begin(shared_.changed_rows, rank_),
                   end = first + share_begin(shared_.changed_rows, rank_ + 1);
    for (I k = 0; k < shared_.leaves; ++k) {
      const columns_view<T> from = shared_.changes_by(k);
      for (index_t j = 0; j < x_.count; ++j) {
        for (position i = begin; i < end; ++i) x_.values[j * x_.ld + i] += from.values[j * from.ld + i];
      }
    }
    meet();
  }

  // A panel that all work on is solved for some of the columns in each part, then for some of the rows below.
  void forward_together(const panel<T, I>& p) {
    const panel_solve<T, I> solve = solve_with(p);
    if (!is_shared(p)) {
      if (rank_ != 0) return;
      solve.forward(x_, buffer_);
      return solve.spread(buffer_, p.column_count, p.row_count, x_);
    }
    meet();  // the first thread may still be at smaller panels
    each_own_part([&](int part) {
      if (const columns_view<T> own = columns_of(part); own.count > 0) solve.forward_own(own);
    });
    meet();
    each_own_part([&](int part) {
      const I below = p.row_count - p.column_count;
      const I begin = p.column_count + part_begin(below, part), end = p.column_count + part_begin(below, part + 1);
      solve.find_changes(x_, begin, end, buffer_);
      solve.spread(buffer_, begin, end, x_);
    });
    meet();
  }

  void backward() {
    const supernode_range<I> panels = common(shared_panels(), call_.backward);
    for (I s = panels.last; s >= panels.first; --s) {
      if (!narrow_.has(s)) {
        backward_together(panel_of(call_.all, s));
      } else if (rank_ == 0) {
        narrow_.backward(s);
      }
    }
    meet();
    for (I k; (k = shared_.next_backward.fetch_add(1, std::memory_order_relaxed)) < shared_.leaves;) {
      const supernode_range<I> own = common(call_.leaf(k), call_.backward);
      for (I s = own.last; s >= own.first; --s)
        narrow_.has(s) ? narrow_.backward(s) : solve_with(panel_of(call_.all, s)).backward(x_, buffer_);
    }
    meet();
  }

  // The same the other way round.
  void backward_together(const panel<T, I>& p) {
    const panel_solve<T, I> solve = solve_with(p);
    if (is_shared(p)) {
      meet();
      solve.gather(x_, p.column_count, p.row_count, buffer_);
      each_own_part([&](int part) {
        const index_t begin = part_begin(p.width, part), end = part_begin(p.width, part + 1);
        if (begin < end) solve.take(buffer_, p.column_count, p.row_count, x_, begin, end);
      });
      meet();
      each_own_part([&](int part) {
        if (const columns_view<T> own = columns_of(part); own.count > 0) solve.backward_own(own);
      });
      meet();
    } else if (rank_ == 0) {
      solve.backward(x_, buffer_);
    }
  }

  shared_solve<T, I>& shared_;
  const solve_call<T, I>& call_;
  const columns_view<T>& x_;
  narrow_panels<T, I> narrow_;
  T* buffer_;
  int rank_, size_;
};

}  // namespace nuq::solver
