#include "platform/kernels/sparse/in_registers/solve_usual_rows.hpp"

#include "platform/kernels/sparse/divisor.hpp"
#include "platform/kernels/sparse/in_registers/side_by_side.hpp"

// The sum of an equation waits for each of its terms, and a fused operation takes longer than an addition.
#pragma clang fp contract(off)

namespace nuq::sparse {
namespace {

template <class T>
constexpr int parts = sizeof(T) / sizeof(real_of<T>);

template <bool upper>
NUQ_INLINE_IN_CLONES bool is_beside(index_t row, index_t column) {
  return upper ? column > row : column < row;
}

// Whether the last `count` entries before `end` stand beside the diagonal. Eight are looked at together: those that belong to
// the rows before don't count.
template <bool upper, class T, class I>
NUQ_INLINE_IN_CLONES bool all_stand_beside(const csr_rows<T, I>& a, index_t row, index_t end, index_t count) {
  constexpr int at_once = 8;
  typedef I numbers __attribute__((vector_size(at_once * sizeof(I)), aligned(sizeof(I)), may_alias));
  typedef bool answers __attribute__((ext_vector_type(at_once)));
  for (; end - a.origin >= at_once; end -= at_once, count -= at_once) {
    const numbers& some = reinterpret_cast<const numbers&>(a.columns[end - at_once]);
    const auto answer = upper ? some <= static_cast<I>(row) : some >= static_cast<I>(row);
    const unsigned wrong = __builtin_bit_cast(std::uint8_t, __builtin_convertvector(answer, answers));
    if (count <= at_once) [[likely]]
      return wrong >> (at_once - count) == 0;
    if (wrong != 0) return false;
  }
  for (; count > 0; --count)
    if (!is_beside<upper>(row, a.columns[--end])) return false;
  return true;
}

// Some columns of c, in which an equation's unknowns stand: by rows they are side by side in the widest registers that the
// processor has, by columns each is alone. Whatever the width, a column's sum gets the same terms in the same order and is
// rounded alike: results don't depend on how the columns are shared out.
template <class T, int width, bool by_rows>
struct unknowns {
  static constexpr int groups = by_rows ? 1 : width;
  using group = side_by_side<T, width / groups>;
  using numbers = typename group::numbers;
  static constexpr int code = by_rows ? code_line<T> : 32;  // for single vectors half a line suffices
  numbers of[groups];

