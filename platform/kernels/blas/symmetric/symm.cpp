// Products with a symmetric or Hermitian matrix on the calling thread. The BLAS underneath has them, but where it knows no
// registers of 512 bits, ordinary products of ours are twice as fast.

#include "blas/kernels/stubs.hpp"
#include "blas/split.hpp"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/registry.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// A view of a matrix of which one triangle is stored. Its copies are full matrices with `order` as
// the distance between columns, so that ordinary products can read them.
template <class T>
struct symmetric_matrix {
  triangle stored;
  bool hermitian;
  index_t order;
  const T* a;
  index_t ld;

  // All of it, where it is real.
  void copy_all(T* target) const {
    // Walks the stored triangle and writes each element to its place and to the mirrored one.
    // Nothing is conjugated.
    for (index_t j = 0; j < order; ++j)
      for (index_t i = stored == triangle::lower ? j : 0; i < (stored == triangle::lower ? order : j + 1); ++i) {
        target[i + j * order] = target[j + i * order] = a[i + j * ld];
      }
  }

  // Some columns in full: what isn't stored is the transpose of what is.
  void copy_columns(range columns, T* target) const {
    // The columns are put together from three parts: rows above the diagonal block, rows below it,
    // and the block itself. In a lower triangle of order 5, columns 2 and 3 get rows 0 and 1 by
    // transposing what starts at a + 2, and row 4 directly from a + 4 + 2 * ld.
    const index_t start = columns.start, width = columns.length, rest = order - columns.end();
    const char mirrored = hermitian ? 'C' : 'T', above = stored == triangle::upper ? 'N' : mirrored;
    const char below = stored == triangle::lower ? 'N' : mirrored;
    copy_matrix(above, start, width, T{1}, a + start * (above == 'N' ? ld : 1), ld, target, order);
    copy_matrix(below, rest, width, T{1}, a + columns.end() * (below == 'N' ? 1 : ld) + start * (below == 'N' ? ld : 1), ld,
                target + columns.end(), order);
    // The diagonal block mixes stored and mirrored elements, so it is filled one element at a
    // time. `target` moves on by a column each time.
    for (index_t j = start; j < columns.end(); ++j, target += order)
      for (index_t i = start; i < columns.end(); ++i) target[i] = element(i, j);
  }

 private:
  T element(index_t i, index_t j) const {
    const bool is_stored = stored == triangle::lower ? i >= j : i <= j;
    const T value = is_stored ? a[i + j * ld] : a[j + i * ld];
    if constexpr (is_complex<T>) {
      // The imaginary part stored on the diagonal is ignored and taken as zero; mirrored elements
      // are conjugated.
      if (hermitian) return i == j ? T(value.real()) : is_stored ? value : std::conj(value);
    }
    return value;
  }
};

template <class T, bool hermitian>
void multiply_symmetric(const char* side, const char* uplo, const index_t* m, const index_t* n, const T* alpha, const T* a,
                        const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc, int, int) {
  const bool left = same_letter(side, 'L');
  const symmetric_matrix<T> factor{triangle_of(uplo), hermitian, left ? *m : *n, a, *lda};
  if constexpr (!is_complex<T>) {
    const bool is_sound = *lda >= factor.order && *ldb >= *m && *ldc >= *m;  // the BLAS underneath reports what isn't
    const bool is_tiny = is_sound && std::max(*m, *n) <= tiny_order;
    if (*alpha != T{} && is_tiny && !reaches_next_page(b, *m, *n, *ldb) && !reaches_next_page(c, *m, *n, *ldc)) {
      // Large enough, since the order is m or n and neither exceeds tiny_order here.
      T all[tiny_order * tiny_order];
      factor.copy_all(all);
      if (left) return gemm('N', 'N', *m, *n, *m, *alpha, all, *m, b, *ldb, *beta, c, *ldc);
      return gemm('N', 'N', *m, *n, *n, *alpha, b, *ldb, all, *n, *beta, c, *ldc);
    }
  }
  constexpr index_t depth = strip_depth;
  work_array<T> columns;
  // Stays empty when alpha is zero, when the product is too small to pay, or when there is no
  // memory. In all these cases the BLAS underneath does the work, and C hasn't been changed yet.
  if (*alpha != T{} && pays_as_products(*m * *n * factor.order)) columns = make_work<T>(factor.order * depth, 4096);
  if (!columns) {
    if constexpr (hermitian)
      return reference::hemm(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
    else
      return reference::symm(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
  }
  // One product for each block of columns of the symmetric matrix. An order of 1000 gives blocks
  // of 384, 384 and 232, all copied into the same memory in turn.
  for (index_t l = 0; l < factor.order; l += depth) {
    const range lines{l, std::min(depth, factor.order - l)};
    factor.copy_columns(lines, columns.get());
    // Beta belongs to the first block only; the others add to its result.
    const T scale = l == 0 ? *beta : T{1};
    // On the left, the copied columns meet the matching rows of B. On the right, rows of the
    // symmetric matrix are needed; these are its columns transposed, and conjugated if it is
    // Hermitian.
    if (left)
      gemm('N', 'N', *m, *n, lines.length, *alpha, columns.get(), *m, b + l, *ldb, scale, c, *ldc);
    else
      gemm('N', hermitian ? 'C' : 'T', *m, *n, lines.length, *alpha, b + l * *ldb, *ldb, columns.get(), *n, scale, c, *ldc);
  }
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##symm, multiply_symmetric<T, false>),
const kernel_rows symmetric = {NUQ_SDCZ(, , )};
#undef K

// Complex types only: for real ones a Hermitian matrix is just a symmetric one.
#define K(name, T, family) NUQ_KERNEL(nuq_blas_x##name##hemm, multiply_symmetric<T, true>),
const kernel_rows hermitian = {NUQ_CZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
