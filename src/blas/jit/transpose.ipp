// Operands whose vectors run across their memory: short runs are loaded along it and regrouped in registers.
//
// After a group of P registers is regrouped, register j holds what belongs to position j in its lowest P elements, position
// j + P in the next P, and so on. Later calls with a growing `phase` bring the next position's elements to the bottom.

#include "blas/jit/generator.h"

// Elements of two registers in turn: those with even positions, then those with odd ones, where a lane holds two elements;
// the lower half and the upper half of each lane, where it holds four floats.
template <class T>
void nuq_blas_jit_gemm_t<T>::interleave(const Xmm& to, const Xmm& a, const Xmm& b, bool second) {
  if constexpr (sizeof(T) == 16)
    second ? vunpckhpz(to, a, b) : vunpcklpz(to, a, b);
  else if constexpr (sizeof(T) == 8)
    second ? vunpckhpd(to, a, b) : vunpcklpd(to, a, b);
  else
    second ? vunpckhps(to, a, b) : vunpcklps(to, a, b);
}

// The first or the second halves of two interleaved pairs: four elements of one position.
template <class T>
void nuq_blas_jit_gemm_t<T>::join_pairs(const Xmm& to, const Xmm& a, const Xmm& b, bool second) {
  if constexpr (sizeof(T) == 16)
    second ? vunpck2hp(to, a, b) : vunpck2lp(to, a, b);
  else if constexpr (sizeof(T) == 8)
    second ? vunpckhpz(to, a, b) : vunpcklpz(to, a, b);
  else
    vshufps(to, a, b, second ? 0xee : 0x44);
}

// Rows a and r1, a not being r0.
template <class T>
void nuq_blas_jit_gemm_t<T>::regroup_two(const Xmm& r0, const Xmm& r1, const Xmm& a, long long width) {
  if (sizeof(T) > 4 || width == 2) interleave(r0, a, r1, false);
  if constexpr (sizeof(T) > 4) {
    interleave(r1, a, r1, true);
  } else if (width == 2) {
    vpermilps(r1, r0, 0x4e);
  } else {
    vshufps(r0, a, r1, 0x88);
    vpermilps(r0, r0, 0xd8);
    vshufps(r1, a, r1, 0xdd);
    vpermilps(r1, r1, 0xd8);
  }
}

// In the order in which join_pairs makes them.
template <class T>
auto nuq_blas_jit_gemm_t<T>::by_pairs(const std::array<Xmm, 4>& r) -> std::array<Xmm, 4> {
  if constexpr (sizeof(T) == 4) return r;
  return {r[0], r[2], r[1], r[3]};
}

// The interleaved rows 0 and 1 in `even` and `odd`, rows 2 and 3 in r[0] and r[3].
template <class T>
void nuq_blas_jit_gemm_t<T>::finish_four(const std::array<Xmm, 4>& r, const Xmm& even, const Xmm& odd, long long width) {
  const std::array<Xmm, 4> q = by_pairs(r);
  if (width > (sizeof(T) == 4 ? 1 : 2)) join_pairs(q[1], even, q[0], true);
  join_pairs(q[0], even, q[0], false);
  if (width > (sizeof(T) == 4 ? 2 : 1)) join_pairs(q[2], odd, q[3], false);
  if (width > 3) join_pairs(q[3], odd, q[3], true);
}

template <class T>
auto nuq_blas_jit_gemm_t<T>::group_of(const register_list& registers, long long first, long long stride, long long width)
    -> std::array<Xmm, 4> {
  const auto at = [&](long long i) { return vmm(width, registers[first + i * stride]); };
  return {at(0), at(1), at(2), at(3)};
}

// `width` elements in each of `count` registers, which the caller has filled.
template <class T>
void nuq_blas_jit_gemm_t<T>::transpose_in_place(long long width, long long count, long long phase,
                                                const register_list& registers, long long first, long long stride,
                                                state_t& state, bool dry_run) {
  const std::array<Xmm, 4> r = group_of(registers, first, stride, width);
  const nuq::jit::scratch_vec first_scratch(state);
  std::optional<nuq::jit::scratch_vec> second_scratch;
  if (count > 2) second_scratch.emplace(state);
  if (dry_run) return;
  const Xmm t0 = vmm(width, first_scratch.number());
  if (phase == 0 && width > 1 && count == 2) {
    move(t0, r[0]);
    regroup_two(r[0], r[1], t0, width);
  } else if (phase == 0 && width > 1 && count == 4) {
    const Xmm t1 = vmm(width, second_scratch->number());
    interleave(t0, r[0], r[1], false);
    interleave(t1, r[0], r[1], true);
    interleave(r[0], r[2], r[3], false);
    interleave(r[3], r[2], r[3], true);
    finish_four(r, t0, t1, width);
  } else if (phase > 0) {
    for (long long i = 0; i < std::min(count, width - phase); ++i) bring_down(r[i], r[0].isZMM(), phase, width);
  }
}

