/*
 * Computes c := alpha * A * b + beta * c for a sparse A by rows and dense b and c by columns. Four
 * columns are taken together through all rows, then two, so that an entry of A is loaded once for
 * several columns. Each row is summed completely before alpha, beta and c come in. Real and
 * complex elements have a `multiply_row` each, chosen by overload: the real one keeps separate
 * sums, the complex one gathers the columns into one vector.
 */
#include "platform/kernels/sparse/in_registers/general_by_columns.hpp"

#include "platform/kernels/sparse/in_registers/side_by_side.hpp"

// A sum waits for each of its terms, and a fused operation takes longer than an addition.
#pragma clang fp contract(off)

namespace nuq::sparse {
namespace {

// Real numbers are faster one by one than brought together in a register.
template <int width, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_row(const csr_rows<T, I>& a, index_t i, const factors<T>& by, const T* b, index_t ldb, T* c,
                                       index_t ldc) {
  a.fetch_row_ahead(i);
  // One sum for each column. They stay zero for a row without entries, which still gets its beta.
  T sums[width] = {};
  const index_t end = a.ends[i] - a.origin;
#pragma clang loop unroll(disable)
  // No base is subtracted from the column here, since b has already been moved back by it.
  for (index_t p = a.starts[i] - a.origin; p < end; ++p)
    for (int w = 0; w < width; ++w) sums[w] += a.values[p] * b[a.columns[p] + w * ldb];
  for (int w = 0; w < width; ++w) {
    T& to = c[i + w * ldc];
    // For beta zero the old element is left out, not multiplied: 0 times NaN would be NaN.
    to = by.beta_is_zero ? by.alpha * sums[w] : (by.beta_is_one ? to : by.beta * to) + by.alpha * sums[w];
  }
}

// More specialized than the overload above, so complex matrices come here.
template <int width, class R, class I>
NUQ_INLINE_IN_CLONES void multiply_row(const csr_rows<std::complex<R>, I>& a, index_t i, const factors<std::complex<R>>& by,
                                       const std::complex<R>* b, index_t ldb, std::complex<R>* c, index_t ldc) {
  using columns = side_by_side<std::complex<R>, width>;
  a.fetch_row_ahead(i);
  typename columns::numbers sums{}, turned{}, from;
  const index_t end = a.ends[i] - a.origin;
#pragma clang loop unroll(disable)
  // Two real products for each entry: with 2+3i and 4+5i, sums gets 8, 10 and turned gets 12, 15.
  // Joined after the loop they make 8-15 and 10+12, so -7+22i.
  for (index_t p = a.starts[i] - a.origin; p < end; ++p) {
    const R* const value = reinterpret_cast<const R*>(a.values + p);
    columns::gather(from, b + a.columns[p], ldb);
    sums += value[0] * from;
    turned += value[1] * from;
  }
  columns::add_turned(sums, turned, 1);
  // Alpha must come before the old c is added, or it would multiply that too.
  columns::multiply(sums, by.alpha);
  // The vector that held elements of b now takes those of c. With beta zero it holds none of c,
  // which `by` tells `add_old`.
  if (!by.beta_is_zero) columns::gather(from, c + i, ldc);
  columns::add_old(sums, by, from);
  columns::scatter(sums, c + i, ldc);
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_GENERAL_BY_COLUMNS(T, I)                                                                                      \
  void multiply_pairs(const csr_rows<T, I>& a, range rows, index_t columns, factors<T> by, const T* b, index_t ldb, T* c, \
                      index_t ldc);                                                                                       \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void multiply_pairs(                                              \
      const csr_rows<T, I>& a, range rows, index_t columns, factors<T> by, const T* b, index_t ldb, T* c, index_t ldc) {  \
    const index_t end = rows.start + rows.length;                                                                         \
    for (; columns >= 4; columns -= 4, b += 4 * ldb, c += 4 * ldc)                                                        \
      for (index_t i = rows.start; i < end; ++i) multiply_row<4>(a, i, by, b, ldb, c, ldc);                               \
    for (index_t i = rows.start; columns > 0 && i < end; ++i) multiply_row<2>(a, i, by, b, ldb, c, ldc);                  \
  }                                                                                                                       \
  void multiply_general_by_columns(const csr_rows<T, I>& a, range rows, range columns, T alpha, const T* b, index_t ldb,  \
                                   T beta, T* c, index_t ldc) {                                                           \
    multiply_pairs(a, rows, columns.length, factors<T>{alpha, beta}, b + columns.start * ldb - a.base, ldb,               \
                   c + columns.start * ldc, ldc);                                                                         \
  }
// The number of columns must be even, as a single pass of two follows the fours: 6 go as 4 and 2,
// but 7 would leave out the last and 5 would touch a sixth. Moving b back by the base lets column
// 1 of a matrix that counts from 1 meet the first element.
NUQ_FOR_EACH_ROW_TYPE(NUQ_GENERAL_BY_COLUMNS)

}  // namespace nuq::sparse
