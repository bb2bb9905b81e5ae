#pragma once

#include "blas/gemm/engine/cost_model.hpp"
#include "blas/gemm/engine/lookahead.hpp"
#include "blas/gemm/engine/partition.hpp"
#include "blas/gemm/engine/region.hpp"
#include "blas/gemm/engine/shared_a.hpp"
#include "blas/gemm/engine/shared_a_and_b.hpp"
#include "blas/gemm/engine/split_3d.hpp"
#include "blas/gemm/engine/split_k.hpp"

// One product on a team of threads. Every thread asks the cost model for itself, with the team that was really granted, cuts
// its block and runs the strategy. They share nothing but the caller's matrices and, where a strategy needs them, the
// records below.
namespace nuq {

template <class T>
void without_copies(gemm_params<T>* params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c, thread_info* ti,
                    const kernel_info<T>& ki, shared_block* blocks) {
  if (ti->team == 1) return ki.entry(params, &a, &b, &c, nullptr, &ki);
  multiply_together<T>(blocks, ti->index, ti->team, *params, a, b, c, true, nullptr, ki);
}

// A thread's block of C, or its part in the team's work on all of C.
template <class T>
void multiply_block(gemm_params<T>* params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c, thread_info* ti,
                    const kernel_info<T>& ki, const subset_records& subsets) {
  if (ti->partition == partition_k) return multiply_in_layers<T>(params, a, b, c, ti, ki, subsets.blocks);
  switch (ti->copy) {
    case copy_shared_a: return with_shared_a<T>(params, a, b, c, ti, ki, subsets);
    case copy_lookahead: return with_lookahead<T>(params, a, b, c, ti, ki);
    case copy_shared_ab: return with_shared_a_and_b<T>(params, a, b, c, ti, ki);
    default: return without_copies<T>(params, a, b, c, ti, ki, subsets.blocks);
  }
}

template <class T>
bool nothing_to_multiply(const gemm_params<T>& params, const blas_matrix& a) {
  return params.alpha == scalar_of<T>{} || a.cols < 1;
}

template <class T>
void choose_strategy(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                     thread_info* ti) {
  if (ti->team == 1 || nothing_to_multiply(params, a)) {
    // With alpha 0 only the kernel entry leaves A and B unread, so that a NaN in them doesn't reach C.
    ti->partition = partition_n;
    ti->copy = copy_none;
    return;
  }
  ask_cost_model(params, a, b, c, ti);
}

template <class T>
void cut_operands(blas_matrix* a, blas_matrix* b, blas_matrix* c, thread_info* ti, const kernel_info<T>& ki) {
  switch (ti->partition) {
    case partition_m: cut_side(a, ti, ki); return cut_side(c, ti, ki);
    case partition_n: cut_side(b, ti, ki); return cut_side(c, ti, ki);
    case partition_grid:
    case partition_grid_3: return cut_into_grid(a, b, c, ti, ki);
    default: return;  // the strategy divides the work
  }
}

// A thread's share under the strategy in `ti`. All records but those of the subsets are its own.
template <class T>
void run_strategy(gemm_params<T> params, blas_matrix a, blas_matrix b, blas_matrix c, thread_info ti,
                  const subset_records& subsets) {
  if (ti.partition == partition_k_both) {
    // Threads with a share of k each would write the same C: their results are added up instead.
    ti.partition = partition_k;
    ti.grid_rows = ti.grid_columns = 1;
    ti.grid_depth = ti.team;
  }
  kernel_info<T> ki;
  prepare_kernel(params, a, b, &c, ti, &ki);
  cut_operands(&a, &b, &c, &ti, ki);
  if (ti.index >= ti.team) return;
  const auto point_at = [&](int group, buffer_info** buffers, nuq_barrier** barrier) {
    *buffers = group < 0 ? nullptr : subsets.buffers + group;
    *barrier = group < 0 ? nullptr : subsets.barriers + group;
  };
  point_at(ti.subset0_group, &ti.subset0_buffers, &ti.subset0_barrier);
  point_at(ti.subset1_group, &ti.subset1_buffers, &ti.subset1_barrier);
  multiply_block(&params, a, b, c, &ti, ki, subsets);
}

template <class T>
void multiply_on_team(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                      thread_info ti) {
  if constexpr (std::is_floating_point_v<T>) {
    if (!nothing_to_multiply(params, a) && prefers_split_3d<T>(shape_of(params, a, b, c), ti)) {
      ti.copy = copy_3d;
      kernel_info<T> ki;
      prepare_kernel(params, a, b, &c, ti, &ki);
      ask_cost_model(params, a, b, c, &ti);
      return multiply_in_three_dimensions(params, a, b, c, ti, ki);
    }
  }
  run_engine_team(ti, [&](thread_info& mine, const subset_records& subsets) {
    choose_strategy(params, a, b, c, &mine);
    run_strategy(params, a, b, c, mine, subsets);
  });
}

}  // namespace nuq
