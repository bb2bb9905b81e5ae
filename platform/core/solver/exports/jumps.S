/* The exported names of kernels.def, one jump each through the table in kernels.cpp, whose order is the same. */
#define K(name, function, T, I) nuq_table_jump name;

.set nuq_row, 0
.macro nuq_table_jump name
    .globl \name
    .type \name, @function
\name:
    jmpq *(nuq_solver_kernels + nuq_row)(%rip)
    .size \name, . - \name
    .set nuq_row, nuq_row + 8
.endm

    .text
#include "platform/core/solver/exports/kernels.def"
    .section .note.GNU-stack, "", @progbits
