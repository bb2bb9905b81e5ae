/*
 * Maps an element type and an index type to the kernels with which rows and block rows are solved,
 * so that templates can name a kernel by its role. Each table is a traits struct of constexpr
 * function pointers, specialized by a macro that pastes the type prefix and the index suffix into
 * the kernels' names.
 */
#pragma once

#include "sparse_handle/kernels/stubs.hpp"

// The kernels of solves with rows and with matrices of blocks, by element type and index width.
namespace nuq {

// Only declared: a pair of types without a specialization fails to compile instead of finding no
// kernel when it runs.
template <class T, class I>
struct row_solve_kernels;

#define NUQ_ROW_SOLVE_KERNELS(p, T, w, I)                                            \
  template <>                                                                        \
  struct row_solve_kernels<T, I> {                                                   \
    static constexpr auto* lower_row = nuq_sparse_##p##_csr_ntl_sv_ker_##w;          \
    static constexpr auto* upper_row = nuq_sparse_##p##_csr_ntu_sv_ker_##w;          \
    static constexpr auto* diagonal_element = nuq_sparse_##p##_csr_ntd_sv_ker_##w;   \
    static constexpr auto* conjugated_element = nuq_sparse_##p##_csr_ctd_sv_ker_##w; \
  };
NUQ_SPARSE_EACH_TYPE(NUQ_ROW_SOLVE_KERNELS)
#undef NUQ_ROW_SOLVE_KERNELS

template <class T, class I>
struct block_solve_kernels;

// Of these, diagonal_rows alone is an `sm` kernel and `whole` a `noopt` one, so their signatures
// needn't match the others; auto* takes each from its declaration.
#define NUQ_BLOCK_SOLVE_KERNELS(p, T, w, I)                                      \
  template <>                                                                    \
  struct block_solve_kernels<T, I> {                                             \
    static constexpr auto* lower_row = nuq_sparse_##p##_bsr_ntl_sv_ker_##w;      \
    static constexpr auto* upper_row = nuq_sparse_##p##_bsr_ntu_sv_ker_##w;      \
    static constexpr auto* diagonal_block = nuq_sparse_##p##_bsr_ntd_sv_ker_##w; \
    static constexpr auto* diagonal_rows = nuq_sparse_##p##_bsr_ntd_sm_ker_##w;  \
    static constexpr auto* whole = nuq_sparse_##p##_bsr_nt_sv_noopt_##w;         \
  };
NUQ_SPARSE_EACH_TYPE(NUQ_BLOCK_SOLVE_KERNELS)
#undef NUQ_BLOCK_SOLVE_KERNELS

}  // namespace nuq
