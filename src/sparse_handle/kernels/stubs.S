/* The dispatch stubs of the kernels behind the sparse handles. */
#include "threading/dispatch/trampoline.h"

#define K(name, type, index, family) nuq_suffix nuq_sparse_##name;

    nuq_stubs_begin
#include "sparse_handle/kernels/kernels.def"
    nuq_stubs_end
