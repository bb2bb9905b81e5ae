#pragma once

#include "blas/gemm/engine/cost_model.hpp"
#include "blas/low_precision/call.hpp"
#include "blas/packed/grid.hpp"
#include "blas/round_up.hpp"

// An operand that its caller packed for many products. The buffer is the caller's and may hold either of two formats: panels
// for the kernels, or a plain matrix in which alpha * op(X) lies untransposed.
namespace nuq::packed {

enum class format : index_t { panels = 0, plain = 1 };

struct header {
  index_t plain_offset;  // of the plain matrix from the caller's address, in elements
  packed_blocks blocks;
  index_t reserved[4];
  index_t operand;  // 0 A, 1 B; stored when everything else is
  format kind;
};
static_assert(offsetof(header, blocks) == 8 && offsetof(header, operand) == 88 && offsetof(header, kind) == 96);

inline char* aligned(void* address, index_t boundary) {
  char* start = static_cast<char*>(address);
  return start + -reinterpret_cast<std::uintptr_t>(start) % boundary;
}
inline header* header_of(const void* buffer) { return reinterpret_cast<header*>(aligned(const_cast<void*>(buffer), 128)); }

// Columns of whole 2048 bytes and 512 more don't fall on the same cache sets.
template <class E>
constexpr index_t padded(index_t length) {
  constexpr index_t size = sizeof(E);
  return round_up(length, 2048 / size) + 512 / size;
}

// The arguments of a call that packs an operand.
template <class T>
struct pack_call {
  const char* identifier;  // A or B
  const char* trans;
  const index_t* m;
  const index_t* n;
  const index_t* k;
  const scalar_of<T>* alpha;
  const void* source;
  const index_t* ld;
  void* buffer;

  bool is_a() const { return same_letter(identifier, 'A'); }
  bool as_stored() const { return !trans || same_letter(trans, 'N'); }
  index_t rows() const { return is_a() ? *m : *k; }
  index_t columns() const { return is_a() ? *k : *n; }
};

}  // namespace nuq::packed
