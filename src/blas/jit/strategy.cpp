/*
 * Turns a requested kernel shape into one that the instruction set and the concrete problem
 * permit, and estimates the registers it takes. normalise first settles the form of the product,
 * then how C and A are reached, then the vector length, and last rounds the blocks to it. The
 * order matters, since later steps read what earlier ones have decided. The member functions at
 * the end count registers and masks from the fields as they stand.
 */
#include "blas/jit/strategy.h"

#include <algorithm>

namespace nuq::jit {
namespace {

// The copy of A lies on the caller's stack.
constexpr long long largest_packed_block = 65536;

// Byte offsets of a gather are signed.
bool needs_wide_offsets(long long ld, long long vbytes) { return ld > 0x7fffffff / std::max(vbytes, 1LL); }

// The farthest element of a gather lies less than ld * vbytes away. With 64-byte vectors 32-bit
// offsets do up to ld = 33554431.
std::uint32_t gather_mode(long long ld, long long vbytes) {
  return needs_wide_offsets(ld, vbytes) ? access_gather64 : access_gather32;
}

// The operand whose vectors run along m, and the other one, as the kernel sees them.
struct sides {
  long long m, lda, n, ldb;
  bool a_trans, b_trans;
};

// The transpose of A·B is B'·A', so B takes the place of A, m and n change places and both flags
// are inverted.
sides sides_of(const problem& p, bool transposed_form) {
  if (transposed_form) return {p.n, p.ldb, p.m, p.lda, !p.b_trans, !p.a_trans};
  return {p.m, p.lda, p.n, p.ldb, p.a_trans, p.b_trans};
}

// The cases go from the cheapest to the dearest. Gathers need AVX2, and a request for 64-bit
// offsets is kept even where lda would allow shorter ones.
std::uint32_t access_of_a(const nuq_blas_jit_gemm_strategy& s, const sides& side) {
  if (s.dot_form) return access_elements;
  if (!side.a_trans) return access_vectors;
  if (side.m == 1) return access_elements;
  if (s.vecisa < vecisa_avx2 || s.a_access == access_transposed) return access_transposed;
  return s.a_access == access_gather64 ? access_gather64 : gather_mode(side.lda, s.vbytes);
}

// One index vector serves either A or C.
void choose_access_of_c(nuq_blas_jit_gemm_strategy& s, const sides& side, long long ldc) {
  if (!s.transposed_form) {
    s.c_access = access_vectors;
    return;
  }
  const bool a_is_gathered = side.a_trans && s.a_access != access_transposed;
  // Writing C element by element takes scatters, which only AVX-512 has. The index vector is not
  // free either when A is gathered.
  if (s.vecisa < vecisa_avx512 || a_is_gathered || !s.gathers_c())
    s.c_access = access_transposed;
  else if (s.c_access == access_gather32)
    s.c_access = gather_mode(ldc, s.vbytes);
  if (!s.gathers_c()) s.preload_c = false;
}

bool can_pack(const nuq_blas_jit_gemm_strategy& s, const sides& side, const problem& p) {
  if (!s.pack_a || s.dot_form || s.loop_order[0] != loop_m) return false;
  const long long rows = std::min(side.m, s.m_block > 0 ? s.m_block + 2 * s.vl : 16 * s.vl);
  // Dividing the limit by k instead of multiplying the rows avoids an overflow. With 30 rows of
  // doubles and vl = 8, a column takes 256 bytes, so k = 256 still fits and k = 257 does not.
  return round_up(rows, s.vl) * p.element_bytes <= largest_packed_block / std::max(p.k, 1LL);
}

// Nothing to multiply: all that is left is C := beta * C.
void reduce_to_scaling(nuq_blas_jit_gemm_strategy& s) {
  s.a_access = access_elements;
  s.c_access = access_vectors;
  s.m_block = s.n_block = s.k_block = 0;
  s.C_copies = 1;
  s.dot_form = s.transposed_form = s.pack_a = s.lookahead_a = false;
  s.preload_a = s.preload_b = s.preload_c = s.alpha_on_load = false;
  s.broadcast_operand = s.preload_beta = true;
}

long long vector_length(const nuq_blas_jit_gemm_strategy& s, const sides& side, const problem& p, long long lanes) {
  // At least an xmm register is filled: four floats, two doubles or one complex<double>.
  const long long least = 16 / p.element_bytes;
  if (s.a_access == access_transposed && !s.pack_a) return std::min(std::max(least, s.c_shuffle), lanes);
  long long extent = s.dot_form ? p.k : side.m;
  if (s.a_access == access_transposed && s.need_maskk(p.k)) extent = std::max(extent, p.k);
  // The vector needn't be longer than the extent: three rows of doubles take vl = 4 even if 8 was
  // asked for.
  long long vl = std::min(next_pow2(extent), s.vl);
  // A whole index vector holds half as many 64-bit offsets as a vector holds floats.
  if (p.element_bytes == 4 && (s.a_access == access_gather64 || s.c_access == access_gather64)) vl = std::min(vl, lanes / 2);
  return std::min(std::max(vl, least), lanes);
}

}  // namespace

void normalise(nuq_blas_jit_gemm_strategy& s, const problem& p) {
  if (p.is_complex) {
    if (p.beta == scalar_kind::imaginary) s.beta_first = true;
    s.dot_form = s.preload_b = false;
  }
  if (p.alpha == scalar_kind::imaginary) s.alpha_on_load = false;
  if (p.beta == scalar_kind::zero || p.beta == scalar_kind::one) s.beta_first = false;

  s.transposed_form = s.transposed_form && !s.dot_form;
  sides side = sides_of(p, s.transposed_form);
  choose_access_of_c(s, side, p.ldc);
  // Vectors along k need op(A) contiguous in that direction: transposed, or a single row with lda
  // = 1. The next test asks the same of B.
  if (!side.a_trans && (side.m != 1 || side.lda != 1)) s.dot_form = false;
  if (side.b_trans && (side.n != 1 || side.ldb != 1)) s.dot_form = false;
  if (s.dot_form) s.lookahead_a = s.preload_a = s.preload_b = false;
  s.pack_a = can_pack(s, side, p);
  if (s.pack_a) s.preload_a = false;
  // Embedded broadcasts exist only in the EVEX encoding.
  if (s.vecisa < vecisa_avx512) s.broadcast_operand = false;
  s.a_access = access_of_a(s, side);

  const long long lanes = (s.vecisa < vecisa_avx512 ? 32 : 64) / p.element_bytes;
  s.c_shuffle = std::min(s.c_shuffle > 2 || p.element_bytes == 4 ? 4LL : 2LL, lanes);
  s.a_shuffle = std::min(next_pow2(s.a_shuffle), lanes);
  // Neither A nor B is read in this case. The sides are taken again because the transposed form
  // has just been dropped.
  if (p.alpha == scalar_kind::zero || p.k == 0) {
    reduce_to_scaling(s);
    side = sides_of(p, false);
  }

  if (s.preload_a) s.lookahead_a = false;
  if (s.loop_order[0] != loop_m) s.preload_a = false;
  if (s.loop_order[0] != loop_n) s.preload_b = false;
  // Alpha can only be merged into an operand that stays in registers, hence this follows the tests
  // that may cancel preloading.
  if (is_special(p.alpha) || !(s.preload_a || s.preload_b)) s.alpha_on_load = false;
  if (p.beta == scalar_kind::zero) s.preload_c = false;

  s.vl = vector_length(s, side, p, lanes);
  s.vbytes = s.vl * p.element_bytes;
  // More sets of accumulators than steps along k would leave some without a product.
  s.C_copies = std::min(s.C_copies, p.k);
  if (s.dot_form)
    s.k_block = round_up(s.k_block, s.vl);
  else
    s.m_block = round_up(s.m_block, s.vl);
  if (s.a_access == access_transposed) s.k_block = round_up(s.k_block, s.a_shuffle);
}

}  // namespace nuq::jit

