#pragma once

#include "blas/split.hpp"
#include "direct_solver/processes/panels/process_tree.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// Vectors in the factor's order as one process sees them: the rows of its leaves, and those of all separators. Its panels touch
// no others, so it needs no room for them. Both views count rows from the first one of all, and whole vectors are both.
template <class T>
struct tree_vectors {
  columns_view<T> leaves, separators;

  tree_vectors(const columns_view<T>& leaves, const columns_view<T>& separators) : leaves(leaves), separators(separators) {}
  explicit tree_vectors(const columns_view<T>& whole) : tree_vectors(whole, whole) {}

  index_t count() const { return leaves.count; }
  const columns_view<T>& at_level(std::int64_t level) const { return level == 0 ? leaves : separators; }
  tree_vectors columns(index_t begin, index_t end) const {
    const auto some = [&](const columns_view<T>& x) { return columns_view<T>{x.values + begin * x.ld, x.ld, end - begin}; };
    return {some(leaves), some(separators)};
  }
};

// Where a process keeps these rows, if it has no others: those of its leaves, then the separators.
class tree_rows {
 public:
  tree_rows() = default;
  template <class I>
  tree_rows(const process_tree<I>& tree, I rank, const I* first_column, const blocks& shape)
      : leaves_(rows_of(tree.leaves_of(rank), first_column, shape)),
        separators_(rows_of(tree.separators(), first_column, shape)) {}

  template <class I>
  static range rows_of(const supernode_range<I>& panels, const I* first_column, const blocks& shape) {
    if (panels.empty()) return {0, 0};
    const position first = shape.before(first_column[panels.first - 1]);
    return {first, shape.before(first_column[panels.last]) - first};
  }

  position count() const { return leaves_.length + separators_.length; }
  // Of a place in a column the row, and what rows of a level lose to become places.
  position row_at(position place) const { return place + shift(place < leaves_.length ? 0 : 1); }
  position shift(std::int64_t level) const { return level == 0 ? leaves_.start : separators_.start - leaves_.length; }

  template <class T>
  tree_vectors<T> vectors(T* values, index_t columns) const {
    return {{values - shift(0), count(), columns}, {values - shift(1), count(), columns}};
  }
  // Rows before this one become 0.
  template <class T>
  void clear_before(position row, T* values, index_t columns) const {
    for (index_t j = 0; j < columns; ++j, values += count()) {
      std::fill_n(values, std::clamp<position>(row - leaves_.start, 0, leaves_.length), T(0));
      std::fill_n(values + leaves_.length, std::clamp<position>(row - separators_.start, 0, separators_.length), T(0));
    }
  }

 private:
  range leaves_{0, 0}, separators_{0, 0};
};

}  // namespace nuq::solver
