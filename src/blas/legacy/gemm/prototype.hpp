/*
 * Joins the choice of a plan for one product to its execution. get_prototype takes the sizes, the
 * kernel descriptor and a gemm_prototype; a strategy then gets the caller's arguments with both
 * records and reads from them how many threads work, how they stand on the grid, the block sizes
 * and the kernels. One list of strategies expands into the exported declarations and into members
 * of legacy_gemm, through which template code reaches the routines of its element type.
 */
#pragma once

#include <nuq/blas.h>

#include "blas/kernels/stubs.hpp"
#include "blas/legacy/gemm/descriptor.hpp"

// The way for kernel libraries of the older interface: one strategy and one set of block sizes for the whole team, chosen by
// each thread alike, and executed by a strategy routine that every thread calls once.
namespace nuq {

// Declared ahead because gemm_strategy takes a pointer to the record and the record holds a
// pointer to a gemm_strategy.
template <class T>
struct gemm_prototype;

template <class T>
using gemm_strategy = void(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k,
                           const T* alpha, const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c,
                           const index_t* ldc, gemm_kernel_desc<T>* desc, gemm_prototype<T>* proto);

template <class T>
struct gemm_prototype {
  // May be less than the team: with 6 here and 8 threads, by_rows leaves threads 6 and 7 only the
  // barrier.
  index_t nthreads;
  // Mostly thread t stands in row t % grid_rows and column t / grid_rows; with_a_of_rows counts
  // along rows instead. On 2 rows by 3 columns, thread 3 is at (1, 1) in the first order and at
  // (1, 0) in the second.
  index_t grid_rows;
  index_t grid_cols;
  // Steps of the blocking loops, which must be positive or the loops never advance. A depth of
  // 1000 with kb = 384 gives blocks of 384, 384 and 232.
  index_t mb;
  index_t nb;
  index_t kb;
  // Called unless api is 1; then kernel_par runs, which also takes pack_code and the descriptor.
  family::gemm_f<T>* kernel;
  family::gemm_par_f<T>* kernel_par;
  gemm_strategy<T>* strategy;
  typename gemm_kernel_desc<T>::copy_fn* copy_a;
  typename gemm_kernel_desc<T>::copy_fn* copy_b;
  T* buf_a;  // n_bufs_a buffers of the descriptor's size, one behind the other
  T* buf_b;
  std::uint8_t a_is_n;
  std::uint8_t b_is_n;
  // Not constant during a run: with_own_copies sets it to 0 when it falls back to unpacked
  // operands, and kernel_par must see that.
  std::uint32_t pack_code;
  // with_a_of_rows indexes buf_a by grid row and with_b_of_columns indexes buf_b by grid column,
  // so each needs a buffer for every such group.
  std::int32_t n_bufs_a;
  std::int32_t n_bufs_b;
  std::int32_t cpu_kind;
  index_t cache_size;
  std::int32_t api;  // 1: the kernel library fills a descriptor
  family::block_info_f<T>* blk_info;
};

enum cpu_kind : std::int32_t {
  kind_other = 0,
  kind_plain_2 = 1,  // class 2 without the ruz feature
  kind_large_cache_2 = 2,
  kind_mc3 = 3,
  kind_small_cache_2 = 4,
  kind_avx = 5,
  kind_barcelona = 6,
  kind_avx2 = 7,
  kind_bulldozer = 8,
};

// X(name, member): the exported routine nuq_blas_?gemm_<name> and what the code here calls it.
#define NUQ_LEGACY_STRATEGIES(X, ...)                       \
  X(1D_row, by_rows, __VA_ARGS__)                           \
  X(1D_col, by_columns, __VA_ARGS__)                        \
  X(2D_bsrc, on_grid, __VA_ARGS__)                          \
  X(2D_improved_bsrc, on_balanced_grid, __VA_ARGS__)        \
  X(xgemm_external_omp, in_row_blocks, __VA_ARGS__)         \
  X(2D_bcopy, with_b_of_columns, __VA_ARGS__)               \
  X(1D_with_copy_0, with_shared_b, __VA_ARGS__)             \
  X(2D_abcopy_abx_m_km_par_p, with_own_copies, __VA_ARGS__) \
  X(2D_xgemm_p, on_grid_in_blocks, __VA_ARGS__)

// A name such as 1D_row is no identifier by itself, but pasting makes it the tail of one:
// nuq_blas_sgemm_1D_row. The alias is a function type, so this declares a function without a
// parameter list.
#define NUQ_DECLARE_STRATEGY(name, member, p, T) NUQ_VISIBLE ::nuq::gemm_strategy<T> nuq_blas_##p##gemm_##name;
#define NUQ_LEGACY_ROUTINES(p, T)                                                                                  \
  NUQ_LEGACY_STRATEGIES(NUQ_DECLARE_STRATEGY, p, T)                                                                \
  NUQ_VISIBLE decltype(nuq_blas_##p##gemm) nuq_blas_##p##gemm_omp_driver_v1;                                       \
  NUQ_VISIBLE void nuq_blas_##p##gemm_omp_get_prototype(const ::nuq::index_t* m, const ::nuq::index_t* n,          \
                                                        const ::nuq::index_t* k, ::nuq::gemm_kernel_desc<T>* desc, \
                                                        ::nuq::gemm_prototype<T>* proto);                          \
  NUQ_VISIBLE void nuq_blas_##p##gemm_omp_free_prototype_memory(void* record);

}  // namespace nuq

