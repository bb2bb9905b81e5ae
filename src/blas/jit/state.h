#pragma once

#include <bit>

#include "blas/jit/assembler.h"
#include "blas/jit/strategy.h"

// What one emission pass keeps account of: free registers, where the pointers stand, which shared values are in registers.

// A list without memory of its own. Register lists name at most 64 registers; an index beyond that wraps around, so that a
// block that can't be generated anyway does no harm on its way to being refused.
template <class E, int capacity>
class nuq_blas_minivec {
  static_assert(std::has_single_bit(static_cast<unsigned>(capacity)));

 public:
  long long size() const { return size_; }
  bool empty() const { return size_ == 0; }
  void resize(long long size) {
    for (long long i = size_; i < size; ++i) (*this)[i] = 0;
    size_ = size;
  }
  void push_back(E value) { (*this)[size_++] = value; }
  E& operator[](long long i) { return values_[i & (capacity - 1)]; }
  E operator[](long long i) const { return values_[i & (capacity - 1)]; }

 private:
  long long size_ = 0;
  E values_[capacity] = {};
};

// Bit i of a set stands for the register that the processor encodes as i.
struct NUQ_VISIBLE nuq_blas_register_allocator {
  std::uint32_t vec_free, vec_used = 0, vec_volatile;
  std::uint32_t gpr_free, gpr_used = 0, gpr_volatile;
  bool out_of_registers = false;

  long long alloc_gpr();  // the lowest free one
  long long alloc_vec();  // the highest free one
  void free_gpr(long long number) { gpr_free |= 1u << (number & 31); }
  void free_vec(long long number) { vec_free |= 1u << (number & 31); }
  long long free_vectors() const { return std::popcount(vec_free); }
};

namespace nuq::jit {

using register_list = nuq_blas_minivec<int, 64>;
using length_list = nuq_blas_minivec<long long, 64>;

// A, B or C as the kernel addresses it: element (row, column) lies `ld` apart along one of the two and 1 along the other.
struct operand {
  Reg64 reg;              // holds the pointer
  long long disp = 0;     // bytes by which it stands ahead of the origin of the block that is being emitted
  long long cleanup = 0;  // the part of them that the next loop end takes back
  long long ld = 0;
  bool trans = false;
  long long element_bytes = 0;

  long long row_step() const { return (trans ? ld : 1) * element_bytes; }
  long long column_step() const { return (trans ? 1 : ld) * element_bytes; }
  long long at(long long row, long long column) const { return row * row_step() + column * column_step() - disp; }
};

// A register that several levels of the kernel use: the first user loads it, the last one gives it back.
struct shared_register {
  int uses = 0;
  int reg = -1;
};
struct shared_scalar : shared_register {
  int reg2 = -1;  // the imaginary part, when there is one
  Label label;    // where the constant stands
};

// Opmask registers have fixed duties. Tails are masked by the size of a number, gathers and scatters by that of what they move
// at once, which differs for complex<float>.
inline constexpr Opmask mask_k(1), maskk_k(2), mask1_k(3), gather_mask_k(4), mask_work_k(5), blend_k(6);

}  // namespace nuq::jit

struct NUQ_VISIBLE nuq_blas_jit_gemm_state : nuq_blas_register_allocator {
  template <class T>
  nuq_blas_jit_gemm_state(vecisa vecisa, bool x64, bool win64, const nuq_blas_jit_gemm_t<T>& generator);

  bool pass_failed = false;  // an emitter met a case that it doesn't generate
  nuq::jit::operand a, b, c;
  bool beta_scaled = false;  // the constant of beta holds beta / alpha
  nuq::jit::shared_scalar alpha, beta;
  nuq::jit::shared_register mask, mask1, maskk;  // tail of m, all ones, tail of k
  int mask_work_reg = -1;                        // unchanged copy of the first
  nuq::jit::Label index_label, mask_label, maskk_label, altsign_label;
  int index_reg = -1;    // byte offsets of a gather
  int altsign_reg = -1;  // +1 and -1 in turn
  nuq::jit::Reg64 offset_reg;
  int offset_value = 0;  // 0: there is no offset register
  nuq::jit::register_list a_regs, b_regs;
  int work_bytes = 0;  // stack for the copy of A

 private:
  nuq_blas_jit_gemm_state(vecisa vecisa, bool x64, bool win64);
};
