// One block of C over the whole depth, with vectors along m: each step multiplies a column of A by one element of B for each
// column of C, and adds the products to that column's accumulators.
//
// Complex products keep two sets of accumulators, A times the real parts of B and A times the imaginary parts. They are joined
// once, after the last step.

#include "blas/jit/generator.h"

template <class T>
void nuq_blas_jit_gemm_t<T>::k_loop_axpy(long long m, long long n, long long k, strategy_t& strategy, state_t& state,
                                         bool dry_run) {
  block_t block;
  block.alpha = k == 0 ? T(0) : strategy.alpha_on_load ? T(1) : alpha_;
  if (block.alpha == T(0) && beta_ == T(1)) return;
  const long long copies_before = strategy.C_copies;
  get_m_vector_lengths(m, strategy, block.pieces);
  block.columns = n;
  adjust_C_copies(m, block.pieces.size(), n, k, k, strategy, state);
  block.copies = strategy.C_copies;

  block.buffers = strategy.lookahead_a ? 2 : 1;
  block.group = strategy.a_access == access_transposed ? strategy.a_shuffle : 1;
  block.held = strategy.preload_a ? k : strategy.shuffle_register_count();
  const bool multiplies = block.alpha != T(0);
  if (!strategy.preload_a && multiplies) alloc_A_columns(m, block.held * block.buffers, strategy, state);
  take_registers(block.accumulators, nuq::jit::parts_of<T> * block.copies * block.set_size(), state);

  if (multiplies) accumulate(block, k, strategy, state, dry_run);

  if (!strategy.alpha_on_load) load_alpha(strategy, state, dry_run);
  if (!block.c_preloaded) load_beta(strategy, state, dry_run);
  if (strategy.c_access == access_transposed)
    update_transposed_C(block, m, strategy, state, dry_run);
  else
    update_C(block, strategy, state, dry_run);
  if (!strategy.alpha_on_load) release_alpha(strategy, state, dry_run);
  if (!block.c_preloaded) release_beta(strategy, state, dry_run);
  give_back(block.accumulators, state);
  strategy.C_copies = copies_before;
}

// Leaves the product, and C if it was preloaded, in the first set of accumulators.
template <class T>
void nuq_blas_jit_gemm_t<T>::accumulate(block_t& block, long long k, strategy_t& strategy, state_t& state, bool dry_run) {
  // Each pass of the loop has to begin with the same accumulators and the same buffer of A.
  const long long period = strategy.preload_a || strategy.preload_b ? k : block.group * block.buffers;
  long long unroll = nuq::round_up(strategy.k_block, std::lcm(period, block.copies));
  if (unroll == 0 || unroll > k) unroll = k;

  if (strategy.lookahead_a) {
    load_A_columns(std::min(unroll, block.held), 0, std::min(unroll, block.group), 0, 0, block.pieces, strategy, state,
                   dry_run);
  }
  long long passes = k / unroll, rest = k % unroll;
  // Every pass ends by loading the first columns of what follows, so these must exist.
  if (strategy.lookahead_a && rest < block.group) rest += unroll, passes -= 1;
  if (passes <= 1) passes = 0, rest = k;

  preload_C(block, strategy, state, dry_run);
  clear_accumulators(block, passes > 0, dry_run);

  const long long a_step = unroll * state.a.column_step(), b_step = unroll * state.b.row_step();
  if (passes > 0) {
    const counted_loop loop = open_loop(passes, strategy, state, dry_run);
    k_loop_body_axpy(block, unroll, false, strategy, state, dry_run);
    perform_loop_cleanup(a_step, b_step, 0, state, dry_run, true, true, true);
    close_loop(loop, state, dry_run);
  }
  if (rest > 0) k_loop_body_axpy(block, rest, true, strategy, state, dry_run);
  if (passes > 0) declare_loop_cleanup(passes * a_step, passes * b_step, 0, state);
  if (!strategy.preload_a) release_A_columns(state);
  if (dry_run) return;
  add_copies(block);
  join_parts(block, state);
}

