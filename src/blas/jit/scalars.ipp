// Alpha, beta and the signs of complex products as vectors, and a block of B that stays in registers.

#include "blas/jit/generator.h"

// Every lane of the first register holds the real part, every lane of the second the imaginary part, if there is one.
template <class T>
void nuq_blas_jit_gemm_t<T>::load_scalar(nuq::jit::shared_scalar& scalar, T value, const strategy_t& strategy, state_t& state,
                                         bool dry_run) {
  if (scalar.uses++ > 0) return;
  scalar.reg = static_cast<int>(state.alloc_vec());
  if (nuq::jit::has_imaginary(value)) scalar.reg2 = static_cast<int>(state.alloc_vec());
  if (dry_run) return;
  const long long width = strategy.max_alpha_beta_vl();
  broadcast_real(vmm(width, scalar.reg), ptr[rip + scalar.label]);
  if (scalar.reg2 >= 0) broadcast_real(vmm(width, scalar.reg2), ptr[rip + scalar.label + static_cast<int>(sizeof(T) / 2)]);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::release_scalar(nuq::jit::shared_scalar& scalar, state_t& state) {
  if (scalar.uses < 1 || --scalar.uses > 0) return;
  state.free_vec(std::exchange(scalar.reg, -1));
  if (scalar.reg2 >= 0) state.free_vec(std::exchange(scalar.reg2, -1));
}

template <class T>
void nuq_blas_jit_gemm_t<T>::load_alpha(strategy_t& strategy, state_t& state, bool dry_run) {
  if (!nuq::jit::special_scalar(alpha_)) load_scalar(state.alpha, alpha_, strategy, state, dry_run);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::release_alpha(strategy_t&, state_t& state, bool) {
  if (!nuq::jit::special_scalar(alpha_)) release_scalar(state.alpha, state);
}

// -1 is a subtraction, except where C is loaded before there is a sum to subtract it from: then its sign bits are flipped.
template <class T>
bool nuq_blas_jit_gemm_t<T>::needs_beta(const strategy_t& strategy) const {
  if (beta_ != T(-1)) return !nuq::jit::special_scalar(beta_);
  return get_k() == 0 || strategy.alpha_on_load || nuq::jit::special_scalar(alpha_) || nuq::jit::has_imaginary(alpha_);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::load_beta(strategy_t& strategy, state_t& state, bool dry_run) {
  if (needs_beta(strategy)) load_scalar(state.beta, beta_, strategy, state, dry_run);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::release_beta(strategy_t& strategy, state_t& state, bool) {
  if (needs_beta(strategy)) release_scalar(state.beta, state);
}

// +1 for real parts, -1 for imaginary parts. AVX has an instruction that needs none, but only for plain complex products.
template <class T>
bool nuq_blas_jit_gemm_t<T>::needs_altsign(const strategy_t& strategy) const {
  return nuq::is_complex<T> && strategy.need_altsign(nuq::jit::is_conj(transa_), nuq::jit::is_conj(transb_));
}
template <class T>
void nuq_blas_jit_gemm_t<T>::load_altsign(strategy_t& strategy, state_t& state, bool dry_run) {
  if (!needs_altsign(strategy)) return;
  state.altsign_reg = static_cast<int>(state.alloc_vec());
  if (!dry_run) move(vmm(strategy.max_alpha_beta_vl(), state.altsign_reg), ptr[rip + state.altsign_label]);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::release_altsign(strategy_t& strategy, state_t& state, bool) {
  if (needs_altsign(strategy)) state.free_vec(std::exchange(state.altsign_reg, -1));
}

// Register j * k + p holds element (p, j) in every lane. Complex products never ask for it.
template <class T>
void nuq_blas_jit_gemm_t<T>::load_B(long long n, long long k, strategy_t& strategy, state_t& state, bool dry_run) {
  if (nuq::is_complex<T>) state.pass_failed = true;
  take_registers(state.b_regs, n * k, state);
  if (strategy.alpha_on_load) load_alpha(strategy, state, dry_run);
  for (long long j = 0; j < n && !dry_run; ++j) {
    for (long long p = 0; p < k; ++p) {
      const Xmm b = vmm(strategy.vl, state.b_regs[j * k + p]);
      broadcast_real(b, ptr[evex_compress(state.b.reg, state.b.at(p, j), state)]);
      if (strategy.alpha_on_load) vmulp(b, b, vmm(strategy.vl, state.alpha.reg));
    }
  }
  if (strategy.alpha_on_load) release_alpha(strategy, state, dry_run);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::release_B(strategy_t&, state_t& state, bool) {
  give_back(state.b_regs, state);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::take_registers(register_list& list, long long count, state_t& state) {
  list.resize(count);
  for (long long i = 0; i < count; ++i) list[i] = static_cast<int>(state.alloc_vec());
}
template <class T>
void nuq_blas_jit_gemm_t<T>::give_back(register_list& list, state_t& state) {
  for (long long i = 0; i < list.size(); ++i) state.free_vec(list[i]);
  list.resize(0);
}
