// One whole kernel: constants, entry, saved registers, pointers, the loops, return.
//
// It is a function of four pointers. The first is not read: callers pass their handle there, so that a kernel and the routine
// that stands in for a missing one are called alike.

#include "blas/jit/generator.h"

template <class T>
void nuq_blas_jit_gemm_t<T>::gemm(strategy_t& strategy, state_t& state, bool dry_run) {
  if (alpha_ == T(0) && beta_ == T(1)) {
    if (dry_run) return;
    kernel_entry = code_position();
    return ret();
  }
  state.beta_scaled = can_scale_c_before_alpha(strategy);
  if (!dry_run) write_constants(strategy, state);
  const std::uint64_t entry = code_position();
  if (!dry_run) {
    nuq_blas_save_gpr_regs(*this, state);
    nuq_blas_save_vec_regs(*this, state);
  }
  take_pointers(strategy, state);
  const bool has_offset_reg = shorten_displacements(strategy, state, dry_run);
  if (!dry_run && state.work_bytes > 0) sub(rsp, static_cast<std::uint32_t>(state.work_bytes));
  load_gather_index(strategy, state, dry_run);
  load_altsign(strategy, state, dry_run);

  const nuq::jit::restored beta(beta_);
  if (strategy.beta_first) scale_c(strategy, state, dry_run);

  load_mask1(strategy, state, dry_run);
  load_maskk(strategy, state, dry_run);
  load_blend_mask(strategy, state, dry_run);
  if (strategy.preload_mask) load_mask(strategy, state, dry_run);
  if (strategy.preload_alpha) load_alpha(strategy, state, dry_run);
  if (strategy.preload_beta) load_beta(strategy, state, dry_run);

  subgemm(0, m_, n_, k_, strategy, state, dry_run);

  if (strategy.preload_beta) release_beta(strategy, state, dry_run);
  if (strategy.preload_alpha) release_alpha(strategy, state, dry_run);
  if (strategy.preload_mask) release_mask(strategy, state, dry_run);
  release_maskk(strategy, state, dry_run);
  release_mask1(strategy, state, dry_run);
  release_altsign(strategy, state, dry_run);
  if (state.index_reg >= 0) state.free_vec(state.index_reg);
  if (has_offset_reg) state.free_gpr(state.offset_reg.getIdx());
  release_pointers(state);
  if (dry_run) return;

  if (state.work_bytes > 0) add(rsp, static_cast<std::uint32_t>(state.work_bytes));
  nuq_blas_restore_vec_regs(*this, state);
  nuq_blas_restore_gpr_regs(*this, state);
  // Regrouping may use wider registers than the vectors.
  const bool regroups = strategy.a_access == access_transposed || strategy.c_access == access_transposed;
  if (strategy.vbytes > 16 || regroups) vzeroupper();
  ret();
  kernel_entry = entry;
}

// alpha * (A * B + beta / alpha * C), so that the accumulators can start from C. Only where the quotient is moderate: C times
// an extreme one would overflow or vanish on the way.
template <class T>
bool nuq_blas_jit_gemm_t<T>::can_scale_c_before_alpha(const strategy_t& strategy) const {
  if (!strategy.preload_c || strategy.alpha_on_load || strategy.beta_first) return false;
  if (nuq::jit::special_scalar(alpha_) || nuq::jit::special_scalar(beta_)) return false;
  const T quotient = beta_ / alpha_;
  const auto size = std::abs(std::real(quotient));
  return !nuq::jit::has_imaginary(quotient) && size >= 0x1p-20 && size <= 0x1p20;
}

