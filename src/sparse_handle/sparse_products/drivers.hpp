#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/services.hpp"

// The threaded drivers of sparse products, over bare arrays. Each operand has a base, which its columns and row pointers count
// from. The entries in the kernel library take handles apart, call these and make new handles.
#define NUQ_SPARSE_ARRAYS(x, T, I) const T *x, const I *x##_columns, const I *x##_starts, const I *x##_ends
#define NUQ_SPARSE_ROWS(x, T, I) I x##_base, NUQ_SPARSE_ARRAYS(x, T, I)
#define NUQ_PASS_ROWS(x) x##_base, x, x##_columns, x##_starts, x##_ends
// The steps of a request need the arrays of those before; new ones pass to the caller.
#define NUQ_NEW_ARRAYS(T, I) T **c, I **c_columns, I **c_starts
#define NUQ_PASS_NEW_ROWS c_base, c, c_columns, c_starts

#define NUQ_SPARSE_ARGS_spmm(T, I) \
  I rows, I columns, NUQ_SPARSE_ROWS(a, T, I), NUQ_SPARSE_ROWS(b, T, I), I c_base, NUQ_NEW_ARRAYS(T, I), int request
#define NUQ_SPARSE_ARGS_bsr_spmm(T, I) NUQ_SPARSE_ARGS_spmm(T, I), I a_layout, I b_layout, I block_size

// A has `rows` by `columns` entries, `t` is its transpose. The result is A T, or T A for any operation but the first. Any base
// but 0 means 1, here and below.
#define NUQ_SPARSE_ARGS_syrk(T, I)                                                                   \
  int request, int operation, I rows, I columns, int a_base, NUQ_SPARSE_ARRAYS(a, T, I), int t_base, \
      NUQ_SPARSE_ARRAYS(t, T, I), int c_base, NUQ_NEW_ARRAYS(T, I)
#define NUQ_SPARSE_PASS_syrk request, operation, rows, columns, NUQ_PASS_ROWS(a), NUQ_PASS_ROWS(t), NUQ_PASS_NEW_ROWS
#define NUQ_SPARSE_ARGS_bsr_syrk(T, I) NUQ_SPARSE_ARGS_syrk(T, I), I layout, I block_size

// A B T or T B A, with one triangle of B stored.
#define NUQ_SPARSE_ARGS_sypr(T, I)                                                                                    \
  int request, int operation, I rows, I columns, int a_base, NUQ_SPARSE_ARRAYS(a, T, I), [[maybe_unused]] int unused, \
      NUQ_SPARSE_ARRAYS(t, T, I), ::nuq::sparse_matrix_descriptor of_b, ::nuq::sparse_matrix_handle<I>*b, int c_base, \
      NUQ_NEW_ARRAYS(T, I)
#define NUQ_SPARSE_PASS_sypr \
  request, operation, rows, columns, NUQ_PASS_ROWS(a), unused, t, t_columns, t_starts, t_ends, of_b, b, NUQ_PASS_NEW_ROWS
#define NUQ_SPARSE_ARGS_bsr_sypr(T, I) NUQ_SPARSE_ARGS_sypr(T, I), I a_layout, I b_layout, I block_size

// Dense results: C = alpha * A * B + beta * C, by rows or by columns as `layout` says.
#define NUQ_SPARSE_ARGS_spmmd(T, I) \
  I rows, I columns, NUQ_SPARSE_ROWS(a, T, I), NUQ_SPARSE_ROWS(b, T, I), T *c, int layout, I ldc, T alpha, T beta
#define NUQ_SPARSE_ARGS_bsr_spmmd(T, I)                                                                                   \
  I rows, I columns, NUQ_SPARSE_ROWS(a, T, I), NUQ_SPARSE_ROWS(b, T, I), T *c, int layout, I ldc, I a_layout, I b_layout, \
      I block_size, T alpha, T beta

// The upper triangle of A T, with T the conjugate transpose of A, or of T A without T.
#define NUQ_SPARSE_ARGS_syrkd(T, I) NUQ_SPARSE_ARGS_spmmd(T, I)
#define NUQ_SPARSE_ARGS_t_syrkd(T, I) I rows, I columns, NUQ_SPARSE_ROWS(a, T, I), T *c, int layout, I ldc, T alpha, T beta

// C = alpha * A * B * A' + beta * C with a dense B.
#define NUQ_SPARSE_ARGS_syprd(T, I) \
  I rows, I columns, NUQ_SPARSE_ROWS(a, T, I), const T *b, int b_layout, I ldb, T *c, int c_layout, I ldc, T alpha, T beta

