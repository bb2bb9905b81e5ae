// Moves between memory and vector registers. Each picks the cheapest instructions that touch exactly the elements asked for.

#include "blas/jit/generator.h"

// Covers the bulk of a far offset with a multiple of the offset register, so that what remains fits a short displacement.
template <class T>
auto nuq_blas_jit_gemm_t<T>::evex_compress(const Reg64& base, long long offset, const state_t& state) const -> RegExp {
  const long long unit = state.offset_value;
  const long long units = unit > 0 ? (offset + unit / 2) / unit : 0;
  if (units != 1 && units != 2 && units != 4 && units != 8) return base + RegExp(static_cast<std::size_t>(offset));
  return base + state.offset_reg * static_cast<int>(units) + RegExp(static_cast<std::size_t>(offset - units * unit));
}

template <class T>
void nuq_blas_jit_gemm_t<T>::load_masked(const Xmm& to, const Address& from, long long n, long long vmask, Opmask k,
                                         const strategy_t& strategy, bool zeroing) {
  const unsigned bytes = static_cast<unsigned>(n * sizeof(T));
  if (bytes == 4)
    vmovss(Xmm(to.getIdx()), from);
  else if (bytes == 8)
    vmovsd(Xmm(to.getIdx()), from);
  else if (bytes * 8 == to.getBit())
    move(to, from);
  else if (strategy.vecisa >= vecisa_avx512)
    move(zeroing ? to | k | T_z : to | k, from);
  else if constexpr (nuq::jit::is_single<T>)
    vmaskmovps(to, nuq::jit::vmm_bytes(to.getBit() / 8, vmask), from);
  else
    vmaskmovpd(to, nuq::jit::vmm_bytes(to.getBit() / 8, vmask), from);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::store_masked(const Address& to, const Xmm& from, long long n, long long vmask, Opmask k,
                                          const strategy_t& strategy) {
  const unsigned bytes = static_cast<unsigned>(n * sizeof(T));
  if (bytes == 4)
    vmovss(to, Xmm(from.getIdx()));
  else if (bytes == 8)
    vmovsd(to, Xmm(from.getIdx()));
  else if (bytes * 8 == from.getBit())
    move(to, from);
  else if (strategy.vecisa >= vecisa_avx512)
    move(to, from | k);
  else if constexpr (nuq::jit::is_single<T>)
    vmaskmovps(to, nuq::jit::vmm_bytes(from.getBit() / 8, vmask), from);
  else
    vmaskmovpd(to, nuq::jit::vmm_bytes(from.getBit() / 8, vmask), from);
}

// Writes up to the next power of two: for memory that has room for it.
template <class T>
void nuq_blas_jit_gemm_t<T>::store_unmasked(const Address& to, long long reg, long long n, const strategy_t& strategy) {
  const long long whole = nuq::jit::next_pow2(n);
  store_masked(to, vmm(whole, reg), whole, -1, k0, strategy);
}

// Loads and multiplies by a real scalar, in one instruction where its memory operand stays within the elements. The register
// of a scalar of -1 holds sign bits.
template <class T>
void nuq_blas_jit_gemm_t<T>::load_mul_masked(const Xmm& to, const Address& from, long long n, long long vmask, Opmask k,
                                             T scalar, long long scalar_reg, const strategy_t& strategy, state_t& state) {
  const Xmm factor = vmm(n, scalar_reg);
  const bool negate = scalar == T(-1), single_number = !nuq::is_complex<T> && n == 1;
  const bool partial = n * sizeof(T) * 8 != factor.getBit();
  const bool by_opmask = partial && strategy.mask_m_tail && n > 1 && strategy.vecisa >= vecisa_avx512;
  const bool eight_bytes_of_singles = nuq::jit::is_single<T> && n * sizeof(T) == 8;
  if (nuq::jit::has_imaginary(scalar)) state.pass_failed = true;
  if (scalar != T(1) && !eight_bytes_of_singles && (!partial || by_opmask || (single_number && !negate))) {
    if (negate)
      vxor_masked(to, factor, from, n, by_opmask, k);
    else
      vmul_masked(to, factor, from, n, by_opmask, k);
    return;
  }
  load_masked(to, from, n, vmask, k, strategy, true);
  if (negate)
    vxor(to, to, factor, n);
  else if (scalar != T(1))
    vmul(to, to, factor, n);
}

// The index vector as wide as the offsets of n elements: one for each thing that a gather moves.
template <class T>
auto nuq_blas_jit_gemm_t<T>::gather_index(long long n, bool wide, const state_t& state) const -> Xmm {
  const long long offsets = sizeof(T) == 16 ? 2 * n : n;
  return nuq::jit::vmm_bytes(offsets * (wide ? 8 : 4), state.index_reg);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::gather_mul_masked(const Xmm& to, const Reg64& base, long long disp, long long stride, long long n,
                                               bool wide, T scalar, long long scalar_reg, strategy_t& strategy, state_t& state,
                                               bool dry_run) {
  const bool partial = n * sizeof(T) * 8 < to.getBit();
  const RegExp first = base + RegExp(static_cast<std::size_t>(disp));
  if (nuq::jit::has_imaginary(scalar)) state.pass_failed = true;
  if (n == 1) {
    if (!dry_run) load_mul_masked(to, ptr[first], 1, -1, k0, scalar, scalar_reg, strategy, state);
    return;
  }
  if (!dry_run) {
    if (sizeof(T) == 4 && n == 2 && !strategy.mask_m_tail) {
      vmovss(to, ptr[first]);
      vinsertps(to, to, ptr[first + RegExp(static_cast<std::size_t>(stride))], 0x10);
    } else {
      gather(to, ptr[first + gather_index(n, wide, state)], wide, partial, strategy, state);
    }
    if (scalar == T(-1))
      vxor(to, to, vmm(n, scalar_reg), n);
    else if (scalar != T(1))
      vmul(to, to, vmm(n, scalar_reg), n);
  }
  restore_gather_mask(partial, strategy, state, dry_run);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::gather(const Xmm& to, const Address& from, bool wide, bool partial, const strategy_t& strategy,
                                    const state_t& state) {
  constexpr bool of_floats = sizeof(T) == 4;
  if (strategy.vecisa >= vecisa_avx512) {
    const Xmm target = to | (partial ? gather_tail_k() : nuq::jit::mask1_k);
    if constexpr (of_floats)
      wide ? vgatherqps(target, from) : vgatherdps(target, from);
    else
      wide ? vgatherqpd(target, from) : vgatherdpd(target, from);
  } else {
    const Xmm mask = nuq::jit::vmm_bytes(to.getBit() / 8, partial ? state.mask.reg : state.mask1.reg);
    if constexpr (of_floats)
      wide ? vgatherqps(to, from, mask) : vgatherdps(to, from, mask);
    else
      wide ? vgatherqpd(to, from, mask) : vgatherdpd(to, from, mask);
  }
}

// Only for C on 64-byte targets.
template <class T>
void nuq_blas_jit_gemm_t<T>::scatter_masked(const Reg64& base, long long disp, long long stride, const Xmm& from, long long n,
                                            bool wide, strategy_t& strategy, state_t& state, bool dry_run) {
  const bool partial = n * sizeof(T) * 8 < from.getBit();
  const RegExp first = base + RegExp(static_cast<std::size_t>(disp));
  if (n == 1) {
    if (!dry_run) store_masked(ptr[first], from, 1, -1, k0, strategy);
    return;
  }
  if (!dry_run) {
    const Xmm source = from | (partial ? gather_tail_k() : nuq::jit::mask1_k);
    const Address to = ptr[first + gather_index(n, wide, state)];
    if constexpr (sizeof(T) == 4) {
      if (n == 2) {
        vmovss(ptr[first], from);
        vextractps(ptr[first + RegExp(static_cast<std::size_t>(stride))], from, 1);
      } else {
        wide ? vscatterqps(to, source) : vscatterdps(to, source);
      }
    } else {
      wide ? vscatterqpd(to, source) : vscatterdpd(to, source);
    }
  }
  restore_gather_mask(partial, strategy, state, dry_run);
}

// The processor clears the mask of a gather or scatter as it goes.
template <class T>
void nuq_blas_jit_gemm_t<T>::restore_gather_mask(bool partial, strategy_t& strategy, state_t& state, bool dry_run) {
  if (partial)
    reload_mask(strategy, state, dry_run);
  else
    reload_mask1(strategy, state, dry_run);
}
