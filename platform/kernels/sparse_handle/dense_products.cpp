// Products of general matrices with dense ones.

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/in_registers/general_by_rows.hpp"
#include "platform/kernels/sparse/products.hpp"
#include "sparse_handle/kernels/stubs.hpp"

namespace nuq {
namespace {

// Multiplies the rows from `first` up to, but without, `last` of a sparse matrix in CSR or BSR by
// n columns of a dense B, and passes alpha, beta and C on to the shared kernels. Each entry point
// wraps its raw arrays in a view of rows and leaves the arithmetic to those kernels. For CSR the
// dense layout is a template argument; for BSR `by_columns` picks it at run time.
template <bool by_rows, class Rows, class T>
void multiply(const Rows& a, range rows, index_t n, T alpha, const T* b, index_t ldb, T beta, T* c, index_t ldc) {
  const sparse::operands<T> o{sparse::usage_of(form{}), 0, alpha, b, ldb, beta, c, ldc};
  sparse::multiply<sparse::runs::general, by_rows>(a, o, rows, {0, n});
}

// By columns B is moved back by the base: a stored column leads to its row.
template <class T, class I, bool by_rows>
int csr_mm(I first, I last, I n, const T* values, const I* columns, const I* starts, const I* ends, const T* b, I ldb, T* c,
           I ldc, I base, T alpha, T beta) {
  const sparse::csr_rows<T, I> rows{values, columns, starts, ends, base, base};
  if constexpr (by_rows)
    sparse::multiply_general_by_rows(rows, {first, last - first}, {0, n}, alpha, b, ldb, beta, c, ldc);
  else
    multiply<false>(rows, {first, last - first}, n, alpha, b + base, ldb, beta, c, ldc);
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int bsr_mm(I first, I last, I, I n, I block_size, I block_layout, const I* starts, const I* columns, const T* values,
           I by_columns, const T* b, I ldb, T* c, I ldc, I base, T alpha, T beta) {
  // One array gives both ends of a block row, so `starts` needs an element after the last row.
  const sparse::bsr_rows<T, I> rows{values, columns, starts, starts + 1, block_size, block_layout == 0, base, base};
  const index_t order = block_size;
  // The kernels count rows of elements, not of blocks: block rows 2 to 5 of order 3 become 9 rows
  // from row 6 on.
  const range elements{first * order, (last - first) * order};
  if (by_columns)
    multiply<false>(rows, elements, n, alpha, b, ldb, beta, c, ldc);
  else
    multiply<true>(rows, elements, n, alpha, b, ldb, beta, c, ldc);
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_DENSE_PRODUCTS(p, T, w, I)                                         \
  NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_mm_c_ker_##w, csr_mm<T, I, true>),      \
      NUQ_KERNEL(nuq_sparse_##p##_csr_ng_n_mm_f_ker_##w, csr_mm<T, I, false>), \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_ng_n_mm_rows_##w, bsr_mm<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_DENSE_PRODUCTS)};

}  // namespace
}  // namespace nuq
