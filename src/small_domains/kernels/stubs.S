/* The dispatch stubs of the transposition and convolution kernels. */
#include "threading/dispatch/precisions.h"
#include "threading/dispatch/trampoline.h"

    nuq_stubs_begin
#define K(name, type, family) nuq_infix nuq_trans_, name;
#include "small_domains/kernels/transposition.def"
#undef K
#define K(name, type, family) nuq_infix nuq_conv_, name;
#include "small_domains/kernels/convolution.def"
    nuq_stubs_end