// Exchanges the lowest block of elements with the one that begins at `phase`, or takes just that one where nothing else is
// needed any more.
template <class T>
void nuq_blas_jit_gemm_t<T>::bring_down(const Xmm& r, bool whole_register, long long phase, long long width) {
  const Ymm half = nuq::jit::ymm(r);
  const Zmm whole = nuq::jit::zmm(r);
  const Xmm left = vmm(nuq::jit::next_pow2(width) - phase, r.getIdx());
  switch ((phase & -phase) * sizeof(T)) {
    case 32: return vextractf256(half, whole, 1);
    case 16:
      if (whole_register && phase * sizeof(T) == 16) return vshuff128(whole, whole, whole, 0xe1);
      return vswap128(half, half);
    case 8: return vpermilpd(left, left, 0xa9);
    case 4: return vpermilps(left, left, 0xe1);
  }
}

// `rows` rows of op(A), up to four, with `depth` consecutive elements each, into vectors along m: `count` of them, the first
// for position `phase` of the group. With phase 0 the group is loaded. `period` is how many registers later positions share.
template <class T>
void nuq_blas_jit_gemm_t<T>::transpose_A_work(long long rows, long long depth, long long phase, long long count,
                                              long long period, long long offset, long long first, long long stride, T scale,
                                              strategy_t& strategy, state_t& state, bool dry_run) {
  const std::array<Xmm, 4> r = group_of(state.a_regs, first, stride, depth);
  const nuq::jit::scratch_vec first_scratch(state);
  std::optional<nuq::jit::scratch_vec> second_scratch;
  if (std::min(rows, depth) > 2) second_scratch.emplace(state);
  if (dry_run) return;
  const Xmm t0 = vmm(depth, first_scratch.number()), t1 = vmm(depth, second_scratch ? second_scratch->number() : 0);

  const bool scale_last = scale != T(1) && rows > 1 && (strategy.vecisa < vecisa_avx512 || depth == 1 || depth < rows);
  const T factor = scale_last ? T(1) : scale;
  const auto address = [&](long long bytes) { return ptr[evex_compress(state.a.reg, offset + bytes, state)]; };
  const auto row = [&](long long i) { return address(i * state.a.row_step()); };
  const auto load = [&](const Xmm& to, const Address& from, long long n) {
    load_mul_masked(to, from, n, state.maskk.reg, nuq::jit::maskk_k, factor, state.alpha.reg, strategy, state);
  };
  const auto scale_now = [&](const Xmm& x, long long n) {
    if (scale_last) vmulp(vmm(n, x.getIdx()), vmm(n, x.getIdx()), vmm(n, state.alpha.reg));
  };

  if (depth == 1) {
    load(Xmm(r[0].getIdx()), row(0), 1);
    collect_column(r[0].getIdx(), t0.getIdx(), rows, row);
    return scale_now(r[0], rows);
  }
  if (rows == 1) {
    for (long long i = 0; i < count; ++i) load(Xmm(r[i].getIdx()), address(i * static_cast<long long>(sizeof(T))), 1);
    return;
  }
  if (phase == 0) {
    if (rows == 2) {
      load(t0, row(0), depth);
      load(r[1], row(1), depth);
      regroup_two(r[0], r[1], t0, depth);
    } else if (depth == 2) {
      load_four_pairs(r, t0, rows, row);
    } else {
      regroup_four_rows(r, t0, t1, rows, depth, row, load);
    }
    for (long long i = 0; i < std::min(depth, 4LL); ++i) scale_now(r[i], std::max(rows, depth));
  }
  for (long long i = 0; i < count; ++i) {
    if (phase + i >= nuq::jit::next_pow2(rows))
      take_position(r, i, phase, period, nuq::jit::next_pow2(rows), first, stride, strategy, state);
  }
}

// Three rows or four; the fourth is not read when it isn't there, and its elements of the vectors mean nothing.
template <class T>
template <class Row, class Load>
void nuq_blas_jit_gemm_t<T>::regroup_four_rows(const std::array<Xmm, 4>& r, const Xmm& t0, const Xmm& t1, long long rows,
                                               long long depth, const Row& row, const Load& load) {
  const std::array<Xmm, 4> q = by_pairs(r);
  if (depth > 3) {
    load(r[0], row(0), depth);
    load(r[1], row(1), depth);
    interleave(t0, r[0], r[1], false);
    interleave(t1, r[0], r[1], true);
    load(r[1], row(2), depth);
    if (rows == 4) load(r[2], row(3), depth);
    interleave(r[0], r[1], r[2], false);
    interleave(r[3], r[1], r[2], true);
    return finish_four(r, t0, t1, depth);
  }
  // There may be no fourth register.
  load(r[0], row(0), depth);
  load(t1, row(1), depth);
  interleave(t0, r[0], t1, false);
  interleave(q[2], r[0], t1, true);
  load(r[0], row(2), depth);
  if (rows == 4) load(t1, row(3), depth);
  interleave(q[1], r[0], t1, true);
  join_pairs(q[2], q[2], q[1], false);
  interleave(q[1], r[0], t1, false);
  join_pairs(r[0], t0, q[1], false);
  join_pairs(q[1], t0, q[1], true);
}

