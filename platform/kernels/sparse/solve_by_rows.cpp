#include "platform/kernels/sparse/solve_by_rows.hpp"

#include "platform/kernels/sparse/divisor.hpp"
#include "platform/kernels/sparse/side_by_side.hpp"
#include "platform/kernels/sparse/triangle_row.hpp"

// The sum of an equation waits for each of its terms, and a fused operation takes longer than an addition.
#pragma clang fp contract(off)

namespace nuq::sparse {
namespace {

template <class T>
constexpr int parts = sizeof(T) / sizeof(real_of<T>);

// A row and what its rest is multiplied by. c counts its rows like the columns of T: what is stored leads to its element at
// once. `sign`: of imaginary parts.
template <class T, class I>
struct equation : triangle_row<T, I> {
  real_of<T> reciprocal[parts<T>], sign;
  bool unit;  // has no reciprocal: even 1 + 0i would spread an infinite part to the other
};

// Whatever the width, a column's sum gets the same terms in the same order and is rounded alike: results don't depend on how
// the columns are shared out.
template <int width, bool upper, bool transposed, class T, class I>
NUQ_INLINE_IN_CLONES void solve_equation(const equation<T, I>& e, T* c, index_t ldc) {
  using unknowns = side_by_side<T, width>;
  using numbers = typename unknowns::numbers;
  const auto* const values = reinterpret_cast<const real_of<T>(*)[parts<T>]>(e.values);
  numbers rest = unknowns::at(c + e.row * ldc), turned{};
  if constexpr (!transposed) {
    // Towards the diagonal: what was found last is needed last.
#pragma clang loop unroll(disable)
    for (index_t i = 0; i < e.count; ++i) {
      const index_t p = upper ? e.count - 1 - i : i;
      const numbers& known = unknowns::at(c + e.columns[p] * ldc);
      rest -= values[p][0] * known;
      if constexpr (is_complex<T>) turned += values[p][1] * known;
    }
    if constexpr (is_complex<T>) unknowns::add_turned(rest, turned, -e.sign);
  }
  if (!e.unit) unknowns::multiply(rest, *reinterpret_cast<const T*>(e.reciprocal));
  unknowns::at(c + e.row * ldc) = rest;
  if constexpr (transposed) {
    if constexpr (is_complex<T>) unknowns::add_turned(turned, rest, e.sign);
    for (index_t p = 0; p < e.count; ++p) {
      numbers& other = unknowns::at(c + e.columns[p] * ldc);
      if constexpr (is_complex<T>)
        other -= values[p][0] * rest + values[p][1] * turned;
      else
        other -= values[p][0] * rest;
    }
  }
}

template <int width, bool upper, bool transposed, class T, class I>
NUQ_INLINE_IN_CLONES void solve_columns(const equation<T, I>& e, index_t columns, T* c, index_t ldc) {
  for (; columns >= width; columns -= width, c += width) solve_equation<width, upper, transposed>(e, c, ldc);
  if constexpr (width > 1)
    if (columns > 0) solve_columns<width / 2, upper, transposed>(e, columns, c, ldc);
}

// False where the row isn't as most are.
template <bool upper, class T, class I>
NUQ_INLINE_IN_CLONES bool prepare(const csr_rows<T, I>& a, const substitution& kind, index_t r, equation<T, I>& e) {
  static_cast<triangle_row<T, I>&>(e) = triangle_row_of<upper>(a, r);
  e.sign = kind.conjugated ? -1 : 1;
  e.unit = kind.unit;
  if (!kind.unit) {
    if (!e.has_diagonal || !find_reciprocal(*e.diagonal, *reinterpret_cast<T*>(e.reciprocal))) return false;
    if constexpr (is_complex<T>) e.reciprocal[1] *= e.sign;
  }
  return e.template all_stand_beside<upper>();
}

template <bool upper, bool transposed, class T, class I>
NUQ_INLINE_IN_CLONES index_t solve_steps(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps,
                                         index_t columns, T* c, index_t ldc) {
  constexpr int widest = 128 / sizeof(T);
  index_t i = steps.start;
  for (; i < steps.start + steps.length; ++i) {
    equation<T, I> e;
    if (!prepare<upper>(a, kind, upper == transposed ? i : order - 1 - i, e)) break;
    solve_columns<widest, upper, transposed>(e, columns, c, ldc);
  }
  return i;
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_SOLVE_BY_ROWS(T, I)                                                                                             \
  index_t solve_some(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, index_t columns, T* c,  \
                     index_t ldc);                                                                                          \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES index_t solve_some(                                                 \
      const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, index_t columns, T* c, index_t ldc) {  \
    if (kind.transposed)                                                                                                    \
      return kind.upper ? solve_steps<true, true>(a, kind, order, steps, columns, c, ldc)                                   \
                        : solve_steps<false, true>(a, kind, order, steps, columns, c, ldc);                                 \
    return kind.upper ? solve_steps<true, false>(a, kind, order, steps, columns, c, ldc)                                    \
                      : solve_steps<false, false>(a, kind, order, steps, columns, c, ldc);                                  \
  }                                                                                                                         \
  index_t solve_by_rows(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, range columns, T* c, \
                        index_t ldc) {                                                                                      \
    return solve_some(a, kind, order, steps, columns.length, c + columns.start - a.base * ldc, ldc);                        \
  }
NUQ_FOR_EACH_ROW_TYPE(NUQ_SOLVE_BY_ROWS)

}  // namespace nuq::sparse
