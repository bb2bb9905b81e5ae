#pragma once

#include <algorithm>

#include "graph/types.hpp"

namespace nuq::graph {

// Asks a vector mask about one row after the other, in ascending order. A full mask has a value for each row, and its indices
// aren't read; those of a sparse one ascend.
template <class Index, class Value>
class mask_test {
 public:
  mask_test(bool full, std::int64_t nnz, const void* indices, const void* values, bool complemented)
      : full_(full),
        complemented_(complemented),
        nnz_(nnz),
        indices_(static_cast<const Index*>(indices)),
        values_(static_cast<const Value*>(values)) {}

  // Of a full mask only, in any order.
  bool lets_through_at(std::int64_t row) const { return is_set(values_[row]) != complemented_; }

  bool lets_through(std::int64_t row) {
    if (full_) return lets_through_at(row);
    seek(row);
    bool set = false;
    for (std::int64_t j = at_; j < nnz_ && indices_[j] == row; ++j) set |= is_set(values_[j]);
    return set != complemented_;
  }

 private:
  // Masks often have a hundred times as many entries as there are rows to ask about: steps double until they pass the row.
  void seek(std::int64_t row) {
    std::int64_t step = 1;
    while (at_ + step < nnz_ && indices_[at_ + step] < row) {
      at_ += step;
      step *= 2;
    }
    at_ = std::lower_bound(indices_ + at_, indices_ + std::min(at_ + step, nnz_), row) - indices_;
  }

  const bool full_, complemented_;
  const std::int64_t nnz_;
  const Index* const indices_;
  const Value* const values_;
  std::int64_t at_ = 0;
};

}  // namespace nuq::graph
