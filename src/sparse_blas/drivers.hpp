#pragma once

#include <nuq/export.h>

#include "sparse_blas/kernels/stubs.hpp"

// The threaded classic sparse drivers: nuq_spblas_dcsr0ng__c__mvout_omp and its like, under nuq_spblas_lp64_ with 32-bit
// integers. Their arguments are those of the kernel of the same name (kernels/families.hpp) without the range; where the kernel
// doesn't need the number of right-hand sides, n stands behind m.
#define NUQ_CSR_ARGS(T, I) const T *values, const I *columns, const I *starts, const I *ends
#define NUQ_COO_ARGS(T, I) const T *values, const I *rows, const I *columns, const I *nonzeros
#define NUQ_DIA_ARGS(T, I) const T *values, const I *ld, const I *distances, const I *diagonals

#define NUQ_ARGS_csr_mv_range(T, I) const I *m, const I *k, const T *alpha, NUQ_CSR_ARGS(T, I), const T *x, T *y, const T *beta
#define NUQ_ARGS_csr_mm_range(T, I)                                                                                     \
  const I *m, const I *n, const I *k, const T *alpha, NUQ_CSR_ARGS(T, I), const T *b, const I *ldb, T *c, const I *ldc, \
      const T *beta
#define NUQ_ARGS_csr_sm_range(T, I) \
  const I *m, const I *n, const T *alpha, NUQ_CSR_ARGS(T, I), T *c, const I *ldc, const I *other_base
#define NUQ_ARGS_coo_gemv(T, I) const I *m, const I *k, const T *alpha, NUQ_COO_ARGS(T, I), const T *x, T *y
#define NUQ_ARGS_coo_mm_range(T, I)                                                                                     \
  const I *m, const I *n, const I *k, const T *alpha, NUQ_COO_ARGS(T, I), const T *b, const I *ldb, T *c, const I *ldc, \
      const T *beta
#define NUQ_ARGS_coo_sm_range(T, I) \
  const I *m, const I *n, const I *same, const T *alpha, NUQ_COO_ARGS(T, I), T *c, const I *ldc
#define NUQ_ARGS_dia_mm_range(T, I)                                                                                      \
  const I *m, const I *n, const I *k, const T *alpha, NUQ_DIA_ARGS(T, I), const T *b, const I *ldb, const T *beta, T *c, \
      const I *ldc
#define NUQ_ARGS_dia_sm_range(T, I)                                                                                  \
  const I *m, const I *n, NUQ_DIA_ARGS(T, I), T *c, const I *ldc, const I *found1, const I *found2, const I *found3, \
      const I *found4
#define NUQ_ARGS_bsr_mv_range(T, I) const I *m, const I *lb, const T *alpha, NUQ_CSR_ARGS(T, I), const T *x, const T *beta, T *y
#define NUQ_ARGS_bsr_symv_range(T, I) const I *m, const I *lb, const T *alpha, NUQ_CSR_ARGS(T, I), const T *x, T *y

extern "C" {
#define K(name, type, family)
#define K_RANGE(stem, type, family)                                                \
  NUQ_VISIBLE void nuq_spblas_##stem##_omp(NUQ_ARGS_##family(type, std::int64_t)); \
  NUQ_VISIBLE void nuq_spblas_lp64_##stem##_omp(NUQ_ARGS_##family(type, std::int32_t));
#define K_DRIVER K_RANGE
#include "sparse_blas/kernels/kernels.def"
#undef K
}
