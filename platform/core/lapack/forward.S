/* One jump for each routine of archive.def and kernel_library.def. The archive reads no letter lengths: all letters count one. */
#include "platform/core/archive_jump.h"
#include "platform/core/lapack/rows.h"

#define FORWARD(name, archive) nuq_archive_jump nuq_lapack_##name, archive;
#define REAL_TYPES(prefix, routine, archive, family) \
  FORWARD(prefix##s##routine, s##archive) FORWARD(prefix##d##routine, d##archive)
#define COMPLEX_TYPES(prefix, routine, archive, family) \
  FORWARD(prefix##c##routine, c##archive) FORWARD(prefix##z##routine, z##archive)
#define ALL_TYPES(prefix, real, complex, real_archive, complex_archive, real_family, complex_family) \
  REAL_TYPES(prefix, real, real_archive, real_family) COMPLEX_TYPES(prefix, complex, complex_archive, complex_family)
    .text
#include "platform/core/lapack/archive.def"
#include "platform/core/lapack/kernel_library.def"
    .section .note.GNU-stack, "", @progbits
