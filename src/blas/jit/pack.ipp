// What is done with a block of A before the loops that use it: nothing, keeping it in registers, or copying it to the stack, so
// that a strided or transposed operand is rearranged once and then read as plain vectors.

#include "blas/jit/generator.h"

// A packed block changes the strategy and how A is addressed, until preload_copy_cleanup puts back what is kept here.
template <class T>
void nuq_blas_jit_gemm_t<T>::preload_or_copy_A(long long m, long long k, strategy_t& strategy_before,
                                               nuq::jit::operand& a_before, strategy_t& strategy, state_t& state,
                                               bool dry_run) {
  if (strategy.preload_a) {
    length_list pieces;
    get_m_vector_lengths(m, strategy, pieces);
    take_registers(state.a_regs, pieces.size() * k, state);
    load_A_columns(k, 0, k, 0, 0, pieces, strategy, state, dry_run);
    return;
  }
  if (!strategy.pack_a) return;

  strategy_before = strategy;
  const Reg64 buffer(static_cast<int>(state.alloc_gpr()));
  if (!dry_run) mov(buffer, rsp);
  if (strategy.a_access == access_transposed) {
    strategy.vl = std::min(strategy.vl, strategy.c_shuffle);
    strategy.vbytes = strategy.vl * static_cast<long long>(sizeof(T));
  }
  const long long ld = nuq::round_up(m, strategy.vl), bytes = ld * k * static_cast<long long>(sizeof(T));
  if (dry_run)
    state.work_bytes = static_cast<int>(std::min(std::max<long long>(state.work_bytes, bytes), 0x7fffffffLL));
  else if (bytes > state.work_bytes)
    state.pass_failed = true;

  copy_A(m, k, buffer, ld, strategy, state, dry_run);

  a_before = state.a;
  state.a = {.reg = buffer, .ld = ld, .element_bytes = sizeof(T)};
  strategy.vl = strategy_before.vl;
  strategy.vbytes = strategy_before.vbytes;
  strategy.a_access = access_elements;
}

template <class T>
void nuq_blas_jit_gemm_t<T>::copy_A(long long m, long long k, const Reg64& buffer, long long ld, strategy_t& strategy,
                                    state_t& state, bool dry_run) {
  length_list pieces;
  get_m_vector_lengths(m, strategy, pieces);
  const long long group = strategy.a_access == access_transposed ? strategy.a_shuffle : 1;
  const long long unroll = std::max(4LL, group), passes = k / unroll >= 2 ? k / unroll : 0;
  const long long a_step = unroll * state.a.column_step(), buffer_step = unroll * ld * static_cast<long long>(sizeof(T));
  take_registers(state.a_regs, strategy.shuffle_register_count(), state);
  if (passes > 0) {
    const counted_loop loop = open_loop(passes, strategy, state, dry_run);
    k_loop_body_copy(pieces, unroll, buffer, ld, strategy, state, dry_run);
    if (!dry_run) {
      add_immediate(state.a.reg, a_step);
      add_immediate(buffer, buffer_step);
    }
    close_loop(loop, state, dry_run);
  }
  k_loop_body_copy(pieces, k - passes * unroll, buffer, ld, strategy, state, dry_run);
  if (!dry_run) {
    add_immediate(state.a.reg, -passes * a_step);
    add_immediate(buffer, -passes * buffer_step);
  }
  give_back(state.a_regs, state);
}

// Copies `count` columns from where the pointers stand. Columns of the buffer are padded to whole vectors, so the last piece
// may be stored without a mask.
template <class T>
void nuq_blas_jit_gemm_t<T>::k_loop_body_copy(const length_list& pieces, long long count, const Reg64& buffer, long long ld,
                                              strategy_t& strategy, state_t& state, bool dry_run) {
  const long long step = strategy.shuffle_register_count();
  long long row = 0;
  for (long long v = 0; v < pieces.size(); row += pieces[v++]) {
    const long long rows = pieces[v];
    for (long long column = 0; column < count; column += step) {
      const long long columns = std::min(step, count - column);
      const long long from = state.a.at(row, column);
      const Xmm to = vmm(rows, state.a_regs[0]);
      if (strategy.gathers_a()) {
        gather_mul_masked(to, state.a.reg, from, state.a.row_step(), rows, strategy.a_access == access_gather64, T(1), -1,
                          strategy, state, dry_run);
      } else if (strategy.a_access == access_transposed) {
        const long long phase = column % strategy.a_shuffle, depth = std::min(strategy.a_shuffle, count - (column - phase));
        transpose_A_work(rows, depth, phase, columns, phase == 0 ? 0 : step, from, 0, 1, T(1), strategy, state, dry_run);
      } else if (!dry_run) {
        load_mul_masked(to, ptr[evex_compress(state.a.reg, from, state)], rows, state.mask.reg, nuq::jit::mask_k, T(1), -1,
                        strategy, state);
      }
      for (long long i = 0; i < columns && !dry_run; ++i) {
        const long long at = ((column + i) * ld + row) * static_cast<long long>(sizeof(T));
        store_unmasked(ptr[buffer + Xbyak::RegExp(static_cast<std::size_t>(at))], state.a_regs[i], rows, strategy);
      }
    }
  }
}

template <class T>
void nuq_blas_jit_gemm_t<T>::preload_copy_cleanup(const strategy_t& strategy_before, const nuq::jit::operand& a_before,
                                                  strategy_t& strategy, state_t& state, bool) {
  if (strategy.preload_a) return release_A_columns(state);
  if (!strategy.pack_a) return;
  // The buffer's register is not needed any more, wherever the loops have left it.
  state.free_gpr(state.a.reg.getIdx());
  state.a = a_before;
  strategy = strategy_before;
}
