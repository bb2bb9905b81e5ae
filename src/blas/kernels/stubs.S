/* The dispatch stubs of the BLAS kernels. */
#include "threading/dispatch/precisions.h"
#include "threading/dispatch/trampoline.h"

#define K(name, type, family) nuq_infix nuq_blas_, name;
#define K_TWICE(name, type, family) nuq_infix nuq_blas_, name, 2;

    nuq_stubs_begin
#include "blas/kernels/shared/kernels.def"
#include "blas/kernels/kernels.def"
    /* trmm_4vml.cpp widens arguments for these two. */
    nuq_hidden_infix nuq_blas_xstrmm_for_4vml, nuq_blas_, xstrmm
    nuq_hidden_infix nuq_blas_xdtrmm_for_4vml, nuq_blas_, xdtrmm
    nuq_stubs_end