template <class T>
void nuq_blas_jit_gemm_t<T>::write_constants(const strategy_t& strategy, state_t& state) {
  const auto write_mask = [&](long long set, long long count) {
    for (long long i = 0; i < count; ++i) df(i < set ? sign_bits() : T(0));
  };
  align(strategy.vl * 8, false);
  L(state.index_label);
  if (strategy.gathers_a())
    write_gather_index(lda_, strategy.a_access == access_gather64, strategy.vl);
  else if (strategy.gathers_c())
    write_gather_index(ldc_, strategy.c_access == access_gather64, strategy.vl);

  align(strategy.vbytes, false);
  const bool vector_masks = strategy.vecisa < vecisa_avx512;
  L(state.mask_label);
  if (vector_masks && strategy.mask_m_tail) write_mask(m_ & (strategy.vl - 1), strategy.vl);
  L(state.maskk_label);
  if (vector_masks && strategy.need_maskk(k_)) {
    const long long width = strategy.dot_form ? strategy.vl : strategy.a_shuffle;
    write_mask(k_ & (width - 1), std::max(strategy.vl, strategy.a_shuffle));
  }

  L(state.altsign_label);
  if constexpr (nuq::is_complex<T>) {
    const long long pairs = needs_altsign(strategy) ? strategy.max_alpha_beta_vl() : 0;
    for (long long i = 0; i < pairs; ++i) df(T(1, -1));
  }
  L(state.alpha.label);
  if (!nuq::jit::special_scalar(alpha_)) df(alpha_);
  L(state.beta.label);
  const T beta = state.beta_scaled ? beta_ / alpha_ : beta_;
  df(beta == T(-1) ? sign_bits() : beta);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::write_gather_index(long long ld, bool wide, long long count) {
  constexpr int parts = sizeof(T) == 16 ? 2 : 1;
  for (long long i = 0; i < count * parts; ++i) {
    const long long offset = i / parts * ld * static_cast<long long>(sizeof(T)) + i % parts * 8;
    db(static_cast<std::uint64_t>(offset), wide ? 8 : 4);
  }
}

template <class T>
void nuq_blas_jit_gemm_t<T>::take_pointers(const strategy_t& strategy, state_t& state) {
  const bool in_order = (layout_ == 'C') != strategy.transposed_form;
  state.a.reg = in_order ? rsi : rdx;
  state.b.reg = in_order ? rdx : rsi;
  state.c.reg = rcx;
  state.c.trans = strategy.transposed_form;
  state.gpr_free &= ~(1u << rcx.getIdx());
  if (alpha_ != T(0)) state.gpr_free &= ~(1u << rsi.getIdx() | 1u << rdx.getIdx());
}
template <class T>
void nuq_blas_jit_gemm_t<T>::release_pointers(state_t& state) const {
  state.free_gpr(state.c.reg.getIdx());
  if (alpha_ == T(0)) return;
  state.free_gpr(state.a.reg.getIdx());
  state.free_gpr(state.b.reg.getIdx());
}

// Displacements of one byte reach 128 accesses in both directions. So pointers start that far ahead, and a register that holds
// 256 accesses takes them further. Returns whether it was taken.
template <class T>
bool nuq_blas_jit_gemm_t<T>::shorten_displacements(const strategy_t& strategy, state_t& state, bool dry_run) {
  const long long rows = strategy.m_block > 0 ? std::min(m_, strategy.m_block) : m_;
  const long long columns = strategy.n_block > 0 ? std::min(n_, strategy.n_block) : n_;
  const bool scaled = strategy.vecisa >= vecisa_avx512;
  const long long element = sizeof(T);
  struct reach {
    nuq::jit::operand& operand;
    long long access, rows, columns;
  };
  const reach reaches[] = {{state.c, strategy.gathers_c() ? element : strategy.vbytes, rows, columns},
                           {state.a, strategy.gathers_a() ? element : strategy.vbytes, rows, k_},
                           {state.b, element, k_, columns}};
  long long unit = 0;
  for (const auto& [operand, bytes, operand_rows, operand_columns] : reaches) {
    if (&operand != &state.c && alpha_ == T(0)) continue;
    const long long limit = 128 * (scaled ? bytes : 1);
    const long long span = operand.ld * element * (operand.trans ? operand_rows : operand_columns);
    if (strategy.bias_pointers && span > limit) {
      operand.disp = limit;
      if (!dry_run) add_immediate(operand.reg, limit);
    }
    if (span - operand.disp > limit) unit = unit ? std::min(unit, 2 * limit) : 2 * limit;
  }
  if (!strategy.use_offset_reg || unit == 0) return false;
  state.offset_value = static_cast<int>(unit);
  state.offset_reg = Reg64(static_cast<int>(state.alloc_gpr()));
  if (!dry_run) mov(state.offset_reg, static_cast<std::uint64_t>(unit));
  return true;
}

template <class T>
void nuq_blas_jit_gemm_t<T>::load_gather_index(const strategy_t& strategy, state_t& state, bool dry_run) {
  if (!strategy.gathers_a() && !strategy.gathers_c()) return;
  const bool wide = (strategy.gathers_a() ? strategy.a_access : strategy.c_access) == access_gather64;
  state.index_reg = static_cast<int>(state.alloc_vec());
  if (!dry_run) vmovups(gather_index(strategy.vl, wide, state), ptr[rip + state.index_label]);
}

// C := beta * C in a pass of its own, as a product with alpha 0. The transposed product's C is the caller's again in it.
template <class T>
void nuq_blas_jit_gemm_t<T>::scale_c(strategy_t& strategy, state_t& state, bool dry_run) {
  {
    const nuq::jit::restored whole(strategy);
    const nuq::jit::restored alpha(alpha_);
    const nuq::jit::restored m(m_), n(n_);
    alpha_ = T(0);
    if (strategy.transposed_form) {
      strategy.transposed_form = strategy.mask_m_tail = false;
      std::swap(m_, n_);
    }
    strategy.sanity_check(*this);
    state.c.trans = false;
    load_beta(strategy, state, dry_run);
    subgemm(0, m_, n_, k_, strategy, state, dry_run);
    release_beta(strategy, state, dry_run);
    perform_loop_cleanup(0, 0, 0, state, dry_run, true, true, true);
  }
  state.c.trans = strategy.transposed_form;
  beta_ = T(1);
}
