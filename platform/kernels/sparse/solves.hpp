/*
 * Substitutes through a sparse triangle, or divides by a diagonal, and leaves the unknowns where
 * the right sides were. `run` picks the way: divide_all for diagonals, pass_by_columns for
 * transposed triangles, pass_with_long_rows where a line is long, otherwise `passes` at once.
 * `passes` offers its steps to solve_usual_rows if that takes the storage, and gives others to
 * `pass` and `row`. Steps count equations in the order of solving, so step 0 is the last row where
 * the solve goes upwards. An equation needs the unknowns of earlier steps, while columns share
 * nothing but the matrix.
 */
#pragma once

#include "platform/kernels/sparse/divisor.hpp"
#include "platform/kernels/sparse/in_registers/solve_usual_rows.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "platform/kernels/sparse/rows.hpp"
#include "sparse_blas/solve_in_slices.hpp"

// Solves T * x = alpha * c in place, for the rows of any storage in any order of their entries.
namespace nuq::sparse {

// `Rows` must keep row r of the matrix at its own index r: the solve passes r to for_each and
// drops the index that comes back.
template <class Rows, bool by_rows>
class solve {
  using T = typename Rows::value;
  using R = real_of<T>;
  static constexpr bool has_usual_rows =
      requires(const Rows& a, dense<T, by_rows> c) { solve_usual_rows(a, {}, 0, {}, {}, c); };
  static constexpr index_t most_at_once = 8;   // columns that share a look at a row
  static constexpr index_t rows_at_once = 64;  // that stay in the caches for all columns

 public:
  // Only diagonal matrices have an alpha. Where there are several columns, whoever solves for some of them, each is multiplied
  // by the reciprocals of the diagonal.
  solve(const Rows& a, const form& f, T alpha, T* c, index_t ldc, bool several = false)
      : a_(a),
        kind_{f.upper, f.unit, usage_of(f).mirrored, usage_of(f).conjugate_direct, !is_complex<T> && !several},
        only_diagonal_(f.kind == 'd'),
        sign_(kind_.conjugated ? R{-1} : R{1}),
        alpha_(alpha),
        c_{c, ldc} {}

  void run(index_t order, range columns) const {
    if (only_diagonal_) return divide_all(order, columns);
    kind_.upper ? run_triangle<true>(order, columns) : run_triangle<false>(order, columns);
  }

 private:
  // No row depends on another here, so the blocks only matter to the caches. By columns, one block
  // holds all rows; the maximum keeps its length from being 0 when the order is.
  void divide_all(index_t order, range columns) const {
    if (kind_.unit && alpha_ == T{1}) return;
    for_each_block({0, order}, by_rows ? rows_at_once : std::max<index_t>(order, 1), false,
                   [&](range rows) { in_widths(columns, [&]<int width>(index_t j) { this->divide_rows<width>(rows, j); }); });
  }
  // Gives alpha * c / diagonal. Entries off the diagonal are ignored and repeated ones on it add
  // up: with alpha 3, c = 8 and entries 1 and 3 at (r, r), the result is 24 / 4 = 6. Conjugation
  // applies to the matrix, not to alpha.
  template <int width>
  void divide_rows(range rows, index_t j) const {
    const solve own = *this;  // as in pass()
    for (index_t r = rows.start; r < rows.end(); ++r) {
      T rest[width], diagonal{};
      for (int w = 0; w < width; ++w) rest[w] = own.alpha_ == T{1} ? own.c_(r, j + w) : times(own.alpha_, own.c_(r, j + w));
      if (!own.kind_.unit) {
        own.a_.for_each(r, [&](index_t column, T value) {
          if (column == r) [[unlikely]]
            diagonal += with_imaginary_sign(value, own.sign_);
        });
        own.divide(rest, width, diagonal);
      }
      for (int w = 0; w < width; ++w) own.c_(r, j + w) = rest[w];
    }
  }

  template <bool upper>
  void run_triangle(index_t order, range columns) const {
    if (kind_.transposed) return pass_by_columns<upper>(order, columns);
    // Asks whether the storage has lines at all; `columns` is just a range at hand for the test.
    if constexpr (requires { a_.lines(columns); })
      if (a_.lines({0, order}).has_long_line())
        return for_each_pass<by_rows>(columns, [&](range some) { pass_with_long_rows<upper>(order, some); });
    passes<false, upper>(order, {0, order}, columns);
  }

