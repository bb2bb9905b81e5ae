/*
 * Adds the product of a symmetric or similar matrix, stored as one triangle in CSR, and a dense B
 * to C, both laid out by rows. Work is cut into blocks of rows, then into groups of columns of
 * falling width, down to multiply_row, which uses an entry beside the diagonal twice: for its own
 * row and, mirrored, for the row of its column. Calls therefore write to rows of C outside their
 * range, and simultaneous ones need separate columns.
 */
#include "platform/kernels/sparse/symmetric_by_rows.hpp"

#include "platform/kernels/sparse/side_by_side.hpp"
#include "platform/kernels/sparse/triangle_row.hpp"

// A sum waits for each of its terms, and a fused operation takes longer than an addition.
#pragma clang fp contract(off)

namespace nuq::sparse {
namespace {

// Whatever the width, a column's sum gets the same terms in the same order and is rounded alike: results don't depend on how
// the columns are shared out.
template <int width, bool upper, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_row(const triangle_row<T, I>& a, const symmetric_kind<T>& kind, bool adds_one, const T* b,
                                       index_t ldb, T* c, index_t ldc) {
  using columns = side_by_side<T, width>;
  using numbers = typename columns::numbers;
  const auto* const values = reinterpret_cast<const real_of<T>(*)[sizeof(T) / sizeof(real_of<T>)]>(a.values);
  const numbers own = columns::at(b + a.row * ldb);
  numbers factor = own, turned_factor{}, sums{}, turned{};
  // The mirrored factor is the same for the whole row, so it is applied to B's row once, before
  // the loop.
  columns::multiply(factor, kind.mirrored);
  if constexpr (is_complex<T>) columns::add_turned(turned_factor, factor, kind.mirrored_sign);
  const auto* diagonal = a.has_diagonal ? reinterpret_cast<const real_of<T>*>(a.diagonal) : nullptr;
#pragma clang loop unroll(disable)
  for (index_t p = 0; p < a.count; ++p) {
    const I column = a.columns[p];
    // In the upper case, row 4 skips column 2, adds column 4 to its own sum only, since mirroring
    // would count the diagonal twice, and uses column 6 both ways.
    if (upper ? column <= a.row : column >= a.row) [[unlikely]] {
      if (column == a.row && kind.has_diagonal) {
        sums += values[p][0] * own;
        if constexpr (is_complex<T>) columns::add_turned(sums, own, values[p][1] * kind.diagonal_sign);
      }
      continue;
    }
    const numbers& from = columns::at(b + column * ldb);
    numbers& to = columns::at(c + column * ldc);
    sums += values[p][0] * from;
    if constexpr (is_complex<T>) {
      turned += values[p][1] * from;
      to += values[p][0] * factor + values[p][1] * turned_factor;
    } else {
      to += values[p][0] * factor;
    }
  }
  // Products with imaginary parts were gathered apart, so they are turned once per row and not
  // once per entry.
  if constexpr (is_complex<T>) columns::add_turned(sums, turned, kind.direct_sign);
  if (diagonal && kind.has_diagonal) {
    sums += diagonal[0] * own;
    if constexpr (is_complex<T>) columns::add_turned(sums, own, diagonal[1] * kind.diagonal_sign);
  }
  // The implied one on the diagonal has to come before the scaling below, which applies to it too.
  if (adds_one) sums += own;
  columns::multiply(sums, kind.direct);
  // Mirrored terms of other rows may be here already, so the sum is added and not stored.
  columns::at(c + a.row * ldc) += sums;
}

template <int width, bool upper, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_columns(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, index_t columns,
                                           const T* b, index_t ldb, T* c, index_t ldc) {
  // With T = double, 21 columns are done as 16, 4 and 1. At width 1 this loop leaves nothing over,
  // which ends the recursion.
  for (; columns >= width; columns -= width, b += width, c += width)
    for (index_t i = rows.start; i < rows.start + rows.length; ++i)
      multiply_row<width, upper>(triangle_row_of<upper>(a, i), kind, i < kind.ones, b, ldb, c, ldc);
  if constexpr (width > 1)
    if (columns > 0) multiply_columns<width / 2, upper>(a, kind, rows, columns, b, ldb, c, ldc);
}

template <bool upper, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_rows(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, index_t columns,
                                        const T* b, index_t ldb, T* c, index_t ldc) {
  constexpr int widest = 128 / sizeof(T);
  // Few columns take 64 rows at a time, so 100 rows go as 64 and 36; with more columns each row
  // passes through all column groups before the next. Any one column still meets the rows in
  // ascending order.
  const index_t at_once = columns <= widest ? 64 : 1, end = rows.start + rows.length;
  for (index_t i = rows.start; i < end; i += at_once)
    multiply_columns<widest, upper>(a, kind, range{i, i + at_once < end ? at_once : end - i}, columns, b, ldb, c, ldc);
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_SYMMETRIC_BY_ROWS(T, I)                                                                                       \
  void multiply_some(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, index_t columns, const T* b,     \
                     index_t ldb, T* c, index_t ldc);                                                                     \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void multiply_some(                                               \
      const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, index_t columns, const T* b, index_t ldb, T* c, \
      index_t ldc) {                                                                                                      \
    kind.upper ? multiply_rows<true>(a, kind, rows, columns, b, ldb, c, ldc)                                              \
               : multiply_rows<false>(a, kind, rows, columns, b, ldb, c, ldc);                                            \
  }                                                                                                                       \
  void multiply_symmetric_by_rows(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, range columns,      \
                                  const T* b, index_t ldb, T* c, index_t ldc) {                                           \
    multiply_some(a, kind, rows, columns.length, b + columns.start - a.base * ldb, ldb, c + columns.start - a.base * ldc, \
                  ldc);                                                                                                   \
  }
// Shifting B and C back by a.base rows lets stored row and column numbers serve as indices
// unchanged: with base 1, row 1 falls on the first row.
NUQ_FOR_EACH_ROW_TYPE(NUQ_SYMMETRIC_BY_ROWS)

}  // namespace nuq::sparse
