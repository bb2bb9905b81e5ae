/* One jump for each routine of blas.def. */
#include "platform/core/archive_jump.h"
#include "threading/dispatch/precisions.h"

#define K(name, type, family) nuq_archive_jump nuq_ref_##name, name;
    .text
#include "platform/core/reference/blas.def"
    .section .note.GNU-stack, "", @progbits
