#include "platform/kernels/sparse/in_registers/general_by_rows.hpp"

#include "platform/kernels/sparse/in_registers/row_walk.hpp"

// A sum waits for each of its terms, and a fused operation takes longer than an addition.
#pragma clang fp contract(off)

namespace nuq::sparse {
namespace {

// Whatever the width, a column's sum gets the same terms in the same order and is rounded alike: results don't depend on how
// the columns are shared out.
template <int width, class T, class I>
NUQ_INLINE_IN_CLONES void multiply_row(const csr_rows<T, I>& a, index_t i, const factors<T>& by, const T* b, index_t ldb,
                                       T* c) {
  using columns = side_by_side<T, width>;
  using numbers = typename columns::numbers;
  numbers sums{}, turned{};
  const index_t end = a.ends[i] - a.origin;
#pragma clang loop unroll(disable)
  [[clang::code_align(code_line<T>)]] for (index_t p = a.starts[i] - a.origin; p < end; ++p) {
    const numbers& from = columns::at(b + a.columns[p] * ldb);
    const real_of<T>* const value = reinterpret_cast<const real_of<T>*>(a.values + p);
    sums += value[0] * from;
    if constexpr (is_complex<T>) turned += value[1] * from;
  }
  if constexpr (is_complex<T>) columns::add_turned(sums, turned, 1);
  numbers& to = columns::at(c);
  if (!by.alpha_is_one) columns::multiply(sums, by.alpha);
  columns::add_old(sums, by, to);
  to = sums;
}

// The matrix is a copy, which no store to c can change: it stays in registers.
template <class T, class I>
NUQ_INLINE_IN_CLONES void multiply_rows(csr_rows<T, I> a, range rows, index_t columns, factors<T> by, const T* b, index_t ldb,
                                        T* c, index_t ldc) {
  pass_rows<128 / sizeof(T)>(rows, columns, [&]<int width>(index_t i, index_t j) __attribute__((always_inline)) {
    multiply_row<width>(a, i, by, b + j, ldb, c + i * ldc + j);
  });
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_GENERAL_BY_ROWS(T, I)                                                                                             \
  void multiply_uncut(const csr_rows<T, I>& a, range rows, index_t columns, factors<T> by, const T* b, index_t ldb, T* c,     \
                      index_t ldc);                                                                                           \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void multiply_uncut(                                                  \
      const csr_rows<T, I>& a, range rows, index_t columns, factors<T> by, const T* b, index_t ldb, T* c, index_t ldc) {      \
    multiply_rows(a, rows, columns, by, b, ldb, c, ldc);                                                                      \
  }                                                                                                                           \
  void multiply_general_by_rows(const csr_rows<T, I>& a, range rows, range columns, T alpha, const T* b, index_t ldb, T beta, \
                                T* c, index_t ldc) {                                                                          \
    cut_long_lines(a.lines(rows), [&](const some_lines<I>& some) {                                                            \
      multiply_uncut(a.with(some), some.lines, columns.length, factors<T>{alpha, some.begins ? beta : T{1}},                  \
                     b + columns.start - a.base * ldb, ldb, c + columns.start, ldc);                                          \
    });                                                                                                                       \
  }
NUQ_FOR_EACH_ROW_TYPE(NUQ_GENERAL_BY_ROWS)

}  // namespace nuq::sparse
