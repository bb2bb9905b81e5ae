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

template <class T, class I>
class block_system {
 public:
  block_system(const line_view<T, I>& a, block_meaning how)
      : a_(a),
        how_(how),
        step_down_(how.by_columns != how.transposed ? 1 : a.block_size),
        step_right_(how.by_columns != how.transposed ? a.block_size : 1) {}

  // In place, for some of the columns of c.
  void solve(range columns, dense_columns<T> c, const diagonal_block<T>& diagonal) const {
    const bool rising = how_.upper == how_.transposed;
    for (index_t i = 0; i < a_.lines; ++i) solve_line(rising ? i : a_.lines - 1 - i, columns, c, diagonal);
  }

 private:
  // Of op(block).
  T element(index_t position, index_t i, index_t j) const {
    return conjugate_if(how_.conjugated, a_.values[position * a_.block_elements() + i * step_down_ + j * step_right_]);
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

  // to -= op(block) * from, for one column.
  void subtract(index_t position, const T* from, T* to, index_t step) const {
    for (index_t i = 0; i < a_.block_size; ++i) {
      T sum{};
      for (index_t j = 0; j < a_.block_size; ++j) sum += element(position, i, j) * from[j * step];
      to[i * step] -= sum;
    }
  }

  void solve_line(index_t line, range columns, dense_columns<T> c, const diagonal_block<T>& diagonal) const {
    const auto place = [&](index_t block, index_t column) { return &c(block * a_.block_size, column); };
    if (!how_.transposed)
      for_each_other(line, [&](index_t p, index_t index) {
        for (index_t j = columns.start; j < columns.end(); ++j) subtract(p, place(index, j), place(line, j), c.row_step);
      });
    solve_diagonal(line, diagonal, [&](const auto& solve) {
      for (index_t j = columns.start; j < columns.end(); ++j) solve(place(line, j), c.row_step);
    });
    if (how_.transposed)
      for_each_other(line, [&](index_t p, index_t index) {
        for (index_t j = columns.start; j < columns.end(); ++j) subtract(p, place(line, j), place(index, j), c.row_step);
      });
  }

  template <class Columns>
  void solve_diagonal(index_t line, const diagonal_block<T>& d, const Columns& for_columns) const {
    if (how_.unit && (how_.whole_blocks || how_.only_diagonal)) return;
    d.clear();
    for (index_t p = a_.first(line); p < a_.last(line); ++p) {
      if (a_.indices[p] - a_.base != line) continue;
      for (index_t i = 0; i < a_.block_size; ++i)
        for (index_t j = 0; j < a_.block_size; ++j)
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
