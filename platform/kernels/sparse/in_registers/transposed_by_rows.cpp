/*
 * Adds alpha times the transposed or conjugate transposed rows of a sparse matrix, times b, to c.
 * Control goes from the entry point, which moves b and c to the first wanted column, through the
 * processor's clone to a walk over rows and groups of columns. Each row scales its own line of b
 * once, then adds multiples of it to the lines of c that its entries name. Rows can write to any
 * line of c, so two calls that run at once must not share c.
 */
#include "platform/kernels/sparse/in_registers/transposed_by_rows.hpp"

#include "platform/kernels/sparse/in_registers/row_walk.hpp"

// Rounded as the products of other storages are.
#pragma clang fp contract(off)

namespace nuq::sparse {
namespace {

// A complex entry needs no shuffling in the loop: its real part multiplies factor, its imaginary
// part the factor turned by a right angle. For the entry 2+3i, factor 1+i and sign 1, turned is
// -1+i, and 2(1+i) + 3(-1+i) = -1+5i, the full product.
template <int width, class T, class I>
NUQ_INLINE_IN_CLONES void add_row(const csr_rows<T, I>& a, index_t i, T alpha, real_of<T> sign, const T* b, T* c, index_t ldc) {
  using columns = side_by_side<T, width>;
  using numbers = typename columns::numbers;
  numbers factor = columns::at(b), turned{};
  columns::multiply(factor, alpha);
  if constexpr (is_complex<T>) columns::add_turned(turned, factor, sign);
  const index_t end = a.ends[i] - a.origin;
#pragma clang loop unroll(disable)
  [[clang::code_align(code_line<T>)]] for (index_t p = a.starts[i] - a.origin; p < end; ++p) {
    // Looked up anew for each entry, so repeated columns add up and unsorted ones do no harm.
    numbers& to = columns::at(c + a.columns[p] * ldc);
    const real_of<T>* const value = reinterpret_cast<const real_of<T>*>(a.values + p);
    if constexpr (is_complex<T>)
      to += value[0] * factor + value[1] * turned;
    else
      to += value[0] * factor;
  }
}

// The matrix is a copy, which no store to c can change: it stays in registers.
template <class T, class I>
NUQ_INLINE_IN_CLONES void add_rows(csr_rows<T, I> a, range rows, index_t columns, T alpha, real_of<T> sign, const T* b,
                                   index_t ldb, T* c, index_t ldc) {
  // A vector's places are known without a product for each, in time for what the next rows add to them.
  if (columns == 1 && ldc == 1) {
    // Only c has to be dense here: b still steps by ldb.
    for (index_t i = rows.start; i < rows.start + rows.length; ++i) add_row<1>(a, i, alpha, sign, b + i * ldb, c, 1);
    return;
  }
  pass_rows<256 / sizeof(T)>(rows, columns, [&]<int width>(index_t i, index_t j) __attribute__((always_inline)) {
    add_row<width>(a, i, alpha, sign, b + i * ldb + j, c + j, ldc);
  });
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_TRANSPOSED_BY_ROWS(T, I)                                                                                           \
  void add_transposed(const csr_rows<T, I>& a, range rows, index_t columns, T alpha, real_of<T> sign, const T* b, index_t ldb, \
                      T* c, index_t ldc);                                                                                      \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void add_transposed(const csr_rows<T, I>& a, range rows,               \
                                                                            index_t columns, T alpha, real_of<T> sign,         \
                                                                            const T* b, index_t ldb, T* c, index_t ldc) {      \
    add_rows(a, rows, columns, alpha, sign, b, ldb, c, ldc);                                                                   \
  }                                                                                                                            \
  void multiply_transposed_by_rows(const csr_rows<T, I>& a, range rows, range columns, T alpha, real_of<T> sign, const T* b,   \
                                   index_t ldb, T* c, index_t ldc) {                                                           \
    add_transposed(a, rows, columns.length, alpha, sign, b + columns.start, ldb, c + columns.start - a.base * ldc, ldc);       \
  }
// Only c is moved back by the base, since stored column numbers address it, while b goes by row
// numbers from 0. With base 1, column 1 meets the first line of c.
NUQ_FOR_EACH_ROW_TYPE(NUQ_TRANSPOSED_BY_ROWS)

}  // namespace nuq::sparse
