#pragma once

#include <algorithm>
#include <cstring>
#include <limits>

#include "graph/sparse/ring.hpp"
#include "threading/work_array.hpp"

// Where the products of one thread are added up. Nothing is shared: threads need no locks, and sums no luck to be the same
// again.
namespace nuq::graph::sparse {

// A byte and a value for each row of the matrix. Rows come out in order without a sort.
template <class Ring>
class row_table {
 public:
  using R = typename Ring::result;

  row_table(std::uint8_t* reached, R* values) : reached_(reached), values_(values) {}

  void add(std::int64_t row, R product) {
    if constexpr (has_values<Ring>) {
      // Selected, not branched on: half of the products are their row's first one.
      const R sum = reached_[row] ? values_[row] : Ring::nothing;
      values_[row] = Ring::add(sum, product);
    }
    reached_[row] = 1;
  }
  void set(std::int64_t row, R value) const {
    values_[row] = value;
    reached_[row] = 1;
  }

 private:
  std::uint8_t* const reached_;
  R* const values_;
};

// For few products among many rows: open addressing, twice as many slots as products, and a list of the rows found.
template <class Ring, class I>
class hash_table {
 public:
  using R = typename Ring::result;

  explicit hash_table(std::int64_t products) {
    while ((std::int64_t{1} << bits_) <= 2 * products) ++bits_;
    const std::int64_t slots = std::int64_t{1} << bits_;
    keys_ = make_work<I>(slots);
    values_ = make_work<R>(slots);
    rows_ = make_work<I>(products, 4096);
    if (keys_) std::fill_n(keys_.get(), slots, free);
  }
  bool ready() const { return keys_ && values_ && rows_; }

  void add(std::int64_t row, R product) {
    const std::int64_t slot = find(static_cast<I>(row));
    if (keys_[slot] == free) {
      keys_[slot] = rows_[count_++] = static_cast<I>(row);
      values_[slot] = product;
    } else if constexpr (has_values<Ring>) {
      values_[slot] = Ring::add(values_[slot], product);
    }
  }

  I* rows() const { return rows_.get(); }
  std::int64_t count() const { return count_; }
  R value(I row) const { return values_[find(row)]; }

 private:
  static constexpr I free = -1;

  std::int64_t find(I row) const {
    const std::uint64_t last = (std::uint64_t{1} << bits_) - 1;
    // The upper bits of the product depend on all bits of the row.
    std::uint64_t slot = static_cast<std::uint64_t>(row) * 0x9e3779b97f4a7c15u >> (64 - bits_);
    while (keys_[slot] != row && keys_[slot] != free) slot = (slot + 1) & last;
    return static_cast<std::int64_t>(slot);
  }

  int bits_ = 1;
  work_array<I> keys_, rows_;
  work_array<R> values_;
  std::int64_t count_ = 0;
};

}  // namespace nuq::graph::sparse