// One element of each row: a column.
template <class T>
template <class Row>
void nuq_blas_jit_gemm_t<T>::collect_column(int reg, int scratch, long long rows, const Row& row) {
  const Xmm x(reg), t(scratch);
  if constexpr (sizeof(T) == 4) {
    for (int i = 1; i < rows; ++i) vinsertps(x, x, row(i), static_cast<std::uint8_t>(0x10 * i));
  } else if constexpr (sizeof(T) == 8) {
    if (rows > 2) vmovsd(t, row(2));
    if (rows > 1) vmovhpd(x, x, row(1));
    if (rows > 3) vmovhpd(t, t, row(3));
    if (rows > 2) vinsert128(Ymm(reg), Ymm(reg), t, 1);
  } else {
    if (rows > 1) vinsert128(Ymm(reg), Ymm(reg), row(1), 1);
    for (int i = 2; i < rows; ++i) vinsert128(Zmm(reg), Zmm(reg), row(i), static_cast<std::uint8_t>(i));
  }
}

// Two elements of each of three or four rows: halves of a register can be loaded from different rows.
template <class T>
template <class Row>
void nuq_blas_jit_gemm_t<T>::load_four_pairs(const std::array<Xmm, 4>& r, const Xmm& t0, long long rows, const Row& row) {
  const int r0 = r[0].getIdx(), r1 = r[1].getIdx(), t = t0.getIdx();
  if constexpr (sizeof(T) == 4) {
    vmovsd(Xmm(t), row(0));
    vmovsd(Xmm(r1), row(2));
    vmovhps(Xmm(t), Xmm(t), row(1));
    if (rows == 4) vmovhps(Xmm(r1), Xmm(r1), row(3));
    vshufps(Xmm(r0), Xmm(t), Xmm(r1), 0x88);
    vshufps(Xmm(r1), Xmm(t), Xmm(r1), 0xdd);
  } else if constexpr (sizeof(T) == 8) {
    move(Xmm(t), row(0));
    move(Xmm(r1), row(1));
    vinsert128(Ymm(t), Ymm(t), row(2), 1);
    if (rows == 4) vinsert128(Ymm(r1), Ymm(r1), row(3), 1);
    interleave(Ymm(r0), Ymm(t), Ymm(r1), false);
    interleave(Ymm(r1), Ymm(t), Ymm(r1), true);
  } else {
    move(Ymm(t), row(0));
    move(Ymm(r1), row(1));
    vinsertf64x4(Zmm(t), Zmm(t), row(2), 1);
    if (rows == 4) vinsertf64x4(Zmm(r1), Zmm(r1), row(3), 1);
    interleave(Zmm(r0), Zmm(t), Zmm(r1), false);
    interleave(Zmm(r1), Zmm(t), Zmm(r1), true);
  }
}

// Brings the vector of position phase + i to the bottom of register i, from a register in which it stands higher. Where
// positions share registers that is the same one.
template <class T>
void nuq_blas_jit_gemm_t<T>::take_position(const std::array<Xmm, 4>& r, long long i, long long phase, long long period,
                                           long long chunk, long long first, long long stride, const strategy_t& strategy,
                                           const state_t& state) {
  constexpr long long element = sizeof(T);
  const long long distance = nuq::jit::prev_pow2(period + i);
  long long source = i - distance, block = distance * element;
  const bool shared = source < 0 && !strategy.preload_a;
  if (shared) source += period, block = (phase & -phase) * element;
  const long long begin = (phase + i) * element & -block;
  const int to = r[i].getIdx(), from = state.a_regs[first + source * stride];
  if (block == 32) {
    vextractf256(Ymm(to), Zmm(from), 1);
  } else if (block == 16 && r[0].isZMM() && begin == 16) {
    vshuff128(Zmm(to), Zmm(from), Zmm(from), shared ? 0xe1 : 0xb1);
  } else if (block == 16) {
    vswap128(Ymm(to), Ymm(from));
  }
  if (element < 16 && (block == 8 || (chunk * element == 8 && shared && period == 2))) {
    const long long left = r[0].getBit() / 8 - begin;
    vpermilps(nuq::jit::vmm_bytes(left, to), nuq::jit::vmm_bytes(left, from), 0x4e);
  }
}