using nuq::jit::needs_mask;

// A lower bound of the vector registers that blocks of so many columns take.
long long nuq_blas_jit_gemm_strategy::min_regs(long long columns) const {
  // Sizes still open count as one, which keeps this a lower bound. With vl = 8, m_block = 24,
  // n_block = 4, contiguous A and nothing preloaded, one column takes 3 registers for A and 12
  // accumulators, 15 together.
  const long long rows = std::max(vl > 0 ? m_block / vl : 0, 1LL), block = std::max(n_block, 1LL);
  const long long group = shuffle_register_count();
  long long operands = preload_b ? columns * block : 0;
  operands += preload_a ? columns * rows : group * rows * (lookahead_a ? 2 : 1);
  const long long shuffling = a_access != access_transposed ? 0 : std::min(c_shuffle, a_shuffle) > 2 ? 2 : 1;
  return operands + shuffling + rows * block * std::max(C_copies, 1LL);
}

bool nuq_blas_jit_gemm_strategy::need_maskk(long long k) const {
  // a_shuffle is a power of two, so the mask yields the remainder: for a_shuffle = 4, k = 7 leaves
  // 3 and needs a mask, k = 6 leaves 2 and doesn't.
  return (a_access == access_transposed && needs_mask(k & (a_shuffle - 1))) || (mask_m_tail && dot_form);
}

long long nuq_blas_jit_gemm_strategy::shuffle_register_count() const {
  return a_access == access_transposed ? std::min(c_shuffle, a_shuffle) : 1;
}

// Elements that a vector of alpha, beta or signs has to cover.
long long nuq_blas_jit_gemm_strategy::max_alpha_beta_vl() const {
  long long elements = vl;
  if (a_access == access_transposed) elements = std::max(elements, a_shuffle);
  if (c_access == access_transposed) elements = std::max(elements, c_shuffle);
  return elements;
}

bool nuq_blas_jit_gemm_strategy::need_altsign(bool conjugated_a, bool conjugated_b) const {
  return vecisa >= vecisa_avx512 || conjugated_a || conjugated_b;
}

long long nuq_blas_jit_gemm_strategy::vectors(long long m) const {
  if (dot_form) return m;
  const long long tail = m & (vl - 1);
  // For m = 13 and vl = 8 the tail is 5: one masked vector, or two of 4 and 1 elements, so 2 or 3
  // registers.
  return m / vl + (mask_m_tail ? tail != 0 : std::popcount(static_cast<std::uint64_t>(tail)));
}
