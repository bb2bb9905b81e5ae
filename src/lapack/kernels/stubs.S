/* The dispatch stubs of the LAPACK kernels. */
#include "threading/dispatch/precisions.h"
#include "threading/dispatch/trampoline.h"

#define K(name, type, family) nuq_infix nuq_lapack_ps_, name;
#define K_LENGTH1(name, type, family) nuq_infix nuq_lapack_ps_, name, length1=1;

    nuq_stubs_begin
#include "lapack/kernels/kernels.def"
    nuq_stubs_end
