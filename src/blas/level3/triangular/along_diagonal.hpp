#pragma once

#include "blas/level3/triangular/one_region.hpp"

namespace nuq {

// Along the diagonal in blocks of `step` lines, of which the last one met may be shorter. A block and the rest of B meet in one
// threaded product: the lines of a solution are subtracted from the right sides that still wait, those of a product, as long as
// they have their old values, are added to the results that need them.
template <class T, operation_code operation>
void run_along_diagonal(triangular_problem<T, operation> p, const thread_info& ti, index_t step) {
  constexpr bool solves = operation == op_trsm;
  const index_t order = p.order();
  const bool forward = p.runs_forward();
  for (index_t done = 0; done < order; done += step) {
    const index_t length = std::min(step, order - done);
    const range block{forward ? done : order - done - length, length};
    const range rest = forward == solves ? range{block.end(), order - block.end()} : range{0, block.start};
    if constexpr (!solves) p.update(rest, block, driver::gemm);
    run_in_one_region(p.diagonal_block(block), ti);
    if constexpr (solves) {
      p.update(rest, block, driver::gemm);
      p.alpha = 1;
    }
  }
}

// On processors with many small cores, with blocks as deep as the kernels like them.
template <class T, operation_code operation>
void run_along_diagonal(const triangular_problem<T, operation>& p, const thread_info& ti) {
  const triangular_operands<T> views = p.operands();
  run_along_diagonal(p, ti, preferred_depth<T>(views.a, views.b, ti));
}

}  // namespace nuq
