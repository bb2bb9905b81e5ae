#include "platform/kernels/blas/copy.hpp"

namespace nuq {

#define NUQ_COPY_REAL(T)                                                                                                    \
  NUQ_PROCESSOR_CLONES void copy_real(bool transposed, index_t rows, index_t columns, T alpha, const T* source, index_t ld, \
                                      T* target, index_t target_ld) {                                                       \
    if (alpha == 1)                                                                                                         \
      copy_converted(transposed, rows, columns, source, ld, target, target_ld, [](T x) { return x; });                      \
    else                                                                                                                    \
      copy_converted(transposed, rows, columns, source, ld, target, target_ld, [=](T x) { return alpha * x; });             \
  }
NUQ_COPY_REAL(float)
NUQ_COPY_REAL(double)

}  // namespace nuq