// Without a loop the first product of each set is written, not added, and nothing has to be cleared before. There is no
// instruction that writes a negative product.
template <class T>
void nuq_blas_jit_gemm_t<T>::clear_accumulators(block_t& block, bool has_loop, bool dry_run) {
  if (!has_loop && !block.c_preloaded && block.alpha != T(-1)) return;
  block.started = true;
  for (long long i = block.c_preloaded ? block.set_size() : 0; i < block.accumulators.size() && !dry_run; ++i) {
    const Xmm sum = vmm(block.pieces[i % block.pieces.size()], block.accumulators[i]);
    vxorp(sum, sum, sum);
  }
}

template <class T>
bool nuq_blas_jit_gemm_t<T>::preloads_C(T alpha, const strategy_t& strategy, const state_t& state) const {
  return strategy.preload_c && beta_ != T(0) && (nuq::jit::special_scalar(alpha) || state.beta_scaled);
}
template <class T>
T nuq_blas_jit_gemm_t<T>::factor_of_preloaded_C(const state_t& state) const {
  return state.beta_scaled ? beta_ / alpha_ : beta_;
}

template <class T>
void nuq_blas_jit_gemm_t<T>::preload_C(block_t& block, strategy_t& strategy, state_t& state, bool dry_run) {
  if (!preloads_C(block.alpha, strategy, state)) return;
  const T factor = factor_of_preloaded_C(state);
  load_beta(strategy, state, dry_run);
  for (long long j = 0; j < block.columns; ++j) {
    long long row = 0;
    for (long long v = 0; v < block.pieces.size(); row += block.pieces[v++]) {
      const long long length = block.pieces[v], offset = state.c.at(row, j);
      const Xmm sum = vmm(length, block.accumulators[block.index(j, v)]);
      if (strategy.gathers_c()) {
        gather_mul_masked(sum, state.c.reg, offset, state.c.row_step(), length, strategy.c_access == access_gather64, factor,
                          state.beta.reg, strategy, state, dry_run);
      } else if (!dry_run) {
        load_mul_masked(sum, ptr[evex_compress(state.c.reg, offset, state)], length, state.mask.reg, nuq::jit::mask_k, factor,
                        state.beta.reg, strategy, state);
      }
      // The sums of a conjugated A are conjugated at the end, and C with them.
      if (nuq::is_complex<T> && nuq::jit::is_conj(transa_) && !dry_run) vmulp(sum, sum, vmm(length, state.altsign_reg));
    }
  }
  release_beta(strategy, state, dry_run);
  block.c_preloaded = true;
}

// Adds all sets of accumulators to the first, in pairs.
template <class T>
void nuq_blas_jit_gemm_t<T>::add_copies(const block_t& block) {
  const long long vectors = block.pieces.size();
  for (long long distance = nuq::jit::next_pow2(block.copies) / 2; distance > 0; distance /= 2) {
    for (long long copy = 0; copy < distance && copy + distance < block.copies; ++copy) {
      for (long long i = 0; i < block.set_size(); ++i) {
        for (int part = 0; part < nuq::jit::parts_of<T>; ++part) {
          const long long length = block.pieces[i % vectors];
          const Xmm to = vmm(length, block.accumulators[block.set(part, copy) + i]);
          vadd(to, to, vmm(length, block.accumulators[block.set(part, copy + distance) + i]), length);
        }
      }
    }
  }
}

// With y = A * Re B and x = A * Im B, whose parts change places first: the product is y + i * x, and conjugating A or B
// changes signs in one of them.
template <class T>
void nuq_blas_jit_gemm_t<T>::join_parts(const block_t& block, const state_t& state) {
  if constexpr (nuq::is_complex<T>) {
    const bool conj_a = nuq::jit::is_conj(transa_), conj_b = nuq::jit::is_conj(transb_);
    for (long long i = 0; i < block.set_size(); ++i) {
      const long long length = block.pieces[i % block.pieces.size()];
      const Xmm y = vmm(length, block.accumulators[i]), x = vmm(length, block.accumulators[block.set(1, 0) + i]);
      const Xmm signs = vmm(length, state.altsign_reg);
      swap_parts(x, x);
      if (!conj_a && !conj_b) {
        add_rotated(y, x, signs);
        continue;
      }
      vmulp(conj_a ? y : x, conj_a ? y : x, signs);
      if (conj_a && conj_b)
        vsub(y, y, x, length);
      else
        vadd(y, y, x, length);
    }
  }
}
