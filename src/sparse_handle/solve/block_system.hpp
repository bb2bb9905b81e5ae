/*
 * Solves block triangular and diagonal systems in place, for one or several vectors stored side by
 * side. solve() picks the direction, and solve_line() handles one block row: it takes the other
 * blocks of the chosen triangle into account and solves with the diagonal block, which is gathered
 * anew in the caller's memory. The stored blocks are read through steps that already express
 * op(block), so the arithmetic itself knows nothing of layout or transposition.
 */
#pragma once

#include "blas/times.hpp"
#include "sparse_blas/solve_in_slices.hpp"
#include "sparse_handle/solve/diagonal_block.hpp"
#include "sparse_handle/solve/long_block_row.hpp"
#include "sparse_handle/storage/lines.hpp"

// Solves with matrices of square blocks, block row by block row. Transposed, a block row is a column of the system: its
// unknowns are found first and then taken out of the other equations.
namespace nuq {

// Which system the stored blocks mean.
struct block_meaning {
  bool upper, unit, transposed, conjugated;
  // Blocks off the diagonal are then skipped; without whole_blocks, so are the elements off the
  // diagonal within the diagonal blocks.
  bool only_diagonal;
  bool whole_blocks;  // on the diagonal; otherwise these too count by one triangle only
  bool by_columns;    // how a block lies

  bool system_is_upper() const { return upper != transposed; }
};

template <class T, class I, int fixed = 0>
class block_system {
 public:
  // Transposing swaps the two steps and so does storing by columns, so both together cancel. With
  // order 3, blocks by rows and a transposed system, one row down in op(block) is 1 element
  // further and one column right is 3.
  block_system(const line_view<T, I>& a, block_meaning how)
      : a_(a),
        how_(how),
        step_down_(how.by_columns != how.transposed ? 1 : order()),
        step_right_(how.by_columns != how.transposed ? order() : 1) {}

  // In place, for `width` vectors side by side.
  void solve(T* c, index_t width, const diagonal_block<T, fixed>& diagonal) const {
    const bool rising = how_.upper == how_.transposed;
    const auto solve_lines = [&](range steps) {
      for (index_t i = steps.start; i < steps.end(); ++i) solve_line(rising ? i : a_.lines - 1 - i, c, width, diagonal);
    };
    if (!how_.transposed) return solve_lines({0, a_.lines});
    const frequent_places often({0, a_.lines}, [&](index_t line, const auto& note) {
      if (a_.last(line) - a_.first(line) <= long_line)  // others say nothing about all
        for_each_other(line, [&](index_t, index_t index) { note(index); });
    });
    const index_t elements = order() * width;
    solve_in_slices<T>(a_.lines, rising, often, elements, solve_lines,
                       [&](index_t line, index_t i) -> T& { return c[line * elements + i]; });
  }

 private:
  index_t order() const { return fixed ? fixed : a_.block_size; }

  // Of op(block).
  T element(index_t position, index_t i, index_t j) const {
    return conjugate_if(how_.conjugated, a_.values[position * order() * order() + i * step_down_ + j * step_right_]);
  }
  static T conjugate_if(bool conjugated, T value) { return conjugated ? conjugate(value) : value; }

  template <class Body>
  void for_each_other(index_t line, const Body& body) const {
    if (how_.only_diagonal) return;
    for (index_t p = a_.first(line); p < a_.last(line); ++p) {
      const index_t index = a_.indices[p] - a_.base;
      // Strictly one triangle: blocks on the diagonal are left to solve_diagonal. The indices
      // within a line needn't be sorted, and repeated blocks each count.
      if (how_.upper ? index > line : index < line) body(p, index);
    }
  }

