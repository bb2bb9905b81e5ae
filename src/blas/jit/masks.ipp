// Masks for the last, partial vector, and for gathers. On 64-byte targets they live in opmask registers with fixed duties, on
// 32-byte targets in vector registers, where an element counts when its sign bit is set.

#include "blas/jit/generator.h"

// What a gather moves at once: a number, or a whole complex<float>.
template <class T>
nuq::jit::Opmask nuq_blas_jit_gemm_t<T>::gather_tail_k() {
  return std::is_same_v<T, nuq::cfloat> ? nuq::jit::gather_mask_k : nuq::jit::mask_k;
}

template <class T>
void nuq_blas_jit_gemm_t<T>::set_opmask(Opmask k, std::uint32_t value, state_t& state, bool dry_run) {
  const long long number = state.alloc_gpr();
  const nuq::jit::Reg32 general(static_cast<int>(number));
  if (!dry_run) {
    mov(general, value);
    kmovw(k, general);
  }
  state.free_gpr(number);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::load_mask(strategy_t& strategy, state_t& state, bool dry_run) {
  if (!strategy.mask_m_tail || state.mask.uses++ > 0) return;
  if (strategy.vecisa < vecisa_avx512) {
    state.mask.reg = static_cast<int>(state.alloc_vec());
    if (strategy.use_mask_work) state.mask_work_reg = static_cast<int>(state.alloc_vec());
  }
  load_mask_work(strategy, state, dry_run);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::load_mask_work(strategy_t& strategy, state_t& state, bool dry_run) {
  using namespace nuq::jit;
  const long long tail = get_m() & (strategy.vl - 1);
  if (strategy.vecisa >= vecisa_avx512) {
    set_opmask(mask_k, lowest_bits(tail * parts_of<T>), state, dry_run);
    if (gather_tail_k() != mask_k) set_opmask(gather_tail_k(), lowest_bits(tail), state, dry_run);
    if (strategy.use_mask_work && !dry_run) kmovw(mask_work_k, gather_tail_k());
  } else if (!dry_run) {
    move(vmm(strategy.vl, state.mask.reg), ptr[rip + state.mask_label]);
    if (strategy.use_mask_work) move(vmm(strategy.vl, state.mask_work_reg), vmm(strategy.vl, state.mask.reg));
  }
}

template <class T>
void nuq_blas_jit_gemm_t<T>::reload_mask(strategy_t& strategy, state_t& state, bool dry_run) {
  if (state.mask.uses == 0) return;
  if (!strategy.use_mask_work) return load_mask_work(strategy, state, dry_run);
  if (dry_run) return;
  if (strategy.vecisa >= vecisa_avx512)
    kmovw(gather_tail_k(), nuq::jit::mask_work_k);
  else
    move(vmm(strategy.vl, state.mask.reg), vmm(strategy.vl, state.mask_work_reg));
}

template <class T>
void nuq_blas_jit_gemm_t<T>::release_mask(strategy_t& strategy, state_t& state, bool) {
  if (state.mask.uses < 1 || --state.mask.uses > 0 || strategy.vecisa >= vecisa_avx512) return;
  state.free_vec(std::exchange(state.mask.reg, -1));
  if (strategy.use_mask_work) state.free_vec(std::exchange(state.mask_work_reg, -1));
}

template <class T>
void nuq_blas_jit_gemm_t<T>::load_maskk(strategy_t& strategy, state_t& state, bool dry_run) {
  if (!strategy.need_maskk(get_k()) || state.maskk.uses++ > 0) return;
  const long long width = strategy.dot_form ? strategy.vl : strategy.a_shuffle;
  if (strategy.vecisa >= vecisa_avx512) {
    const long long tail = get_k() & (width - 1);
    return set_opmask(nuq::jit::maskk_k, nuq::jit::lowest_bits(tail * nuq::jit::parts_of<T>), state, dry_run);
  }
  state.maskk.reg = static_cast<int>(state.alloc_vec());
  if (!dry_run) move(vmm(width, state.maskk.reg), ptr[rip + state.maskk_label]);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::release_maskk(strategy_t& strategy, state_t& state, bool) {
  if (state.maskk.uses < 1 || --state.maskk.uses > 0 || strategy.vecisa >= vecisa_avx512) return;
  state.free_vec(std::exchange(state.maskk.reg, -1));
}

// Whole registers are gathered also where a tail happens to fill a narrower one.
template <class T>
void nuq_blas_jit_gemm_t<T>::load_mask1(strategy_t& strategy, state_t& state, bool dry_run) {
  if (!(strategy.gathers_a() || strategy.gathers_c()) || state.mask1.uses++ > 0) return;
  if (strategy.vecisa < vecisa_avx512) state.mask1.reg = static_cast<int>(state.alloc_vec());
  reload_mask1(strategy, state, dry_run);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::reload_mask1(strategy_t& strategy, state_t& state, bool dry_run) {
  using nuq::jit::mask1_k;
  if (state.mask1.uses == 0 || dry_run) return;
  const Xmm mask = vmm(strategy.vl, state.mask1.reg);
  if (strategy.vecisa >= vecisa_avx512)
    kxnorw(mask1_k, mask1_k, mask1_k);
  else
    vpcmpeqq(mask, mask, mask);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::release_mask1(strategy_t& strategy, state_t& state, bool) {
  if (state.mask1.uses < 1 || --state.mask1.uses > 0 || strategy.vecisa >= vecisa_avx512) return;
  state.free_vec(std::exchange(state.mask1.reg, -1));
}

// For regrouping in 64-byte registers: selects the first and the third 128 bits.
template <class T>
void nuq_blas_jit_gemm_t<T>::load_blend_mask(strategy_t& strategy, state_t& state, bool dry_run) {
  const bool regroups = strategy.a_access == access_transposed || strategy.c_access == access_transposed;
  if (regroups && sizeof(T) > 4 && strategy.max_alpha_beta_vl() * sizeof(T) > 32) {
    set_opmask(nuq::jit::blend_k, 0x33, state, dry_run);
  }
}
