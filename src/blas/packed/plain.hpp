/*
 * Copies one operand of a product into the caller's buffer as an ordinary column-major matrix.
 * pack_plain writes the data's place and kind into the header, lays a grid of threads over the
 * matrix and lets each part call the type's kernel on its own block. The blocks don't overlap, so
 * the threads need no locks.
 */
#pragma once

#include <nuq/service.h>

#include "blas/packed/format.hpp"
#include "blas/threads.hpp"
#include "threading/team.hpp"

// The plain format: older kernel libraries know no other, and some shapes are multiplied fastest from it.
namespace nuq::packed {

template <class T>
inline constexpr family::gemm_pack_f<T>* pack_kernel = nullptr;
template <>
inline constexpr auto* pack_kernel<double> = nuq_blas_xdgemm_pack;
template <>
inline constexpr auto* pack_kernel<float> = nuq_blas_xsgemm_pack;
template <>
inline constexpr auto* pack_kernel<s8u8s32> = nuq_blas_xgemm_s8u8s32_pack;
template <>
inline constexpr auto* pack_kernel<s16s16s32> = nuq_blas_xgemm_s16s16s32_pack;
template <>
inline constexpr auto* pack_kernel<bf16bf16f32> = nuq_blas_xgemm_bf16bf16f32_pack;

// Rows or columns in parts that begin on cache lines.
template <class E>
range line_part(index_t length, index_t parts, index_t part) {
  // 1000 doubles in 3 parts: 334 each is rounded up to 336, and the last part gets 328.
  return split::rounded_up(length, parts, part, 64 / sizeof(E));
}

template <class T>
int threads_for(const pack_call<T>& p) {
  return blas_threads(0, 2.0 * static_cast<double>(p.rows() * p.columns() * index_t{sizeof(typename elements<T>::a)}));
}

template <class T>
void pack_plain(const pack_call<T>& p) {
  using E = typename elements<T>::a;  // B's elements are as wide
  constexpr index_t huge_page = 2 << 20, page = 4096;
  header* const head = header_of(p.buffer);
  E* const buffer = static_cast<E*>(p.buffer);
  // Counted in elements from p.buffer, not in bytes; the matrix begins one page past a 2 MiB
  // boundary.
  head->plain_offset = (aligned(head, huge_page) + page - static_cast<char*>(p.buffer)) / static_cast<index_t>(sizeof(E));
  head->kind = format::plain;

  const index_t rows = p.rows(), columns = p.columns(), ld = padded<E>(rows);
  const thread_grid grid = fit_grid({rows, 512, 64}, {columns, 128, 64}, std::max(threads_for(p), 1));
  run_parts(static_cast<int>(grid.area()), grid.area(), [&](index_t part) {
    const range i = line_part<E>(rows, grid.first, part / grid.second);
    const range j = line_part<E>(columns, grid.second, part % grid.second);
    // Rounding can leave parts empty: 20 doubles for 4 parts give 8, 8, 4 and 0.
    if (i.length < 1 || j.length < 1) return;
    const E* const source =
        static_cast<const E*>(p.source) + (p.as_stored() ? i.start + j.start * *p.ld : j.start + i.start * *p.ld);
    E* const target = buffer + head->plain_offset + i.start + j.start * ld;
    const char* const trans = p.trans ? p.trans : "N";
    // op(A) is m x k and op(B) is k x n, so the block's lengths take different places; the size
    // that the operand doesn't have is passed on as given.
    if (p.is_a())
      pack_kernel<T>(p.identifier, trans, &i.length, p.n, &j.length, p.alpha, source, p.ld, target, &ld, 1, 1);
    else
      pack_kernel<T>(p.identifier, trans, p.m, &j.length, &i.length, p.alpha, source, p.ld, target, &ld, 1, 1);
  });
}

}  // namespace nuq::packed
