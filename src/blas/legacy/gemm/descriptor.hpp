#pragma once

#include <cstdint>

#include "blas/kernels/families.hpp"

// How a kernel library of the older interface describes itself: block sizes, packing routines and buffer sizes, with which the
// caller packs panels and multiplies them through nuq_blas_x?gemm_par. The caller clears the record (?gemm_zero_desc), has it
// filled (?gemm_get_optimal_kernel), hands over its block sizes (?gemm_set_blks_size) and then asks for the buffer sizes.
// Every thread works on a copy of its own.
namespace nuq {

template <class T>
struct gemm_kernel_desc {
  using setup_fn = void(const index_t* m, const index_t* n, const index_t* k, gemm_kernel_desc* desc);
  // Stores bytes and alignments of a packed A and a packed B at the block sizes handed over. May change the sizes behind
  // the addresses, which the caller then uses.
  using buffer_size_fn = family::bufs_size_f<T>;
  // Packs a block of op(X), whose first element is at `source`. A's copy holds factor * op(A), factor being alpha; B's copy
  // ignores it. Blocks without rows or columns are allowed.
  using copy_fn = void(const index_t* rows, const index_t* columns, const T* source, const index_t* ld, T* packed,
                       const index_t* packed_ld, const T* factor);
  // Packs a block of a complex op(X), given as real numbers with a doubled leading dimension, into three real panels: real
  // parts, imaginary parts and their sums. Stores the panels' leading dimension.
  using split_copy_fn = void(index_t kind, const char* trans, index_t, index_t, index_t, const index_t* rows,
                             const index_t* columns, const T* source, const index_t* ld, T* const* parts, index_t* packed_ld,
                             index_t);

  std::uint32_t flags;
  index_t mb_proposed;
  index_t nb_proposed;
  index_t kb_proposed;
  index_t m_unroll;  // row splits are rounded to it
  index_t n_unroll;
  index_t k_unroll;  // packed depths are padded to it
  index_t a_packed_ld;
  index_t a_buf_size;         // bytes for mb rows
  std::uint32_t a_buf_align;  // log2
  index_t b_packed_ld;
  index_t b_buf_size;
  std::uint32_t b_buf_align;
  setup_fn* setup_routine;
  buffer_size_fn* buffer_size_routine;
  copy_fn* copy_a_n;
  copy_fn* copy_a_t;
  copy_fn* copy_b_n;
  copy_fn* copy_b_t;
  split_copy_fn* split_copy_a;
  split_copy_fn* split_copy_b;
  copy_fn* copy_a_c;  // conjugating; the same as copy_a_t in the real types
  copy_fn* copy_b_c;
  index_t mb;  // as handed over; the kernel library's own
  index_t nb;
  index_t kb;
};

// Panels: with kpad the depth rounded up to k_unroll, m_unroll rows of op(A) are one panel of kpad * m_unroll elements, and the
// leading dimension handed to copies and kernels is that length. Row r then starts at r * kpad for every r that is a multiple
// of m_unroll, depth p at p * m_unroll. Likewise n_unroll columns of op(B).

inline constexpr std::uint32_t desc_has_split_copies = 0x140;

// The pack codes of x?gemm_par. A packed A already holds alpha; the kernel then leaves its alpha alone.
constexpr bool a_is_packed(index_t pack_code) { return pack_code == 8 || pack_code == 16 || pack_code == 64; }
constexpr bool b_is_packed(index_t pack_code) { return pack_code == 32 || pack_code == 64; }

}  // namespace nuq
