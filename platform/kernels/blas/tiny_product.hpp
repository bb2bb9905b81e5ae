#pragma once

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

}  // namespace nuq
