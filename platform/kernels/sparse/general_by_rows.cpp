/*
 * Computes c := alpha * A * b + beta * c for a sparse A by rows and dense b and c by rows, one row
 * of c at a time. The columns of a row are taken in blocks of at most 128 bytes, and the sums of a
 * block stay in vector variables while the row's entries pass. Long rows are cut into pieces
 * first; a later piece adds to what earlier ones left in c, so the pieces of a row must run in
 * order.
 */
#include "platform/kernels/sparse/general_by_rows.hpp"

#include "platform/kernels/blas/processor_clones.hpp"
#include "platform/kernels/sparse/meant.hpp"

namespace nuq::sparse {
namespace {

// Whatever the width, a column's sum gets the same terms in the same order and is rounded alike: results don't depend on how
// the columns are shared out.
template <int width, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_row(const csr_rows<T, I>& a, index_t i, T alpha, const T* b, index_t ldb, T beta, T* c) {
  using R = real_of<T>;
  // Elements of b and c are aligned only as their real parts are. With the vector type's natural
  // alignment the compiler could choose loads that fault.
  typedef R numbers __attribute__((vector_size(width * sizeof(T)), aligned(sizeof(R)), may_alias));
  numbers by_real{}, by_imaginary{};
  // Starts and ends count from origin: where that is 1, a row with start 4 and end 6 has places 3
  // and 4 of values. A row without entries leaves the sums zero.
  const index_t end = a.ends[i] - a.origin;
  for (index_t p = a.starts[i] - a.origin; p < end; ++p) {
    const numbers& from = *reinterpret_cast<const numbers*>(b + (a.columns[p] - a.base) * ldb);
    const R* const value = reinterpret_cast<const R*>(a.values + p);
    by_real += value[0] * from;
    if constexpr (is_complex<T>) by_imaginary += value[1] * from;
  }
  // Entry 1+2i and element 3+4i leave 3, 4 in by_real and 6, 8 in by_imaginary: the sum is 3-8 and
  // 4+6, so -5+10i.
  if constexpr (is_complex<T>) {
    for (int j = 0; j < width; ++j) {
      const T sum{by_real[2 * j] - by_imaginary[2 * j + 1], by_real[2 * j + 1] + by_imaginary[2 * j]};
      update(c[j], beta, times(alpha, sum));
    }
  } else {
    numbers& to = *reinterpret_cast<numbers*>(c);
    const numbers sums = alpha * by_real;
    // With beta zero the old c doesn't count, so a NaN there can't reach the result.
    to = beta == 0 ? sums : (beta == 1 ? to : beta * to) + sums;
  }
}

// Below each width fewer columns than that remain, so halving it down to 1 reaches them all: 23
// columns from width 16 go as 16, 4, 2 and 1.
template <int width, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_columns(const csr_rows<T, I>& a, index_t i, index_t columns, T alpha, const T* b,
                                           index_t ldb, T beta, T* c) {
  for (; columns >= width; columns -= width, b += width, c += width) multiply_row<width>(a, i, alpha, b, ldb, beta, c);
  if constexpr (width > 1)
    if (columns > 0) multiply_columns<width / 2>(a, i, columns, alpha, b, ldb, beta, c);
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_GENERAL_BY_ROWS(T, I)                                                                                             \
  void multiply_uncut(const csr_rows<T, I>& a, range rows, range columns, T alpha, const T* b, index_t ldb, T beta, T* c,     \
                      index_t ldc);                                                                                           \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void multiply_uncut(                                                  \
      const csr_rows<T, I>& a, range rows, range columns, T alpha, const T* b, index_t ldb, T beta, T* c, index_t ldc) {      \
    constexpr int widest = 128 / sizeof(T);                                                                                   \
    for (index_t i = rows.start; i < rows.end(); ++i)                                                                         \
      multiply_columns<widest>(a, i, columns.length, alpha, b + columns.start, ldb, beta, c + columns.start + i * ldc);       \
  }                                                                                                                           \
  void multiply_general_by_rows(const csr_rows<T, I>& a, range rows, range columns, T alpha, const T* b, index_t ldb, T beta, \
                                T* c, index_t ldc) {                                                                          \
    cut_long_lines(a.lines(rows), [&](const some_lines<I>& some) {                                                            \
      multiply_uncut(a.with(some), some.lines, columns, alpha, b, ldb, some.begins ? beta : T{1}, c, ldc);                    \
    });                                                                                                                       \
  }
// Only the piece that begins a row gets the caller's beta. If a second piece got it too, beta = 0
// would wipe out the first one's sums.
NUQ_FOR_EACH_ROW_TYPE(NUQ_GENERAL_BY_ROWS)

}  // namespace nuq::sparse
