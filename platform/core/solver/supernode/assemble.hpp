#pragma once

#include "platform/core/solver/supernode/factor.hpp"

// Puts the matrix's entries into the panels of a range of columns. The analysis has found their places, so nothing is searched.
namespace nuq::solver {

template <class T, class I>
struct matrix_values {
  const T* values = nullptr;
  const real_of<T>* scaling = nullptr;  // null: none
  bool blocks_by_row = false;           // the factor has its blocks by column
};

// The map's and the factor's arrays may start elsewhere than at column 1 and value 1, as long as the columns' own starts lead
// to the right places.
template <class T, class I>
class assembly {
 public:
  assembly(const factor<T, I>& to, const value_map<I>& map, const I* permutation, I order, const factor_rules& rules,
           const matrix_values<T, I>& from)
      : to_(to), map_(map), permutation_(permutation), order_(order), rules_(rules), from_(from) {
    if (!rules.unsymmetric || map.u_source != nullptr) return;
    const position in_l = map.column_start[order] - 1;
    map_.u_source = map.source + in_l;
    if (map.scale_index != nullptr) map_.u_scale_index = map.scale_index + in_l;
  }

  void run(I first, I last) const {
    clear(first, last);
    const bool single = to_.shape.size == 1 || from_.scaling != nullptr;
    for (I column = first; column <= last; ++column) {
      single ? copy_values(column) : copy_blocks(column);
    }
  }

 private:
  void clear(I first, I last) const {
    const position area = to_.shape.size * to_.shape.size;
    const position* start = to_.places.value_start != nullptr ? to_.places.value_start : to_.column_start;
    clear(to_.values, start, first, last, to_.places.value_start != nullptr ? 1 : area);
    if (rules_.unsymmetric) clear(to_.u_values, to_.u_column_start, first, last, area);
  }
  static void clear(T* values, const position* start, I first, I last, position area) {
    if (start[last] > start[first - 1])
      std::fill(values + (start[first - 1] - 1) * area, values + (start[last] - 1) * area, T(0));
  }

  T mirrored(T value) const { return rules_.hermitian ? conjugate(value) : value; }

  void copy_values(I column) const {
    const real_of<T>* s = from_.scaling;
    const real_of<T>* rows = rules_.unsymmetric && s != nullptr ? s + order_ : s;
    for (I k = map_.column_start[column - 1] - 1; k < map_.column_start[column] - 1; ++k) {
      const position target = map_.target[k];
      const I source = map_.source[k] - 1;
      T value = from_.values[source];
      if (s != nullptr) {
        const I own = target < 0 ? permutation_[column - 1] : map_.entry_column[source];
        value *= s[own - 1] * rows[map_.scale_index[k] - 1];
      }
      to_.values[std::abs(target) - 1] = target < 0 ? mirrored(value) : value;
    }
    if (!rules_.unsymmetric) return;
    for (I k = map_.u_column_start[column - 1] - 1; k < map_.u_column_start[column] - 1; ++k) {
      const I source = map_.u_source[k] - 1;
      T value = from_.values[source];
      if (s != nullptr) value *= s[map_.entry_column[source] - 1] * rows[map_.u_scale_index[k] - 1];
      to_.u_values[map_.u_target[k] - 1] = value;
    }
  }

  void copy_blocks(I column) const {
    const I begin = map_.column_start[column - 1] - 1;
    for (I k = begin; k < map_.column_start[column] - 1; ++k) {
      const position target = map_.target[k];
      // Of a symmetric matrix the diagonal block has only its upper half, which is the lower one after the turn.
      const bool on_diagonal = k == begin && (map_.scale_index == nullptr || map_.scale_index[k] == permutation_[column - 1]);
      const bool turned = target < 0 || (!rules_.unsymmetric && on_diagonal);
      copy_block(map_.source[k], to_.values, to_.column_start, column, std::abs(target), turned != from_.blocks_by_row,
                 turned && !rules_.unsymmetric);
    }
    if (!rules_.unsymmetric) return;
    for (I k = map_.u_column_start[column - 1] - 1; k < map_.u_column_start[column] - 1; ++k) {
      copy_block(map_.u_source[k], to_.u_values, to_.u_column_start, column, map_.u_target[k], !from_.blocks_by_row, false);
    }
  }

  void copy_block(I source, T* values, const position* start, I column, position target, bool transposed, bool mirrors) const {
    const position b = to_.shape.size, first = start[column - 1], height = (start[column] - first) * b;
    const T* block = from_.values + (source - 1) * b * b;
    T* to = values + (first - 1) * b * b + (target - first) * b;
    for (position c = 0; c < b; ++c) {
      for (position r = 0; r < b; ++r) {
        const T value = block[transposed ? r * b + c : c * b + r];
        to[c * height + r] = mirrors ? mirrored(value) : value;
      }
    }
  }

  const factor<T, I>& to_;
  value_map<I> map_;
  const I* permutation_;
  I order_;
  const factor_rules& rules_;
  const matrix_values<T, I>& from_;
};

template <class T, class I>
void assemble(const factor<T, I>& to, const value_map<I>& map, const I* permutation, I order, const factor_rules& rules,
              const matrix_values<T, I>& from, I first, I last) {
  assembly<T, I>(to, map, permutation, order, rules, from).run(first, last);
}

}  // namespace nuq::solver
