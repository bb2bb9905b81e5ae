/* The dispatch stubs of the graph kernels. */
#include "threading/dispatch/trampoline.h"

#define K(name, pointer, index, value, family) nuq_suffix nuq_graph_##name;

    nuq_stubs_begin
#include "graph/kernels/kernels.def"
    nuq_stubs_end
