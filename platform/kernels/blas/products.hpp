#pragma once

#include <algorithm>

#include "blas/round_up.hpp"
#include "platform/kernels/blas/column_products.hpp"
#include "platform/kernels/blas/reference.hpp"
#include "platform/kernels/blas/strips/triangle_of_c.hpp"
#include "platform/kernels/blas/tiny_product.hpp"

// Matrix products on the calling thread, as the kernels use them.
namespace nuq {

// There are processors whose widest registers the library doesn't know.
inline bool strips_beat_the_library() { return has_wide_strips() && !nuq_ref_has_wide_kernels(); }

// Whether an operation that the library has, too, is worth several products of ours. With less work they are no faster.
inline bool pays_as_products(index_t multiplications) { return multiplications > 64 * 64 * 64 && strips_beat_the_library(); }

// Products up to this size are left to the library. Its kernels for registers of 512 bits don't copy small factors.
template <class T>
index_t largest_for_the_library() {
  if (strips_beat_the_library()) return 16 * 16 * 16;
  return is_complex<T> ? 100'000 : 1'000'000;
}

// Whether A' B is faster as dot products of columns, of which a triangle wants half. Strips would copy both factors, which pays
// when each number that is copied has many uses: wanted / (m + n). The library copies them, too, in larger products and all
// complex ones. The end of a dot product takes as long as some steps of its depth.
template <class T>
bool suits_columns(char transa, char transb, index_t m, index_t n, index_t k, index_t wanted) {
  constexpr index_t shortest = 64, most_uses = is_complex<T> ? 25 : 16, steps_for_end = sizeof(real_of<T>) == 4 ? 12 : 4;
  const index_t least = is_complex<T> ? 16 * 16 * 16 : largest_for_the_library<T>();
  return upper(transa) != 'N' && upper(transb) == 'N' && k >= shortest &&
         wanted <= std::min(most_uses, k / steps_for_end) * (m + n) && m * n * k > least && has_strips();
}

template <class T>
void gemm(char transa, char transb, index_t m, index_t n, index_t k, T alpha, const T* a, index_t lda, const T* b, index_t ldb,
          T beta, T* c, index_t ldc) {
  // Up to order 100 the library's real products still read A and B when alpha is 0, and 0 * NaN would reach C.
  if (alpha == T{}) k = 0;
  if constexpr (std::is_floating_point_v<T>) {
    const bool as_stored = upper(transa) == 'N' && upper(transb) == 'N';
    if (as_stored && std::max({m, n, k}) <= tiny_order && has_wide_strips())
      return multiply_tiny(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }
  if (suits_columns<T>(transa, transb, m, n, k, m * n)) {
    return multiply_columns(column_products<T>{k, a, lda, m, upper(transa) == 'C', b, ldb, n, alpha, beta, c, ldc});
  }
  const bool is_large = m * n * k > largest_for_the_library<T>();
  if (is_large && (has_wide_strips() || (has_strips() && std::min(m, n) <= 48))) {
    const factor<T> from_a{a, lda, upper(transa)}, from_b{b, ldb, upper(transb)};
    if (multiply_in_strips(m, n, k, alpha, from_a, from_b, beta, c, ldc)) return;
  }
  reference::gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

constexpr triangle triangle_of(const char* uplo) { return same_letter(uplo, 'L') ? triangle::lower : triangle::upper; }

// C := alpha * op(A) * op(B) + beta * C, of which only a part of C is wanted.
template <class T>
struct product {
  index_t depth;
  T alpha;
  factor<T> a;
  factor<T> b;
  T beta;
  T* c;
  index_t ldc;
  bool real_diagonal = false;  // Hermitian updates clear the imaginary parts there

  void rectangle(index_t row, index_t column, index_t rows, index_t columns) const {
    if (rows <= 0 || columns <= 0) return;
    gemm(a.trans, b.trans, rows, columns, depth, alpha, a.at_row(row), a.ld, b.at_column(column), b.ld, beta, at(row, column),
         ldc);
  }

  bool is_by_columns(index_t order) const {
    return alpha != T{} && suits_columns<T>(a.trans, b.trans, order, order, depth, order * order / 2);
  }

  // The triangle of `order` rows whose diagonal starts at (row, column).
  void triangle_at(triangle part, index_t row, index_t column, index_t order) const {
    if (order <= square) return small_triangle<square>(part, row, column, order);
    if (order <= 2 * square && is_by_columns(order)) return small_triangle<2 * square>(part, row, column, order);
    if (order <= most_in_strips && strips_beat_the_library() && triangle_in_strips_at(part, row, column, order)) return;
    const index_t half = round_up(order / 2, square), rest = order - half;
    triangle_at(part, row, column, half);
    if (part == triangle::lower)
      rectangle(row + half, column, rest, half);
    else
      rectangle(row, column + half, half, rest);
    triangle_at(part, row + half, column + half, rest);
  }

  // What a block of C has in common with a triangle of the whole: the diagonal passes where column - row is the offset. Calls
  // finish_triangle(row, column, order) for the part whose diagonal is C's own.
  template <class Finish>
  void part_of_triangle(triangle part, index_t rows, index_t columns, index_t offset, const Finish& finish_triangle) const {
    const index_t row = std::clamp(-offset, index_t{0}, rows), column = std::clamp(offset, index_t{0}, columns);
    const index_t order = std::min(rows - row, columns - column);
    if (part == triangle::lower) {
      rectangle(row, 0, rows - row, column);
      rectangle(row + order, column, rows - row - order, order);
    } else {
      rectangle(0, column, row, columns - column);
      rectangle(row, column + order, order, columns - column - order);
    }
    if (order > 0) finish_triangle(row, column, order);
  }

 private:
  static constexpr index_t square = 16;
  static constexpr index_t most_in_strips = 512;

  T* at(index_t row, index_t column) const { return c + row + column * ldc; }

  // Nothing is done without memory for the strips, or where C is only scaled: A and B aren't read then.
  bool triangle_in_strips_at(triangle part, index_t row, index_t column, index_t order) const {
    if (alpha == T{} || depth < 1) return false;
    constexpr index_t high = strip_rows<T>;
    const index_t steps = depth_of_block(depth), strips_of_a = quotient_up(order, high);
    const work_array<T> packed = make_work<T>(strips_of_a * high * steps, 4096);
    if (!packed) return false;
    const factor<T> rows{a.at_row(row), a.ld, upper(a.trans)}, columns{b.at_column(column), b.ld, upper(b.trans)};
    for (index_t l = 0; l < depth; l += steps) {
      const index_t length = std::min(steps, depth - l);
      pack_strips(rows_of_a(rows.from(0, l), order, length), T{1}, high, packed.get(), high * length);
      multiply_strips_of_a(order, order, length, alpha, strips<T>{packed.get(), high * length, high}, columns.from(l, 0),
                           l == 0 ? beta : T{1}, at(row, column), ldc, triangle_in_strips{part, 0, real_diagonal});
    }
    return true;
  }

  template <index_t most>
  void small_triangle(triangle part, index_t row, index_t column, index_t order) const {
    if (order <= 0) return;
    T result[most * most];
    const T *const from_a = a.at_row(row), *const from_b = b.at_column(column);
    if (is_by_columns(order)) {
      const bool is_adjoint = upper(a.trans) == 'C';
      multiply_columns(
          column_products<T>{depth, from_a, a.ld, order, is_adjoint, from_b, b.ld, order, alpha, T{}, result, most, part});
    } else {
      gemm(a.trans, b.trans, order, order, depth, alpha, from_a, a.ld, from_b, b.ld, T{}, result, most);
    }
    for (index_t j = 0; j < order; ++j) {
      const index_t first = part == triangle::lower ? j : 0, end = part == triangle::lower ? order : j + 1;
      T* const target = at(row, column + j);
      add_to_column(result + j * most, first, end, beta, target, real_diagonal ? target + j : nullptr);
    }
  }
};

}  // namespace nuq
