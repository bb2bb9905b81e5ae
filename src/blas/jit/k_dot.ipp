// One block of C over the whole depth, with vectors along k: every element of C has a vector accumulator of its own, whose
// lanes are added up at the end. Both operands have to be contiguous along k. Only real products are made this way.

#include "blas/jit/generator.h"

template <class T>
void nuq_blas_jit_gemm_t<T>::k_loop_dot(long long m, long long n, long long k, strategy_t& strategy, state_t& state,
                                        bool dry_run) {
  if (nuq::is_complex<T>) state.pass_failed = true;
  const long long copies_before = strategy.C_copies, vl = strategy.vl;
  block_t block;
  block.alpha = alpha_;
  block.columns = n;
  for (long long i = 0; i < m; ++i) block.pieces.push_back(vl);
  adjust_C_copies(m, m, n, k, strategy.mask_m_tail ? nuq::quotient_up(k, vl) : k / vl, strategy, state);
  block.copies = strategy.C_copies;
  take_registers(block.accumulators, block.copies * block.set_size(), state);

  // A pass of the loop uses every set of accumulators equally often, and needs no mask.
  long long unroll = nuq::round_up(strategy.k_block, vl * block.copies);
  if (unroll == 0 || unroll > k) unroll = k;
  const long long passes = k / unroll >= 2 ? k / unroll : 0;
  preload_C_elements(block, strategy, state, dry_run);
  clear_accumulators(block, passes > 0, dry_run);

  take_registers(state.a_regs, m, state);
  take_registers(state.b_regs, 1, state);
  const long long step = unroll * static_cast<long long>(sizeof(T));
  if (passes > 0) {
    const counted_loop loop = open_loop(passes, strategy, state, dry_run);
    k_loop_body_dot(block, unroll, strategy, state, dry_run);
    perform_loop_cleanup(step, step, 0, state, dry_run, true, true, true);
    close_loop(loop, state, dry_run);
  }
  k_loop_body_dot(block, k - passes * unroll, strategy, state, dry_run);
  declare_loop_cleanup(passes * step, passes * step, 0, state);
  if (!dry_run) {
    add_copies(block);
    add_lanes(block, vl, state.b_regs[0]);
  }
  release_A_columns(state);
  release_B(strategy, state, dry_run);

  load_alpha(strategy, state, dry_run);
  if (!block.c_preloaded) load_beta(strategy, state, dry_run);
  for (long long j = 0; j < n; ++j) {
    for (long long i = 0, rows; i < m; i += rows) {
      rows = rows_together(m - i, vl);
      update_C_vector(block, state.c.at(i, j), block.index(j, i), rows, false, alpha_, strategy, state, dry_run);
    }
  }
  if (!block.c_preloaded) release_beta(strategy, state, dry_run);
  release_alpha(strategy, state, dry_run);
  give_back(block.accumulators, state);
  strategy.C_copies = copies_before;
}

// C in the lowest lane, zeros in the others.
template <class T>
void nuq_blas_jit_gemm_t<T>::preload_C_elements(block_t& block, strategy_t& strategy, state_t& state, bool dry_run) {
  if (!preloads_C(block.alpha, strategy, state)) return;
  const T factor = factor_of_preloaded_C(state);
  load_beta(strategy, state, dry_run);
  const Xmm factors = vmm(1, state.beta.reg);
  for (long long i = 0; i < block.set_size() && !dry_run; ++i) {
    const long long rows = block.pieces.size(), offset = state.c.at(i % rows, i / rows);
    const Xmm sum = vmm(1, block.accumulators[i]);
    load_masked(sum, ptr[evex_compress(state.c.reg, offset, state)], 1, -1, k0, strategy, true);
    if (factor == T(-1))
      vxorp(sum, sum, factors);
    else if (factor != T(1))
      vmul(sum, sum, factors, 1);
  }
  release_beta(strategy, state, dry_run);
  block.c_preloaded = true;
}

