#pragma once

#include "platform/kernels/sparse/in_registers/general_by_rows.hpp"

namespace nuq::sparse {

// y := y + alpha * A * x for some entries of a general matrix in any order.
#define NUQ_GENERAL_ENTRIES(T, I) \
  void multiply_general_entries(const coo_entries<T, I>& a, range entries, T alpha, const T* x, T* y);
NUQ_FOR_EACH_ROW_TYPE(NUQ_GENERAL_ENTRIES)
#undef NUQ_GENERAL_ENTRIES

}  // namespace nuq::sparse
