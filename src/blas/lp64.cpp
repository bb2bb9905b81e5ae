#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/widened.hpp"

// Twins of the drivers for callers with 32-bit integers.
#define NUQ_EXPORT_LP64(result, name, T, R, arguments)                                           \
  extern "C" NUQ_VISIBLE result nuq_blas_lp64_##name(NUQ_ARGS_##arguments(T, R, std::int32_t)) { \
    return static_cast<result>(::nuq::call_widened<nuq_blas_##name>(NUQ_PASS_##arguments));      \
  }
NUQ_BLAS_LP64(NUQ_EXPORT_LP64)
