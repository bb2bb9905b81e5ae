#pragma once

#include "platform/kernels/sparse/rows.hpp"

namespace nuq::sparse {

// y := alpha * A * x + beta * y for some rows of a general complex matrix. The parts of a number are multiplied together; real
// numbers are as fast one by one.
#define NUQ_GENERAL_VECTOR(T, I) \
  void multiply_general_vector(const csr_rows<T, I>& a, range rows, T alpha, const T* x, T beta, T* y);
#define NUQ_FOR_EACH_COMPLEX_ROW_TYPE(X) \
  X(cfloat, std::int32_t) X(cfloat, std::int64_t) X(cdouble, std::int32_t) X(cdouble, std::int64_t)
NUQ_FOR_EACH_COMPLEX_ROW_TYPE(NUQ_GENERAL_VECTOR)
#undef NUQ_GENERAL_VECTOR

}  // namespace nuq::sparse
