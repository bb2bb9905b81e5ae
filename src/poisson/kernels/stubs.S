/* The dispatch stubs of the Poisson solvers and the trigonometric transforms. */
#include "threading/dispatch/precisions.h"
#include "threading/dispatch/trampoline.h"

    nuq_stubs_begin
#define K(name, type, arguments) nuq_infix nuq_pdepl_, name;
#define K_PRINT(name) nuq_infix nuq_pdepl_, name;
#include "poisson/kernels/solvers.def"
#undef K
#define K(name, type, family) nuq_infix nuq_pdett_, name;
#include "poisson/kernels/transforms.def"
    nuq_stubs_end
