#pragma once

#include "platform/kernels/sparse/rows.hpp"

namespace nuq::sparse {

// c := alpha * A * b + beta * c for some rows of a general matrix and some columns of b and c, which lie by rows. The sums of a
// row stand side by side in the widest registers that the processor has.
#define NUQ_GENERAL_BY_ROWS(T, I)                                                                                             \
  void multiply_general_by_rows(const csr_rows<T, I>& a, range rows, range columns, T alpha, const T* b, index_t ldb, T beta, \
                                T* c, index_t ldc);
#define NUQ_FOR_EACH_ROW_TYPE(X)                                                                                           \
  X(float, std::int32_t)                                                                                                   \
  X(float, std::int64_t)                                                                                                   \
  X(double, std::int32_t) X(double, std::int64_t) X(cfloat, std::int32_t) X(cfloat, std::int64_t) X(cdouble, std::int32_t) \
      X(cdouble, std::int64_t)
NUQ_FOR_EACH_ROW_TYPE(NUQ_GENERAL_BY_ROWS)
#undef NUQ_GENERAL_BY_ROWS

}  // namespace nuq::sparse
