/* The solver's public functions: each finds its code in control.cpp at the first call. */
#include "threading/dispatch/trampoline.h"

#define K(name, arguments) nuq_solver nuq_pds_##name; nuq_solver nuq_pds_lp64_##name;

    nuq_stubs_begin
#include "direct_solver/call/public_functions.def"
    nuq_solver nuq_cpds_zarelo
    nuq_solver nuq_cpds_lp64_zarelo
    nuq_stubs_end
