/* An exported name of ours that is one jump to a hidden routine of the archive. */
.macro nuq_archive_jump exported, archive
    .globl \exported
    .type \exported, @function
\exported:
    jmp \archive\()_
    .size \exported, . - \exported
.endm
