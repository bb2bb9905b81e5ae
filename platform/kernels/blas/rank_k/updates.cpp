// Updates of one triangle of C with products of matrices, on the calling thread: like the products with symmetric matrices,
// they are made of ordinary products where these are faster than the BLAS underneath.

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// C := alpha * op(A) * op(B)' + beta * C, with op(X) = X or its transpose.
template <class T, bool hermitian>
product<T> update_of(const char* trans, index_t k, T alpha, const T* a, index_t lda, const T* b, index_t ldb, T beta, T* c,
                     index_t ldc) {
  const char other = hermitian ? 'C' : 'T';
  const bool as_stored = same_letter(trans, 'N');
  return {k, alpha, {a, lda, as_stored ? 'N' : other}, {b, ldb, as_stored ? other : 'N'}, beta, c, ldc, hermitian};
}

// A Hermitian update takes real alpha and beta, as a complex factor would make the diagonal
// complex; a symmetric one takes them in T.
template <class T, bool hermitian, class Real = std::conditional_t<hermitian, real_of<T>, T>>
void rank_k(const char* uplo, const char* trans, const index_t* n, const index_t* k, const Real* alpha, const T* a,
            const index_t* lda, const Real* beta, T* c, const index_t* ldc, int, int) {
  const auto update = update_of<T, hermitian>(trans, *k, *alpha, a, *lda, a, *lda, *beta, c, *ldc);
  // A triangle needs about half of n * n * k multiplications. With n = k = 80 that is 256,000,
  // below the limit of 262,144, while n = k = 100 gives 500,000. An alpha of zero leaves just the
  // scaling of C, which goes to the BLAS underneath.
  if (*alpha != Real{} && (pays_as_products(*n * *n * *k / 2) || update.is_by_columns(*n))) {
    return update.triangle_at(triangle_of(uplo), 0, 0, *n);
  }
  if constexpr (hermitian)
    reference::herk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
  else
    reference::syrk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
}

// Of a tiny real C: the second product is the first one's transpose.
template <class T>
void add_twice(const product<T>& update, triangle part, index_t n) {
  // Columns lie n apart, not tiny_order, so the array suffices for any n up to tiny_order; the
  // caller has to check that.
  T sums[tiny_order * tiny_order];
  const auto& [k, alpha, a, b, beta, c, ldc, real_diagonal] = update;
  gemm(a.trans, b.trans, n, n, k, alpha, a.base, a.ld, b.base, b.ld, T{}, sums, n);
  for (index_t j = 0; j < n; ++j) {
    const index_t first = part == triangle::lower ? j : 0, end = part == triangle::lower ? n : j + 1;
    // The sum is made in place. Entries are written in the wanted triangle and their mirror images
    // read from the other one, which stays as gemm left it. On the diagonal both are the same
    // element, which is doubled as it should be.
    for (index_t i = first; i < end; ++i) sums[i + j * n] += sums[j + i * n];
    add_to_column<T>(sums + j * n, first, end, beta, c + j * ldc, nullptr);
  }
}

// Tries three ways in turn: one tiny product added to its own transpose, two triangular updates
// with A and B exchanged, and the BLAS underneath.
template <class T, bool hermitian, class Real = std::conditional_t<hermitian, real_of<T>, T>>
void rank_2k(const char* uplo, const char* trans, const index_t* n, const index_t* k, const T* alpha, const T* a,
             const index_t* lda, const T* b, const index_t* ldb, const Real* beta, T* c, const index_t* ldc, int, int) {
  const auto update = update_of<T, hermitian>(trans, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);
  if constexpr (!is_complex<T>) {
    const bool as_stored = update.a.trans == 'N';
    const index_t rows = as_stored ? *n : *k, columns = as_stored ? *k : *n;
    // The tiny path must not run with a leading dimension that is too small, or the call would go
    // on without an error report.
    const bool is_sound = *lda >= rows && *ldb >= rows && *ldc >= *n;  // the BLAS underneath reports what isn't
    const bool is_tiny = is_sound && *k > 0 && std::max(*n, *k) <= tiny_order;
    if (*alpha != T{} && is_tiny && !reaches_next_page(a, rows, columns, *lda) && !reaches_next_page(b, rows, columns, *ldb))
      return add_twice(update, triangle_of(uplo), *n);
  }
  // Not halved as in rank_k, since two triangles are computed: n = k = 64 is exactly at the limit
  // and doesn't pass this test, n = k = 65 does.
  if (*alpha != T{} && (pays_as_products(*n * *n * *k) || update.is_by_columns(*n))) {
    const triangle part = triangle_of(uplo);
    T second = *alpha;
    if constexpr (hermitian) second = std::conj(second);
    update.triangle_at(part, 0, 0, *n);
    // C was scaled by beta in the first update, so this one has to use 1; beta again would scale
    // the old C by its square. Clearing the diagonal's imaginary parts in each update loses
    // nothing, because they cancel: for elements i and 1 + i the products are 1 + i and 1 - i.
    return update_of<T, hermitian>(trans, *k, second, b, *ldb, a, *lda, T{1}, c, *ldc).triangle_at(part, 0, 0, *n);
  }
  if constexpr (hermitian)
    reference::her2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  else
    reference::syr2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_x##name##syrk, rank_k<T, false>), NUQ_KERNEL(nuq_blas_x##name##syr2k, rank_2k<T, false>),
const kernel_rows symmetric = {NUQ_SDCZ(, , )};
#undef K

#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_x##name##herk, rank_k<T, true>), NUQ_KERNEL(nuq_blas_x##name##her2k, rank_2k<T, true>),
const kernel_rows hermitian = {NUQ_CZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
