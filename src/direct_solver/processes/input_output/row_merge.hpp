#pragma once

#include <algorithm>
#include <functional>
#include <numeric>

#include "threading/work_array.hpp"

namespace nuq::distributed {

// Writes rows of a sparse matrix that come in parts: entries for the same column are added up, in the order in which they
// come, and each row is sorted. An entry is a block of `block` numbers; without values only the columns count.
template <class T, class I>
class row_merge {
 public:
  // Room for all entries that come, and for the longest row, which has one entry for each of n columns at most.
  row_merge(std::int64_t n, I base, std::int64_t block, I* columns, T* values, std::int64_t longest_row)
      : columns_(columns),
        values_(values),
        block_(block),
        base_(base),
        n_(n),
        place_(make_work<I>(n)),
        order_(make_work<I>(longest_row)),
        old_columns_(make_work<I>(longest_row)),
        old_values_(make_work<T>(values != nullptr ? longest_row * block : 0)) {
    if (place_) std::fill_n(place_.get(), n, I{-1});
  }
  explicit operator bool() const { return place_ && order_ && old_columns_ && old_values_; }

  void add(const I* columns, const T* values, I count) {
    if (end_ == row_ && is_increasing(columns, count)) {
      append(columns, values, count);
      return;
    }
    if (count == end_ - row_ && std::equal(columns, columns + count, columns_ + row_)) {  // copies of one matrix
      if (values_ != nullptr) add_to(values_ + row_ * block_, values, count * block_);
      return;
    }
    for (; found_ < end_; ++found_) place_[columns_[found_] - base_] = found_;
    for (I e = 0; e < count; ++e) {
      if (columns[e] < base_ || columns[e] - base_ >= n_) {
        is_valid_ = false;
        continue;
      }
      I& place = place_[columns[e] - base_];
      if (place >= row_) {
        if (values_ != nullptr) add_to(values_ + place * block_, values + e * block_, block_);
        continue;
      }
      is_sorted_ = is_sorted_ && (end_ == row_ || columns_[end_ - 1] < columns[e]);
      place = end_;
      append(columns + e, values + e * block_, 1);
    }
    found_ = end_;
  }

  // False: a column doesn't exist. Its entries are left out.
  bool is_valid() const { return is_valid_; }

  // Answers where the next row begins.
  I end_row() {
    if (!is_sorted_) sort();
    is_sorted_ = true;
    return row_ = found_ = end_;
  }

 private:
  bool is_increasing(const I* columns, I count) const {
    if (count > 0 && (columns[0] < base_ || columns[count - 1] - base_ >= n_)) return false;
    return std::adjacent_find(columns, columns + count, std::greater_equal<>{}) == columns + count;
  }
  void append(const I* columns, const T* values, I count) {
    std::copy_n(columns, count, columns_ + end_);
    if (values_ != nullptr) std::copy_n(values, count * block_, values_ + end_ * block_);
    end_ += count;
  }
  static void add_to(T* to, const T* from, std::int64_t count) {
    for (std::int64_t i = 0; i < count; ++i) to[i] += from[i];
  }
  void sort() {
    const I length = end_ - row_;
    std::copy_n(columns_ + row_, length, old_columns_.get());
    if (values_ != nullptr) std::copy_n(values_ + row_ * block_, length * block_, old_values_.get());
    std::iota(order_.get(), order_.get() + length, I{0});
    std::sort(order_.get(), order_.get() + length, [&](I a, I b) { return old_columns_[a] < old_columns_[b]; });
    for (I i = 0; i < length; ++i) {
      columns_[row_ + i] = old_columns_[order_[i]];
      if (values_ != nullptr) std::copy_n(old_values_.get() + order_[i] * block_, block_, values_ + (row_ + i) * block_);
    }
  }

  I* columns_;
  T* values_;
  std::int64_t block_;
  I base_;
  std::int64_t n_;
  I row_ = 0, end_ = 0;  // of the row that is being written
  I found_ = 0;          // up to here place_ knows the entries
  bool is_sorted_ = true, is_valid_ = true;
  work_array<I> place_;  // of each column's last entry; only those from row_ on belong to this row
  work_array<I> order_, old_columns_;
  work_array<T> old_values_;
};

}  // namespace nuq::distributed
