// Products of a real with a complex matrix.

#include "blas/kernels.hpp"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/blas/square_blocks.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// The real factor is widened block by block.
template <class T>
void mixed_gemm(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
                const real_of<T>* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c,
                const index_t* ldc, int, int) {
  // Without a product, a call with depth 0 still scales C by beta. B is passed for both factors
  // merely because the types must match; neither is read.
  if (*k < 1 || *alpha == T{}) return gemm('N', 'N', *m, *n, index_t{0}, *alpha, b, *m, b, index_t{1}, *beta, c, *ldc);
  square_blocks<T> blocks(1);
  const index_t edge = blocks.edge();
  T* wide = blocks[0];
  const bool a_stored = same_letter(transa, 'N'), b_stored = same_letter(transb, 'N');
  for (index_t p = 0; p < *k; p += edge)
    for (index_t i = 0; i < *m; i += edge) {
      const index_t rows = std::min(edge, *m - i), depth = std::min(edge, *k - p);
      // Any transposition of A happens here, so the product below takes `wide` with 'N'.
      copy_converted(!a_stored, rows, depth, a_stored ? a + i + p * *lda : a + p + i * *lda, *lda, wide, edge,
                     [](real_of<T> x) { return T{x}; });
      // Beta may act only once on each part of C: with three steps in depth the calls get beta, 1
      // and 1. Moving on in depth goes down the rows of a B stored as it is, but along the columns
      // of a transposed one.
      gemm('N', *transb, rows, *n, depth, *alpha, wide, edge, b + p * (b_stored ? 1 : *ldb), *ldb, p == 0 ? *beta : T{1}, c + i,
           *ldc);
    }
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_xscgemm, mixed_gemm<cfloat>),
    NUQ_KERNEL(nuq_blas_xdzgemm, mixed_gemm<cdouble>),
};

}  // namespace
}  // namespace nuq
