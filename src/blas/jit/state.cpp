/*
 * Hands out general and vector registers from bit sets while a kernel is emitted, and writes the
 * instructions that save and restore the callee-saved ones. Allocation marks a register as used
 * for good, even after it is freed. The save and restore functions derive their sets from these
 * marks, so the marks must be the same at both ends of a kernel, or the stack no longer matches.
 */
#include "blas/jit/generator.h"

long long nuq_blas_register_allocator::alloc_gpr() {
  // An empty set yields 0, which is also a real register number; only out_of_registers tells the
  // two apart, and nothing here resets it.
  if (!gpr_free) {
    out_of_registers = true;
    return 0;
  }
  const std::uint32_t preferred = gpr_free & gpr_volatile;
  const int number = std::countr_zero(preferred ? preferred : gpr_free);
  gpr_free &= ~(1u << number);
  gpr_used |= 1u << number;
  return number;
}

long long nuq_blas_register_allocator::alloc_vec() {
  if (!vec_free) {
    out_of_registers = true;
    return 0;
  }
  const std::uint32_t preferred = vec_free & vec_volatile;
  // Volatile registers come first because they cost no save. With 16 registers on Win64 the order
  // is 5 down to 0, then 15 down to 6.
  const int number = 31 - std::countl_zero(preferred ? preferred : vec_free);
  vec_free &= ~(1u << number);
  vec_used |= 1u << number;
  return number;
}

nuq_blas_jit_gemm_state::nuq_blas_jit_gemm_state(vecisa vecisa, bool x64, bool win64) {
  vec_free = !x64 ? 0xff : vecisa < vecisa_avx512 ? 0xffff : 0xffffffff;
  vec_volatile = x64 && win64 ? 0xffff003f : 0xffffffff;
  // Bit 4 is the stack pointer, so it is left out of both sets.
  gpr_free = x64 ? 0xffef : 0xef;
  gpr_volatile = !x64 ? 0x7 : win64 ? 0xf07 : 0xfc7;
}

namespace {

std::uint32_t saved_gpr(const nuq_blas_register_allocator& registers) { return registers.gpr_used & ~registers.gpr_volatile; }
std::uint32_t saved_vec(const nuq_blas_register_allocator& registers) { return registers.vec_used & ~registers.vec_volatile; }

// Calls with the number of each register in the set, from the lowest to the highest, and with its place among them.
template <class Visit>
void for_each_register(std::uint32_t set, Visit&& visit) {
  for (int place = 0; set; set &= set - 1) visit(std::countr_zero(set), place++);
}

}  // namespace

long long nuq_blas_save_gpr_regs(nuq::jit::CodeGenerator& code, const nuq_blas_register_allocator& registers) {
  for_each_register(saved_gpr(registers), [&](int number, int) { code.push(nuq::jit::Reg64(number)); });
  return 8 * std::popcount(saved_gpr(registers));
}

void nuq_blas_restore_gpr_regs(nuq::jit::CodeGenerator& code, const nuq_blas_register_allocator& registers) {
  // Pops run from the highest number down, the reverse of the pushes.
  for (std::uint32_t set = saved_gpr(registers); set;) {
    const int highest = 31 - std::countl_zero(set);
    code.pop(nuq::jit::Reg64(highest));
    set &= ~(1u << highest);
  }
}

// The lower 16 bytes, which is all that a calling convention asks for.
long long nuq_blas_save_vec_regs(nuq::jit::CodeGenerator& code, const nuq_blas_register_allocator& registers) {
  const int bytes = 16 * std::popcount(saved_vec(registers));
  if (bytes == 0) return 0;
  // The stack pointer moves before the stores, so that nothing is kept below it.
  code.sub(code.rsp, bytes);
  for_each_register(saved_vec(registers),
                    [&](int number, int place) { code.movdqu(code.ptr[code.rsp + 16 * place], nuq::jit::Xmm(number)); });
  return bytes;
}

void nuq_blas_restore_vec_regs(nuq::jit::CodeGenerator& code, const nuq_blas_register_allocator& registers) {
  const int bytes = 16 * std::popcount(saved_vec(registers));
  if (bytes == 0) return;
  for_each_register(saved_vec(registers),
                    [&](int number, int place) { code.movdqu(nuq::jit::Xmm(number), code.ptr[code.rsp + 16 * place]); });
  code.add(code.rsp, bytes);
}
