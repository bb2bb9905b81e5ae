#pragma once

#include "platform/core/lapack/routines.hpp"

// Typed prototypes of kernel_library.def, apart from routines.hpp: a new row there rebuilds the kernel library alone.
namespace nuq::family {

template <class T>
using getrs_f = void(letter trans, ints n, ints nrhs, const T* a, ints lda, ints ipiv, T* b, ints ldb, index_t* info, int);

}  // namespace nuq::family

#define LAPACK_ROWS "platform/core/lapack/kernel_library.def"
#include "platform/core/lapack/prototypes.h"
