/* One jump for each routine of archive.def. The archive reads no letter lengths: all letters count one. */
#include "platform/core/lapack/rows.h"

.macro forward name, archive
    .globl nuq_lapack_\name
    .type nuq_lapack_\name, @function
nuq_lapack_\name:
    jmp \archive\()_
    .size nuq_lapack_\name, . - nuq_lapack_\name
.endm

#define REAL_TYPES(prefix, routine, archive, family) \
  forward prefix##s##routine, s##archive; forward prefix##d##routine, d##archive;
#define COMPLEX_TYPES(prefix, routine, archive, family) \
  forward prefix##c##routine, c##archive; forward prefix##z##routine, z##archive;
#define ALL_TYPES(prefix, real, complex, real_archive, complex_archive, real_family, complex_family) \
  REAL_TYPES(prefix, real, real_archive, real_family) COMPLEX_TYPES(prefix, complex, complex_archive, complex_family)
    .text
#include "platform/core/lapack/archive.def"
    .section .note.GNU-stack, "", @progbits
