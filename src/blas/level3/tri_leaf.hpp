#pragma once

#include "blas/gemm/engine/partition.hpp"
#include "blas/gemm/engine/region.hpp"
#include "blas/level3/tri_problem.hpp"
#include "blas/level3/tri_shared_copy.hpp"

namespace nuq {

// Products with A on the left, for which every thread otherwise packs the whole triangle by itself.
template <class T, operation_code operation>
bool is_worth_a_shared_triangle(const triangular_problem<T, operation>& p) {
  return operation == op_trmm && p.left() && p.m > 2500 && p.n > 256;
}

// A whole problem in one region: every thread takes columns of its own, or with A on the right rows, in whole granules of the
// kernel.
template <class T, operation_code operation>
void omp_driver_v2_leaf(const triangular_problem<T, operation>& p, const thread_info& ti) {
  run_engine_team(ti, [&](thread_info& mine, const subset_records& subsets) {
    auto [params, a, b] = p.operands();
    mine.partition = p.left() ? partition_n : partition_m;
    mine.copy = mine.team > 1 && is_worth_a_shared_triangle(p) ? copy_shared_a : copy_none;
    mine.rounding = 2;
    mine.subset0_buffers = subsets.buffers;
    mine.subset0_barrier = subsets.barriers;
    kernel_info<T> ki;
    prepare_kernel(params, a, b, nullptr, mine, &ki);
    partition_1d(&b, &mine, ki);
    // A copy that the kernels pack once more costs more than it saves.
    if (mine.copy == copy_shared_a && ki.map.panels != 0) return omp_shared_copy(&params, a, b, mine, ki);
    ki.entry(&params, &a, &b, nullptr, nullptr, &ki);
  });
}

}  // namespace nuq
