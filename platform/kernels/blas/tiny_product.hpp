#pragma once

#include <cstdint>

#include "blas/round_up.hpp"
#include "blas/scalar.hpp"

namespace nuq {

// Up to this order the way into the library takes as long as the product.
inline constexpr index_t tiny_order = 16;

// C := alpha * A * B + beta * C for real matrices as they are stored, with tiny_order rows at most. For processors with
// registers of 512 bits.
void multiply_tiny(index_t m, index_t n, index_t k, float alpha, const float* a, index_t lda, const float* b, index_t ldb,
                   float beta, float* c, index_t ldc);
void multiply_tiny(index_t m, index_t n, index_t k, double alpha, const double* a, index_t lda, const double* b, index_t ldb,
                   double beta, double* c, index_t ldc);

// Whether a register that begins with the last column reaches a page on which nothing of the matrix stands. If there is no
// memory, the masked accesses of a tiny product take a microsecond: what can do without one should.
template <class T>
bool reaches_next_page(const T* matrix, index_t rows, index_t columns, index_t ld) {
  constexpr index_t page = 4096, width = 64;
  const auto column = reinterpret_cast<std::uintptr_t>(matrix + (columns - 1) * ld);
  const index_t start = static_cast<index_t>(column % page), end = start + rows * index_t{sizeof(T)};
  return end <= page && start + round_up(end - start, width) > page;
}

}  // namespace nuq
