// Products that the threads of a factorization's team form together.

#include "blas/kernels.hpp"
#include "blas/split.hpp"
#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

enum team_operation : index_t { set_up, pack_a, multiply, drop_a, release };

// The interface allows A to be packed once for all products with it. Our kernels gain nothing from that, so A is read where it
// stands, and no operation but the product itself has work to do. The handle only tells the caller that the set-up succeeded.
template <class T>
index_t gemm_team(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
                  const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc,
                  const index_t* operation, index_t* handle, const index_t*, const index_t*, const index_t*, const index_t*,
                  const index_t* rank, const index_t* size, nuq_barrier*, int, int) {
  if (*operation == set_up) __atomic_store_n(handle, 1, __ATOMIC_RELAXED);
  if (*operation == release) __atomic_store_n(handle, 0, __ATOMIC_RELAXED);
  if (*operation != multiply) return 0;
  const product<T> whole{*k, *alpha, {a, *lda, *transa}, {b, *ldb, *transb}, *beta, c, *ldc};
  // Shares of the longer side: the kernel copies the whole of the operand that isn't cut. For tall updates of few columns that
  // is up to a quarter faster than shares of columns.
  constexpr index_t granule = 16;
  const range share = split::rounded_up(std::max(*m, *n), *size, *rank, granule);
  if (*m >= *n)
    whole.rectangle(share.start, 0, share.length, *n);
  else
    whole.rectangle(0, share.start, *m, share.length);
  return 0;
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##gemm_internal_team, gemm_team<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
