#pragma once

#include <vector>

#include "platform/core/solver/records.hpp"

namespace nuq::test {

// The lists of updates of a system, in which panels without updates have something as well: only their flags say that it
// doesn't count.
template <class I>
struct padded_updates {
  std::vector<std::int64_t> start = {0};
  std::vector<I> source, rows;

  explicit padded_updates(const solver::solver_record<I>& r) {
    for (I s = 1; s <= r.supernode_count; ++s) {
      if (r.has_updates[s - 1] == 0 && s > 1) source.push_back(s - 1), rows.push_back(1);
      source.insert(source.end(), &r.update_source[r.update_start[s - 1]], &r.update_source[r.update_start[s]]);
      rows.insert(rows.end(), &r.update_rows[r.update_start[s - 1]], &r.update_rows[r.update_start[s]]);
      start.push_back(std::ssize(rows));
    }
  }
};

}  // namespace nuq::test
