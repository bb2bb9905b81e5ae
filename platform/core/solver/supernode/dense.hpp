#pragma once

#include <algorithm>

#include "blas/shared_kernels.hpp"
#include "blas/times.hpp"
#include "platform/core/solver/supernode/divisor.hpp"

// The dense kernels on blocks of panels, with numbers by value. Supernodes are often a few columns wide: there a loop is done
// before a kernel has read its arguments.
namespace nuq::solver::dense {

// With more multiplications kernels are ahead. Sums, which aren't vectorised, lose earlier.
inline constexpr index_t most_by_columns = 256, most_by_sums = 64;
// Triangles from the right: plain loops pass over their zeros.
inline constexpr index_t most_from_right = 1024;

// do_(at) once, where at(i, j) is what op(a) has there.
template <class T, class Do>
void with_elements(const char* op, const T* a, index_t lda, Do&& do_) {
  if (*op == 'N') return do_([=](index_t i, index_t j) { return a[j * lda + i]; });
  if (*op == 'C') return do_([=](index_t i, index_t j) { return conjugate(a[i * lda + j]); });
  do_([=](index_t i, index_t j) { return a[i * lda + j]; });
}

template <class T>
void multiply_few_columns(const char* op_b, index_t m, index_t n, index_t k, T alpha, const T* a, index_t lda, const T* b,
                          index_t ldb, T beta, T* c, index_t ldc) {
  with_elements(op_b, b, ldb, [&](const auto& at) {
    for (index_t j = 0; j < n; ++j) {
      T* const column = c + j * ldc;
      const T first = alpha * at(0, j);
      if (beta == T(0)) {
        for (index_t i = 0; i < m; ++i) column[i] = a[i] * first;
      } else {
        for (index_t i = 0; i < m; ++i) column[i] = beta * column[i] + a[i] * first;
      }
      for (index_t l = 1; l < k; ++l) {
        const T factor = alpha * at(l, j);
        for (index_t i = 0; i < m; ++i) column[i] += a[l * lda + i] * factor;
      }
    }
  });
}

template <class T>
void multiply_few_sums(const char* op_a, index_t m, index_t k, T alpha, const T* a, index_t lda, const T* b, T beta, T* c) {
  with_elements(op_a, a, lda, [&](const auto& at) {
    for (index_t i = 0; i < m; ++i) {
      T sum = 0;
      for (index_t l = 0; l < k; ++l) sum += at(i, l) * b[l];
      c[i] = beta == T(0) ? alpha * sum : beta * c[i] + alpha * sum;
    }
  });
}

// c += alpha op(a) op(b), or = where beta is 0.
template <class T>
void multiply(const char* op_a, const char* op_b, index_t m, index_t n, index_t k, T alpha, const T* a, index_t lda, const T* b,
              index_t ldb, T beta, T* c, index_t ldc) {
  if (m <= 0 || n <= 0) return;
  const bool by_columns = *op_a == 'N', is_vector = n == 1 && *op_b == 'N';
  if (by_columns && k > 0 && m * n * k <= most_by_columns)
    return multiply_few_columns(op_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  if (!is_vector) return xgemm(op_a, op_b, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  if (!by_columns && m * k <= most_by_sums) return multiply_few_sums(op_a, m, k, alpha, a, lda, b, beta, c);
  const index_t one = 1;
  xgemv(op_a, by_columns ? &m : &k, by_columns ? &k : &m, &alpha, a, &lda, b, &one, &beta, c, &one);
}

// What is solved is taken from what isn't yet. `is_lower`: op(a).
template <class T>
void solve_few(bool from_left, bool is_lower, const char* op, bool has_ones, index_t m, index_t n, const T* a, index_t lda,
               T* b, index_t ldb) {
  const index_t order = from_left ? m : n;
  const bool ascends = from_left == is_lower;
  with_elements(op, a, lda, [&](const auto& at) {
    for (index_t step = 0; step < order; ++step) {
      const index_t k = ascends ? step : order - 1 - step, begin = ascends ? k + 1 : 0, end = ascends ? order : k;
      if (from_left) {
        for (index_t j = 0; j < n; ++j) {
          T* const column = b + j * ldb;
          const T own = column[k] = has_ones ? column[k] : column[k] / at(k, k);
          for (index_t i = begin; i < end; ++i) column[i] -= at(i, k) * own;
        }
        continue;
      }
      T* const own = b + k * ldb;
      if (!has_ones) divisor(at(k, k)).divide(m, own);
      for (index_t l = begin; l < end; ++l) {
        const T factor = at(k, l);
        if (factor == T(0)) continue;
        for (index_t i = 0; i < m; ++i) b[l * ldb + i] -= own[i] * factor;
      }
    }
  });
}

// b = op(a)^-1 b or b op(a)^-1, a triangular.
template <class T>
void solve(const char* side, const char* uplo, const char* op, const char* diagonal, index_t m, index_t n, const T* a,
           index_t lda, T* b, index_t ldb) {
  if (m <= 0 || n <= 0) return;
  const bool from_left = *side == 'L';
  if (from_left ? m * m * n <= most_by_columns : m * n * n <= most_from_right)
    return solve_few(from_left, (*uplo == 'L') == (*op == 'N'), op, *diagonal == 'U', m, n, a, lda, b, ldb);
  const index_t step = 1;
  if (from_left && n == 1) return xtrsv(uplo, op, diagonal, &m, a, &lda, b, &step);
  const T one = 1;
  xtrsm(side, uplo, op, diagonal, &m, &n, &one, a, &lda, b, &ldb);
}

// y += alpha a x
template <class T>
void add_product(index_t m, index_t n, T alpha, const T* a, index_t lda, const T* x, index_t incx, T* y) {
  if (m <= 0 || n <= 0) return;
  constexpr index_t few = 64;  // the most that a block of 16 columns has
  if (n < 4 || m * n <= few) {
    for (index_t j = 0; j < n; ++j) {
      const T factor = alpha * x[j * incx];
      if (factor == T(0)) continue;  // most are where supernodes were joined
      const T* column = a + j * lda;
      for (index_t i = 0; i < m; ++i) y[i] += times(column[i], factor);
    }
    return;
  }
  const T one = 1;
  const index_t step = 1;
  xgemv("N", &m, &n, &alpha, a, &lda, x, &incx, &one, y, &step);
}

template <class T>
void swap_rows(index_t n, T* a, T* b, index_t ld) {
  for (index_t j = 0; j < n; ++j) std::swap(a[j * ld], b[j * ld]);
}

}  // namespace nuq::solver::dense
