#pragma once

#include <algorithm>
#include <atomic>

#include "blas/split.hpp"
#include "graph/slices.hpp"

namespace nuq::graph {

// An entry of one matrix brings a whole line of the other one. How many products all of them make, by the lengths of some of
// these lines.
inline double products_about(const void* ptr, const void* idx, std::int64_t lines, const void* other_ptr, std::size_t ptr_size,
                             std::size_t idx_size) {
  if (lines < 1) return 0;
  const std::int64_t first = pointer_at(ptr, 0, ptr_size), entries = pointer_at(ptr, lines, ptr_size) - first;
  const std::int64_t looks = std::min<std::int64_t>(entries, 256);
  std::int64_t met = 0;
  for (std::int64_t look = 0; look < looks; ++look) {
    const std::int64_t other = pointer_at(idx, first + entries / looks * look, idx_size);
    met += pointer_at(other_ptr, other + 1, ptr_size) - pointer_at(other_ptr, other, ptr_size);
  }
  return looks > 0 ? static_cast<double>(met) / static_cast<double>(looks) * static_cast<double>(entries) : 0;
}

// Exactly so many, by some of the lines.
inline std::int64_t products_of(range lines, const void* ptr, const void* idx, const void* other_ptr, std::size_t ptr_size,
                                std::size_t idx_size) {
  std::int64_t sum = 0;
  for (std::int64_t e = pointer_at(ptr, lines.start, ptr_size), end = pointer_at(ptr, lines.end(), ptr_size); e < end; ++e) {
    const std::int64_t other = pointer_at(idx, e, idx_size);
    sum += pointer_at(other_ptr, other + 1, ptr_size) - pointer_at(other_ptr, other, ptr_size);
  }
  return sum;
}

// Rows of a product in blocks for whoever is free: rows differ too much in their work for equal shares. A thread's blocks
// ascend.
class row_blocks {
 public:
  row_blocks(std::int64_t rows, int threads, double products)
      : rows_(rows), length_(std::clamp<std::int64_t>(rows / (threads * 16), 1, std::max(32, rows_with_enough(products)))) {}

  template <class Body>
  void take_all(const Body& body) {
    for (std::int64_t start; (start = next_.fetch_add(length_, std::memory_order_relaxed)) < rows_;)
      body(start, std::min(start + length_, rows_));
  }

 private:
  // Threads would meet too often at the counter if each took a few rows with hardly any products.
  int rows_with_enough(double products) const {
    constexpr double enough = 4096, most = 4096;
    return static_cast<int>(std::min(most, enough * static_cast<double>(rows_) / std::max(products, 1.0)));
  }

  const std::int64_t rows_, length_;
  std::atomic<std::int64_t> next_{0};
};

}  // namespace nuq::graph
