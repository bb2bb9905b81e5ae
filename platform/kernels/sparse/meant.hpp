#pragma once

#include <algorithm>

#include "blas/scalar.hpp"
#include "blas/split.hpp"
#include "blas/times.hpp"
#include "sparse_blas/form.hpp"

// Which matrix a classic sparse kernel takes the stored entries for. A stored entry (r, c, v) is used once or twice: it joins
// row c of the operand to row r of the result, and it joins row r to row c: mirrored for the symmetric kinds, alone for
// transposed operations.
namespace nuq::sparse {

// The entries that count, by the distance from the diagonal: column - row lies between `lowest` and `lowest + width`. One
// comparison tells for all kinds; repeated and unsorted entries don't matter.
struct band {
  index_t lowest;
  std::uint64_t width;
  constexpr bool holds(index_t row, index_t column) const { return static_cast<std::uint64_t>(column - row - lowest) <= width; }
};
inline constexpr index_t farthest = index_t{1} << 62;
inline constexpr band everything{-farthest, 2 * std::uint64_t{farthest}};
inline constexpr band only_diagonal{0, 0};
constexpr band triangle(bool upper, bool with_diagonal) {
  if (upper) return {with_diagonal ? 0 : 1, farthest};
  return {-farthest, static_cast<std::uint64_t>(farthest - (with_diagonal ? 0 : 1))};
}

struct usage {
  bool direct, mirrored;  // as (r, c), as (c, r)
  bool conjugate_direct, conjugate_mirrored, conjugate_diagonal;
  bool negate_direct, negate_mirrored;
  bool ones;  // on the diagonal, in place of the stored entries
  band counted;
  constexpr bool both() const { return direct && mirrored; }
  constexpr bool as_stored() const {
    return !mirrored && !conjugate_direct && !negate_direct && counted.width == everything.width;
  }
  constexpr bool as_transposed() const { return !direct && counted.width == everything.width; }
};

// `own_ones`: false where the caller adds a unit diagonal.
constexpr usage usage_of(const form& f, bool own_ones = true) {
  const bool symmetric = f.kind == 's' || f.kind == 'h' || f.kind == 'a';
  // c only conjugates an antisymmetric matrix: the callers have changed alpha's sign.
  const bool transposed = f.operation == 't' || (f.operation == 'c' && !symmetric);
  const bool conjugated = f.operation == 's' || f.operation == 'c';
  usage how{};
  how.direct = symmetric || !transposed;
  how.mirrored = symmetric || transposed;
  how.conjugate_direct = conjugated != (f.kind == 'h' && transposed);
  how.conjugate_mirrored = conjugated != (f.kind == 'h' && !transposed);
  how.conjugate_diagonal = conjugated;
  how.negate_direct = f.kind == 'a' && transposed;
  how.negate_mirrored = f.kind == 'a' && !transposed;
  how.ones = f.unit && own_ones;
  if (f.kind == 'g')
    how.counted = everything;
  else if (f.kind == 'd')
    how.counted = f.unit ? band{farthest, 0} : only_diagonal;
  else
    how.counted = triangle(f.upper, !f.unit && f.kind != 'a');
  return how;
}

// A value or its conjugate, without a branch: `sign` is 1 or -1.
template <class T>
[[gnu::always_inline]] inline T with_imaginary_sign(T value, real_of<T> sign) {
  if constexpr (is_complex<T>)
    return {value.real(), sign * value.imag()};
  else
    return value;
}

// What a value's imaginary part is multiplied by in the two parts of a product, for the value itself or for its conjugate: one
// instruction does both.
template <class T>
constexpr T imaginary_signs(bool conjugated) {
  if constexpr (is_complex<T>)
    return conjugated ? T{1, -1} : T{-1, 1};
  else
    return T{1};
}
template <class T>
[[gnu::always_inline]] inline T times_signed(T value, T signs, T factor) {
  if constexpr (is_complex<T>)
    return {value.real() * factor.real() + signs.real() * value.imag() * factor.imag(),
            value.real() * factor.imag() + signs.imag() * value.imag() * factor.real()};
  else
    return value * factor;
}

// Where all entries of a row, or their conjugates, meet one factor, it is turned by a right angle once, for their imaginary
// parts: times_turned(value, factor, turned_factor(factor, sign)) is times(with_imaginary_sign(value, sign), factor).
template <class T>
[[gnu::always_inline]] inline T turned_factor(T factor, real_of<T> sign) {
  if constexpr (is_complex<T>)
    return {-sign * factor.imag(), sign * factor.real()};
  else
    return factor;
}
template <class T>
[[gnu::always_inline]] inline T times_turned(T value, T factor, T turned) {
  if constexpr (is_complex<T>)
    return {value.real() * factor.real() + value.imag() * turned.real(),
            value.real() * factor.imag() + value.imag() * turned.imag()};
  else
    return value * factor;
}

// old := beta * old + added. beta 0 doesn't read, and 1 doesn't multiply: the plain product of 1 and infinity isn't a number.
template <class T>
[[gnu::always_inline]] inline void update(T& old, T beta, T added) {
  old = beta == T{} ? added : (beta == T{1} ? old : times(beta, old)) + added;
}

// A dense matrix by rows or by columns.
template <class T, bool by_rows>
struct dense {
  T* data;
  index_t ld;
  T* at(index_t i, index_t j) const { return data + (by_rows ? i * ld + j : i + j * ld); }
  T& operator()(index_t i, index_t j) const { return *at(i, j); }

  void scale(T beta, index_t rows, index_t first_column, index_t columns) const {
    if (beta == T{1}) return;
    const index_t outer = by_rows ? rows : columns, inner = by_rows ? columns : rows;
    for (index_t o = 0; o < outer; ++o) {
      T* line = by_rows ? at(o, first_column) : at(0, first_column + o);
      if (beta == T{})
        std::fill_n(line, inner, T{});
      else
        for (index_t i = 0; i < inner; ++i) line[i] = times(beta, line[i]);
    }
  }
};

// Calls body(columns) for those that share a pass over the sparse matrix: all where they stand by rows, otherwise a few. Pieces
// of the matrix belong inside: then what a few columns meet stays in the caches from one piece to the next.
template <bool by_rows, class Body>
void for_each_pass(range columns, const Body& body) {
  if constexpr (by_rows)
    body(columns);
  else
    for_each_block(columns, 4, false, body);
}

}  // namespace nuq::sparse
