#include <nuq/service.h>

#include "blas/scalar.hpp"

// The archive's routines report wrong arguments here. Fortran fills names up with blanks.
extern "C" void xerbla_(const char* name, const nuq::index_t* parameter, std::size_t length) {
  while (length > 0 && name[length - 1] == ' ') --length;
  nuq_serv_xerbla(name, parameter, static_cast<int>(length));
}
