#pragma once

// The run-time assembler. Nothing else includes it: its names are moved into a namespace of ours, so that a caller's own copy
// of another version can't collide, and hidden, so that none leaves the library.

// What the assembler includes comes first: functions of the system mustn't be declared hidden.
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <list>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include <nuq/export.h>

#define XBYAK_NO_EXCEPTION
#define XBYAK_DONT_USE_MMAP_ALLOCATOR
#define Xbyak nuq_serv_Xbyak
#pragma GCC visibility push(hidden)
#include <xbyak/xbyak.h>
#pragma GCC visibility pop

namespace nuq::jit {

using Xbyak::Address;
using Xbyak::CodeGenerator;
using Xbyak::Label;
using Xbyak::Operand;
using Xbyak::Opmask;
using Xbyak::Reg32;
using Xbyak::Reg64;
using Xbyak::Xmm;
using Xbyak::Ymm;
using Xbyak::Zmm;

enum error_state : std::uint32_t { no_error, no_code_memory, protection_refused, bad_operand, buffer_full };

// Two regions of the same size: code is written into one and runs from the other, so none is writable and executable at once.
struct region_pair {
  explicit region_pair(std::size_t size);
  ~region_pair();
  region_pair(const region_pair&) = delete;
  region_pair& operator=(const region_pair&) = delete;

  std::size_t region_bytes;
  std::uint8_t* written;
  std::uint8_t* executable;
};

}  // namespace nuq::jit

// What the generators of all element types have in common: the assembler, the memory for its code and a record of what went
// wrong. Both regions start at a page, and the code reaches its own data relative to itself, so the finished bytes can simply
// be copied.
class NUQ_VISIBLE nuq_blas_jit_code : private nuq::jit::region_pair, public nuq::jit::CodeGenerator {
 public:
  ~nuq_blas_jit_code() override;

 protected:
  explicit nuq_blas_jit_code(std::size_t max_code_size);
  std::uint64_t code_position() const { return reinterpret_cast<std::uint64_t>(executable) + getSize(); }
  void start_pass() const;   // forgets what the assembler refused before, on this thread
  void finish_pass() const;  // brings its first refusal since into the error state
  void install_code();

  mutable std::uint32_t error_;
};
