#pragma once

#include "platform/core/services.h"

// Whether a caller wants equal bits from run to run, and on which processors. Whatever may change the order of a sum asks here.
namespace nuq::reproducibility {

// Off, or the instructions whose results ours must equal: those of this processor, or older ones that other machines have too.
enum branch_code : int {
  off = 1,
  automatic,
  compatible,
  sse2,
  ssse3 = 6,
  sse4_1,
  sse4_2,
  avx,
  avx2,
  avx512_many_core,
  avx512,
};

inline int branch() { return nuq_serv_cbwr_get(1); }
inline bool is_off() { return branch() == off; }

// The mode in which sizes and settings alone decide how sums are formed.
inline bool is_strict() {
  constexpr int whole_word = -1, strict = 0x10000;
  return (nuq_serv_cbwr_get(whole_word) & strict) != 0;
}

// What a branch stands for on this processor.
constexpr int instructions_of(int branch, int automatic_branch) { return branch == automatic ? automatic_branch : branch; }
inline int instructions() { return instructions_of(branch(), nuq_serv_cbwr_get_auto_branch()); }

}  // namespace nuq::reproducibility
