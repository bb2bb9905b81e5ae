#include "blas/exports.hpp"
#include "blas/kernels/stubs.hpp"
#include "blas/widened.hpp"

// Twins of the drivers for callers with 32-bit integers.
#define NUQ_EXPORT_LP64(result, name, T, R, arguments) NUQ_EXPORT_AS(nuq_blas_lp64_##name, ::nuq::call_widened<nuq_blas_##name>)
NUQ_BLAS_LP64(NUQ_EXPORT_LP64)
