#pragma once

#include "platform/kernels/sparse/in_registers/general_by_rows.hpp"

namespace nuq::sparse {

// c += alpha * transposed A * b for some rows of a general matrix and some columns of b and c, which lie by rows. A row's
// operands stay in the widest registers that the processor has while its entries take them to c. `sign` is -1 for conjugated
// entries.
#define NUQ_TRANSPOSED_BY_ROWS(T, I)                                                                                         \
  void multiply_transposed_by_rows(const csr_rows<T, I>& a, range rows, range columns, T alpha, real_of<T> sign, const T* b, \
                                   index_t ldb, T* c, index_t ldc);
NUQ_FOR_EACH_ROW_TYPE(NUQ_TRANSPOSED_BY_ROWS)
#undef NUQ_TRANSPOSED_BY_ROWS

}  // namespace nuq::sparse
