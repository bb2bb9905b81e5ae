#pragma once

#include "blas/gemm/engine/partition.hpp"
#include "blas/gemm/engine/region.hpp"
#include "blas/level3/tri_problem.hpp"
#include "blas/level3/tri_shared_copy.hpp"

namespace nuq {

// With A on the left every thread needs the whole triangle. To pack it together pays when each has few columns to multiply it
// by; with more of them, a copy of its own costs less than to wait for the others.
template <class T, operation_code operation>
bool is_worth_a_shared_triangle(const triangular_problem<T, operation>& p, int team) {
  return operation == op_trmm && p.left() && team > 1 && p.m > 2500 && p.n > 256 && p.n / team <= 96;
}

// A whole problem in one region: every thread takes columns of its own, or with A on the right rows, in whole granules of the
// kernel.
template <class T, operation_code operation>
void omp_driver_v2_leaf(const triangular_problem<T, operation>& p, const thread_info& ti) {
  run_engine_team(ti, [&](thread_info& mine, const subset_records& subsets) {
    auto [params, a, b] = p.operands();
    mine.partition = p.left() ? partition_n : partition_m;
    mine.copy = is_worth_a_shared_triangle(p, mine.team) ? copy_shared_a : copy_none;
    mine.rounding = 2;
    mine.subset0_buffers = subsets.buffers;
    mine.subset0_barrier = subsets.barriers;
    kernel_info<T> ki;
    prepare_kernel(params, a, b, nullptr, mine, &ki);
    partition_1d(&b, &mine, ki);
    // Where the kernels pack a packed triangle once more, nothing is saved.
    if (mine.copy == copy_shared_a && ki.map.panels != 0) return omp_shared_copy(&params, a, b, mine, ki);
    ki.entry(&params, &a, &b, nullptr, nullptr, &ki);
  });
}

}  // namespace nuq
