#pragma once

#include <algorithm>

#include "threading/work_array.hpp"

namespace nuq {

// Square blocks to copy parts of operands into. Without memory they are small, and the call is slower.
template <class E>
class square_blocks {
 public:
  explicit square_blocks(index_t count) : memory_(make_work<E>(count * large * large)), edge_(memory_ ? large : small) {}

  index_t edge() const { return edge_; }
  E* operator[](index_t block) { return (memory_ ? memory_.get() : fallback_) + block * edge_ * edge_; }

  static constexpr index_t largest_edge = 128;

 private:
  static constexpr index_t large = largest_edge, small = 16, most = 3;

  work_array<E> memory_;
  index_t edge_;
  E fallback_[most * small * small];
};

}  // namespace nuq
