// The loops over m and n, and how they nest. Blocks are as large as the registers allow. Loops that run at least twice are
// loops in the kernel, everything else is written out.
//
// The pointers are not moved back at the end of a loop: what they have moved is noted, subtracted from all later offsets, and
// made up for where the enclosing loop moves them on.

#include "blas/jit/generator.h"

template <class T>
void nuq_blas_jit_gemm_t<T>::declare_loop_cleanup(long long a, long long b, long long c, state_t& state) {
  state.a.disp += a, state.a.cleanup += a;
  state.b.disp += b, state.b.cleanup += b;
  state.c.disp += c, state.c.cleanup += c;
}
template <class T>
void nuq_blas_jit_gemm_t<T>::defer_loop_cleanup(long long& a, long long& b, long long& c, state_t& state) {
  a = std::exchange(state.a.cleanup, 0);
  b = std::exchange(state.b.cleanup, 0);
  c = std::exchange(state.c.cleanup, 0);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::undefer_loop_cleanup(long long a, long long b, long long c, state_t& state) {
  state.a.cleanup += a, state.b.cleanup += b, state.c.cleanup += c;
}

// Moves the pointers on by a, b and c bytes from where the current block began.
template <class T>
void nuq_blas_jit_gemm_t<T>::perform_loop_cleanup(long long a, long long b, long long c, state_t& state, bool dry_run,
                                                  bool do_a, bool do_b, bool do_c) {
  const auto settle = [&](nuq::jit::operand& operand, long long step, bool is_used) {
    operand.disp -= operand.cleanup;
    step -= std::exchange(operand.cleanup, 0);
    if (is_used && !dry_run) add_immediate(operand.reg, step);
  };
  // Without a product the registers of A and B may hold something else.
  const bool multiplies = alpha_ != T(0);
  if (do_a) settle(state.a, a, multiplies);
  if (do_b) settle(state.b, b, multiplies);
  if (do_c) settle(state.c, c, true);
}

template <class T>
nuq::jit::counted_loop nuq_blas_jit_gemm_t<T>::open_loop(long long count, const strategy_t& strategy, state_t& state,
                                                         bool dry_run) {
  counted_loop loop{Reg64(static_cast<int>(state.alloc_gpr())), {}};
  if (!dry_run) {
    mov(loop.counter, static_cast<std::uint64_t>(count));
    if (strategy.align_loops) align(16, false);
  }
  L(loop.head);
  return loop;
}

template <class T>
void nuq_blas_jit_gemm_t<T>::close_loop(const counted_loop& loop, state_t& state, bool dry_run) {
  if (!dry_run) {
    sub(loop.counter, 1);
    jg(loop.head);
  }
  state.free_gpr(loop.counter.getIdx());
}

template <class T>
void nuq_blas_jit_gemm_t<T>::subgemm(long long level, long long m, long long n, long long k, strategy_t& strategy,
                                     state_t& state, bool dry_run) {
  long long a, b, c;
  defer_loop_cleanup(a, b, c, state);
  switch (strategy.loop_order[level]) {
    case loop_m: m_loop(level, m, n, k, strategy, state, dry_run); break;
    case loop_n: n_loop(level, m, n, k, strategy, state, dry_run); break;
    case loop_k:
      strategy.dot_form ? k_loop_dot(m, n, k, strategy, state, dry_run) : k_loop_axpy(m, n, k, strategy, state, dry_run);
  }
  undefer_loop_cleanup(a, b, c, state);
}

// Moves the origin of A and C, not the pointers: by rows of the product.
template <class T>
void nuq_blas_jit_gemm_t<T>::shift_rows(long long rows, state_t& state) {
  state.a.disp -= rows * state.a.row_step();
  state.c.disp -= rows * state.c.row_step();
}

// A masked vector gets a loop of its own, with one or two vectors, so that the code of the others does without masks.
template <class T>
void nuq_blas_jit_gemm_t<T>::m_loop(long long level, long long m, long long n, long long k, strategy_t& strategy,
                                    state_t& state, bool dry_run) {
  const long long vl = strategy.vl, vectors = nuq::quotient_up(m, vl);
  if (strategy.dot_form || !strategy.mask_m_tail || m % vl == 0 || vectors < 2) {
    return m_loop_inner(level, m, n, k, strategy, state, dry_run);
  }
  const long long last = strategy.vecisa >= vecisa_avx512 && vectors > 3 && vl < strategy.m_block ? 2 : 1;
  const long long whole = vl * (vectors - last);
  m_loop_inner(level, whole, n, k, strategy, state, dry_run);
  shift_rows(whole, state);
  m_loop_inner(level, m - whole, n, k, strategy, state, dry_run);
  shift_rows(-whole, state);
}

// The largest block of rows that fits the registers. Where none does, A is no longer kept in registers, then no longer loaded
// ahead: the strategy says so until the caller restores it.
template <class T>
long long nuq_blas_jit_gemm_t<T>::choose_m_block(long long m, long long columns, long long k, strategy_t& strategy,
                                                 const state_t& state) const {
  const long long unit = strategy.dot_form ? 1 : strategy.vl, free = state.free_vectors();
  const long long largest =
      strategy.m_block > 0 ? strategy.m_block : unit * std::max(1LL, std::min(free / 2, strategy.vectors(m)));
  for (;;) {
    for (long long block = largest; block >= unit; block -= unit) {
      if (inner_register_count(block, columns, m, k, strategy, state) <= free) return block;
    }
    if (strategy.preload_a) {
      strategy.preload_a = strategy.alpha_on_load = false;
      strategy.lookahead_a = true;
    } else if (strategy.lookahead_a) {
      strategy.lookahead_a = false;
    } else {
      return unit;
    }
  }
}

template <class T>
void nuq_blas_jit_gemm_t<T>::m_loop_inner(long long level, long long m, long long n, long long k, strategy_t& strategy,
                                          state_t& state, bool dry_run) {
  const strategy_t before = strategy;
  const long long unit = strategy.dot_form ? 1 : strategy.vl, columns = level > 0 ? n : 1;
  const long long block = choose_m_block(m, columns, k, strategy, state);
  const long long per_block = block / unit, vectors = strategy.vectors(m);
  long long blocks = m / block, rest = m % block;

  // Rather two blocks of nearly the same size at the end than one of a single vector.
  const bool balanced =
      vectors >= 2 && vectors % per_block == 1 && (!strategy.mask_m_tail || strategy.vecisa == vecisa_avx512) &&
      (per_block != 2 || inner_register_count(3 * unit, columns, m, k, strategy, state) <= state.free_vectors());
  if (balanced && strategy.vectors(rest) <= per_block) blocks -= 1, rest += block;

  const auto emit_block = [&](long long rows) {
    strategy_t unpacked;
    nuq::jit::operand a;
    preload_or_copy_A(rows, k, unpacked, a, strategy, state, dry_run);
    subgemm(level + 1, rows, n, k, strategy, state, dry_run);
    preload_copy_cleanup(unpacked, a, strategy, state, dry_run);
  };

  const long long a_step = block * state.a.row_step(), c_step = block * state.c.row_step();
  if (blocks >= 2) {
    const counted_loop loop = open_loop(blocks, strategy, state, dry_run);
    emit_block(block);
    perform_loop_cleanup(a_step, 0, c_step, state, dry_run, true, true, true);
    close_loop(loop, state, dry_run);
  } else if (blocks == 1) {
    emit_block(block);
    shift_rows(block, state);
  }

  length_list pieces;
  get_m_vector_lengths(rest, strategy, pieces);
  for (long long i = 0; i < pieces.size();) {
    long long count = std::min(per_block, pieces.size() - i);
    if (balanced && i == pieces.size() - per_block - 1) count = per_block == 2 ? 3 : (per_block + 2) / 2;
    long long rows = 0;
    for (const long long end = i + count; i < end; ++i) rows += pieces[i];
    const bool masked = !strategy.dot_form && rows % strategy.vl != 0;
    if (masked) load_mask(strategy, state, dry_run);
    emit_block(rows);
    if (masked) release_mask(strategy, state, dry_run);
    shift_rows(rows, state);
  }
  shift_rows(-rest, state);

  if (blocks == 1) shift_rows(-block, state);
  if (blocks >= 2) declare_loop_cleanup(blocks * a_step, 0, blocks * c_step, state);
  strategy = before;
}

// The widest block of columns that fits the registers. Where none does, B is no longer kept in registers.
template <class T>
long long nuq_blas_jit_gemm_t<T>::choose_n_block(long long level, long long m, long long n, long long k, strategy_t& strategy,
                                                 const state_t& state) const {
  const long long unit = strategy.dot_form ? 1 : strategy.vl, free = state.free_vectors();
  const long long widest = strategy.n_block != 0 ? strategy.n_block : std::max(1LL, std::min(free, n));
  long long rows = level > 0 ? m : strategy.m_block > 0 ? std::min(m, strategy.m_block) : 1;
  for (;;) {
    for (long long block = widest; block >= 1; --block) {
      if (inner_register_count(rows, block, m, k, strategy, state) <= free) return block;
    }
    if (strategy.preload_b)
      strategy.preload_b = strategy.alpha_on_load = false;
    else if (level == 0 && rows > unit)
      rows = (rows - 1) / unit * unit;
    else
      return 1;
  }
}

template <class T>
void nuq_blas_jit_gemm_t<T>::n_loop(long long level, long long m, long long n, long long k, strategy_t& strategy,
                                    state_t& state, bool dry_run) {
  const strategy_t before = strategy;
  long long block = choose_n_block(level, m, n, k, strategy, state);
  const long long blocks = n / block;
  // Two blocks are made nearly equal.
  if (blocks == 1 && n > block) block = (n + 1) / 2;
  const long long rest = n - blocks * block;

  const auto emit_block = [&](long long columns) {
    if (strategy.preload_b) load_B(columns, k, strategy, state, dry_run);
    subgemm(level + 1, m, columns, k, strategy, state, dry_run);
    if (strategy.preload_b) release_B(strategy, state, dry_run);
  };
  const auto shift_columns = [&](long long columns) {
    state.b.disp -= columns * state.b.column_step();
    state.c.disp -= columns * state.c.column_step();
  };

  const long long b_step = block * state.b.column_step(), c_step = block * state.c.column_step();
  if (blocks >= 2) {
    const counted_loop loop = open_loop(blocks, strategy, state, dry_run);
    emit_block(block);
    perform_loop_cleanup(0, b_step, c_step, state, dry_run, true, true, true);
    close_loop(loop, state, dry_run);
  } else if (blocks == 1) {
    emit_block(block);
  }
  if (rest > 0) {
    if (blocks == 1) shift_columns(block);
    emit_block(rest);
    if (blocks == 1) shift_columns(-block);
  }
  if (blocks >= 2) declare_loop_cleanup(0, blocks * b_step, blocks * c_step, state);
  strategy = before;
}
