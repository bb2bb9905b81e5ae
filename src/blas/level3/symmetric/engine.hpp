#pragma once

#include <nuq/service.h>

#include "blas/gemm/engine/region.hpp"
#include "blas/level3/symmetric/product.hpp"

namespace nuq {

template <class T, operation_code operation>
gemm_params<T> params_of(const symmetric_product<T, operation>& p) {
  return make_level3_params(operation, {&p.side, &p.uplo}, p.alpha, p.beta);
}

// The kernels' entry reads the triangle from A's flags.
template <class T, operation_code operation, class Use>
void with_matrices(const symmetric_product<T, operation>& p, const Use& use) {
  blas_matrix a = make_matrix<T>(nullptr, p.order(), p.order(), p.a, p.lda);
  a.flags = triangle_flag(&p.uplo);
  use(params_of(p), a, make_matrix<T>(nullptr, p.m, p.n, p.b, p.ldb), make_matrix<T>(nullptr, p.m, p.n, p.c, p.ldc));
}

// Reproducible results come from parts that don't depend on the team: an element's last bits change with the shape of the block
// that it is computed in.
constexpr index_t parts_of_strict_product(index_t others) { return std::clamp<index_t>(others / 64, 1, 32); }

// With all of A each, the threads need no product but the symmetric one. Where that gives them too little of B, they take lines
// of C that meet a part of A's order each. Reproducible results need each element from one product over the whole order.
template <class T, operation_code operation>
bool cuts_order(const symmetric_product<T, operation>& p, int threads, bool strict) {
  return !strict && p.others() < p.order() && p.others() / threads < 320;
}

template <class T, operation_code operation>
void multiply_in_one_region(const symmetric_product<T, operation>& p, const thread_info& ti, bool strict) {
  run_engine_team(ti, [&](thread_info& mine, const subset_records&) {
    const bool by_order = mine.team > 1 && cuts_order(p, mine.team, strict);
    mine.partition = by_order == p.left() ? partition_m : partition_n;
    mine.copy = copy_none;
    kernel_info<T> ki;
    with_matrices(p, [&](const auto& params, const auto& a, const auto& b, const auto& c) {
      prepare_kernel(params, a, b, &c, mine, &ki);
    });
    const auto multiply = [&](const symmetric_product<T, operation>& part) {
      with_matrices(part, [&](const auto& params, const auto& a, const auto& b, const auto& c) {
        ki.entry(&params, &a, &b, &c, nullptr, &ki);
      });
    };
    if (by_order) return p.finish_lines(split::balanced(p.order(), mine.team, mine.index), multiply);
    const index_t parts = strict ? parts_of_strict_product(p.others()) : mine.team;
    for (index_t part = mine.index; part < parts; part += mine.team) {
      const range others = split::balanced(p.others(), parts, part);
      if (others.length > 0) multiply(p.across(others));
    }
  });
}

// On processors with many small cores: along the diagonal of A in blocks as deep as the kernels like them. What stands beside a
// block is work for the threaded product, and only the blocks themselves are multiplied as symmetric ones.
template <class T, operation_code operation>
void multiply_along_diagonal(symmetric_product<T, operation> p, const thread_info& ti) {
  index_t step = 0;
  with_matrices(p, [&](const auto&, const auto& a, const auto& b, const auto&) { step = preferred_depth<T>(a, b, ti); });
  const index_t order = p.order();
  for (index_t start = 0; start < order; start += step) {
    const range block{start, std::min(step, order - start)};
    p.add({0, start}, block, p.beta, driver::gemm);
    multiply_in_one_region(p.diagonal_block(block), ti, false);
    p.add({block.end(), order - block.end()}, block, p.beta, driver::gemm);
    p.beta = 1;  // every line of C has met it
  }
}

}  // namespace nuq
