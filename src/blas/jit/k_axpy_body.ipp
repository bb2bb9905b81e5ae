// The steps of the loop in k_axpy.ipp, and the registers that hold columns of A.

#include "blas/jit/generator.h"

template <class T>
void nuq_blas_jit_gemm_t<T>::alloc_A_columns(long long m, long long count, strategy_t& strategy, state_t& state) {
  take_registers(state.a_regs, strategy.vectors(m) * count, state);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::release_A_columns(state_t& state) {
  give_back(state.a_regs, state);
}

// Loads `count` columns that begin `offset` bytes from the block's first into `a_regs`, from `first_reg` on. `position` and
// `group` tell where in its group of regrouped columns the first one stands, and how many of that group there are.
template <class T>
void nuq_blas_jit_gemm_t<T>::load_A_columns(long long count, long long position, long long group, long long offset,
                                            long long first_reg, const length_list& pieces, strategy_t& strategy,
                                            state_t& state, bool dry_run) {
  const bool scales = strategy.alpha_on_load && strategy.preload_a;
  const T scale = scales ? alpha_ : T(1);
  const long long step = strategy.shuffle_register_count();
  if (scales) load_alpha(strategy, state, dry_run);
  for (long long column = 0; column < count; column += step) {
    long long row = 0;
    for (long long v = 0; v < pieces.size(); row += pieces[v++]) {
      const long long length = pieces[v], reg = first_reg + column * pieces.size() + v;
      const long long from = offset + state.a.at(row, column);
      const Xmm to = vmm(length, state.a_regs[reg]);
      if (strategy.gathers_a()) {
        gather_mul_masked(to, state.a.reg, from, state.a.row_step(), length, strategy.a_access == access_gather64, scale,
                          state.alpha.reg, strategy, state, dry_run);
      } else if (strategy.a_access == access_transposed) {
        const long long absolute = position + column;
        const long long phase = group > strategy.a_shuffle ? absolute % strategy.a_shuffle : absolute;
        const long long depth = std::min({group, strategy.a_shuffle, group - (absolute - phase)});
        const long long period = phase == 0 ? 0 : std::max(column % strategy.a_shuffle, step);
        transpose_A_work(length, depth, phase, std::min(count - column, step), period, from, reg, pieces.size(), scale,
                         strategy, state, dry_run);
      } else if (!dry_run) {
        load_mul_masked(to, ptr[evex_compress(state.a.reg, from, state)], length, state.mask.reg, nuq::jit::mask_k, scale,
                        state.alpha.reg, strategy, state);
      }
    }
  }
  if (scales) release_alpha(strategy, state, dry_run);
}

// `steps` steps along k from where the pointers of A and B stand. The rest after a loop is the `last` of them.
template <class T>
void nuq_blas_jit_gemm_t<T>::k_loop_body_axpy(const block_t& block, long long steps, bool last, strategy_t& strategy,
                                              state_t& state, bool dry_run) {
  const long long vectors = block.pieces.size();
  std::optional<nuq::jit::scratch_vec> b, product;
  if (!strategy.preload_b && !(strategy.broadcast_operand && vectors == 1)) b.emplace(state);
  // A single vector is the only one to use the element of B: its register can take the product.
  if (strategy.vecisa < vecisa_avx2 && (vectors != 1 || strategy.preload_b)) product.emplace(state);
  const long long b_reg = b ? b->number() : -1, product_reg = product ? product->number() : b_reg;

  nuq::jit::column_buffers a{block.buffers - 1, {std::min(block.group, steps), std::min(block.group, steps)}};
  for (long long step = 0; step < steps; ++step) {
    if (!strategy.preload_a && step % block.held == 0) load_due_columns(block, a, step, steps, last, strategy, state, dry_run);
    const long long first_a = (a.current * block.held + step % block.held) * vectors;
    for (long long j = 0; j < block.columns && !dry_run; ++j) {
      for (int part = 0; part < nuq::jit::parts_of<T>; ++part) {
        const long long sums = block.set(part, step % block.copies) + block.index(j, 0);
        const long long offset = state.b.at(step, j) + part * static_cast<long long>(sizeof(T) / 2);
        const long long b_value = strategy.preload_b ? state.b_regs[j * steps + step] : b_reg;
        const bool starts = !block.started && step < block.copies;
        multiply_column(block, sums, first_a, b_value, offset, product_reg, starts, strategy, state);
      }
    }
  }
}

// Loads the columns of A that step `step` is the first to need, or, with two buffers, the group after them into the buffer that
// was just used up.
template <class T>
void nuq_blas_jit_gemm_t<T>::load_due_columns(const block_t& block, nuq::jit::column_buffers& a, long long step,
                                              long long steps, bool last, strategy_t& strategy, state_t& state, bool dry_run) {
  const bool begins_group = step % block.group == 0;
  long long column = step, into = a.current;
  if (begins_group) a.current = (a.current + 1) % block.buffers;
  if (begins_group && strategy.lookahead_a) column += block.group;
  if (begins_group && !strategy.lookahead_a) into = a.current;

  const long long left = steps - column;
  long long count = std::min(block.held, left);
  if (begins_group) a.columns[into] = std::min(a.columns[into], left);
  // Something always follows a pass of the loop.
  if (strategy.lookahead_a && !last) count = block.held, a.columns[into] = block.group;
  if (count < 1) return;
  load_A_columns(count, column % block.group, a.columns[into], column * state.a.column_step(),
                 into * block.held * block.pieces.size(), block.pieces, strategy, state, dry_run);
}

// Multiplies a column of A by one element of B, or one part of it, and adds the products to the accumulators from `sums` on.
// The element is in a register already, is brought into it, or, without one, stays in memory.
template <class T>
void nuq_blas_jit_gemm_t<T>::multiply_column(const block_t& block, long long sums, long long first_a, long long b_reg,
                                             long long b_offset, long long product_reg, bool starts, const strategy_t& strategy,
                                             state_t& state) {
  const RegExp b = evex_compress(state.b.reg, b_offset, state);
  const bool single = !nuq::is_complex<T> && block.pieces[0] == 1;
  const bool in_register = b_reg >= 0 && (strategy.preload_b || !single);
  if (in_register && !strategy.preload_b) broadcast_real(vmm(block.pieces[0], b_reg), ptr[b]);
  for (long long v = 0; v < block.pieces.size(); ++v) {
    const long long length = block.pieces[v];
    const Xmm sum = vmm(length, block.accumulators[sums + v]), a = vmm(length, state.a_regs[first_a + v]);
    const Xmm product = vmm(length, product_reg);
    if (in_register)
      multiply_add(sum, a, vmm(length, b_reg), product, length, starts, block.alpha, strategy, state);
    else
      multiply_add(sum, a, single ? ptr[b] : ptr_b[b], product, length, starts, block.alpha, strategy, state);
  }
}

// sum += a * b, or -= when alpha is -1.
template <class T>
void nuq_blas_jit_gemm_t<T>::multiply_add(const Xmm& sum, const Xmm& a, const Operand& b, const Xmm& product, long long count,
                                          bool starts, T alpha, const strategy_t& strategy, state_t& state) {
  const bool negative = alpha == T(-1);
  if (starts) {
    if (negative) state.pass_failed = true;
    return vmul(sum, a, b, count);
  }
  if (strategy.vecisa >= vecisa_avx2) return negative ? vfnmadd231(sum, a, b, count) : vfmadd231(sum, a, b, count);
  vmul(product, a, b, count);
  if (negative)
    vsub(sum, sum, product, count);
  else
    vadd(sum, sum, product, count);
}
