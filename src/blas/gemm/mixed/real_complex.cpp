// C := alpha * op(A) * op(B) + beta * C with a real A and complex B and C. Each thread takes a band of C's rows or columns,
// which is an ordinary call of the kernel.

#include <nuq/service.h>

#include <algorithm>

#include "blas/exports.hpp"
#include "blas/gemm/operands.hpp"
#include "blas/kernels.hpp"
#include "blas/split.hpp"
#include "blas/threads.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

// Work and traffic of a product, in units that a start of 1000 for each thread compares with.
template <class T>
double cost(index_t m, index_t n, index_t k) {
  return static_cast<double>(sizeof(real_of<T>) == 4 ? k * (4 * m * n + m + n) : 2 * k * (2 * m * n + m + n));
}

template <class T>
bool pays(index_t m, index_t n, index_t k, int threads) {
  const double share = m > n * threads ? cost<T>(m / threads, n, k) : cost<T>(m, n / threads, k);
  return cost<T>(m, n, k) / (1000.0 * threads + share) > 1.4;
}

}  // namespace

template <class T>
void mixed_gemm(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
                const real_of<T>* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c,
                const index_t* ldc) {
  if (*m < 1 || *n < 1) return;
  const index_t largest = std::max({*m, *n, *k});
  const int threads = largest <= 16 ? 1 : blas_threads(product_work<T>(*m, *n, *k) / 2);
  const bool small = largest <= 100;
  if (threads <= 1 || (small && threads > 2 && !pays<T>(*m, *n, *k, threads))) {
    return xmixed_gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }

  const bool by_rows = *m > (small ? *n * threads : *n);
  run_team(threads, [&](int rank, int size) {
    const range band = split::last_takes_rest(by_rows ? *m : *n, size, rank);
    if (by_rows) {
      xmixed_gemm(transa, transb, &band.length, n, k, alpha, element_of(transa, a, *lda, band.start, 0), lda, b, ldb, beta,
                  c + band.start, ldc);
    } else {
      xmixed_gemm(transa, transb, m, &band.length, k, alpha, a, lda, element_of(transb, b, *ldb, 0, band.start), ldb, beta,
                  c + band.start * *ldc, ldc);
    }
  });
}

}  // namespace nuq

NUQ_EXPORT(scgemm, nuq::cfloat, mixed_gemm)
NUQ_EXPORT(dzgemm, nuq::cdouble, mixed_gemm)
