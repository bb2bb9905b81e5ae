#include <nuq/service.h>

#include "blas/scalar.hpp"

// The archive's routines report wrong arguments here. Some fill their names up with blanks, some count the zero at the end.
extern "C" void xerbla_(const char* name, const nuq::index_t* parameter, std::size_t length) {
  while (length > 0 && (name[length - 1] == ' ' || name[length - 1] == '\0')) --length;
  nuq_serv_xerbla(name, parameter, static_cast<int>(length));
}
