#pragma once

#include <algorithm>
#include <cstring>
#include <limits>

#include "graph/sparse/ring.hpp"
#include "sparse_blas/index_table.hpp"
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
  R* sum(std::int64_t row) const { return reached_[row] ? values_ + row : nullptr; }

 private:
  std::uint8_t* const reached_;
  R* const values_;
};

// For few products among many rows, with a list of the rows found.
template <class Ring, class I>
class few_rows {
 public:
  using R = typename Ring::result;

  explicit few_rows(std::int64_t products)
      : rows_(make_work<I>(products, 4096)), ready_(rows_ && values_.clear(products, R{})) {}
  bool ready() const { return ready_; }

  void add(std::int64_t row, R product) {
    auto& place = values_[static_cast<I>(row)];
    if (place.index == values_.free) {
      place = {static_cast<I>(row), product};
      rows_[count_++] = place.index;
    } else if constexpr (has_values<Ring>) {
      place.value = Ring::add(place.value, product);
    }
  }

  I* rows() const { return rows_.get(); }
  std::int64_t count() const { return count_; }
  R value(I row) const { return values_[row].value; }

 private:
  index_table<I, R> values_;
  work_array<I> rows_;
  bool ready_;
  std::int64_t count_ = 0;
};

}  // namespace nuq::graph::sparse
