/* The dispatch stubs of the extended-precision kernels. */
#include "threading/dispatch/precisions.h"
#include "threading/dispatch/trampoline.h"

#define K(name, type, arguments) nuq_infix nuq_xblas_, blas_##name;

    nuq_stubs_begin
#include "blas/extended/kernels.def"
    nuq_stubs_end
