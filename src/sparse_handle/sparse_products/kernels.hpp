#pragma once

#include "sparse_handle/kernels/stubs.hpp"

// The row kernels of sparse products by element type and index width.
namespace nuq {

template <class T, class I>
struct row_kernels;

// By what they fill in (filling), or by whether A's and B's blocks stand by columns; `_values` fills in the values alone.
#define NUQ_BY_LAYOUTS(p, name, w, rr, rc, cr, cc, suffix)                                    \
  {                                                                                           \
    {nuq_sparse_##p##_##name##rr##suffix##_##w, nuq_sparse_##p##_##name##rc##suffix##_##w}, { \
      nuq_sparse_##p##_##name##cr##suffix##_##w, nuq_sparse_##p##_##name##cc##suffix##_##w    \
    }                                                                                         \
  }
#define NUQ_ROW_KERNELS(p, T, w, I)                                                                                  \
  template <>                                                                                                        \
  struct row_kernels<T, I> {                                                                                         \
    static constexpr auto* spmm_count = nuq_sparse_##p##_csr__g_n_spmm_notr_row_struct_##w;                          \
    static constexpr family::handle::spmm_fill<T, I>* spmm[] = {nuq_sparse_##p##_csr__g_n_spmm_notr_row_##w,         \
                                                                nuq_sparse_##p##_csr__g_n_spmm_notr_row_pattern_##w, \
                                                                nuq_sparse_##p##_csr__g_n_spmm_notr_row_values_##w}; \
    static constexpr family::handle::bsr_spmm_fill<T, I>* bsr_spmm[2][2] =                                           \
        NUQ_BY_LAYOUTS(p, bsr__g_n_spmm_notr_row_, w, rrr, rcr, crr, ccc, );                                         \
    static constexpr family::handle::bsr_spmm_fill<T, I>* bsr_spmm_values[2][2] =                                    \
        NUQ_BY_LAYOUTS(p, bsr__g_n_spmm_notr_row_, w, rrr, rcr, crr, ccc, _values);                                  \
    static constexpr auto* syrk_count = nuq_sparse_##p##_csr__g_n_syrk_notr_struct_##w;                              \
    static constexpr auto* syrk = nuq_sparse_##p##_csr__g_n_syrk_notr_row_##w;                                       \
    static constexpr family::handle::bsr_syrk_fill<T, I>* bsr_syrk[] = {nuq_sparse_##p##_bsr__g_n_syrk_notr_rr_##w,  \
                                                                        nuq_sparse_##p##_bsr__g_n_syrk_notr_cc_##w}; \
    static constexpr auto* sypr_count = nuq_sparse_##p##_csr__g_n_sypr_notr_row_struct_##w;                          \
    static constexpr family::handle::sypr_fill<T, I>* sypr[] = {nuq_sparse_##p##_csr__g_n_sypr_notr_row_##w,         \
                                                                nuq_sparse_##p##_csr__g_n_sypr_notr_row_pattern_##w, \
                                                                nuq_sparse_##p##_csr__g_n_sypr_notr_row_values_##w}; \
    static constexpr family::handle::bsr_sypr_fill<T, I>* bsr_sypr[2][2] =                                           \
        NUQ_BY_LAYOUTS(p, bsr__g_n_sypr_notr_, w, rr, rc, cr, cc, );                                                 \
    static constexpr family::handle::bsr_sypr_fill<T, I>* bsr_sypr_values[2][2] =                                    \
        NUQ_BY_LAYOUTS(p, bsr__g_n_sypr_notr_, w, rr, rc, cr, cc, _values);                                          \
  };
NUQ_SPARSE_EACH_TYPE(NUQ_ROW_KERNELS)
#undef NUQ_ROW_KERNELS
#undef NUQ_BY_LAYOUTS

}  // namespace nuq
