#pragma once

#include "platform/kernels/sparse/in_registers/general_by_rows.hpp"
#include "platform/kernels/sparse/meant.hpp"

namespace nuq::sparse {

struct substitution {
  bool upper, unit, transposed, conjugated;
  bool divides;  // multiplies by reciprocals otherwise

  constexpr int sign() const { return conjugated ? -1 : 1; }  // of imaginary parts
};

// Solves equations T * x = c in place, for some columns of c. It takes rows that are as they mostly are: one diagonal
// entry stands between the triangles, or at the end of the only one. Answers which of the steps comes next: the last one's end,
// or one for which this isn't so.
#define NUQ_SOLVE_USUAL_ROWS(T, I)                                                                                       \
  index_t solve_usual_rows(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, range columns, \
                           dense<T, true> c);                                                                            \
  index_t solve_usual_rows(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, range columns, \
                           dense<T, false> c);
NUQ_FOR_EACH_ROW_TYPE(NUQ_SOLVE_USUAL_ROWS)
#undef NUQ_SOLVE_USUAL_ROWS

}  // namespace nuq::sparse