extern "C" {
// 2D_acopy_n exists for double alone, so it stays out of the list and legacy_gemm has no member
// for it.
NUQ_LEGACY_ROUTINES(s, float)
NUQ_LEGACY_ROUTINES(d, double)
NUQ_LEGACY_ROUTINES(c, ::nuq::cfloat)
NUQ_LEGACY_ROUTINES(z, ::nuq::cdouble)
NUQ_DECLARE_STRATEGY(2D_acopy_n, with_a_of_rows, d, double)
}

namespace nuq {

// The routines and kernel stubs of one element type.
template <class T>
struct legacy_gemm;
#define NUQ_STRATEGY_MEMBER(name, member, p, T) static constexpr gemm_strategy<T>* member = nuq_blas_##p##gemm_##name;
#define NUQ_LEGACY_GEMM(p, T)                                                          \
  template <>                                                                          \
  struct legacy_gemm<T> {                                                              \
    NUQ_LEGACY_STRATEGIES(NUQ_STRATEGY_MEMBER, p, T)                                   \
    static constexpr auto* driver = nuq_blas_##p##gemm_omp_driver_v1;                  \
    static constexpr auto* get_prototype = nuq_blas_##p##gemm_omp_get_prototype;       \
    static constexpr auto* kernel = nuq_blas_x##p##gemm;                               \
    static constexpr auto* kernel_par = nuq_blas_x##p##gemm_par;                       \
    static constexpr auto* api_support = nuq_blas_##p##gemm_api_support;               \
    static constexpr auto* zero_desc = nuq_blas_##p##gemm_zero_desc;                   \
    static constexpr auto* get_optimal_kernel = nuq_blas_##p##gemm_get_optimal_kernel; \
    static constexpr auto* set_blks_size = nuq_blas_##p##gemm_set_blks_size;           \
    static constexpr auto* get_bufs_size = nuq_blas_##p##gemm_get_bufs_size;           \
    static constexpr auto* mscale = nuq_blas_##p##gemm_mscale;                         \
  };
NUQ_LEGACY_GEMM(s, float)
NUQ_LEGACY_GEMM(d, double)
NUQ_LEGACY_GEMM(c, cfloat)
NUQ_LEGACY_GEMM(z, cdouble)

}  // namespace nuq
