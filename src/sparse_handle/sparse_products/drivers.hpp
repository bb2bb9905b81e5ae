#pragma once

#include "sparse_handle/descriptor.hpp"
#include "sparse_handle/exports.hpp"
#include "sparse_handle/storage/services.hpp"

// The threaded drivers of sparse products, over bare arrays. Each operand has a base, which its columns and row pointers count
// from. The entries in the kernel library take handles apart, call these and make new handles.
namespace nuq {

template <class T, class I>
struct product_functions {
  // The steps of a request need the arrays of those before; new ones pass to the caller.
  using csr_spmm = int(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends,
                       I b_base, const T* b, const I* b_columns, const I* b_starts, const I* b_ends, I c_base, T** c,
                       I** c_columns, I** c_starts, int request);
  using bsr_spmm = int(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends,
                       I b_base, const T* b, const I* b_columns, const I* b_starts, const I* b_ends, I c_base, T** c,
                       I** c_columns, I** c_starts, int request, I a_layout, I b_layout, I block_size);

  // A has `rows` by `columns` entries, `t` is its transpose. The result is A T, or T A for any operation but the first. Any
  // base but 0 means 1, here and below.
  using csr_syrk = int(int request, int operation, I rows, I columns, int a_base, const T* a, const I* a_columns,
                       const I* a_starts, const I* a_ends, int t_base, const T* t, const I* t_columns, const I* t_starts,
                       const I* t_ends, int c_base, T** c, I** c_columns, I** c_starts);
  using bsr_syrk = int(int request, int operation, I rows, I columns, int a_base, const T* a, const I* a_columns,
                       const I* a_starts, const I* a_ends, int t_base, const T* t, const I* t_columns, const I* t_starts,
                       const I* t_ends, int c_base, T** c, I** c_columns, I** c_starts, I layout, I block_size);

  // A B T or T B A, with one triangle of B stored.
  using csr_sypr = int(int request, int operation, I rows, I columns, int a_base, const T* a, const I* a_columns,
                       const I* a_starts, const I* a_ends, int unused, const T* t, const I* t_columns, const I* t_starts,
                       const I* t_ends, sparse_matrix_descriptor of_b, const sparse_matrix_handle<I>* b, int c_base, T** c,
                       I** c_columns, I** c_starts);
  using bsr_sypr = int(int request, int operation, I rows, I columns, int a_base, const T* a, const I* a_columns,
                       const I* a_starts, const I* a_ends, int unused, const T* t, const I* t_columns, const I* t_starts,
                       const I* t_ends, sparse_matrix_descriptor of_b, const sparse_matrix_handle<I>* b, int c_base, T** c,
                       I** c_columns, I** c_starts, I a_layout, I b_layout, I block_size);

  // Dense results: C = alpha * A * B + beta * C, by rows or by columns as `layout` says.
  using csr_spmmd = int(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends,
                        I b_base, const T* b, const I* b_columns, const I* b_starts, const I* b_ends, T* c, int layout, I ldc,
                        T alpha, T beta);
  using bsr_spmmd = int(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends,
                        I b_base, const T* b, const I* b_columns, const I* b_starts, const I* b_ends, T* c, int layout, I ldc,
                        I a_layout, I b_layout, I block_size, T alpha, T beta);

  // The upper triangle of A B, where B is the conjugate transpose of A, or of that times A without it.
  using csr_syrkd = int(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends,
                        I b_base, const T* b, const I* b_columns, const I* b_starts, const I* b_ends, T* c, int layout, I ldc,
                        T alpha, T beta);
  using csr_t_syrkd = int(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, T* c,
                          int layout, I ldc, T alpha, T beta);

  // C = alpha * A * B * A' + beta * C with a dense B.
  using csr_syprd = int(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends,
                        const T* b, int b_layout, I ldb, T* c, int c_layout, I ldc, T alpha, T beta);

  // Bounds of parts with about equal numbers of entries.
  using balance = void(I rows, const I* starts, I parts, I* bounds);
};

// By element type and index width: product_drivers<double, std::int32_t>::csr_spmm is nuq_sparse_d_csr__g_n_spmm_i4.
template <class T, class I>
struct product_drivers;

}  // namespace nuq

// ROW(p, T, w, I, name, exported name) for each driver, with one pair of an element type and an index width.
#define NUQ_PRODUCT_FUNCTIONS(ROW, p, T, w, I) \
  ROW(p, T, w, I, csr_spmm, csr__g_n_spmm)     \
  ROW(p, T, w, I, bsr_spmm, bsr__g_n_spmm)     \
  ROW(p, T, w, I, csr_syrk, csr__g_n_syrk)     \
  ROW(p, T, w, I, bsr_syrk, bsr__g_n_syrk)     \
  ROW(p, T, w, I, csr_sypr, csr__g_n_sypr)     \
  ROW(p, T, w, I, bsr_sypr, bsr__g_n_sypr)     \
  ROW(p, T, w, I, csr_spmmd, csr_ng_n_spmmd)   \
  ROW(p, T, w, I, bsr_spmmd, bsr_ng_n_spmmd)   \
  ROW(p, T, w, I, csr_syrkd, csr__g_n_syrkd)   \
  ROW(p, T, w, I, csr_t_syrkd, csr__g_t_syrkd) \
  ROW(p, T, w, I, csr_syprd, csr__g_n_syprd)   \
  ROW(p, T, w, I, balance, spmultspeqsp_balance)
#define NUQ_DECLARE_DRIVER(p, T, w, I, name, exported) \
  NUQ_VISIBLE nuq::product_functions<T, I>::name nuq_sparse_##p##_##exported##_##w;
#define NUQ_NAME_DRIVER(p, T, w, I, name, exported) static constexpr auto* name = nuq_sparse_##p##_##exported##_##w;
#define NUQ_DECLARE_DRIVERS(p, T, w, I)                                      \
  extern "C" {                                                               \
  NUQ_PRODUCT_FUNCTIONS(NUQ_DECLARE_DRIVER, p, T, w, I)                      \
  }                                                                          \
  template <>                                                                \
  struct nuq::product_drivers<T, I> {                                        \
    static constexpr auto* transpose = nuq_sparse_##p##_transposeMatrix_##w; \
    NUQ_PRODUCT_FUNCTIONS(NUQ_NAME_DRIVER, p, T, w, I)                       \
  };
NUQ_SPARSE_EACH_TYPE(NUQ_DECLARE_DRIVERS)
#undef NUQ_DECLARE_DRIVERS
#undef NUQ_NAME_DRIVER
#undef NUQ_DECLARE_DRIVER
