#pragma once

#include "platform/core/solver/supernode/factor.hpp"

// Puts the matrix's entries into the panels of a range of columns. The analysis has found their places, so nothing is searched.
namespace nuq::solver {

template <class T>
struct matrix_values {
  const T* values = nullptr;
  const real_of<T>* scaling = nullptr;  // null: none
  bool blocks_by_row = false;           // the factor has its blocks by column
};

// An entry's place in the values of L or U, of which `start` tells where columns start. Blocks have columns of their own there.
template <class T>
struct entry_place {
  T* first;
  position height;

  entry_place(T* first, position height) : first(first), height(height) {}
  template <class I>
  entry_place(T* values, const position* start, I column, position target, position size)
      : first(values + (start[column - 1] - 1) * size * size + (std::abs(target) - start[column - 1]) * size),
        height((start[column] - start[column - 1]) * size) {}
};

template <class T, class I>
void clear_columns(const factor<T, I>& of, I first, I last) {
  const auto clear = [&](T* values, const position* start, position size) {
    if (start[last] > start[first - 1])
      std::fill(values + (start[first - 1] - 1) * size, values + (start[last] - 1) * size, T(0));
  };
  const position area = of.shape.size * of.shape.size;
  of.places.value_start != nullptr ? clear(of.values, of.places.value_start, 1) : clear(of.values, of.column_start, area);
  if (of.u_column_start != nullptr) clear(of.u_values, of.u_column_start, area);
}

// The map's and the factor's arrays may start elsewhere than at column 1 and value 1, as long as the columns' own starts lead
// to the right places.
template <class T, class I>
class assembly {
 public:
  assembly(const factor<T, I>& to, const value_map<I>& map, const I* permutation, I order, const factor_rules& rules,
           const matrix_values<T>& from)
      : to_(to),
        map_(map),
        permutation_(permutation),
        order_(order),
        rules_(rules),
        from_(from),
        size_(from.scaling != nullptr ? 1 : to.shape.size) {
    if (!rules.unsymmetric || map.u_source != nullptr) return;
    const position in_l = map.column_start[order] - 1;
    map_.u_source = map.source + in_l;
    if (map.scale_index != nullptr) map_.u_scale_index = map.scale_index + in_l;
  }

  void run(I first, I last) const {
    clear_columns(to_, first, last);
    if (size_ == 1 && (from_.scaling == nullptr || rules_.unsymmetric)) return copy_numbers(first, last);
    for (I column = first; column <= last; ++column) {
      for (I k = map_.column_start[column - 1] - 1; k < map_.column_start[column] - 1; ++k) {
        write_l(column, k, entry_place<T>(to_.values, to_.column_start, column, map_.target[k], size_));
      }
      if (!rules_.unsymmetric) continue;
      for (I k = map_.u_column_start[column - 1] - 1; k < map_.u_column_start[column] - 1; ++k) {
        write_u(k, entry_place<T>(to_.u_values, to_.u_column_start, column, map_.u_target[k], size_));
      }
    }
  }

  // Without blocks an entry's target is its place. Only mirrored entries need their column for scale factors.
  void copy_numbers(I first, I last) const {
    for (I k = map_.column_start[first - 1] - 1; k < map_.column_start[last] - 1; ++k) {
      const T value = scaled(map_.source[k] - 1, 0, map_.scale_index, k);
      to_.values[std::abs(map_.target[k]) - 1] = map_.target[k] < 0 ? mirrored(value) : value;
    }
    if (!rules_.unsymmetric) return;
    for (I k = map_.u_column_start[first - 1] - 1; k < map_.u_column_start[last] - 1; ++k)
      to_.u_values[map_.u_target[k] - 1] = scaled(map_.u_source[k] - 1, 0, map_.u_scale_index, k);
  }

  // All entries as the factor takes them, in the order of the map: another process then needs only their targets.
  void list(T* l, T* u) const {
    for (I column = 1; column <= order_; ++column) {
      for (I k = map_.column_start[column - 1] - 1; k < map_.column_start[column] - 1; ++k) {
        write_l(column, k, {l + k * size_ * size_, size_});
      }
    }
    for (I k = 0; rules_.unsymmetric && k < map_.u_column_start[order_] - 1; ++k) write_u(k, {u + k * size_ * size_, size_});
  }

