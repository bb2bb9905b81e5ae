#pragma once

#include "blas/gemm/engine/partition.hpp"

// Packing a panel together: it is cut into equal parts of whole kernel granules, of which some may be empty.
namespace nuq {

namespace detail {
inline constexpr index_t zero_word = 0;
template <class T>
inline constexpr scalar_of<T> one = scalar_of<T>(1);
}  // namespace detail

// Packs a part of the rows of `source`, a block of op(A), with alpha applied if the panel is to be `scaled`.
template <class T>
void pack_a_part(const gemm_params<T>& params, const kernel_info<T>& ki, const blas_matrix& source, const blas_matrix& panel,
                 index_t parts, index_t part, bool scaled = true) {
  const range rows = split::rounded_up(source.rows, parts, part, ki.map.mr);
  if (rows.length < 1) return;
  const blas_matrix from = rows_of(source, rows), to = columns_of(panel, rows);
  const void* offset = nullptr;
  if constexpr (is_low_precision<T>) offset = params.bo;
  ki.pack_a(&from, &to, scaled ? &params.alpha : &detail::one<T>, &detail::zero_word, offset);
}

// Packs a part of the columns of `source`, a block of op(B).
template <class T>
void pack_b_part(const gemm_params<T>& params, const kernel_info<T>& ki, const blas_matrix& source, const blas_matrix& panel,
                 index_t parts, index_t part) {
  const range columns = split::rounded_up(source.cols, parts, part, ki.map.nr);
  if (columns.length < 1) return;
  const blas_matrix from = columns_of(source, columns), to = columns_of(panel, columns);
  const void* offset = nullptr;
  if constexpr (is_low_precision<T>) offset = params.ao;
  ki.pack_b(&from, &to, &detail::one<T>, &detail::zero_word, offset);
}

// C := packed A * packed B + beta * C, with alpha applied to the sums if A isn't `scaled`. The offset of C is added once, by
// the first depth block.
template <class T>
void multiply_packed(const gemm_params<T>& params, const kernel_info<T>& ki, const blas_matrix& a, const blas_matrix& b,
                     const blas_matrix& c, bool first_depth, bool scaled = true) {
  const scalar_of<T>& beta = first_depth ? params.beta : detail::one<T>;
  std::int32_t offset_code = offset_none;
  if constexpr (is_low_precision<T>) {
    if (first_depth) offset_code = params.offset_code;
  }
  ki.multiply(scaled ? &detail::one<T> : &params.alpha, &a, &b, &beta, &c, c.offsets, &offset_code);
}

// The call's error word, which any thread may set before the team meets.
inline void report_failure(const thread_info& ti) { std::atomic_ref(*ti.error).store(1, std::memory_order_relaxed); }
inline bool any_failed(const thread_info& ti) { return std::atomic_ref(*ti.error).load(std::memory_order_relaxed) != 0; }

}  // namespace nuq
