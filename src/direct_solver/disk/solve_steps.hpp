#pragma once

#include "direct_solver/disk/panel_sweep.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

struct solve_steps {
  bool forward = true, diagonal = true, backward = true;
  bool forward_is_done = false;  // by the factorisation
};

// Steps of a solve with a factor on disk. Each thread has columns of its own.
template <class T, class I>
class disk_solve {
 public:
  // `panels` says where the factor is and how to solve with it. x is in the factor's order, also between the steps. `work`: for
  // each column `work_length` numbers, as many as any panel has rows below its own.
  disk_solve(const ooc_factor_call<T, I>& panels, const buffer_lengths& lengths, const columns_view<T>& x, T* work,
             position work_length)
      : panels_(panels), rules_(panels.solve), sweep_(panels, lengths), x_(x), work_(work), work_length_(work_length) {}

  // An error of `transfer`, which leaves x unfinished.
  int run(const solve_steps& steps, int threads) {
    if (x_.count < 1) return transfer::done;
    run_team(static_cast<int>(std::clamp<index_t>(threads, 1, x_.count)), [&](int rank, int size) {
      const index_t begin = x_.count * rank / size, end = x_.count * (rank + 1) / size;
      const columns_view<T> own{x_.values + begin * x_.ld, x_.ld, end - begin};
      // With the conjugate of a factor: what is solved for is conjugated instead.
      conjugate(own);
      run(steps, own, work_ + begin * work_length_, rank, size);
      conjugate(own);
    });
    return sweep_.error();
  }

 private:
  void run(const solve_steps& steps, const columns_view<T>& x, T* work, int rank, int size) {
    const bool unsymmetric = rules_.unsymmetric, transposed = rules_.transposed;
    if (steps.forward && !steps.forward_is_done) {
      const bool done = sweep_.walk(rank, size, false, unsymmetric && transposed, [&](const panel<T, I>& p) {
        const panel_solve<T, I> solve(p, rules_, scalars_);
        solve.forward(x, work);
        solve.spread(work, p.column_count, p.row_count, x);
      });
      if (!done) return;
    }
    exchange_between(steps.forward, steps.diagonal, x);
    if (steps.diagonal && rules_.has_diagonal()) divide(x);
    exchange_between(steps.diagonal, steps.backward, x);
    if (steps.backward) {
      sweep_.walk(rank, size, true, unsymmetric && !transposed,
                  [&](const panel<T, I>& p) { panel_solve<T, I>(p, rules_, scalars_).backward(x, work); });
    }
  }

  // D is in memory. Bunch-Kaufman pivots may take two columns.
  void divide(const columns_view<T>& x) const {
    const bool pairs = rules_.bunch_kaufman();
    for (I s = 1; s <= panels_.panels; ++s) {
      const I first = panels_.first_column[s - 1] - 1, width = panels_.first_column[s] - 1 - first;
      const T* const d = panels_.pivot_values() + (pairs ? 2 : 1) * position{first};
      T* const own = x.values + first;
      if (pairs) {
        bunch_kaufman_solve<T, I>(width, d, 1, panels_.pivots + first, rules_.hermitian).divide_by_pairs(x.count, own, x.ld);
        continue;
      }
      for (index_t j = 0; j < x.count; ++j) {
        for (I i = 0; i < width; ++i) own[j * x.ld + i] /= d[i];
      }
    }
  }

  // The sweeps leave the rows of indefinite blocks in the order of their pivots. Where only one of two steps runs, they go back
  // to the factor's order, which is what callers see.
  void exchange_between(bool before, bool after, const columns_view<T>& x) const {
    if (!rules_.has_diagonal() || before == after) return;
    exchange_all(rules_.bunch_kaufman(), before, panels_.panels, panels_.first_column, scalars_, panels_.pivots, x.count,
                 x.values, x.ld);
  }
  void conjugate(const columns_view<T>& x) const {
    if (!rules_.conjugated) return;
    for (index_t j = 0; j < x.count; ++j) conjugate_all(x.values + j * x.ld, panels_.columns());
  }

  const ooc_factor_call<T, I>& panels_;
  const solve_rules& rules_;
  panel_sweep<T, I> sweep_;
  columns_view<T> x_;
  T* work_;
  position work_length_;
  blocks scalars_;
};

}  // namespace nuq::solver
