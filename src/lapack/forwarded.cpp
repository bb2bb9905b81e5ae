#include "lapack/common/exports.hpp"
#include "platform/core/lapack/routines.hpp"

// Drivers without threads of their own are the core layer's routines.
#define NUQ_FORWARD(result, name, T, R, routine) NUQ_EXPORT_AS(nuq_lapack_##name, nuq_lapack_x##name)
NUQ_BLAS_EACH_SDCZ(NUQ_FORWARD, void, , gelqf, gelqf)
