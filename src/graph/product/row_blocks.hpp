#pragma once

#include <algorithm>
#include <atomic>

#include "blas/split.hpp"

namespace nuq::graph {

// Rows of a product in blocks for whoever is free: rows differ too much in their work for equal shares. A thread's blocks
// ascend.
class row_blocks {
 public:
  row_blocks(std::int64_t rows, int threads) : rows_(rows), length_(std::clamp<std::int64_t>(rows / (threads * 16), 1, 32)) {}

  template <class Body>
  void take_all(const Body& body) {
    for (std::int64_t start; (start = next_.fetch_add(length_, std::memory_order_relaxed)) < rows_;)
      body(start, std::min(start + length_, rows_));
  }

 private:
  const std::int64_t rows_, length_;
  std::atomic<std::int64_t> next_{0};
};

}  // namespace nuq::graph
