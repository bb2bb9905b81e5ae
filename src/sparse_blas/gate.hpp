#pragma once

#include <algorithm>

#include "blas/scalar.hpp"
#include "threading/paying_threads.hpp"

// How many threads a classic sparse product or solve gets. `most` is the caller's limit; in dynamic mode small problems use
// fewer.
namespace nuq::sparse_gate {

struct limits {
  index_t most;
  bool dynamic;
};

// Each thread but one has an output of its own, which costs as much as a few rows: 100 rows for each, and 8 threads at most.
constexpr index_t with_own_outputs(limits l, index_t rows) {
  return l.dynamic ? std::min({std::max<index_t>(rows / 100, 1), l.most, index_t{8}})
                   : std::min(l.most, std::max<index_t>(rows, 1));
}

// The same for entries in any order. Where `few_cores`, more than 8 threads don't help.
constexpr index_t of_entries(limits l, index_t entries, bool few_cores) {
  return l.dynamic ? std::min({std::max<index_t>(entries / 500, 1), l.most, index_t{few_cores ? 8 : 16}}) : l.most;
}

// Rows or columns, `pieces` of them; small matrices use one thread.
constexpr index_t of_pieces(limits l, index_t rows, index_t pieces) {
  return l.dynamic && rows < 100 ? 1 : std::clamp<index_t>(pieces, 1, l.most);
}

// Columns, by the multiplications that they take together.
constexpr index_t of_columns(limits l, index_t cores, index_t entries, index_t columns) {
  if (!l.dynamic) return std::clamp<index_t>(columns, 1, l.most);
  const double work = static_cast<double>(std::max<index_t>(entries, 1)) * static_cast<double>(columns);
  double threads = work < 400.0 * cores ? work / 400 : work < 10000.0 * cores ? cores : work / 5000;
  threads = std::min(threads, static_cast<double>(std::min(l.most, columns)));
  return std::max<index_t>(static_cast<index_t>(threads), 1);
}

}  // namespace nuq::sparse_gate
