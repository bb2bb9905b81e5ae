#pragma once

#include <algorithm>

#include "blas/shared_kernels.hpp"

// The dense kernels on blocks of panels, with numbers by value. Supernodes are often a few columns wide: there a loop is done
// before a kernel has read its arguments.
namespace nuq::solver::dense {

// One column times one row.
template <class T>
void multiply_columns(const char* op_b, index_t m, index_t n, T alpha, const T* a, const T* b, index_t ldb, T beta, T* c,
                      index_t ldc) {
  for (index_t j = 0; j < n; ++j) {
    const T factor = alpha * (*op_b == 'N' ? b[j * ldb] : *op_b == 'C' ? conjugate(b[j]) : b[j]);
    T* column = c + j * ldc;
    if (beta == T(0)) {
      for (index_t i = 0; i < m; ++i) column[i] = a[i] * factor;
    } else {
      for (index_t i = 0; i < m; ++i) column[i] = beta * column[i] + a[i] * factor;
    }
  }
}

// c += alpha op(a) op(b), or = where beta is 0.
template <class T>
void multiply(const char* op_a, const char* op_b, index_t m, index_t n, index_t k, T alpha, const T* a, index_t lda, const T* b,
              index_t ldb, T beta, T* c, index_t ldc) {
  if (m <= 0 || n <= 0) return;
  if (k == 1 && *op_a == 'N' && m * n <= 256) return multiply_columns(op_b, m, n, alpha, a, b, ldb, beta, c, ldc);
  xgemm(op_a, op_b, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

// b = op(a)^-1 b or b op(a)^-1, a triangular.
template <class T>
void solve(const char* side, const char* uplo, const char* op, const char* diagonal, index_t m, index_t n, const T* a,
           index_t lda, T* b, index_t ldb) {
  if (m <= 0 || n <= 0) return;
  const T one = 1;
  xtrsm(side, uplo, op, diagonal, &m, &n, &one, a, &lda, b, &ldb);
}

// y += alpha a x
template <class T>
void add_product(index_t m, index_t n, T alpha, const T* a, index_t lda, const T* x, index_t incx, T* y) {
  if (m <= 0 || n <= 0) return;
  if (n < 4 || m < 8) {
    for (index_t j = 0; j < n; ++j) {
      const T factor = alpha * x[j * incx];
      const T* column = a + j * lda;
      for (index_t i = 0; i < m; ++i) y[i] += column[i] * factor;
    }
    return;
  }
  const T one = 1;
  const index_t step = 1;
  xgemv("N", &m, &n, &alpha, a, &lda, x, &incx, &one, y, &step);
}

template <class T>
void swap_columns(index_t m, T* a, T* b) {
  std::swap_ranges(a, a + m, b);
}

template <class T>
void swap_rows(index_t n, T* a, T* b, index_t ld) {
  for (index_t j = 0; j < n; ++j) std::swap(a[j * ld], b[j * ld]);
}

}  // namespace nuq::solver::dense
