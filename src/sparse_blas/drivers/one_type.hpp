/*
 * Turns the list in grammar.def into exported threaded functions, each for 64-bit and for 32-bit
 * indices, which pass their arguments to a driver template, for K_RANGE with the parsed form and
 * the kernel of the same stem before them.
 */
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/drivers/columns.hpp"
#include "sparse_blas/drivers/vectors.hpp"
#include "sparse_blas/kernels/one_type.h"
#include "threading/exported_function.hpp"

// Defines the exported drivers of one element type, which the includer sets (kernels/one_type.h).
#define NUQ_DRIVER(name, form_of, type, I, family_name)                                      \
  NUQ_EXPORT_AS(name##_omp, [](auto... arguments) {                                          \
    nuq::sparse_driver::family_name<type, I>(nuq::parse(form_of), name##_par, arguments...); \
  })
#define NUQ_DRIVER_WITHOUT_KERNEL(name, type, I, family_name) \
  NUQ_EXPORT_AS(name##_omp, nuq::sparse_driver::family_name<type, I>)

// Empty, so that entries under K in the list get no driver.
#define K(name, type, family_name)
// The stem without its prefix is what parse reads. d.cpp uses this macro again after the include,
// so it must stay defined.
#define K_RANGE(stem, type, family_name)                                \
  NUQ_DRIVER(nuq_spblas_##stem, #stem, type, std::int64_t, family_name) \
  NUQ_DRIVER(nuq_spblas_lp64_##stem, #stem, type, std::int32_t, family_name)
#define K_DRIVER(stem, type, family_name)                                       \
  NUQ_DRIVER_WITHOUT_KERNEL(nuq_spblas_##stem, type, std::int64_t, family_name) \
  NUQ_DRIVER_WITHOUT_KERNEL(nuq_spblas_lp64_##stem, type, std::int32_t, family_name)
#include "sparse_blas/kernels/grammar.def"
