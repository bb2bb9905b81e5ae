#pragma once

#include "sparse_handle/solve/dense_columns.hpp"
#include "sparse_handle/solve/diagonal_block.hpp"
#include "sparse_handle/storage/lines.hpp"

// Solves with matrices of square blocks, block row by block row. Transposed, a block row is a column of the system: its
// unknowns are found first and then taken out of the other equations.
namespace nuq {

// Which system the stored blocks mean.
struct block_meaning {
  bool upper, unit, transposed, conjugated;
  bool only_diagonal;
  bool whole_blocks;  // on the diagonal; otherwise these too count by one triangle only
  bool by_columns;    // how a block lies

  bool system_is_upper() const { return upper != transposed; }
};

template <class T, class I, int fixed = 0>
class block_system {
 public:
  block_system(const line_view<T, I>& a, block_meaning how)
      : a_(a),
        how_(how),
        step_down_(how.by_columns != how.transposed ? 1 : order()),
        step_right_(how.by_columns != how.transposed ? order() : 1) {}

  // In place, for some of the columns of c.
  void solve(range columns, dense_columns<T> c, const diagonal_block<T, fixed>& diagonal) const {
    const bool rising = how_.upper == how_.transposed;
    for (index_t i = 0; i < a_.lines; ++i) solve_line(rising ? i : a_.lines - 1 - i, columns, c, diagonal);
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
      if (how_.upper ? index > line : index < line) body(p, index);
    }
  }

  // Rows of c that belong to blocks: to -= op(block) * from.
  template <bool conjugated>
  void subtract(index_t position, index_t from, index_t to, range columns, dense_columns<T> c) const {
    const index_t order = this->order();
    const auto element = [&, block = a_.values + position * order * order](index_t i, index_t j) {
      return conjugate_if(conjugated, block[i * step_down_ + j * step_right_]);
    };
    if (c.column_step == 1 && columns.length > 1) {
      for (index_t i = 0; i < order; ++i)
        for (index_t j = 0; j < order; ++j) {
          const T factor = element(i, j), *const x = &c(from * order + j, columns.start);
          T* const y = &c(to * order + i, columns.start);
          for (index_t k = 0; k < columns.length; ++k) y[k] -= plain_product(factor, x[k]);
        }
      return;
    }
    for (index_t k = columns.start; k < columns.end(); ++k)
      for (index_t i = 0; i < order; ++i) {
        T sum{};
        for (index_t j = 0; j < order; ++j) sum += plain_product(element(i, j), c(from * order + j, k));
        c(to * order + i, k) -= sum;
      }
  }
  void subtract(index_t position, index_t from, index_t to, range columns, dense_columns<T> c) const {
    how_.conjugated ? subtract<true>(position, from, to, columns, c) : subtract<false>(position, from, to, columns, c);
  }

  void solve_line(index_t line, range columns, dense_columns<T> c, const diagonal_block<T, fixed>& diagonal) const {
    if (!how_.transposed) for_each_other(line, [&](index_t p, index_t index) { subtract(p, index, line, columns, c); });
    solve_diagonal(line, diagonal, [&](const auto& solve) {
      for (index_t j = columns.start; j < columns.end(); ++j) solve(&c(line * order(), j), c.row_step);
    });
    if (how_.transposed) for_each_other(line, [&](index_t p, index_t index) { subtract(p, line, index, columns, c); });
  }

  template <class Columns>
  void solve_diagonal(index_t line, const diagonal_block<T, fixed>& d, const Columns& for_columns) const {
    if (how_.unit && (how_.whole_blocks || how_.only_diagonal)) return;
    d.clear();
    for (index_t p = a_.first(line); p < a_.last(line); ++p) {
      if (a_.indices[p] - a_.base != line) continue;
      for (index_t i = 0; i < order(); ++i)
        for (index_t j = 0; j < order(); ++j)
          if (how_.whole_blocks || !how_.only_diagonal || i == j) d(i, j) += element(p, i, j);
    }
    if (how_.whole_blocks) {
      d.factor();
      for_columns([&](T* x, index_t step) { d.solve_factored(x, step); });
      return;
    }
    if (!how_.unit) d.invert_diagonal();
    if (how_.system_is_upper())
      for_columns([&](T* x, index_t step) { d.template substitute<true>(x, step, how_.unit); });
    else
      for_columns([&](T* x, index_t step) { d.template substitute<false>(x, step, how_.unit); });
  }

  line_view<T, I> a_;
  block_meaning how_;
  index_t step_down_, step_right_;  // within op(block)
};

}  // namespace nuq
