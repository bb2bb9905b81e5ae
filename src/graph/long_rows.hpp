#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "threading/work_array.hpp"

namespace nuq::graph {

// Rows that a product by columns adds very many real products to, and what they have come to in double precision. One sum in
// single precision would lose the later products: so it's emptied now and then.
class long_rows {
 public:
  // Every so many products one is looked at: who is met often has a long row. `row_of` answers for a product's number. Without
  // memory no row counts as long.
  template <class RowOf>
  long_rows(std::int64_t products, int outputs, const RowOf& row_of) {
    constexpr std::int64_t step = 32749, often = 4;
    const std::int64_t looks = products / step;
    if (looks < often) return;
    rows_ = make_work<std::int64_t>(looks);
    if (!rows_) return;
    for (std::int64_t look = 0; look < looks; ++look) rows_[look] = row_of(look * step);
    std::sort(rows_.get(), rows_.get() + looks);
    std::int64_t found = 0;
    for (std::int64_t first = 0, next; first < looks; first = next) {
      const std::int64_t row = rows_[first];
      next = std::upper_bound(rows_.get() + first, rows_.get() + looks, row) - rows_.get();
      if (next - first >= often) rows_[found++] = row;
    }
    sums_ = make_work<double>(found * outputs);
    if (!sums_) return;
    std::fill_n(sums_.get(), found * outputs, 0.0);
    count_ = found;
  }
  bool any() const { return count_ > 0; }

  template <class Body>
  void for_each(const Body& body) const {
    for (std::int64_t i = 0; i < count_; ++i) body(rows_[i]);
  }

  void empty(int output, float* y) {
    for (std::int64_t i = 0; i < count_; ++i) sums_[output * count_ + i] += std::exchange(y[rows_[i]], 0.0F);
  }
  void store(int outputs, float* y) const {
    for (std::int64_t i = 0; i < count_; ++i) {
      double sum = 0;
      for (int output = 0; output < outputs; ++output) sum += sums_[output * count_ + i];
      y[rows_[i]] = static_cast<float>(sum);
    }
  }

 private:
  std::int64_t count_ = 0;
  work_array<std::int64_t> rows_;
  work_array<double> sums_;
};

}  // namespace nuq::graph
