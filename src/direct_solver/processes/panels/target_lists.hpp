#pragma once

#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// Which later panels each one changes: a column of the target, and how many of the source's last rows take part. Starts count
// from 1.
template <class I>
struct target_lists {
  const position* start = nullptr;
  const I* column = nullptr;
  const I* rows = nullptr;
};

// The update lists of an analysed matrix turned round: they have the sources of each panel, these its targets.
template <class I>
class turned_updates {
 public:
  [[nodiscard]] bool build(solver_record<I>& record) {
    const I count = record.supernode_count;
    const std::int64_t updates = record.update_start[count];
    if (!start_.allocate(count + std::int64_t{2}, record.memory, 0) || !column_.allocate(updates, record.memory) ||
        !rows_.allocate(updates, record.memory)) {
      return false;
    }
    for (std::int64_t u = 0; u < updates; ++u) ++start_[record.update_source[u] + 1];
    start_[0] = start_[1] = 1;
    for (I s = 1; s <= count; ++s) start_[s + 1] += start_[s];
    for (std::int64_t u = 0; u < updates; ++u) {
      const I source = record.update_source[u];
      const position place = start_[source]++ - 1;  // starts move to where the next source begins
      rows_[place] = record.update_rows[u];
      column_[place] = record.rows[record.row_start[source] - 1 - record.update_rows[u]];
    }
    return true;
  }

  target_lists<I> lists() const { return {start_.data(), column_.data(), rows_.data()}; }

 private:
  array<position> start_;
  array<I> column_, rows_;
};

}  // namespace nuq::solver
