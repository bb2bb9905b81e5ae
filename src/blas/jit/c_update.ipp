// From the accumulators to C: C := alpha * sum + beta * C.

#include "blas/jit/generator.h"

template <class T>
void nuq_blas_jit_gemm_t<T>::update_C(const block_t& block, strategy_t& strategy, state_t& state, bool dry_run) {
  for (long long j = 0; j < block.columns; ++j) {
    long long row = 0;
    for (long long v = 0; v < block.pieces.size(); row += block.pieces[v++]) {
      update_C_vector(block, state.c.at(row, j), block.index(j, v), block.pieces[v], false, block.alpha, strategy, state,
                      dry_run);
    }
  }
}

// Here the rows of the block are contiguous in memory while the accumulators run along its columns. Groups of accumulators are
// regrouped, so that one row after the other comes to the bottom of a register.
template <class T>
void nuq_blas_jit_gemm_t<T>::update_transposed_C(const block_t& block, long long m, strategy_t& strategy, state_t& state,
                                                 bool dry_run) {
  const long long vectors = block.pieces.size();
  long long i = 0;
  for (long long v = 0; v < vectors; ++v) {
    const long long length = block.pieces[v];
    for (long long row = 0; row < length; ++row, ++i) {
      for (long long j = 0, width; j < block.columns; j += width) {
        width = length == 1 ? 1 : nuq::jit::prev_pow2(std::min(block.columns - j, strategy.c_shuffle));
        const long long first = block.index(j, v), within = (width - 1) & row;
        if (within == 0) transpose_in_place(length, width, row, block.accumulators, first, vectors, state, dry_run);
        const bool scaled_whole = length > width;
        if (row == 0 && scaled_whole && !dry_run) {
          for (long long t = 0; t < width; ++t) multiply_by_alpha(block, first + t * vectors, length, block.alpha, state);
        }
        const bool keep = i + width < m && row < length - width;
        update_C_vector(block, state.c.at(i, j), first + within * vectors, width, keep, scaled_whole ? T(1) : block.alpha,
                        strategy, state, dry_run);
      }
    }
  }
}

// alpha * sum in place. The sign of -1 is in the sum already.
template <class T>
void nuq_blas_jit_gemm_t<T>::multiply_by_alpha(const block_t& block, long long index, long long count, T alpha,
                                               const state_t& state) {
  if (nuq::jit::special_scalar(alpha)) return;
  const Xmm sum = vmm(count, block.accumulators[index]), real = vmm(count, state.alpha.reg);
  if (!nuq::jit::has_imaginary(alpha)) return vmul(sum, sum, real, count);
  if constexpr (nuq::is_complex<T>) {
    const Xmm rotated = vmm(count, block.accumulators[block.set(1, 0) + index]);
    swap_parts(rotated, sum);
    vmulp(rotated, rotated, vmm(count, state.alpha.reg2));
    vmulp(sum, sum, real);
    add_rotated(sum, rotated, vmm(count, state.altsign_reg));
  }
}

// `count` elements of C at once. With `keep` the accumulator is still needed afterwards.
template <class T>
void nuq_blas_jit_gemm_t<T>::update_C_vector(const block_t& block, long long offset, long long index, long long count,
                                             bool keep, T alpha, strategy_t& strategy, state_t& state, bool dry_run) {
  const Xmm sum = vmm(count, block.accumulators[index]);
  const Address memory = ptr[evex_compress(state.c.reg, offset, state)];
  std::optional<nuq::jit::scratch_vec> copy;
  Xmm result = sum;
  if (block.c_preloaded) {
    if (state.beta_scaled && !dry_run) multiply_by_alpha(block, index, count, alpha, state);
  } else {
    if (nuq::jit::has_imaginary(alpha)) {
      if (!dry_run) multiply_by_alpha(block, index, count, alpha, state);
      alpha = T(1);
    }
    if (needs_copy_of_c(count, sum, keep, alpha, strategy)) copy.emplace(state);
    const Xmm loaded = vmm(count, copy ? copy->number() : 0);
    T beta = beta_;
    if (copy) beta = load_C(loaded, memory, offset, count, alpha, strategy, state, dry_run);
    if (copy && keep) result = loaded;
    const Operand& c = copy ? static_cast<const Operand&>(loaded) : memory;
    if (nuq::jit::has_imaginary(beta))
      scale_by_complex_beta(block, index, count, loaded, alpha, state, dry_run);
    else if (!dry_run)
      combine(result, sum, c, count, !copy && is_masked_tail(count, sum, strategy), alpha, beta, strategy, state);
  }
  if (strategy.gathers_c()) {
    scatter_masked(state.c.reg, offset, state.c.row_step(), result, count, strategy.c_access == access_gather64, strategy,
                   state, dry_run);
  } else if (!dry_run) {
    store_masked(memory, result, count, state.mask.reg, nuq::jit::mask_k, strategy);
  }
}