  // Strict, so the diagonal is not beside itself. Entries of the other triangle fail both this and
  // the test for the diagonal, and so are left out.
  template <bool upper>
  static constexpr bool is_beside(index_t row, index_t column) {
    return upper ? column > row : column < row;
  }

  // Taking out the unknown of row r writes to c at the columns beside r, so different rows can
  // write to one place. Those places are noted here; if `often` keeps none, the steps run in
  // order, else solve_in_slices calls `passes` for ranges of them.
  template <bool upper>
  void pass_by_columns(index_t order, range columns) const {
    const frequent_places often({0, order}, [&](index_t r, const auto& note) {
      if constexpr (requires { a_.lines(columns); })
        if (a_.lines({r, 1}).may_be_long()) return;  // it says nothing about the others
      a_.for_each(r, [&](index_t column, T) {
        if (is_beside<upper>(r, column)) note(column);
      });
    });
    if (often.count() == 0) return passes<true, upper>(order, {0, order}, columns);
    for_each_pass<by_rows>(columns, [&](range some) {
      solve_in_slices<T>(
          order, upper, often, some.length, [&](range steps) { passes<true, upper>(order, steps, some); },
          [&](index_t r, index_t j) -> T& { return c_(r, some.start + j); });
    });
  }

  // A long row needs the unknowns before it, so the short rows in front are solved first. With one
  // long row at step 100 of 0 to 255, `passes` gets 0 to 99, long_row that one, and `passes` 101
  // to 255.
  template <bool upper>
  [[gnu::noinline]] void pass_with_long_rows(index_t order, range columns) const {
    for_each_block({0, order}, 256, false, [&](range steps) {
      // Upper triangles start from the last row: with order 1000, steps 0 to 255 are rows 744 to
      // 999.
      const bool some_are_long = a_.lines({upper ? order - steps.end() : steps.start, steps.length}).may_be_long();
      index_t next = steps.start;
      for (index_t i = next; some_are_long && i < steps.end(); ++i) {
        const index_t r = upper ? order - 1 - i : i;
        if (!a_.lines({r, 1}).may_be_long()) continue;
        passes<false, upper>(order, {next, i - next}, columns);
        for_each_block(columns, most_at_once, false, [&](range some) { long_row(r, some); });
        next = i + 1;
      }
      passes<false, upper>(order, {next, steps.end() - next}, columns);
    });
  }
  // Takes at most most_at_once columns, which is all that `rest` and `sums` have room for. It only
  // serves solves that aren't transposed.
  [[gnu::noinline]] void long_row(index_t r, range columns) const {
    T rest[most_at_once], diagonal{};
    for (index_t w = 0; w < columns.length; ++w) rest[w] = c_(r, columns.start + w);
    cut_long_lines(a_.lines({r, 1}), [&](const auto& some) {
      T sums[most_at_once] = {};
      a_.with(some).for_each(r, [&](index_t column, T value) {
        const T own = with_imaginary_sign(value, sign_);
        if (kind_.upper ? is_beside<true>(r, column) : is_beside<false>(r, column))
          for (index_t w = 0; w < columns.length; ++w) sums[w] += times(own, c_(column, columns.start + w));
        else if (column == r)
          diagonal += own;
      });
      for (index_t w = 0; w < columns.length; ++w) rest[w] -= sums[w];
    });
    if (!kind_.unit) divide(rest, columns.length, diagonal);
    for (index_t w = 0; w < columns.length; ++w) c_(r, columns.start + w) = rest[w];
  }

  // body<width>(first) for all columns.
  template <class Body>
  static void in_widths(range columns, const Body& body) {
    // Fifteen real columns by rows go as 8 + 4 + 1 + 1 + 1, complex ones as 4 + 4 + 4 + 1 + 1 + 1.
    constexpr int wide = by_rows && !is_complex<T> ? most_at_once : 4;
    index_t j = columns.start;
    for (; j + wide <= columns.end(); j += wide) body.template operator()<wide>(j);
    if constexpr (wide > 4)
      for (; j + 4 <= columns.end(); j += 4) body.template operator()<4>(j);
    for (; j < columns.end(); ++j) body.template operator()<1>(j);
  }

