#pragma once

#include "platform/kernels/sparse/in_registers/general_by_rows.hpp"

namespace nuq::sparse {

// c := alpha * A * b + beta * c for some rows of a general matrix and an even number of columns of b and c, which lie one
// behind the other. Four of them share a pass over A.
#define NUQ_GENERAL_BY_COLUMNS(T, I)                                                                                     \
  void multiply_general_by_columns(const csr_rows<T, I>& a, range rows, range columns, T alpha, const T* b, index_t ldb, \
                                   T beta, T* c, index_t ldc);
NUQ_FOR_EACH_ROW_TYPE(NUQ_GENERAL_BY_COLUMNS)
#undef NUQ_GENERAL_BY_COLUMNS

}  // namespace nuq::sparse