  NUQ_INLINE_IN_CLONES static numbers& at(T* c, index_t ldc, index_t row, int g) {
    return group::at(c + (by_rows ? row * ldc : row + g * ldc));
  }
  NUQ_INLINE_IN_CLONES void load(T* c, index_t ldc, index_t row) {
    for (int g = 0; g < groups; ++g) of[g] = at(c, ldc, row, g);
  }
  NUQ_INLINE_IN_CLONES void store(T* c, index_t ldc, index_t row) const {
    for (int g = 0; g < groups; ++g) at(c, ldc, row, g) = of[g];
  }
  // False where the diagonal has no reciprocal with all digits.
  NUQ_INLINE_IN_CLONES bool divide_by(const T& diagonal, const substitution& kind) {
    real_of<T> by[parts<T>];
    if (!by_rows && width == 1 && kind.divides) {
      for (int g = 0; g < groups; ++g) of[g] /= reinterpret_cast<const real_of<T>&>(diagonal);
      return true;
    }
    if (!find_reciprocal(diagonal, *reinterpret_cast<T*>(by))) [[unlikely]]
      return false;
    if constexpr (is_complex<T>) by[1] *= kind.sign();
    for (int g = 0; g < groups; ++g) group::multiply(of[g], *reinterpret_cast<T*>(by));
    return true;
  }
};

// One equation for some columns of c. Rows are counted like the columns of T, and entries like the pointers to them: what is
// stored leads to its element at once. False where the row isn't as most are; then c is as it was.
//
// `before` has the unknowns of the equation before this one, which needs them in grids and bands. Read back from c, where they
// have only just been written, they would come later than all else.
template <bool upper, bool unit, class Unknowns, class T, class I>
NUQ_INLINE_IN_CLONES bool solve_row(const csr_rows<T, I>& a, const substitution& kind, index_t row, T* c, index_t ldc,
                                    Unknowns& before) {
  const auto* const values = reinterpret_cast<const real_of<T>(*)[parts<T>]>(a.values);
  const index_t first = a.starts[row], last = index_t{a.ends[row]} - 1;
  const index_t near = upper ? first : last, step = upper ? -1 : 1, neighbour = row - step;
  // Towards the diagonal: what was found last is needed last. Where it is stored, it ends the loop.
  if (!unit && (first > last || is_beside<upper>(row, a.columns[near]))) [[unlikely]]
    return false;
  Unknowns rest, turned{};
  rest.load(c, ldc, row);
  index_t p = upper ? last : first, column = row;
  const auto subtract = [&](const auto& unknown) __attribute__((always_inline)) {
    for (int g = 0; g < Unknowns::groups; ++g) {
      rest.of[g] -= values[p][0] * unknown(g);
      if constexpr (is_complex<T>) turned.of[g] += values[p][1] * unknown(g);
    }
    p += step;
  };
  const auto subtract_up_to = [&](index_t limit) __attribute__((always_inline)) {
#pragma clang loop unroll(disable)
    [[clang::code_align(Unknowns::code)]] while ((!unit || p != near + step) && is_beside<upper>(limit, column = a.columns[p]))
      subtract([&](int g) -> auto& { return Unknowns::at(c, ldc, column, g); });
  };
  subtract_up_to(neighbour);
  if (column != row) {
    if (column == neighbour) {
      subtract([&](int g) -> auto& { return before.of[g]; });
      subtract_up_to(row);  // only rows without order have more
    }
    if (!unit && column != row) [[unlikely]]
      return false;
  }
  if constexpr (is_complex<T>)
    for (int g = 0; g < Unknowns::groups; ++g) Unknowns::group::add_turned(rest.of[g], turned.of[g], -kind.sign());

  if (!unit && !rest.divide_by(a.values[p], kind)) [[unlikely]]
    return false;
  // The other triangle may stand behind the diagonal, or in its place.
  const index_t others = upper ? p - first : last - p;
  if (others > 0 && !all_stand_beside<!upper>(a, row, upper ? p : last + 1, others)) [[unlikely]]
    return false;
  rest.store(c, ldc, row);
  before = rest;
  return true;
}

// The same for a transposed matrix: its row is a column of the system, whose unknown is found first and then taken out of the
// other equations. `latest` is what is left of the one that was changed last, `is_next` whether it is solved next.
template <bool upper, bool unit, class Unknowns, class T, class I>
NUQ_INLINE_IN_CLONES bool solve_column(const csr_rows<T, I>& a, const substitution& kind, index_t row, T* c, index_t ldc,
                                       Unknowns& latest, bool& is_next) {
  const auto* const values = reinterpret_cast<const real_of<T>(*)[parts<T>]>(a.values);
  index_t p = a.starts[row], end = a.ends[row];
  // The other triangle may stand behind the diagonal.
  while (p < end && is_beside<!upper>(row, a.columns[upper ? p : end - 1])) upper ? ++p : --end;
  const index_t near = upper ? p : end - 1;
  const bool has_diagonal = p < end && a.columns[near] == row;
  if (!unit && !has_diagonal) [[unlikely]]
    return false;
  if (has_diagonal) upper ? ++p : --end;
  if (!all_stand_beside<upper>(a, row, end, end - p)) [[unlikely]]
    return false;

  Unknowns own, turned{};
  if (is_next)
    own = latest;
  else
    own.load(c, ldc, row);
  if (!unit && !own.divide_by(a.values[near], kind)) [[unlikely]]
    return false;
  own.store(c, ldc, row);
  if constexpr (is_complex<T>)
    for (int g = 0; g < Unknowns::groups; ++g) Unknowns::group::add_turned(turned.of[g], own.of[g], kind.sign());
  index_t column = row;
#pragma clang loop unroll(disable)
  [[clang::code_align(code_line<T>)]] for (; p < end; ++p) {
    column = a.columns[p];
    latest.load(c, ldc, column);
    for (int g = 0; g < Unknowns::groups; ++g) {
      if constexpr (is_complex<T>)
        latest.of[g] -= values[p][0] * own.of[g] + values[p][1] * turned.of[g];
      else
        latest.of[g] -= values[p][0] * own.of[g];
    }
    latest.store(c, ldc, column);
  }
  is_next = column == (upper ? row + 1 : row - 1);
  return true;
}

// Returns how many of the rows it did. `earlier`: the row solved before the first one, or any where that is the first of all.
template <int width, bool by_rows, bool upper, bool transposed, bool unit, class T, class I>
NUQ_INLINE_IN_CLONES index_t solve_columns(csr_rows<T, I> a, substitution kind, index_t earlier, index_t first, index_t length,
                                           index_t columns, T* c, index_t ldc) {
  using some = unknowns<T, width, by_rows>;
  for (; columns >= width; columns -= width, c += by_rows ? width : width * ldc) {
    index_t row = first;
    const index_t stop = upper == transposed ? first + length : first - length;
    some latest;
    latest.load(c, ldc, earlier);
    bool is_next = false;
    for (; row != stop; row += upper == transposed ? 1 : -1) {
      bool solved;
      if constexpr (transposed)
        solved = solve_column<upper, unit, some>(a, kind, row, c, ldc, latest, is_next);
      else
        solved = solve_row<upper, unit, some>(a, kind, row, c, ldc, latest);
      if (!solved) [[unlikely]]
        break;
    }
    length = upper == transposed ? row - first : first - row;
  }
  if constexpr (width > 1)
    if (columns > 0)
      return solve_columns<width / 2, by_rows, upper, transposed, unit>(a, kind, earlier, first, length, columns, c, ldc);
  return length;
}

// A few steps at a time: their rows stay in the caches for all columns.
template <bool by_rows, bool upper, bool transposed, bool unit, class T, class I>
NUQ_INLINE_IN_CLONES index_t solve_steps(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps,
                                         index_t columns, T* c, index_t ldc) {
  constexpr int widest = by_rows ? 128 / sizeof(T) : is_complex<T> ? 4 : 8;
  constexpr index_t at_once = 64;
  const index_t end = steps.start + steps.length;
  for (index_t i = steps.start; i < end;) {
    const index_t length = end - i < at_once ? end - i : at_once;
    const index_t row = (upper == transposed ? i : order - 1 - i) + a.base;
    const index_t earlier = i == 0 ? row : upper == transposed ? row - 1 : row + 1;
    const index_t done =
        solve_columns<widest, by_rows, upper, transposed, unit>(a, kind, earlier, row, length, columns, c, ldc);
    i += done;
    if (done < length) return i;
  }
  return end;
}

// `known`: what the kind has said so far.
template <bool by_rows, bool... known, class T, class I>
NUQ_INLINE_IN_CLONES index_t solve_kind(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps,
                                        index_t columns, T* c, index_t ldc) {
  const bool says[] = {kind.upper, kind.transposed, kind.unit};
  if constexpr (sizeof...(known) == 3)
    return solve_steps<by_rows, known...>(a, kind, order, steps, columns, c, ldc);
  else if (says[sizeof...(known)])
    return solve_kind<by_rows, known..., true>(a, kind, order, steps, columns, c, ldc);
  else
    return solve_kind<by_rows, known..., false>(a, kind, order, steps, columns, c, ldc);
}

template <class T, class I>
csr_rows<T, I> counted_as_stored(const csr_rows<T, I>& a) {
  return {a.values - a.origin, a.columns - a.origin, a.starts - a.base, a.ends - a.base, a.base, a.origin};
}

}  // namespace

// The attributes of clones follow a declaration without them.
#define NUQ_SOLVE_USUAL_ROWS(T, I)                                                                                             \
  index_t solve_by_rows(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, index_t columns, T* c,  \
                        index_t ldc);                                                                                          \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES index_t solve_by_rows(                                                 \
      const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, index_t columns, T* c, index_t ldc) {     \
    return solve_kind<true>(a, kind, order, steps, columns, c, ldc);                                                           \
  }                                                                                                                            \
  index_t solve_by_columns(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, index_t columns,     \
                           T* c, index_t ldc);                                                                                 \
  NUQ_PROCESSOR_CLONES index_t solve_by_columns(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, \
                                                index_t columns, T* c, index_t ldc) {                                          \
    return solve_kind<false>(a, kind, order, steps, columns, c, ldc);                                                          \
  }                                                                                                                            \
  index_t solve_usual_rows(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, range columns,       \
                           dense<T, true> c) {                                                                                 \
    return solve_by_rows(counted_as_stored(a), kind, order, steps, columns.length, c.data + columns.start - a.base * c.ld,     \
                         c.ld);                                                                                                \
  }                                                                                                                            \
  index_t solve_usual_rows(const csr_rows<T, I>& a, const substitution& kind, index_t order, range steps, range columns,       \
                           dense<T, false> c) {                                                                                \
    return solve_by_columns(counted_as_stored(a), kind, order, steps, columns.length, c.data + columns.start * c.ld - a.base,  \
                            c.ld);                                                                                             \
  }
NUQ_FOR_EACH_ROW_TYPE(NUQ_SOLVE_USUAL_ROWS)

}  // namespace nuq::sparse
