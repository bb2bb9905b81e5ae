/* The dispatch stubs of the classic sparse kernels. */
#include "sparse_blas/kernels/grammar.h"
#include "threading/dispatch/precisions.h"
#include "threading/dispatch/trampoline.h"

#define K(name, type, family) nuq_infix nuq_spblas_, name; nuq_infix nuq_spblas_lp64_, name;

    nuq_stubs_begin
#include "sparse_blas/kernels/kernels.def"
    nuq_stubs_end
