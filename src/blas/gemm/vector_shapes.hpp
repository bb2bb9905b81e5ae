#pragma once

#include "blas/drivers.hpp"
#include "blas/gemm/call.hpp"
#include "platform/core/services.h"
#include "threading/processor.hpp"
#include "threading/work_array.hpp"

// Products in which a matrix is a vector: they go to the matrix-vector and rank-1 drivers.
namespace nuq {

inline constexpr index_t one_step = 1;

// A row of C is op(B) transposed times a row of op(A).
template <class T>
void multiply_row(const gemm_call<T>& g, index_t row) {
  const index_t* incx = g.a_as_stored() ? g.lda : &one_step;
  if (g.b_as_stored())
    driver::gemv("T", g.k, g.n, g.alpha, g.b, g.ldb, g.a_row(row), incx, g.beta, g.c + row, g.ldc);
  else
    driver::gemv("N", g.n, g.k, g.alpha, g.b, g.ldb, g.a_row(row), incx, g.beta, g.c + row, g.ldc);
}

template <class T>
void multiply_single_column(const gemm_call<T>& g) {
  const index_t* incx = g.b_as_stored() ? &one_step : g.ldb;
  if (g.a_as_stored())
    driver::gemv("N", g.m, g.k, g.alpha, g.a, g.lda, g.b, incx, g.beta, g.c, &one_step);
  else
    driver::gemv("T", g.k, g.m, g.alpha, g.a, g.lda, g.b, incx, g.beta, g.c, &one_step);
}

template <class T>
void multiply_vectors(const gemm_call<T>& g) {
  const index_t* incx = g.a_as_stored() ? &one_step : g.lda;
  const index_t* incy = g.b_as_stored() ? g.ldb : &one_step;
  const auto multiply = [&](const T* x, const index_t* step) {
    driver::gemmger(g.transa, g.transb, g.m, g.n, g.alpha, x, step, g.b, incy, g.beta, g.c, g.ldc);
  };
  // The column is read once for each column of C, so a scattered one is brought together first.
  if (*incx != 1 && *g.m > 64) {
    if (const work_array<T> column = make_work<T>(*g.m)) {
      driver::copy(g.m, g.a, incx, column.get(), &one_step);
      return multiply(column.get(), &one_step);
    }
  }
  multiply(g.a, incx);
}

// Few rows of C, and operands whose columns fall on the same cache sets: the many-core processor is faster row by row.
template <class T>
bool prefers_single_rows(const gemm_call<T>& g) {
  constexpr index_t line = 64 / sizeof(T), page = 2048 / sizeof(T);
  return !is_complex<T> && g.b_as_stored() && *g.m < line && (*g.lda < line || *g.lda % page == 0) && *g.ldc < line &&
         *g.ldb % page == 0 && nuq_serv_cpu_detect() == processor::many_core;
}

// A few rows of alpha * A * B' on one thread of a processor without fused multiply-add: row by row with blocks of B that stay
// in the cache.
inline bool multiply_rows_in_blocks(const gemm_call<float>& g) {
  if (!g.a_as_stored() || !same_letter(g.transb, 'T') || *g.n < 50 || *g.k < 130 || *g.m >= 8) return false;
  if (nuq_serv_cpu_detect() != processor::avx || nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS) != 1) return false;
  constexpr index_t block = 100;
  const float one = 1;
  for (index_t s = 0; s < *g.k; s += block) {
    const index_t depth = std::min(block, *g.k - s);
    for (index_t row = 0; row < *g.m; ++row) {
      driver::gemv("N", g.n, &depth, g.alpha, g.b + s * *g.ldb, g.ldb, g.a + row + s * *g.lda, g.lda, s == 0 ? g.beta : &one,
                   g.c + row, g.ldc);
    }
  }
  return true;
}

// False when there is no vector.
template <class T>
bool gemm_on_vectors(const gemm_call<T>& g) {
  // The matrix-vector drivers conjugate a matrix, never the vector.
  const bool conjugated = is_complex<T> && (same_letter(g.transa, 'C') || same_letter(g.transb, 'C'));
  if ((*g.m == 1 && !conjugated) || prefers_single_rows(g)) {
    for (index_t row = 0; row < *g.m; ++row) multiply_row(g, row);
    return true;
  }
  if constexpr (std::is_same_v<T, float>) {
    if (multiply_rows_in_blocks(g)) return true;
  }
  if (*g.n == 1 && !conjugated) return multiply_single_column(g), true;
  if (*g.k == 1) return multiply_vectors(g), true;
  return false;
}

}  // namespace nuq