template <class T>
bool nuq_blas_jit_gemm_t<T>::is_masked_tail(long long count, const Xmm& sum, const strategy_t& strategy) const {
  return strategy.mask_m_tail && count > 1 && count * sizeof(T) * 8 < sum.getBit();
}

// Where C can't be an operand in memory: an instruction would read more of it than there is, or its result must go elsewhere.
template <class T>
bool nuq_blas_jit_gemm_t<T>::needs_copy_of_c(long long count, const Xmm& sum, bool keep, T alpha,
                                             const strategy_t& strategy) const {
  if (beta_ == T(0)) return false;
  const bool eight_bytes_of_singles = nuq::jit::is_single<T> && count * sizeof(T) == 8;
  if (keep || eight_bytes_of_singles || strategy.gathers_c() || nuq::jit::has_imaginary(beta_)) return true;
  if (strategy.vecisa < vecisa_avx512 && is_masked_tail(count, sum, strategy)) return true;
  return multiplies_on_load(alpha, strategy);
}

// Without fused multiply-adds, beta * C costs an instruction of its own anyway.
template <class T>
bool nuq_blas_jit_gemm_t<T>::multiplies_on_load(T alpha, const strategy_t& strategy) const {
  return strategy.vecisa < vecisa_avx2 && alpha != T(0) && !nuq::jit::special_scalar(beta_) && !nuq::jit::has_imaginary(beta_);
}

// Returns the beta that is still to be applied.
template <class T>
T nuq_blas_jit_gemm_t<T>::load_C(const Xmm& to, const Address& memory, long long offset, long long count, T alpha,
                                 strategy_t& strategy, state_t& state, bool dry_run) {
  const bool multiply = multiplies_on_load(alpha, strategy);
  if (strategy.gathers_c()) {
    gather_mul_masked(to, state.c.reg, offset, state.c.row_step(), count, strategy.c_access == access_gather64, T(1), -1,
                      strategy, state, dry_run);
  } else if (!dry_run) {
    load_mul_masked(to, memory, count, state.mask.reg, nuq::jit::mask_k, multiply ? beta_ : T(1), state.beta.reg, strategy,
                    state);
  }
  return multiply ? T(1) : beta_;
}

// result := alpha * sum + beta * c. An alpha of -1 is in the sum already; `result` is the sum's register or that of c.
template <class T>
void nuq_blas_jit_gemm_t<T>::combine(const Xmm& result, const Xmm& sum, const Operand& c, long long count, bool masked, T alpha,
                                     T beta, const strategy_t& strategy, const state_t& state) {
  using nuq::jit::mask_k;
  const Xmm alphas = vmm(count, state.alpha.reg), betas = vmm(count, state.beta.reg);
  if (alpha == T(0)) {
    if (beta == T(0))
      vxorp(result, result, result);
    else if (beta == T(-1))
      vxor_masked(result, betas, c, count, masked, mask_k);
    else
      vmul_masked(result, betas, c, count, masked, mask_k);
    return;
  }
  const bool only_adds = beta == T(1) || beta == T(-1);
  if (!nuq::jit::special_scalar(alpha)) {
    if (only_adds && strategy.vecisa >= vecisa_avx2) {
      if (beta == T(1)) return vfmadd213_masked(sum, alphas, c, count, masked, mask_k);
      return vfmsub213_masked(sum, alphas, c, count, masked, mask_k);
    }
    vmul(sum, sum, alphas, count);
  }
  if (beta == T(1))
    vadd_masked(result, sum, c, count, masked, mask_k);
  else if (beta == T(-1))
    vsub_masked(result, sum, c, count, masked, mask_k);
  else if (beta != T(0) && result != sum)
    vfmadd213(result, betas, sum, count);
  else if (beta != T(0))
    vfmadd231_masked(result, betas, c, count, masked, mask_k);
}

// A beta with an imaginary part is applied in a pass of its own, where there is no product.
template <class T>
void nuq_blas_jit_gemm_t<T>::scale_by_complex_beta(const block_t& block, long long index, long long count, const Xmm& c,
                                                   T alpha, state_t& state, bool dry_run) {
  if constexpr (nuq::is_complex<T>) {
    if (alpha != T(0)) state.pass_failed = true;
    if (dry_run) return;
    const Xmm result = vmm(count, block.accumulators[index]);
    const Xmm rotated = vmm(count, block.accumulators[block.set(1, 0) + index]);
    vmulp(rotated, c, vmm(count, state.beta.reg2));
    vmulp(result, c, vmm(count, state.beta.reg));
    swap_parts(rotated, rotated);
    add_rotated(result, rotated, vmm(count, state.altsign_reg));
  }
}