  // to -= op(block) * from, for some of the vectors: their sums stay in registers.
  template <int some, bool conjugated>
  [[gnu::always_inline]] void subtract(const T* block, const T* from, T* to, index_t width) const {
    for (index_t i = 0; i < order(); ++i) {
      T sums[some] = {};
      for (index_t j = 0; j < order(); ++j) {
        const T factor = conjugate_if(conjugated, block[i * step_down_ + j * step_right_]);
        for (int k = 0; k < some; ++k) sums[k] += times(factor, from[j * width + k]);
      }
      for (int k = 0; k < some; ++k) to[i * width + k] -= sums[k];
    }
  }
  template <bool conjugated>
  void subtract(index_t position, const T* from, T* to, index_t width) const {
    const T* const block = a_.values + position * order() * order();
    if (width == 1) return subtract<1, conjugated>(block, from, to, 1);
    index_t k = 0;
    // Groups of 8, then of 2, then single vectors: a width of 13 is done as 8 + 2 + 2 + 1. The
    // step between rows stays `width` in each group.
    for (; k + 8 <= width; k += 8) subtract<8, conjugated>(block, from + k, to + k, width);
    for (; k + 2 <= width; k += 2) subtract<2, conjugated>(block, from + k, to + k, width);
    for (; k < width; ++k) subtract<1, conjugated>(block, from + k, to + k, width);
  }

  [[gnu::noinline]] void subtract_many(index_t line, T* c, index_t width) const {
    if (how_.only_diagonal) return;
    for (index_t k = 0; k < width; ++k)
      subtract_long_block_row(
          order(), step_down_, step_right_, how_.conjugated, {a_.first(line), a_.last(line) - a_.first(line)}, a_.values,
          [&](index_t p) -> const T* {
            const index_t index = a_.indices[p] - a_.base;
            // Null marks a position outside the strict triangle, the same choice as in
            // for_each_other.
            return (how_.upper ? index > line : index < line) ? c + index * order() * width + k : nullptr;
          },
          c + line * order() * width + k, width);
  }

  void solve_line(index_t line, T* c, index_t width, const diagonal_block<T, fixed>& diagonal) const {
    T* const own = c + line * order() * width;
    const auto subtract_others = [&] {
      for_each_other(line, [&](index_t p, index_t index) {
        T* const other = c + index * order() * width;
        // Untransposed, the line collects from unknowns that are already final; transposed, it
        // hands its own final unknowns on to equations still to be solved. Hence the calls below
        // stand on opposite sides of the diagonal solve.
        const T* const from = how_.transposed ? own : other;
        T* const to = how_.transposed ? other : own;
        how_.conjugated ? subtract<true>(p, from, to, width) : subtract<false>(p, from, to, width);
      });
    };
    if (!how_.transposed) a_.last(line) - a_.first(line) > long_line ? subtract_many(line, c, width) : subtract_others();
    solve_diagonal(line, diagonal, [&](const auto& solve) {
      for (index_t k = 0; k < width; ++k) solve(own + k, width);
    });
    if (how_.transposed) subtract_others();
  }

  // `d` is a copy, so its note that it must divide starts afresh for each line, but its elements
  // and pivots are the caller's and are overwritten. Lines solved at the same time therefore need
  // separate memory.
  template <class Vectors>
  void solve_diagonal(index_t line, diagonal_block<T, fixed> d, const Vectors& for_vectors) const {
    // The diagonal block then counts as the identity. Otherwise a unit diagonal still leaves the
    // elements of the block's own triangle to solve with.
    if (how_.unit && (how_.whole_blocks || how_.only_diagonal)) return;
    d.clear();
    for (index_t p = a_.first(line); p < a_.last(line); ++p) {
      if (a_.indices[p] - a_.base != line) continue;
      // Repeated diagonal blocks are summed, and a missing one stays zero. element() has applied
      // op already, so the solves below use `d` untransposed.
      for (index_t i = 0; i < order(); ++i)
        for (index_t j = 0; j < order(); ++j)
          if (how_.whole_blocks || !how_.only_diagonal || i == j) d(i, j) += element(p, i, j);
    }
    if (how_.whole_blocks) {
      d.factor();
      for_vectors([&](T* x, index_t step) { d.solve_factored(x, step); });
      return;
    }
    // A unit diagonal is neither read nor inverted; substitute() leaves the division out.
    if (!how_.unit) d.invert_diagonal();
    if (how_.system_is_upper())
      for_vectors([&](T* x, index_t step) { d.template substitute<true>(x, step, how_.unit); });
    else
      for_vectors([&](T* x, index_t step) { d.template substitute<false>(x, step, how_.unit); });
  }

  // Must stay declared before the steps, whose initializers call order(), which may read
  // a_.block_size.
  line_view<T, I> a_;
  block_meaning how_;
  index_t step_down_, step_right_;  // within op(block)
};

}  // namespace nuq
