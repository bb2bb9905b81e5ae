#pragma once

#include "platform/core/lapack/routines.hpp"

// Typed prototypes of kernel_library.def, apart from routines.hpp: a new row there rebuilds the kernel library alone.
namespace nuq::family {

template <class T>
using getrs_f = void(letter trans, ints n, ints nrhs, const T* a, ints lda, ints ipiv, T* b, ints ldb, index_t* info, int);

}  // namespace nuq::family

extern "C" {
#define NUQ_PROTOTYPE(name, type, family_type) NUQ_VISIBLE nuq::family::family_type<type> nuq_lapack_##name;
#define REAL_TYPES(prefix, routine, archive, family) \
  NUQ_PROTOTYPE(prefix##s##routine, float, family) NUQ_PROTOTYPE(prefix##d##routine, double, family)
#define COMPLEX_TYPES(prefix, routine, archive, family) \
  NUQ_PROTOTYPE(prefix##c##routine, nuq::cfloat, family) NUQ_PROTOTYPE(prefix##z##routine, nuq::cdouble, family)
#define ALL_TYPES(prefix, real, complex, real_archive, complex_archive, real_family, complex_family) \
  REAL_TYPES(prefix, real, real_archive, real_family) COMPLEX_TYPES(prefix, complex, complex_archive, complex_family)
#include "platform/core/lapack/kernel_library.def"
#undef REAL_TYPES
#undef COMPLEX_TYPES
#undef ALL_TYPES
#undef NUQ_PROTOTYPE
}
