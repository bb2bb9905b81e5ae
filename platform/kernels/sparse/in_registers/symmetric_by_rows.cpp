#include "platform/kernels/sparse/in_registers/symmetric_by_rows.hpp"

#include "platform/kernels/sparse/in_registers/row_walk.hpp"

namespace nuq::sparse {
namespace {

// Whatever the width, a column's sum gets the same terms in the same order and is rounded alike: results don't depend on how
// the columns are shared out. The diagonal mostly stands at the end next to the triangle, or between this one and the other:
// taken from there first, it leaves a loop with a question that is nearly always answered alike.
template <class columns, bool upper, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_row(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, index_t i, const T* b,
                                       index_t ldb, T* c, index_t ldc) {
  using numbers = typename columns::numbers;
  const auto* const values = reinterpret_cast<const real_of<T>(*)[sizeof(T) / sizeof(real_of<T>)]>(a.values);
  index_t p = a.starts[i] - a.origin, end = a.ends[i] - a.origin;
  const index_t row = i + a.base;
  const numbers own = columns::at(b + row * ldb);
  numbers factor = own, turned_factor{}, sums = i < kind.ones ? own : numbers{}, turned{};
  columns::multiply(factor, kind.mirrored);
  if constexpr (is_complex<T>) columns::add_turned(turned_factor, factor, kind.mirrored_sign);
  const auto add_diagonal = [&](const real_of<T>* value) __attribute__((always_inline)) {
    if (!kind.has_diagonal) return;
    sums += value[0] * own;
    if constexpr (is_complex<T>) columns::add_turned(sums, own, value[1] * kind.diagonal_sign);
  };
  while (p < end && (upper ? a.columns[p] < row : a.columns[end - 1] > row)) upper ? ++p : --end;
  if (p < end && a.columns[upper ? p : end - 1] == row) [[likely]]
    add_diagonal(values[upper ? p++ : --end]);
#pragma clang loop unroll(disable)
  [[clang::code_align(code_line<T>)]] for (; p < end; ++p) {
    const index_t column = a.columns[p];
    if (upper ? column <= row : column >= row) [[unlikely]] {
      if (column == row) add_diagonal(values[p]);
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
  if constexpr (is_complex<T>) columns::add_turned(sums, turned, kind.direct_sign);
  columns::multiply(sums, kind.direct);
  columns::at(c + row * ldc) += sums;
}

// The matrix and its kind are copies, which no store to c can change: they stay in registers.
template <bool upper, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_column(csr_rows<T, I> a, symmetric_kind<T> kind, range rows, const T* x, T* y) {
  for (index_t i = rows.start; i < rows.start + rows.length; ++i)
    multiply_row<side_by_side<T, 1>, upper>(a, kind, i, x, 1, y, 1);
}
template <bool upper, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_rows(csr_rows<T, I> a, symmetric_kind<T> kind, range rows, index_t columns, const T* b,
                                        index_t ldb, T* c, index_t ldc) {
  pass_rows<128 / sizeof(T)>(rows, columns, [&]<int width>(index_t i, index_t j) __attribute__((always_inline)) {
    multiply_row<side_by_side<T, width>, upper>(a, kind, i, b + j, ldb, c + j, ldc);
  });
}

}  // namespace

// A vector stands alike by rows. Its loop is so short that it needs a function of its own, where all it knows stays in
// registers. The attributes of clones follow a declaration without them.
#define NUQ_SYMMETRIC_BY_ROWS(T, I)                                                                                         \
  void multiply_vector(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, const T* x, T* y);               \
  NUQ_PROCESSOR_CLONES void multiply_vector(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, const T* x, \
                                            T* y) {                                                                         \
    kind.upper ? multiply_column<true>(a, kind, rows, x, y) : multiply_column<false>(a, kind, rows, x, y);                  \
  }                                                                                                                         \
  void multiply_matrix(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, index_t columns, const T* b,     \
                       index_t ldb, T* c, index_t ldc);                                                                     \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void multiply_matrix(                                               \
      const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, index_t columns, const T* b, index_t ldb, T* c,   \
      index_t ldc) {                                                                                                        \
    kind.upper ? multiply_rows<true>(a, kind, rows, columns, b, ldb, c, ldc)                                                \
               : multiply_rows<false>(a, kind, rows, columns, b, ldb, c, ldc);                                              \
  }                                                                                                                         \
  void multiply_symmetric_by_rows(const csr_rows<T, I>& a, const symmetric_kind<T>& kind, range rows, range columns,        \
                                  const T* b, index_t ldb, T* c, index_t ldc) {                                             \
    if (columns.length == 1 && ldb == 1 && ldc == 1)                                                                        \
      return multiply_vector(a, kind, rows, b + columns.start - a.base, c + columns.start - a.base);                        \
    multiply_matrix(a, kind, rows, columns.length, b + columns.start - a.base * ldb, ldb, c + columns.start - a.base * ldc, \
                    ldc);                                                                                                   \
  }
NUQ_FOR_EACH_ROW_TYPE(NUQ_SYMMETRIC_BY_ROWS)

}  // namespace nuq::sparse
