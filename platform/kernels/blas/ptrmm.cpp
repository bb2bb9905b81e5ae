// Triangular multiply with the triangle in packed storage.

#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// Packed columns follow each other without gaps, so packed moves on by the length of each. With
// order 3, an upper triangle has lengths 1, 2, 3 copied to offsets 0, 3, 6, and a lower one 3, 2,
// 1 to offsets 0, 4, 8. The other half of full stays unset, which trmm permits: it reads just the
// triangle that uplo names.
template <class T>
void unpack(bool upper, index_t order, const T* packed, T* full) {
  for (index_t j = 0; j < order; ++j) {
    const index_t first = upper ? 0 : j, length = upper ? j + 1 : order - j;
    std::copy_n(packed, length, full + first + j * order);
    packed += length;
  }
}

// Vector by vector: slow, but without memory.
template <class T>
void multiply_packed(bool left, const char* uplo, const char* trans, const char* diag, index_t m, index_t n, T alpha,
                     const T* packed, T* b, index_t ldb) {
  const index_t unit = 1;
  // tpmv takes no alpha, so B is scaled beforehand.
  scale_matrix(m, n, alpha, b, ldb);
  // From the right, row i of B is the vector, with step ldb. The row times op(A) is the transpose
  // of op(A)' times that row as a column, hence the flipped trans.
  if (left)
    for (index_t j = 0; j < n; ++j) reference::tpmv(uplo, trans, diag, &m, packed, b + j * ldb, &unit);
  else
    for (index_t i = 0; i < m; ++i) reference::tpmv(uplo, same_letter(trans, 'N') ? "T" : "N", diag, &n, packed, b + i, &ldb);
}

template <class T>
void ptrmm(const char* side, const char* uplo, const char* trans, const char* diag, const index_t* m, const index_t* n,
           const T* alpha, const T* packed, T* b, const index_t* ldb, int, int, int, int) {
  if (*m < 1 || *n < 1) return;
  const bool left = same_letter(side, 'L');
  const index_t order = left ? *m : *n;
  const work_array<T> full = make_work<T>(order * order);
  if (!full) return multiply_packed(left, uplo, trans, diag, *m, *n, *alpha, packed, b, *ldb);
  unpack(same_letter(uplo, 'U'), order, packed, full.get());
  reference::trmm(side, uplo, trans, diag, m, n, alpha, full.get(), &order, b, ldb);
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_xsptrmm, ptrmm<float>),
    NUQ_KERNEL(nuq_blas_xdptrmm, ptrmm<double>),
};

}  // namespace
}  // namespace nuq
