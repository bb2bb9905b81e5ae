#pragma once

#include <nuq/export.h>

#include <bit>
#include <complex>
#include <cstdint>

#include "blas/round_up.hpp"
#include "blas/scalar.hpp"

template <class T>
class nuq_blas_jit_gemm_t;

// Target instruction sets: 32-byte vectors without and with fused multiply-add and gathers, 64-byte vectors with opmasks.
enum vecisa : std::int32_t { vecisa_avx, vecisa_avx2, vecisa_avx512 };

// How the kernel reaches an operand whose vectors run along m.
enum access_mode : std::uint32_t {
  access_vectors = 0,     // contiguous
  access_elements = 1,    // one row, or vectors along k: nothing to rearrange
  access_gather32 = 2,    // element by element, 32-bit byte offsets
  access_gather64 = 3,    // the same with 64-bit byte offsets
  access_transposed = 4,  // loaded along the other dimension and regrouped in registers
};

enum loop_kind : std::uint32_t { loop_m, loop_n, loop_k };

// The shape of one kernel: chosen from the sizes, adjusted to the concrete problem, then read by every emitter.
struct NUQ_VISIBLE nuq_blas_jit_gemm_strategy {
  ::vecisa vecisa = vecisa_avx2;
  long long vl = 0;                                 // elements in a vector, a power of two
  long long vbytes = 0;                             // bytes in a vector
  long long m_block = 0, n_block = 0, k_block = 0;  // 0: as large as the registers allow
  std::uint32_t loop_order[3] = {loop_m, loop_n, loop_k};
  std::uint32_t a_access = access_gather32, c_access = access_vectors;
  long long c_shuffle = 4, a_shuffle = 2;     // widths of the groups that are regrouped in registers
  bool transposed_form = false;               // computes the transposed product: rows of the block are columns of C
  bool broadcast_operand = true;              // an element of B may be a broadcast memory operand
  bool preload_c = false;                     // accumulators start from C instead of zero
  bool preload_a = false, preload_b = false;  // the block of A or of B stays in registers
  bool preload_alpha = false, preload_beta = false, preload_mask = false;  // loaded once, ahead of all loops
  bool lookahead_a = false;                            // the next columns of A are loaded while the current ones are multiplied
  bool alpha_on_load = false;                          // alpha is multiplied into the preloaded operand
  bool bias_pointers = false, use_offset_reg = false;  // keep displacements short
  bool mask_m_tail = false;                            // a partial vector is masked instead of split into powers of two
  bool align_loops = false;
  bool use_mask_work = false;  // a copy of the tail mask restores it after a gather or scatter
  bool dot_form = false;       // vectors run along k, each accumulator belongs to one element of C
  bool pack_a = false;         // the block of A is copied to the stack, in the order in which it is read
  bool beta_first = false;     // C is scaled in a pass of its own
  long long C_copies = 1;      // sets of accumulators along k, below 1: chosen for each loop

  template <class T>
  void sanity_check(const nuq_blas_jit_gemm_t<T>& generator);

  long long min_regs(long long columns) const;
  bool need_maskk(long long k) const;
  long long shuffle_register_count() const;
  long long max_alpha_beta_vl() const;
  bool need_altsign(bool conjugated_a, bool conjugated_b) const;

  bool gathers_a() const { return a_access == access_gather32 || a_access == access_gather64; }
  bool gathers_c() const { return c_access == access_gather32 || c_access == access_gather64; }
  // Vector registers that one column of m rows takes.
  long long vectors(long long m) const;
};

// Chooses the shape from the sizes alone. `small` tells whether the problem is one for generated kernels.
NUQ_VISIBLE nuq_blas_jit_gemm_strategy nuq_blas_auto_gemm_strategy(long long m, long long n, long long k, bool transa,
                                                                   bool transb, long long lda, long long ldb, long long ldc,
                                                                   vecisa vecisa, bool is_double, bool is_complex, bool full,
                                                                   bool& small);

namespace nuq::jit {

constexpr long long next_pow2(long long x) {
  return x <= 1 ? 1 : static_cast<long long>(std::bit_ceil(static_cast<std::uint64_t>(x)));
}
constexpr long long prev_pow2(long long x) {
  return x < 2 ? x : static_cast<long long>(std::bit_floor(static_cast<std::uint64_t>(x)));
}
// 0 and powers of two are covered by whole, if shorter, vectors.
constexpr bool needs_mask(long long remainder) { return (remainder & (remainder - 1)) != 0; }

// What a scalar costs: the first three need no multiplication.
enum class scalar_kind { zero, one, minus_one, real, imaginary };
constexpr bool is_special(scalar_kind kind) { return kind <= scalar_kind::minus_one; }

template <class T>
bool has_imaginary(T value) {
  if constexpr (is_complex<T>) return !(value.imag() == 0);
  return false;
}
template <class T>
scalar_kind kind_of(T value) {
  if (has_imaginary(value)) return scalar_kind::imaginary;
  if (value == T(0)) return scalar_kind::zero;
  if (value == T(1)) return scalar_kind::one;
  return value == T(-1) ? scalar_kind::minus_one : scalar_kind::real;
}
template <class T>
bool special_scalar(T value) {
  return is_special(kind_of(value));
}

// Only letters change.
constexpr char upper_case(char letter) { return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 32) : letter; }
constexpr bool is_trans(char letter) { return same_letter(&letter, 'T') || same_letter(&letter, 'C'); }
// 'Y' is what 'C' becomes when the transposed product is computed: conjugated, not transposed.
constexpr bool is_conj(char letter) { return same_letter(&letter, 'C') || same_letter(&letter, 'Y'); }

// What normalising a strategy needs to know of a problem.
struct problem {
  long long m, n, k, lda, ldb, ldc;
  bool a_trans, b_trans;
  scalar_kind alpha, beta;
  long long element_bytes;
  bool is_complex;
};
void normalise(nuq_blas_jit_gemm_strategy& strategy, const problem& p);

}  // namespace nuq::jit
