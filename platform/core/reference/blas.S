/* One jump for each routine of blas.def, from its exported name to the archive's hidden one. */
#include "threading/dispatch/precisions.h"

.macro nuq_reference name
    .globl nuq_ref_\name
    .type nuq_ref_\name, @function
nuq_ref_\name:
    jmp \name\()_
    .size nuq_ref_\name, . - nuq_ref_\name
.endm

#define K(name, type, family) nuq_reference name;
    .text
#include "platform/core/reference/blas.def"
    .section .note.GNU-stack, "", @progbits
