#pragma once

#include "platform/kernels/blas/reference.hpp"

// Matrix products on the calling thread, as the other kernels use them.
namespace nuq {

template <class T>
void gemm(char transa, char transb, index_t m, index_t n, index_t k, T alpha, const T* a, index_t lda, const T* b, index_t ldb,
          T beta, T* c, index_t ldc) {
  // Up to order 100 the library's real products still read A and B when alpha is 0, and 0 * NaN would reach C.
  if (alpha == T{}) k = 0;
  reference::gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

enum class triangle { lower, upper };

constexpr triangle triangle_of(const char* uplo) { return same_letter(uplo, 'L') ? triangle::lower : triangle::upper; }

// The same product, of which only a triangle of C is wanted: rectangles beside the diagonal are ordinary products, the blocks
// on it go through a small square.
template <class T>
void triangle_product(triangle part, char transa, char transb, index_t n, index_t k, T alpha, const T* a, index_t lda,
                      const T* b, index_t ldb, T beta, T* c, index_t ldc) {
  constexpr index_t square = 32;
  if (n > square) {
    const index_t half = (n / 2 + square - 1) / square * square, rest = n - half;
    const T* lower_a = a + half * (upper(transa) == 'N' ? 1 : lda);
    const T* right_b = b + half * (upper(transb) == 'N' ? ldb : 1);
    triangle_product(part, transa, transb, half, k, alpha, a, lda, b, ldb, beta, c, ldc);
    if (part == triangle::lower)
      gemm(transa, transb, rest, half, k, alpha, lower_a, lda, b, ldb, beta, c + half, ldc);
    else
      gemm(transa, transb, half, rest, k, alpha, a, lda, right_b, ldb, beta, c + half * ldc, ldc);
    triangle_product(part, transa, transb, rest, k, alpha, lower_a, lda, right_b, ldb, beta, c + half * (ldc + 1), ldc);
    return;
  }
  T product[square * square];
  gemm(transa, transb, n, n, k, alpha, a, lda, b, ldb, T{}, product, square);
  for (index_t j = 0; j < n; ++j) {
    const index_t first = part == triangle::lower ? j : 0, end = part == triangle::lower ? n : j + 1;
    for (index_t i = first; i < end; ++i) {
      T& target = c[i + j * ldc];
      target = beta == T{} ? product[i + j * square] : product[i + j * square] + beta * target;
    }
  }
}

}  // namespace nuq
