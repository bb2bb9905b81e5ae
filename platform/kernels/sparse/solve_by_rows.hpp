#pragma once

#include "platform/kernels/sparse/general_by_rows.hpp"

namespace nuq::sparse {

struct substitution {
  bool upper, unit, transposed, conjugated;

  constexpr bool rising() const { return upper == transposed; }
};

// Solves equations T * x = c in place, for some columns of c, which lie by rows. The unknowns of an equation stand side by side
// in the widest registers that the processor has. It takes rows that are as they mostly are: the diagonal stands at their end,
// and all others beside it. Answers which of the steps comes next: the last one's end, or one for which this isn't so.
#define NUQ_SOLVE_BY_ROWS(T, I)                                                                                             \
  index_t solve_by_rows(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, range columns, T* c, \
                        index_t ldc);
NUQ_FOR_EACH_ROW_TYPE(NUQ_SOLVE_BY_ROWS)
#undef NUQ_SOLVE_BY_ROWS

}  // namespace nuq::sparse
