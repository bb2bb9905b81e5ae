#pragma once

#include "direct_solver/out_of_core/call.hpp"
#include "platform/core/solver/analysis/separator_tree.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

// Steps of a solve with a factor on disk. The panels pass through the buffers in runs as long as these allow. Each thread has
// columns of its own; one of them reads while the others wait. The backward sweep begins with the run that is still there.
template <class T, class I>
class panel_sweep {
 public:
  // `panels` says where the factor is, with the whole buffers as windows; x is in the factor's order, also between the steps.
  // `work`: for each column as many numbers as any panel has rows below its own.
  panel_sweep(const ooc_factor_call<T, I>& panels, const solve_rules& rules, const columns_view<T>& x, T* work,
              position work_length)
      : panels_(panels), rules_(rules), x_(x), work_(work), work_length_(work_length) {}

  // An error of `transfer`, which leaves x unfinished.
  int run(bool forward, bool diagonal, bool backward, int threads) {
    if (x_.count < 1) return transfer::done;
    run_team(static_cast<int>(std::min<index_t>(threads, x_.count)), [&](int rank, int size) {
      const index_t begin = x_.count * rank / size, end = x_.count * (rank + 1) / size;
      const columns_view<T> own{x_.values + begin * x_.ld, x_.ld, end - begin};
      worker(*this, own, work_ + begin * work_length_, rank, size).run(forward, diagonal, backward);
    });
    return error_;
  }

 private:
  class worker {
   public:
    worker(panel_sweep& all, const columns_view<T>& x, T* work, int rank, int size)
        : all_(all), panels_(all.panels_), rules_(all.rules_), x_(x), work_(work), rank_(rank), size_(size) {}

    void run(bool forward, bool diagonal, bool backward) {
      conjugate();
      if (forward) {
        each_panel(false, [&](const panel_solve<T, I>& solve, const panel<T, I>& p) {
          solve.forward(x_, work_);
          solve.spread(work_, p.column_count, p.row_count, x_);
        });
      }
      exchange_between(forward, diagonal);
      if (diagonal && rules_.has_diagonal()) divide();
      exchange_between(diagonal, backward);
      if (backward) each_panel(true, [&](const panel_solve<T, I>& solve, const panel<T, I>&) { solve.backward(x_, work_); });
      conjugate();
    }

   private:
    void meet() { nuq_barrier_wait(&all_.barrier_, rank_, static_cast<std::uint64_t>(size_)); }

    template <class Visit>
    void each_panel(bool backwards, Visit&& visit) {
      const I count = panels_.panels, step = backwards ? -1 : 1;
      for (I s = backwards ? count : 1; s >= 1 && s <= count;) {
        meet();
        if (rank_ == 0 && all_.error_ == transfer::done) all_.error_ = all_.bring(s, backwards ? 1 : count);
        meet();
        if (all_.error_ != transfer::done) return;
        for (const supernode_range<I> run = all_.held_; run.has(s); s += step) {
          const panel<T, I> p = panels_.panel_in_buffers(s);
          visit(panel_solve<T, I>(p, rules_, all_.scalars_), p);
        }
      }
    }

    // D is in memory. Bunch-Kaufman pivots may take two columns.
    void divide() {
      const bool pairs = rules_.bunch_kaufman();
      for (I s = 1; s <= panels_.panels; ++s) {
        const I first = panels_.first_column[s - 1] - 1, width = panels_.first_column[s] - 1 - first;
        const T* const d = panels_.pivot_values() + (pairs ? 2 : 1) * position{first};
        T* const own = x_.values + first;
        if (pairs) {
          bunch_kaufman_solve<T, I>(width, d, 1, panels_.pivots + first, rules_.hermitian)
              .divide_by_pairs(x_.count, own, x_.ld);
          continue;
        }
        for (index_t j = 0; j < x_.count; ++j) {
          for (I i = 0; i < width; ++i) own[j * x_.ld + i] /= d[i];
        }
      }
    }

    // The sweeps leave the rows of indefinite blocks in the order of their pivots. Where only one of two steps runs, they go
    // back to the factor's order, which is what callers see.
    void exchange_between(bool before, bool after) {
      if (!rules_.has_diagonal() || before == after) return;
      exchange_all(rules_.bunch_kaufman(), before, panels_.panels, panels_.first_column, all_.scalars_, panels_.pivots,
                   x_.count, x_.values, x_.ld);
    }
    void conjugate() {
      if (!rules_.conjugated) return;
      for (index_t j = 0; j < x_.count; ++j) conjugate_all(x_.values + j * x_.ld, panels_.columns());
    }

    panel_sweep& all_;
    const ooc_factor_call<T, I>& panels_;
    const solve_rules& rules_;
    columns_view<T> x_;
    T* work_;
    int rank_, size_;
  };

  // The panels from `s` on towards `end` stand in the buffers then: all that are there already, or as many as fit.
  int bring(I s, I end) {
    if (held_.has(s)) return transfer::done;
    panel_store<I>& store = panels_.store();
    const panel_data kinds[] = {panel_data::rows, panel_data::values, panel_data::u_values};
    const int used = rules_.unsymmetric ? 3 : 2;
    I count = std::abs(end - s) + 1;
    for (int k = 0; k < used; ++k) count = std::min(count, store[kinds[k]].count_that_fit(s, end));
    if (count == 0) return transfer::no_window;
    held_ = {};
    const I first = end >= s ? s : s - count + 1, last = first + count - 1;
    const auto read = [&](panel_data kind, auto* buffer) { return store[kind].read_window(first, last, buffer); };
    int error = read(panel_data::rows, panels_.row_buffer);
    if (error == transfer::done) error = read(panel_data::values, panels_.value_buffer);
    if (error == transfer::done && rules_.unsymmetric) error = read(panel_data::u_values, panels_.u_value_buffer);
    if (error == transfer::done) held_ = {first, last};
    return error;
  }

  const ooc_factor_call<T, I>& panels_;
  const solve_rules& rules_;
  columns_view<T> x_;
  T* work_;
  position work_length_;
  blocks scalars_;
  supernode_range<I> held_;
  int error_ = transfer::done;
  nuq_barrier barrier_{};
};

}  // namespace nuq::solver
