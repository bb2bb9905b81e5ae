#pragma once

#include "platform/kernels/sparse/symmetric_by_rows.hpp"

namespace nuq::sparse {

// y := y + alpha * A * x for some rows of the stored triangle.
#define NUQ_SYMMETRIC_VECTOR(T, I) \
  void multiply_symmetric_vector(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, const T* x, T* y);
NUQ_FOR_EACH_ROW_TYPE(NUQ_SYMMETRIC_VECTOR)
#undef NUQ_SYMMETRIC_VECTOR

}  // namespace nuq::sparse
