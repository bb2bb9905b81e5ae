#pragma once

#include "blas/gemm/engine/partition.hpp"
#include "blas/gemm/engine/region.hpp"
#include "blas/level3/tri_problem.hpp"

namespace nuq {

// A whole problem in one region: every thread takes columns of its own, or with A on the right rows, in whole granules of the
// kernel.
template <class T, operation_code operation>
void omp_driver_v2_leaf(const triangular_problem<T, operation>& p, const thread_info& ti) {
  run_engine_team(ti, [&](thread_info& mine, const subset_records&) {
    auto [params, a, b] = p.operands();
    mine.partition = p.left() ? partition_n : partition_m;
    mine.copy = copy_none;
    mine.rounding = 2;
    kernel_info<T> ki;
    prepare_kernel(params, a, b, nullptr, mine, &ki);
    partition_1d(&b, &mine, ki);
    ki.entry(&params, &a, &b, nullptr, nullptr, &ki);
  });
}

}  // namespace nuq