  template <bool transposed, bool upper>
  void passes(index_t order, range steps, range columns) const {
    const auto pass = [&](range some) {
      in_widths(columns, [&]<int width>(index_t j) { this->pass<transposed, upper, width>(order, some, j); });
    };
    if constexpr (has_usual_rows) {
      // A row that isn't as they mostly are seldom comes alone.
      for (index_t i = steps.start; i < steps.end();) {
        // If this stops at step 70 of 200, `pass` takes 70 to 133 and the next try starts at 134.
        // At least one step is taken each time, so the loop ends.
        i = solve_usual_rows(a_, kind_, order, {i, steps.end() - i}, columns, c_);
        const index_t length = std::min(rows_at_once, steps.end() - i);
        pass({i, length});
        i += length;
      }
    } else {
      for_each_block(steps, by_rows ? rows_at_once : std::max<index_t>(steps.length, 1), false, pass);
    }
  }

  // Short rows take little more time than it takes to begin them. So their numbers are counted up or down, and what the solve
  // knows is copied to where no store to c can change it: there it stays in registers.
  template <bool transposed, bool upper, int width>
  void pass(index_t order, range steps, index_t j) const {
    const solve own = *this;
    constexpr bool rising = upper == transposed;
    // With order 5 and an upper triangle that isn't transposed, steps 1 and 2 are rows 3 and 2.
    index_t r = rising ? steps.start : order - 1 - steps.start;
    for (index_t i = 0; i < steps.length; ++i, r += rising ? 1 : -1) own.template row<transposed, upper, width>(r, j);
  }

  // For a lower triangle with rows (2) and (1, 4) and c = (6, 11), row 0 gives 3 and row 1 gives
  // (11 - 1 * 3) / 4 = 2. Transposed with c = (8, 8), row 1 comes first and gives 2, which leaves
  // 8 - 1 * 2 = 6 for row 0, so 3.
  template <bool transposed, bool upper, int width>
  [[gnu::always_inline]] void row(index_t r, index_t j) const {
    T rest[width], diagonal{};
    for (int w = 0; w < width; ++w) rest[w] = c_(r, j + w);
    const auto subtract = [&](index_t column, T value) __attribute__((always_inline)) {
      const T own = with_imaginary_sign(value, sign_);
      for (int w = 0; w < width; ++w) rest[w] -= times(own, c_(column, j + w));
    };
    // Entries may come in any order and the diagonal in several parts, so nothing can be divided
    // before the whole row has been seen.
    const auto consider = [&](index_t column, T value) __attribute__((always_inline)) {
      if (!transposed && is_beside<upper>(r, column))
        subtract(column, value);
      else if (column == r) [[unlikely]]
        diagonal += with_imaginary_sign(value, sign_);
    };
    const auto write = [&]() __attribute__((always_inline)) {
      if (!kind_.unit) divide(rest, width, diagonal);
      for (int w = 0; w < width; ++w) c_(r, j + w) = rest[w];
    };
    // Transposed, a row of A is a column of the system: its unknown is found first and then taken out of the other equations.
    const auto take_out = [&](index_t column, T value) __attribute__((always_inline)) {
      const T own = with_imaginary_sign(value, sign_);
      for (int w = 0; w < width; ++w) c_(column, j + w) -= times(own, rest[w]);
    };
    // Such a storage tells the diagonal from the others by place, without comparing columns. It is
    // read for unit triangles too, so it must have its place in each row.
    if constexpr (requires { a_.diagonal(r); }) {
      diagonal = with_imaginary_sign(a_.diagonal(r), sign_);
      if constexpr (!transposed) a_.for_each_beside(r, subtract);
      write();
      if constexpr (transposed) a_.for_each_beside(r, take_out);
      return;
    }
    a_.for_each(r, consider);
    write();
    // A second walk, because `rest` holds the unknown only after `write`.
    if constexpr (transposed)
      a_.for_each(r, [&](index_t column, T value) {
        if (is_beside<upper>(r, column)) take_out(column, value);
      });
  }

  // Complex numbers, and those of several columns, are multiplied by the reciprocal.
  [[gnu::always_inline]] void divide(T* rest, index_t count, T diagonal) const {
    T reciprocal;
    // One division then serves all columns. The two ways can round differently, so the choice must
    // not depend on `count`, or a column's result would change with the width it falls into.
    if (!kind_.divides && find_reciprocal(diagonal, reciprocal)) [[likely]] {
      for (index_t w = 0; w < count; ++w) rest[w] = times(rest[w], reciprocal);
      return;
    }
    for (index_t w = 0; w < count; ++w) rest[w] /= diagonal;
  }

  Rows a_;
  substitution kind_;
  bool only_diagonal_;
  R sign_;
  T alpha_;
  dense<T, by_rows> c_;
};

}  // namespace nuq::sparse
