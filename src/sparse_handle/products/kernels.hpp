#pragma once

#include "sparse_handle/kernels/stubs.hpp"

// The product kernels by element type and index width: product_kernels<double, std::int32_t>::csr_mv is the stub
// nuq_sparse_d_csr_ng_n_mv_ker_i4.
namespace nuq {

// Left undefined, so that a combination without a specialization fails to compile where it is
// used.
template <class T, class I>
struct product_kernels;

#define NUQ_PRODUCT_KERNELS(p, T, w, I)                                                                                 \
  template <>                                                                                                           \
  struct product_kernels<T, I> {                                                                                        \
    static constexpr auto* csr_mv = nuq_sparse_##p##_csr_ng_n_mv_ker_##w;                                               \
    static constexpr auto* csr_mv_beta = nuq_sparse_##p##_csr_ng_n_mv_ker_beta_##w;                                     \
    static constexpr auto* csr_pattern_mv = nuq_sparse_##p##_csr_ng_n_mv_ker_b_##w;                                     \
    static constexpr auto* csr_dotmv = nuq_sparse_##p##_csr_ng_n_dotmv_ker_##w;                                         \
    static constexpr auto* csr_dotmv_beta = nuq_sparse_##p##_csr_ng_n_dotmv_ker_beta_##w;                               \
    static constexpr auto* csr_transposed_mv = nuq_sparse_##p##_csr_ng_t_mv_ker_##w;                                    \
    static constexpr auto* csr_any_mv = nuq_sparse_##p##_csr_mv_def_ker_##w;                                            \
    static constexpr auto* csc_any_mv = nuq_sparse_##p##_csc_mv_def_ker_##w;                                            \
    static constexpr auto* bsr_any_mv = nuq_sparse_##p##_bsr_mv_def_ker_##w;                                            \
    static constexpr auto* add_copies = nuq_sparse_##p##_csr_mv_merge1_##w;                                             \
    static constexpr auto* merge_copies = nuq_sparse_##p##_csr_mv_merge_##w;                                            \
    static constexpr family::handle::bsr_mv<T, I>* bsr_mv[] = {nuq_sparse_##p##_bsr0ng_n_mv_ker_##w,                    \
                                                               nuq_sparse_##p##_bsr1ng_n_mv_ker_##w};                   \
    static constexpr family::handle::bsr_triangle_mv<T, I>* bsr_triangle_mv[] = {nuq_sparse_##p##_bsr0nt_n_mv_ker_##w,  \
                                                                                 nuq_sparse_##p##_bsr1nt_n_mv_ker_##w}; \
    static constexpr family::handle::bsr_triangle_mv<T, I>* bsr_block_triangle_mv[] = {                                 \
        nuq_sparse_##p##_bsr0nblt_n_mv_ker_##w, nuq_sparse_##p##_bsr1nblt_n_mv_ker_##w};                                \
    static constexpr auto* dia_mv = nuq_sparse_##p##_dia_mv_ker_##w;                                                    \
    static constexpr auto* esb_mv_4 = nuq_sparse_##p##_xESB_SpMV_4_##w;                                                 \
    static constexpr auto* esb_mv_8 = nuq_sparse_##p##_xESB_SpMV_8_##w;                                                 \
    static constexpr auto* esb_mv_any = nuq_sparse_##p##_xESB_SpMV_##w;                                                 \
    static constexpr auto* esb_dotmv_4 = nuq_sparse_##p##_ESB_SpDOTMV_4_##w;                                            \
    static constexpr auto* esb_dotmv_8 = nuq_sparse_##p##_ESB_SpDOTMV_8_##w;                                            \
    static constexpr auto* esb_dotmv_any = nuq_sparse_##p##_ESB_SpDOTMV_##w;                                            \
    static constexpr auto* csr_mm_by_rows = nuq_sparse_##p##_csr_ng_n_mm_c_ker_##w;                                     \
    static constexpr auto* csr_mm_by_columns = nuq_sparse_##p##_csr_ng_n_mm_f_ker_##w;                                  \
    static constexpr auto* bsr_mm = nuq_sparse_##p##_bsr_ng_n_mm_rows_##w;                                              \
  };
// Each combination in this list needs a declared stub for every member above, so a new member or a
// new type has to come with its whole set.
NUQ_SPARSE_EACH_TYPE(NUQ_PRODUCT_KERNELS)
#undef NUQ_PRODUCT_KERNELS

}  // namespace nuq