#define NUQ_SPARSE_ARGS_balance(T, I) I rows, const I *starts, I parts, I *bounds

// By element type and index width: product_drivers<double, std::int32_t>::csr_spmm is nuq_sparse_d_csr__g_n_spmm_i4.
namespace nuq {

template <class T, class I>
struct product_drivers;

}  // namespace nuq

#define NUQ_DECLARE_DRIVERS(p, T, w, I)                                                      \
  extern "C" {                                                                               \
  NUQ_VISIBLE int nuq_sparse_##p##_csr__g_n_spmm_##w(NUQ_SPARSE_ARGS_spmm(T, I));            \
  NUQ_VISIBLE int nuq_sparse_##p##_bsr__g_n_spmm_##w(NUQ_SPARSE_ARGS_bsr_spmm(T, I));        \
  NUQ_VISIBLE int nuq_sparse_##p##_csr__g_n_syrk_##w(NUQ_SPARSE_ARGS_syrk(T, I));            \
  NUQ_VISIBLE int nuq_sparse_##p##_bsr__g_n_syrk_##w(NUQ_SPARSE_ARGS_bsr_syrk(T, I));        \
  NUQ_VISIBLE int nuq_sparse_##p##_csr__g_n_sypr_##w(NUQ_SPARSE_ARGS_sypr(T, I));            \
  NUQ_VISIBLE int nuq_sparse_##p##_bsr__g_n_sypr_##w(NUQ_SPARSE_ARGS_bsr_sypr(T, I));        \
  NUQ_VISIBLE int nuq_sparse_##p##_csr_ng_n_spmmd_##w(NUQ_SPARSE_ARGS_spmmd(T, I));          \
  NUQ_VISIBLE int nuq_sparse_##p##_bsr_ng_n_spmmd_##w(NUQ_SPARSE_ARGS_bsr_spmmd(T, I));      \
  NUQ_VISIBLE int nuq_sparse_##p##_csr__g_n_syrkd_##w(NUQ_SPARSE_ARGS_syrkd(T, I));          \
  NUQ_VISIBLE int nuq_sparse_##p##_csr__g_t_syrkd_##w(NUQ_SPARSE_ARGS_t_syrkd(T, I));        \
  NUQ_VISIBLE int nuq_sparse_##p##_csr__g_n_syprd_##w(NUQ_SPARSE_ARGS_syprd(T, I));          \
  NUQ_VISIBLE void nuq_sparse_##p##_spmultspeqsp_balance_##w(NUQ_SPARSE_ARGS_balance(T, I)); \
  }                                                                                          \
  template <>                                                                                \
  struct nuq::product_drivers<T, I> {                                                        \
    static constexpr auto* transpose = nuq_sparse_##p##_transposeMatrix_##w;                 \
    static constexpr auto* csr_spmm = nuq_sparse_##p##_csr__g_n_spmm_##w;                    \
    static constexpr auto* bsr_spmm = nuq_sparse_##p##_bsr__g_n_spmm_##w;                    \
    static constexpr auto* csr_syrk = nuq_sparse_##p##_csr__g_n_syrk_##w;                    \
    static constexpr auto* bsr_syrk = nuq_sparse_##p##_bsr__g_n_syrk_##w;                    \
    static constexpr auto* csr_sypr = nuq_sparse_##p##_csr__g_n_sypr_##w;                    \
    static constexpr auto* bsr_sypr = nuq_sparse_##p##_bsr__g_n_sypr_##w;                    \
    static constexpr auto* csr_spmmd = nuq_sparse_##p##_csr_ng_n_spmmd_##w;                  \
    static constexpr auto* bsr_spmmd = nuq_sparse_##p##_bsr_ng_n_spmmd_##w;                  \
    static constexpr auto* csr_syrkd = nuq_sparse_##p##_csr__g_n_syrkd_##w;                  \
    static constexpr auto* csr_t_syrkd = nuq_sparse_##p##_csr__g_t_syrkd_##w;                \
    static constexpr auto* csr_syprd = nuq_sparse_##p##_csr__g_n_syprd_##w;                  \
    static constexpr auto* balance = nuq_sparse_##p##_spmultspeqsp_balance_##w;              \
  };
NUQ_SPARSE_EACH_TYPE(NUQ_DECLARE_DRIVERS)
#undef NUQ_DECLARE_DRIVERS
