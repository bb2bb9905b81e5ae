#pragma once

#include "blas/jit/state.h"

namespace nuq::jit {

constexpr std::uint32_t lowest_bits(long long count) { return static_cast<std::uint32_t>((1ull << count) - 1); }

template <class T>
inline constexpr bool is_single = sizeof(real_of<T>) == 4;
template <class T>
inline constexpr int parts_of = is_complex<T> ? 2 : 1;

// The narrowest view of a vector register that holds so many bytes.
inline Xmm vmm_bytes(long long bytes, long long number) {
  const int index = static_cast<int>(number);
  if (bytes <= 16) return Xmm(index);
  return bytes <= 32 ? Ymm(index) : Zmm(index);
}

inline Ymm ymm(const Xmm& x) { return Ymm(x.getIdx()); }
inline Zmm zmm(const Xmm& x) { return Zmm(x.getIdx()); }

// Only AVX-512 can encode such an operand.
template <class... Operands>
bool needs_evex(const Operands&... operands) {
  return (operands.hasEvex() || ...);
}

// A vector register for the time of a scope.
class scratch_vec {
 public:
  explicit scratch_vec(nuq_blas_register_allocator& registers) : registers_(registers), number_(registers.alloc_vec()) {}
  ~scratch_vec() { registers_.free_vec(number_); }
  scratch_vec(const scratch_vec&) = delete;
  scratch_vec& operator=(const scratch_vec&) = delete;
  long long number() const { return number_; }

 private:
  nuq_blas_register_allocator& registers_;
  long long number_;
};

// Puts a value back at the end of a scope, whichever way it is left.
template <class T>
class restored {
 public:
  explicit restored(T& place) : place_(place), before_(place) {}
  ~restored() { place_ = before_; }
  restored(const restored&) = delete;
  restored& operator=(const restored&) = delete;

 private:
  T& place_;
  T before_;
};

struct counted_loop {
  Reg64 counter;
  Label head;
};

// The registers in which a block of C is summed up. There are as many for a column as there are `pieces`, each with its number
// of elements; several sets take turns along k, and complex types have two of each.
template <class T>
struct accumulator_block {
  length_list pieces;
  register_list accumulators;
  long long columns = 0, copies = 1;
  T alpha = {};              // what the loop has to apply
  bool started = false;      // the accumulators hold something to add to
  bool c_preloaded = false;  // they started from C

  // Only with vectors along m: how columns of A are held.
  long long buffers = 1;  // 2: one is loaded while the other one is used
  long long held = 1;     // columns in a buffer
  long long group = 1;    // columns that are regrouped together

  long long set_size() const { return columns * pieces.size(); }
  long long set(long long part, long long copy) const { return (part * copies + copy) * set_size(); }
  long long index(long long column, long long piece) const { return column * pieces.size() + piece; }
};

// Which of the two buffers for columns of A is in use, and how many columns there are of the group in each.
struct column_buffers {
  long long current;
  long long columns[2];
};

// An operation's instructions: single and double precision, one number or a vector of them.
template <class Emit>
struct instruction {
  Emit ss, ps, sd, pd;
};
inline constexpr instruction add{&CodeGenerator::vaddss, &CodeGenerator::vaddps, &CodeGenerator::vaddsd,
                                 &CodeGenerator::vaddpd};
inline constexpr instruction subtract{&CodeGenerator::vsubss, &CodeGenerator::vsubps, &CodeGenerator::vsubsd,
                                      &CodeGenerator::vsubpd};
inline constexpr instruction multiply{&CodeGenerator::vmulss, &CodeGenerator::vmulps, &CodeGenerator::vmulsd,
                                      &CodeGenerator::vmulpd};
inline constexpr instruction exclusive_or{&CodeGenerator::vxorps, &CodeGenerator::vxorps, &CodeGenerator::vxorpd,
                                          &CodeGenerator::vxorpd};
inline constexpr instruction fmadd213{&CodeGenerator::vfmadd213ss, &CodeGenerator::vfmadd213ps, &CodeGenerator::vfmadd213sd,
                                      &CodeGenerator::vfmadd213pd};
inline constexpr instruction fmadd231{&CodeGenerator::vfmadd231ss, &CodeGenerator::vfmadd231ps, &CodeGenerator::vfmadd231sd,
                                      &CodeGenerator::vfmadd231pd};
inline constexpr instruction fmsub213{&CodeGenerator::vfmsub213ss, &CodeGenerator::vfmsub213ps, &CodeGenerator::vfmsub213sd,
                                      &CodeGenerator::vfmsub213pd};
inline constexpr instruction fnmadd231{&CodeGenerator::vfnmadd231ss, &CodeGenerator::vfnmadd231ps, &CodeGenerator::vfnmadd231sd,
                                       &CodeGenerator::vfnmadd231pd};

}  // namespace nuq::jit
