/* For the assembler: each name of the rows K(name, ...) in NUQ_JUMP_ROWS jumps to the function at its place in NUQ_JUMP_TABLE.
 * So a long argument list stands in one declaration only. */
#define K(name, ...) nuq_table_jump name;

.set nuq_row, 0
.macro nuq_table_jump name
    .globl \name
    .type \name, @function
\name:
    jmpq *(NUQ_JUMP_TABLE + nuq_row)(%rip)
    .size \name, . - \name
    .set nuq_row, nuq_row + 8
.endm

    .text
#include NUQ_JUMP_ROWS
    .section .note.GNU-stack, "", @progbits
