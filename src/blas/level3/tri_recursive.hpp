#pragma once

#include <utility>

#include "blas/level3/tri_leaf.hpp"

namespace nuq {

// Whether the product of the halves, in which all threads share, is worth its calls: when the triangle is large and a thread's
// part of B thin.
template <class T, operation_code operation>
bool is_worth_halving(const triangular_problem<T, operation>& p, thread_info ti) {
  if constexpr (operation == op_trsm) {
    constexpr index_t least_order = type_letter<T> == 's' ? 1536 : 768;
    return p.order() >= least_order && p.others() / ti.budget <= 64;
  }
  kernel_map map{};
  ti.copy = copy_none;
  engine_stubs<T>::map_thread(&ti, &map);
  const index_t granule = p.left() ? map.nr : map.mr;
  return p.order() > granule * ti.budget && 256 * p.others() < ti.budget * p.order();
}

// Halves of the triangle one after the other, and between them what one half of B contributes to the other.
template <class T, operation_code operation>
void omp_driver_recursive(triangular_problem<T, operation> p, const thread_info& ti) {
  if (!is_worth_halving(p, ti)) return omp_driver_v2_leaf(p, ti);
  constexpr index_t line = 64 / sizeof(T);
  const index_t middle = (p.order() / 2 + line - 1) / line * line;
  range first{0, middle}, second{middle, p.order() - middle};
  if (!p.runs_forward()) std::swap(first, second);
  omp_driver_recursive(p.diagonal_block(first), ti);
  if constexpr (operation == op_trsm) {
    p.update(second, first, driver::gemm);
    p.alpha = 1;
  } else {
    p.update(first, second, driver::gemm);
  }
  omp_driver_recursive(p.diagonal_block(second), ti);
}

}  // namespace nuq
