#pragma once

#include "blas/gemm/engine/partition.hpp"
#include "blas/gemm/engine/region.hpp"
#include "blas/level3/triangular/problem.hpp"
#include "blas/level3/triangular/shared_triangle.hpp"
#include "threading/shared_pieces.hpp"

namespace nuq {

// With A on the left every thread needs the whole triangle. To pack it together pays when each has few columns to multiply it
// by; with more of them, a copy of its own costs less than to wait for the others.
template <class T, operation_code operation>
bool is_worth_a_shared_triangle(const triangular_problem<T, operation>& p, int team) {
  return operation == op_trmm && p.left() && team > 1 && p.m > 2500 && p.n > 256 && p.n / team <= 96;
}

// Cores differ in speed, so large shares of B are cut into pieces for whoever is free. Each thread's first one is 5/8 of a
// share, which even a core of half the speed finishes in time; smaller ones follow. There are few, because the kernels pack the
// triangle anew for each. The cuts lie between granules and don't depend on the team that is granted.
struct pieces_of_b {
  static constexpr index_t least_share = 384;  // with less, the packing costs what is won
  static constexpr int rounds = 3;

  index_t total;
  int team;

  int count() const { return total / team < least_share ? 0 : rounds * team; }  // 0: equal shares are better
  range piece(int i, index_t granule) const {
    constexpr index_t eighths[] = {0, 5, 7, 8, 8};
    const auto cut_before = [&](int next) {
      const int round = next / team;
      const index_t eighths_of_shares = eighths[round] * team + (eighths[round + 1] - eighths[round]) * (next % team);
      return next == count() ? total : total * eighths_of_shares / (8 * team) / granule * granule;
    };
    return {cut_before(i), cut_before(i + 1) - cut_before(i)};
  }
};

// A whole problem in one region: every thread takes columns of its own, or with A on the right rows, in whole granules of the
// kernel.
template <class T, operation_code operation>
void run_in_one_region(const triangular_problem<T, operation>& p, const thread_info& ti) {
  const pieces_of_b cuts{p.others(), ti.team};
  shared_pieces pieces;
  pieces.offer(cuts.count());
  run_engine_team(ti, [&](thread_info& mine, const subset_records& subsets) {
    auto [params, a, b] = p.operands();
    mine.partition = p.left() ? partition_n : partition_m;
    mine.copy = is_worth_a_shared_triangle(p, mine.team) ? copy_shared_a : copy_none;
    mine.rounding = 2;
    mine.subset0_buffers = subsets.buffers;
    mine.subset0_barrier = subsets.barriers;
    kernel_info<T> ki;
    prepare_kernel(params, a, b, nullptr, mine, &ki);
    if (cuts.count() > 0) {
      for (int i = pieces.take(); i >= 0; i = pieces.take()) {
        const range piece = cuts.piece(i, p.left() ? ki.map.nr : ki.map.mr);
        const blas_matrix part = p.left() ? columns_of(b, piece) : rows_of(b, piece);
        ki.entry(&params, &a, &part, nullptr, nullptr, &ki);
      }
      return;
    }
    cut_side(&b, &mine, ki);
    // Where the kernels pack a packed triangle once more, nothing is saved.
    if (mine.copy == copy_shared_a && ki.map.panels != 0) return multiply_with_shared_triangle(&params, a, b, mine, ki);
    ki.entry(&params, &a, &b, nullptr, nullptr, &ki);
  });
}

}  // namespace nuq
