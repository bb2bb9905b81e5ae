// Products shared by the threads of a factorization.

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Declines: the factorizations then split the columns of their products themselves.
template <class T>
index_t gemm_team(const char*, const char*, const index_t*, const index_t*, const index_t*, const T*, const T*, const index_t*,
                  const T*, const index_t*, const T*, T*, const index_t*, const index_t* operation, index_t*, const index_t*,
                  const index_t*, const index_t*, const index_t*, const index_t*, const index_t*, nuq_barrier*, int, int) {
  constexpr index_t release = 4;
  return *operation == release ? 0 : 1;
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##gemm_internal_team, gemm_team<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
