#pragma once

#include "blas/level3/triangular/one_region.hpp"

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

template <class T, operation_code operation>
void run_recursively(const triangular_problem<T, operation>& p, const thread_info& ti) {
  if (!is_worth_halving(p, ti)) return run_in_one_region(p, ti);
  constexpr index_t cache_line = 64 / sizeof(T);
  p.run_in_halves(cache_line, driver::gemm, [&](const auto& half) { run_recursively(half, ti); });
}

}  // namespace nuq
