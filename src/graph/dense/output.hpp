#pragma once

#include <cstddef>

#include "graph/record.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {

// Where a product leaves its elements of 4 bytes, and how they come into y afterwards. Rows without entries have no result:
// with one of them y becomes sparse. y keeps its values if memory is missing.
class dense_output {
 public:
  // The product mustn't write y's own array where x shares it, or where it may fail after it has begun.
  dense_output(nuq_graph_vector& y, const nuq_graph_vector& x, const nuq_graph_matrix& a, std::int64_t nempty, int threads,
               bool may_fail);

  bool ready() const { return ready_; }
  std::int32_t* values() const { return buffer_ ? buffer_.get() : static_cast<std::int32_t*>(y_.values); }
  void store(std::uint32_t value_type);

 private:
  nuq_graph_vector& y_;
  const nuq_graph_matrix& a_;
  const std::int64_t nnz_;
  const int threads_;
  const bool fresh_, sparse_, narrow_;
  work_array<std::int32_t> buffer_, packed_;
  work_array<std::byte> indices_;
  work_array<std::int64_t> counts_;
  bool ready_;
};

}  // namespace nuq::graph
