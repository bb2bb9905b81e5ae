#pragma once

#include "platform/kernels/sparse/in_registers/general_by_rows.hpp"

namespace nuq::sparse {

// What the stored triangle stands for. Signs belong to the imaginary parts of the entries where they stand, of their mirror
// images, and of the diagonal.
template <class T>
struct symmetric_kind {
  bool upper, has_diagonal;
  index_t ones;  // rows with a one on a unit diagonal
  T direct, mirrored;
  real_of<T> direct_sign, mirrored_sign, diagonal_sign;
};

// c := c + alpha * A * b for some rows of the triangle and some columns of b and c, which lie by rows and so stand side by side
// in the widest registers that the processor has.
#define NUQ_SYMMETRIC_BY_ROWS(T, I)                                                                                  \
  void multiply_symmetric_by_rows(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, range columns, \
                                  const T* b, index_t ldb, T* c, index_t ldc);
NUQ_FOR_EACH_ROW_TYPE(NUQ_SYMMETRIC_BY_ROWS)
#undef NUQ_SYMMETRIC_BY_ROWS

}  // namespace nuq::sparse
