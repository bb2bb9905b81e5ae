#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "sparse_handle/storage/lines.hpp"
#include "threading/work_array.hpp"

namespace nuq {

// Never true of renumbered entries: each column has one.
template <class T, class I>
bool has_few_filled_columns(const line_view<T, I>& matrix) {
  constexpr index_t many = 1 << 20, columns_per_entry = 8;
  return matrix.width > many && matrix.lines > 0 && split::one_pointer(matrix.starts, matrix.ends) &&
         matrix.entries() < matrix.width / columns_per_entry;
}

// The entries of a matrix with very many columns, most of them empty, by new numbers: those of the columns that have entries,
// in their order. A bit for each column tells them, so that looking them up stays in cache.
template <class I>
class filled_columns {
 public:
  template <class T>
  explicit filled_columns(const line_view<T, I>& matrix) : indices_(make_work<I>(matrix.last(matrix.lines - 1))) {
    const index_t words = matrix.width / 64 + 1, first = matrix.first(0), last = matrix.last(matrix.lines - 1);
    const auto filled = make_work<std::uint64_t>(words);
    const auto before = make_work<I>(words);
    if (!indices_ || !filled || !before) return;
    std::fill_n(filled.get(), words, 0);
    const auto column = [&](index_t p) { return static_cast<index_t>(matrix.indices[p]) - matrix.base; };
    for (index_t p = first; p < last; ++p) filled[column(p) / 64] |= std::uint64_t{1} << column(p) % 64;
    for (index_t word = 0; word < words; ++word) {
      before[word] = static_cast<I>(count_);
      count_ += std::popcount(filled[word]);
    }
    columns_ = make_work<I>(count_);
    if (!columns_) return;
    for (index_t p = first; p < last; ++p) {
      const std::uint64_t lower = (std::uint64_t{1} << column(p) % 64) - 1;
      const I number = before[column(p) / 64] + static_cast<I>(std::popcount(filled[column(p) / 64] & lower));
      columns_[number] = static_cast<I>(column(p));
      indices_[p] = number + matrix.base;
    }
  }
  explicit operator bool() const { return columns_ != nullptr; }
  index_t count() const { return count_; }
  const I* indices() const { return indices_.get(); }
  I column(index_t number) const { return columns_[number]; }

 private:
  index_t count_ = 0;
  work_array<I> indices_, columns_;
};

}  // namespace nuq
