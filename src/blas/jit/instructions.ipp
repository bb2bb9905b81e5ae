// From operations on elements to instructions: the precision follows from the element type, the width from the registers. The
// assembler takes the shorter encoding by itself where one instruction has both; here are the cases where it has only one.

#include "blas/jit/generator.h"

// A single real number takes the scalar form. Elements outside a mask become 0.
template <class T>
template <class Emit>
void nuq_blas_jit_gemm_t<T>::arithmetic(const nuq::jit::instruction<Emit>& operation, const Xmm& x1, const Xmm& x2,
                                        const Operand& op, long long n, bool masked, const Opmask& k) {
  const bool scalar = !nuq::is_complex<T> && n == 1;
  const Emit emit = nuq::jit::is_single<T> ? (scalar ? operation.ss : operation.ps) : (scalar ? operation.sd : operation.pd);
  const Xmm target = masked && !scalar ? x1 | k | T_z : x1;
  if (op.isNone())
    (this->*emit)(target, x1, x2);
  else
    (this->*emit)(target, x2, op);
}

// There is no scalar form: a single number is loaded first, so that nothing behind it is read.
template <class T>
void nuq_blas_jit_gemm_t<T>::vxor_masked(const Xmm& x1, const Xmm& x2, const Operand& op, long long n, bool masked, Opmask k) {
  if (nuq::is_complex<T> || n != 1 || !op.isMEM()) return arithmetic(nuq::jit::exclusive_or, x1, x2, op, n, masked, k);
  if constexpr (nuq::jit::is_single<T>)
    vmovss(x1, op.getAddress());
  else
    vmovsd(x1, op.getAddress());
  arithmetic(nuq::jit::exclusive_or, x1, x1, x2, n, false, k);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::move(const Xmm& to, const Operand& from) {
  if constexpr (nuq::jit::is_single<T>)
    vmovups(to, from);
  else
    vmovupd(to, from);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::move(const Address& to, const Xmm& from) {
  if constexpr (nuq::jit::is_single<T>)
    vmovups(to, from);
  else
    vmovupd(to, from);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::vbroadcastd(const Xmm& x, const Operand& op) {
  if (x.isXMM())
    vmovddup(x, op);
  else if (x.isYMM())
    vbroadcastsd(nuq::jit::ymm(x), op);
  else
    vbroadcastsd(nuq::jit::zmm(x), op);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::broadcast_real(const Xmm& x, const Operand& op) {
  if constexpr (nuq::jit::is_single<T>)
    vbroadcastss(x, op);
  else
    vbroadcastd(x, op);
}

// Real and imaginary parts change places.
template <class T>
void nuq_blas_jit_gemm_t<T>::swap_parts(const Xmm& to, const Xmm& from) {
  if constexpr (nuq::jit::is_single<T>)
    vpermilps(to, from, 0xb1);
  else
    vpermilpd(to, from, 0x55);
}

// y += i * x for an x whose parts have changed places.
template <class T>
void nuq_blas_jit_gemm_t<T>::add_rotated(const Xmm& y, const Xmm& x, const Xmm& altsign) {
  if (nuq::jit::needs_evex(y, x))
    arithmetic(nuq::jit::fnmadd231, y, x, altsign, 0, false, k0);
  else if constexpr (nuq::jit::is_single<T>)
    vaddsubps(y, y, x);
  else
    vaddsubpd(y, y, x);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::vshuff128(const Ymm& to, const Ymm& a, const Operand& b, std::uint8_t lanes) {
  if constexpr (nuq::jit::is_single<T>)
    vshuff32x4(to, a, b, lanes);
  else
    vshuff64x2(to, a, b, lanes);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::vswap128(const Ymm& to, const Ymm& from) {
  if (nuq::jit::needs_evex(to, from))
    vshuff128(to, from, from, 1);
  else
    vperm2f128(to, from, from, 1);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::vinsert128(const Ymm& to, const Ymm& from, const Operand& part, std::uint8_t lane) {
  if (!nuq::jit::needs_evex(to, from, part))
    vinsertf128(to, from, part, lane);
  else if constexpr (nuq::jit::is_single<T>)
    vinsertf32x4(to, from, part, lane);
  else
    vinsertf64x2(to, from, part, lane);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::vextractf256(const Ymm& to, const Zmm& from, std::uint8_t half) {
  if constexpr (nuq::jit::is_single<T>)
    vextractf32x8(to, from, half);
  else
    vextractf64x4(to, from, half);
}

// [a0 b0] and [a1 b1] in lanes of 128 bits, whatever the width of the operands.
template <class T>
void nuq_blas_jit_gemm_t<T>::vunpck2lpd(const Xmm& to, const Xmm& a, const Xmm& b) {
  using nuq::jit::ymm;
  if (nuq::jit::needs_evex(to, a, b))
    vshuff64x2(ymm(to), ymm(a), ymm(b), 0x00);
  else
    vperm2f128(ymm(to), ymm(a), ymm(b), 0x20);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::vunpck2hpd(const Xmm& to, const Xmm& a, const Xmm& b) {
  using nuq::jit::ymm;
  if (nuq::jit::needs_evex(to, a, b))
    vshuff64x2(ymm(to), ymm(a), ymm(b), 0x03);
  else
    vperm2f128(ymm(to), ymm(a), ymm(b), 0x31);
}

// [a0 a1 b0 b1] and [a2 a3 b2 b3].
template <class T>
void nuq_blas_jit_gemm_t<T>::vunpck2lp(const Xmm& to, const Xmm& a, const Xmm& b) {
  using nuq::jit::zmm;
  vshuff64x2(zmm(to), zmm(a), zmm(b), 0x44);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::vunpck2hp(const Xmm& to, const Xmm& a, const Xmm& b) {
  using nuq::jit::zmm;
  vshuff64x2(zmm(to), zmm(a), zmm(b), 0xee);
}

// [a0 b0 a2 b2] and [a1 b1 a3 b3]; `to` may be b but not a, which is read last.
template <class T>
void nuq_blas_jit_gemm_t<T>::vunpcklpz(const Xmm& to, const Xmm& a, const Xmm& b) {
  using nuq::jit::zmm;
  if (!to.isZMM()) return vunpck2lpd(to, a, b);
  vpermpd(zmm(to), zmm(b), 0x4e);
  vmovupd(zmm(to) | nuq::jit::blend_k, zmm(a));
}
template <class T>
void nuq_blas_jit_gemm_t<T>::vunpckhpz(const Xmm& to, const Xmm& a, const Xmm& b) {
  using nuq::jit::zmm;
  if (!to.isZMM()) return vunpck2hpd(to, a, b);
  if (to.getIdx() != b.getIdx()) vmovupd(zmm(to), zmm(b));
  vpermpd(zmm(to) | nuq::jit::blend_k, zmm(a), 0x4e);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::df(T value) {
  db(reinterpret_cast<const std::uint8_t*>(&value), sizeof value);
}

template <class T>
void nuq_blas_jit_gemm_t<T>::add_immediate(const Reg64& reg, long long value) {
  if (value == 0) return;
  const long long amount = value > 0 ? value : -value;
  // An immediate has 32 bits and a sign.
  if (amount > 0x7fffffff) return setErrorState(nuq::jit::bad_operand);
  if (value > 0)
    add(reg, static_cast<std::uint32_t>(amount));
  else
    sub(reg, static_cast<std::uint32_t>(amount));
}
