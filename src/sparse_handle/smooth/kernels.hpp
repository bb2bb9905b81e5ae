/*
 * Lets code templated on element type and index width reach kernels whose names spell out both.
 * Each specialization holds constant function pointers, so the choice by type falls at compile
 * time and there is no state.
 */
#pragma once

#include "sparse_handle/kernels/stubs.hpp"

// The smoothers' kernels by element type and index width.
namespace nuq {

// Left undefined, so that a pair without kernels fails to compile.
template <class T, class I>
struct smoother_kernels;

// With s for p and i4 for w, symgs points to nuq_sparse_s_csr__g_n_symgs_def_i4. Each pointer
// takes its type from the kernel's declaration, which therefore has to come before.
#define NUQ_SMOOTHER_KERNELS(p, T, w, I)                                                                 \
  template <>                                                                                            \
  struct smoother_kernels<T, I> {                                                                        \
    static constexpr auto* symgs = nuq_sparse_##p##_csr__g_n_symgs_def_##w;                              \
    static constexpr auto* symgs_mv = nuq_sparse_##p##_csr__g_n_symgs_mv_def_##w;                        \
    static constexpr auto* multiply = nuq_sparse_##p##_bsr_ng_avx521_sp_mv_##w;                          \
    static constexpr auto* add_blocks = nuq_sparse_##p##_block_diag_mv_ker_##w;                          \
    static constexpr auto* solve_lower_blocks = nuq_sparse_##p##_bsr_ng_lu_smoother_lower_solve_def_##w; \
    static constexpr auto* solve_upper_blocks = nuq_sparse_##p##_bsr_ng_lu_smoother_upper_solve_def_##w; \
    static constexpr auto* sweep_lower_blocks = nuq_sparse_##p##_bsr_ng_fused_lower_solve_##w;           \
    static constexpr auto* sweep_upper_blocks = nuq_sparse_##p##_bsr_ng_fused_upper_solve_##w;           \
  };
NUQ_SPARSE_EACH_TYPE(NUQ_SMOOTHER_KERNELS)
#undef NUQ_SMOOTHER_KERNELS

}  // namespace nuq