// `depth` elements along k from where the pointers of A and B stand. Lanes behind a tail are zero in both operands.
template <class T>
void nuq_blas_jit_gemm_t<T>::k_loop_body_dot(const block_t& block, long long depth, strategy_t& strategy, state_t& state,
                                             bool dry_run) {
  const long long vl = strategy.vl, rows = block.pieces.size();
  std::optional<nuq::jit::scratch_vec> product;
  if (strategy.vecisa < vecisa_avx2 && rows != 1 && block.columns != 1) product.emplace(state);
  if (dry_run) return;
  const auto load = [&](int reg, const Reg64& base, long long offset, long long count) {
    load_masked(vmm(count, reg), ptr[evex_compress(base, offset, state)], count, state.maskk.reg, nuq::jit::maskk_k, strategy,
                true);
  };
  long long step = 0;
  for (long long at = 0, count; at < depth; at += count, ++step) {
    count = std::min(vl, depth - at);
    if (!strategy.mask_m_tail) count = nuq::jit::prev_pow2(count);
    for (long long i = 0; i < rows; ++i) load(state.a_regs[i], state.a.reg, state.a.at(i, at), count);
    for (long long j = 0; j < block.columns; ++j) {
      load(state.b_regs[0], state.b.reg, state.b.at(at, j), count);
      for (long long i = 0; i < rows; ++i) {
        const Xmm a = vmm(vl, state.a_regs[i]), b = vmm(vl, state.b_regs[0]);
        // An operand that isn't used again can take the product.
        const Xmm result = product ? vmm(vl, product->number()) : block.columns == 1 ? a : b;
        const Xmm sum = vmm(vl, block.accumulators[block.set(0, step % block.copies) + block.index(j, i)]);
        multiply_add(sum, a, b, result, vl, !block.started && step < block.copies, block.alpha, strategy, state);
      }
    }
  }
}

// Up to four rows of a column end in one register, to be stored together.
template <class T>
long long nuq_blas_jit_gemm_t<T>::rows_together(long long left, long long vl) const {
  return std::min({nuq::jit::prev_pow2(left), 4LL, vl});
}

template <class T>
void nuq_blas_jit_gemm_t<T>::add_lanes(const block_t& block, long long vl, int scratch) {
  const long long rows = block.pieces.size();
  const auto add_regrouped = [&](auto regroup, long long width, int to, int other) {
    const Xmm a = vmm(width, to), b = vmm(width, other), t = vmm(width, scratch);
    (this->*regroup)(t, a, b, false);
    (this->*regroup)(a, a, b, true);
    vaddp(a, a, t);
  };
  const auto add_upper_half = [&](long long width, int reg) {
    const Xmm upper = vmm(width / 2, scratch), lower = vmm(width / 2, reg);
    vshiftr_half(width, upper, vmm(width, reg));
    vadd(lower, lower, upper, width / 2);
  };
  // Four floats fit a lane at once; doubles have to wait until two lanes are left.
  const long long joining_width = sizeof(T) == 4 ? vl : 4;
  for (long long width = vl; width > 1; width /= 2) {
    for (long long j = 0; j < block.columns; ++j) {
      for (long long i = 0, together; i < rows; i += together) {
        together = rows_together(rows - i, vl);
        const auto reg = [&](long long row) { return block.accumulators[block.index(j, i + row)]; };
        for (long long pair = 0; width == vl && pair + 1 < together; pair += 2) {
          add_regrouped(&nuq_blas_jit_gemm_t::interleave, width, reg(pair), reg(pair + 1));
        }
        if (together == 4 && width > joining_width) add_upper_half(width, reg(2));
        if (together == 4 && width == joining_width) add_regrouped(&nuq_blas_jit_gemm_t::join_pairs, width, reg(0), reg(2));
        if (together < width) add_upper_half(width, reg(0));
      }
    }
  }
}

// The upper half of what `from` holds in n elements.
template <class T>
void nuq_blas_jit_gemm_t<T>::vshiftr_half(long long n, const Xmm& to, const Xmm& from) {
  const Ymm whole = nuq::jit::ymm(from);
  switch (n * sizeof(T)) {
    case 64: return vextractf256(nuq::jit::ymm(to), nuq::jit::zmm(from), 1);
    case 32: return nuq::jit::needs_evex(to, from) ? vextractf64x2(to, whole, 1) : vextractf128(to, whole, 1);
    case 16: return vunpckhpd(to, from, from);
    case 8: return vshufps(to, from, from, 1);
  }
}
