#include "lapack/common/exports.hpp"
#include "platform/core/lapack/routines.hpp"

// Drivers without threads of their own: the core layer's routine does the whole call.
#define NUQ_FORWARD(result, name, T, R, routine)                                              \
  extern "C" NUQ_VISIBLE result nuq_lapack_##name(NUQ_ARGS_##routine(T, R, ::nuq::index_t)) { \
    ::nuq::core::x##routine(NUQ_PASS_##routine);                                              \
  }
NUQ_BLAS_EACH_SDCZ(NUQ_FORWARD, void, , gelqf, gelqf)
