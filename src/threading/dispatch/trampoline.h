/* Assembler macros that make the exported dispatch stubs, one line each.
 *
 * A stub has the signature of its kernel and touches none of its arguments: with the kernel loaded it is one read, one test
 * and one jump, wherever the arguments lie. The first call goes through nuq_dispatch (slow_path.S) with the address of the
 * stub's record in r11:
 *   .long  distance to the word that keeps the kernel's address
 *   .byte  number of look-ups that the first call makes, .byte design
 *   .asciz kernel names under the branches mc3, avx, avx2 and avx512 (the solver design: its own name alone)
 */
#define NUQ_INFIX 0
#define NUQ_SUFFIX 1
#define NUQ_SOLVER 2

.macro nuq_stub name, design, lookups, first, second, third, fourth, length1=0
    .section .bss.nuq_stubs, "aw", @nobits
    .balign 8
.Lword\@:
    .zero 8
    .section .rodata.nuq_stubs, "a", @progbits
    .balign 4
.Lrecord\@:
    .long .Lword\@ - .Lrecord\@
    .byte \lookups, \design
    .asciz "\first"
  .ifnb \second
    .asciz "\second"
    .asciz "\third"
    .asciz "\fourth"
  .endif
    .text
    .balign 16
    .type \name, @function
\name:
  .if \length1
    movl $1, 8(%rsp)
  .endif
    movq .Lword\@(%rip), %r11
    testq %r11, %r11
    jz 1f
    jmpq *%r11
1:  leaq .Lrecord\@(%rip), %r11
    jmp nuq_dispatch
    .size \name, . - \name
.endm

/* The branch stands behind the domain's prefix. */
.macro nuq_infix prefix, rest, lookups=1, length1=0
    .globl \prefix\rest
    nuq_stub \prefix\rest, NUQ_INFIX, \lookups, \prefix\()mc3_\rest, \prefix\()avx_\rest, \prefix\()avx2_\rest, \prefix\()avx512_\rest, \length1
.endm

/* A stub that only this library sees; it loads the kernel of another one. */
.macro nuq_hidden_infix name, prefix, rest
    .globl \name
    .hidden \name
    nuq_stub \name, NUQ_INFIX, 1, \prefix\()mc3_\rest, \prefix\()avx_\rest, \prefix\()avx2_\rest, \prefix\()avx512_\rest
.endm

/* The branch stands at the end. */
.macro nuq_suffix name
    .globl \name
    nuq_stub \name, NUQ_SUFFIX, 1, \name\()_mc3, \name\()_avx, \name\()_avx2, \name\()_avx512
.endm

/* The core layer's function of the same name. */
.macro nuq_solver name
    .globl \name
    nuq_stub \name, NUQ_SOLVER, 1, \name
.endm

/* One unwinding record serves all stubs of a file: none moves the stack pointer. */
.macro nuq_stubs_begin
    .text
    .cfi_startproc
.endm
.macro nuq_stubs_end
    .text
    .cfi_endproc
    .section .note.GNU-stack, "", @progbits
.endm
