// Triangular multiply with the triangle in packed storage.

#include "blas/kernels.hpp"
#include "blas/level3/triangular/problem.hpp"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/registry.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

constexpr index_t panel_columns = 128;

// Some columns of the triangle, where they would stand in a full matrix that begins with them.
template <class T>
void unpack(bool upper, index_t order, const T* packed, range columns, T* panel) {
  for (index_t j = columns.start; j < columns.end(); ++j, panel += order) {
    if (upper)
      std::copy_n(packed + j * (j + 1) / 2, j + 1, panel);
    else
      std::copy_n(packed + j * (2 * order - j + 1) / 2, order - j, panel + j);
  }
}

// Panel after panel, so that a large triangle needs no second one beside it.
template <class T>
void multiply_by_panels(triangular_problem<T, op_trmm> p, const T* packed, T* panel) {
  const bool upper = p.uplo == 'U';
  p.lda = p.order();  // a panel has all rows
  for_each_block({0, p.order()}, panel_columns, !p.runs_forward(), [&](range columns) {
    unpack(upper, p.order(), packed, columns, panel);
    const range beside = upper ? range{0, columns.start} : range{columns.end(), p.order() - columns.end()};
    const auto multiply_triangle = [&] { p.block_with(panel + columns.start, columns).run_kernel(); };
    // Either the lines beside were finished before these, which still have their old values, or it is the other way round.
    if (p.left() == (p.transa == 'N')) {
      p.update_with(panel + beside.start, beside, columns, xgemm);
      multiply_triangle();
    } else {
      multiply_triangle();
      p.update_with(panel + beside.start, columns, beside, xgemm);
    }
  });
}

// Vector by vector: slow, but without memory.
template <class T>
void multiply_packed(bool left, const char* uplo, const char* trans, const char* diag, index_t m, index_t n, T alpha,
                     const T* packed, T* b, index_t ldb) {
  const index_t unit = 1;
  scale_matrix(m, n, alpha, b, ldb);
  if (left)
    for (index_t j = 0; j < n; ++j) reference::tpmv(uplo, trans, diag, &m, packed, b + j * ldb, &unit);
  else
    for (index_t i = 0; i < m; ++i) reference::tpmv(uplo, same_letter(trans, 'N') ? "T" : "N", diag, &n, packed, b + i, &ldb);
}

template <class T>
void ptrmm(const char* side, const char* uplo, const char* trans, const char* diag, const index_t* m, const index_t* n,
           const T* alpha, const T* packed, T* b, const index_t* ldb, int, int, int, int) {
  if (*m < 1 || *n < 1) return;
  if (*alpha == T{}) return scale_matrix(*m, *n, T{}, b, *ldb);
  const auto p = make_triangular_problem<op_trmm, T>(side, uplo, trans, diag, m, n, alpha, nullptr, ldb, b, ldb);
  const work_array<T> panel = make_work<T>(p.order() * std::min(p.order(), panel_columns));
  if (!panel) return multiply_packed(p.left(), uplo, trans, diag, *m, *n, *alpha, packed, b, *ldb);
  multiply_by_panels(p, packed, panel.get());
}

const kernel_rows rows = {
    NUQ_KERNEL(nuq_blas_xsptrmm, ptrmm<float>),
    NUQ_KERNEL(nuq_blas_xdptrmm, ptrmm<double>),
};

}  // namespace
}  // namespace nuq
