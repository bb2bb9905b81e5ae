/* The dispatch stubs of the FFT kernels. */
#include "threading/dispatch/precisions.h"
#include "threading/dispatch/trampoline.h"

#define K(name, type, family) nuq_infix nuq_dft_, name;

    nuq_stubs_begin
#include "fft/kernels/kernels.def"
    nuq_stubs_end
