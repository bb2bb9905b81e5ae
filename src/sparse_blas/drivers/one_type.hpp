#include "sparse_blas/drivers.hpp"
#include "sparse_blas/drivers/columns.hpp"
#include "sparse_blas/drivers/vectors.hpp"
#include "sparse_blas/kernels/one_type.h"

// Defines the exported drivers of one element type, which the includer sets (kernels/one_type.h).
#define NUQ_PASS_csr_mv_range m, k, alpha, values, columns, starts, ends, x, y, beta
#define NUQ_PASS_csr_mm_range m, n, k, alpha, values, columns, starts, ends, b, ldb, c, ldc, beta
#define NUQ_PASS_csr_sm_range m, n, alpha, values, columns, starts, ends, c, ldc, other_base
#define NUQ_PASS_coo_gemv m, k, alpha, values, rows, columns, nonzeros, x, y
#define NUQ_PASS_coo_mm_range m, n, k, alpha, values, rows, columns, nonzeros, b, ldb, c, ldc, beta
#define NUQ_PASS_coo_sm_range m, n, same, alpha, values, rows, columns, nonzeros, c, ldc
#define NUQ_PASS_dia_mm_range m, n, k, alpha, values, ld, distances, diagonals, b, ldb, beta, c, ldc
#define NUQ_PASS_dia_sm_range m, n, values, ld, distances, diagonals, c, ldc, found1, found2, found3, found4
#define NUQ_PASS_bsr_mv_range m, lb, alpha, values, columns, starts, ends, x, beta, y
#define NUQ_PASS_bsr_symv_range m, lb, alpha, values, columns, starts, ends, x, y

#define NUQ_DRIVER(name, form_of, type, I, family_name)                                                \
  extern "C" void name##_omp(NUQ_ARGS_##family_name(type, I)) {                                        \
    nuq::sparse_driver::family_name<type, I>(nuq::parse(form_of), name##_par, NUQ_PASS_##family_name); \
  }
#define NUQ_DRIVER_WITHOUT_KERNEL(name, type, I, family_name)         \
  extern "C" void name##_omp(NUQ_ARGS_##family_name(type, I)) {       \
    nuq::sparse_driver::family_name<type, I>(NUQ_PASS_##family_name); \
  }

#define K(name, type, family_name)
#define K_RANGE(stem, type, family_name)                                \
  NUQ_DRIVER(nuq_spblas_##stem, #stem, type, std::int64_t, family_name) \
  NUQ_DRIVER(nuq_spblas_lp64_##stem, #stem, type, std::int32_t, family_name)
#define K_DRIVER(stem, type, family_name)                                       \
  NUQ_DRIVER_WITHOUT_KERNEL(nuq_spblas_##stem, type, std::int64_t, family_name) \
  NUQ_DRIVER_WITHOUT_KERNEL(nuq_spblas_lp64_##stem, type, std::int32_t, family_name)
#include "sparse_blas/kernels/grammar.def"
