#pragma once

#include <nuq/export.h>

#include <limits>

#include "blas/typed_calls.hpp"
#include "platform/core/lapack/families.hpp"
#include "platform/core/lapack/rows.h"

// The LAPACK of the core layer: typed prototypes, and below them each routine by element type, without letter lengths.
// core::xgetrf(&m, ...) calls nuq_lapack_xdgetrf when the arguments are double. Where the real and the complex routine have
// different names, the complex one names both.
#define LAPACK_ROWS "platform/core/lapack/archive.def"
#include "platform/core/lapack/prototypes.h"
#define LAPACK_ROWS "platform/core/lapack/own.def"
#include "platform/core/lapack/prototypes.h"

namespace nuq::core {

#define REAL_TYPES(prefix, routine, archive, family) \
  inline constexpr detail::kernel_family<nuq_lapack_##prefix##s##routine, nuq_lapack_##prefix##d##routine> prefix##routine;
#define COMPLEX_TYPES(prefix, routine, archive, family) \
  inline constexpr detail::kernel_family<nuq_lapack_##prefix##c##routine, nuq_lapack_##prefix##z##routine> prefix##routine;
#define ALL_TYPES(prefix, real, complex, real_archive, complex_archive, real_family, complex_family)       \
  inline constexpr detail::kernel_family<nuq_lapack_##prefix##s##real, nuq_lapack_##prefix##d##real,       \
                                         nuq_lapack_##prefix##c##complex, nuq_lapack_##prefix##z##complex> \
      prefix##complex;
#include "platform/core/lapack/archive.def"
#include "platform/core/lapack/own.def"
#undef REAL_TYPES
#undef COMPLEX_TYPES
#undef ALL_TYPES

// A sum of squares below this has lost digits.
template <class R>
inline constexpr R smallest_square = std::numeric_limits<R>::min() / (std::numeric_limits<R>::epsilon() / 2);

}  // namespace nuq::core