 private:
  T mirrored(T value) const { return rules_.hermitian ? conjugate(value) : value; }

  void write_l(I column, I k, entry_place<T> to) const {
    const I source = map_.source[k] - 1;
    const bool is_mirrored = map_.target[k] < 0;
    if (size_ == 1) {
      const bool needs_column = is_mirrored && from_.scaling != nullptr;  // else callers may have no permutation
      const T value = scaled(source, needs_column ? permutation_[column - 1] : 0, map_.scale_index, k);
      *to.first = is_mirrored ? mirrored(value) : value;
      return;
    }
    // Of a symmetric matrix the diagonal block has only its upper half, which is the lower one after the turn.
    const bool on_diagonal = k == map_.column_start[column - 1] - 1 &&
                             (map_.scale_index == nullptr || map_.scale_index[k] == permutation_[column - 1]);
    const bool turned = is_mirrored || (!rules_.unsymmetric && on_diagonal);
    write_block(source, to, turned != from_.blocks_by_row, turned && !rules_.unsymmetric);
  }
  void write_u(I k, entry_place<T> to) const {
    const I source = map_.u_source[k] - 1;
    if (size_ == 1) {
      *to.first = scaled(source, 0, map_.u_scale_index, k);
    } else {
      write_block(source, to, !from_.blocks_by_row, false);
    }
  }

  // `column`: of the matrix; 0: where the entry stands.
  T scaled(I source, I column, const I* scale_index, I k) const {
    const T value = from_.values[source];
    const real_of<T>* s = from_.scaling;
    if (s == nullptr) return value;
    const real_of<T>* rows = rules_.unsymmetric ? s + order_ : s;
    // The factors' product may leave the range of numbers.
    return value * s[(column != 0 ? column : map_.entry_column[source]) - 1] * rows[scale_index[k] - 1];
  }

  void write_block(I source, entry_place<T> to, bool transposed, bool mirrors) const {
    const T* block = from_.values + source * size_ * size_;
    for (position c = 0; c < size_; ++c) {
      for (position r = 0; r < size_; ++r) {
        const T value = block[transposed ? r * size_ + c : c * size_ + r];
        to.first[c * to.height + r] = mirrors ? mirrored(value) : value;
      }
    }
  }

  const factor<T, I>& to_;
  value_map<I> map_;
  const I* permutation_;
  I order_;
  const factor_rules& rules_;
  const matrix_values<T>& from_;
  position size_;  // of the blocks that move; scaled matrices move single values
};

template <class T, class I>
void assemble(const factor<T, I>& to, const value_map<I>& map, const I* permutation, I order, const factor_rules& rules,
              const matrix_values<T>& from, I first, I last) {
  assembly<T, I>(to, map, permutation, order, rules, from).run(first, last);
}
#define NUQ_ASSEMBLE(T, I)                                                                                  \
  extern template void assemble(const factor<T, I>&, const value_map<I>&, const I*, I, const factor_rules&, \
                                const matrix_values<T>&, I, I);
NUQ_EACH_FACTOR(NUQ_ASSEMBLE)
#undef NUQ_ASSEMBLE

// Entries that `list` has written, for a process that has no matrix. Its arrays may start elsewhere too.
template <class T, class I>
struct listed_entries {
  const I* column_start = nullptr;
  const position* target = nullptr;
  const T* values = nullptr;
};

// Into L or U; the columns are cleared already.
template <class T, class I>
void place_entries(T* values, const position* start, position size, const listed_entries<T, I>& from, I first, I last) {
  for (I column = first; column <= last; ++column) {
    for (I k = from.column_start[column - 1] - 1; k < from.column_start[column] - 1; ++k) {
      const entry_place<T> to(values, start, column, from.target[k], size);
      const T* const block = from.values + k * size * size;
      for (position c = 0; c < size; ++c) std::copy_n(block + c * size, size, to.first + c * to.height);
    }
  }
}

}  // namespace nuq::solver
