#pragma once

#include "sparse_blas/operands.hpp"
#include "sparse_blas/routing/routes.hpp"

// Solves with CSR, CSC, COO and DIA matrices: the right-hand sides go into the output, where the target turns them into the
// solution. A matrix that isn't triangular counts as its diagonal.
namespace nuq::sparse_routing {

using namespace sparse_operands;

// What the right-hand sides are multiplied by here. Some kernels of diagonal matrices do it themselves.
template <class Storage, class T>
T factor_before(const description& d, T alpha) {
  return Storage::diagonal_solves_scale && d.kind == 'd' && !d.unit ? T{1} : alpha;
}

template <class Storage, class T, class I>
void sv(const Storage& a, const char* operation, const I* m, const T* alpha, const char* descriptor, const T* x, T* y) {
  const description d = described_solve(descriptor, 't', Storage::always_from_one ? 1 : base_of(descriptor));
  copy({1, *m}, factor_before<Storage>(d, *alpha), x, 0, y, 0);
  if (d.kind == 'd' && d.unit) return;
  a.solve(target_of<T>(a.table, d, operation_of<T>(operation), a.flipped), m, alpha, y);
}

template <class Storage, class T, class I>
void sm(const Storage& a, const char* operation, const I* m, const I* n, const T* alpha, const char* descriptor, const T* b,
        const I* ldb, T* c, const I* ldc) {
  const description d = described_solve(descriptor, 't', Storage::always_from_one ? 1 : base_of(descriptor));
  copy(lines_of(*m, *n, d.base == 0), factor_before<Storage>(d, *alpha), b, *ldb, c, *ldc);
  if (d.kind == 'd' && d.unit) return;
  a.solve(target_of<T>(a.table, d, operation_of<T>(operation), a.flipped), m, n, alpha, c, ldc);
}

}  // namespace nuq::sparse_routing
