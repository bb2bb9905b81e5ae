#pragma once

#include "platform/core/solver/supernode/update.hpp"

namespace nuq::solver {

// For each panel the earlier ones that change it, and the buffer that a thread needs for that.
template <class I>
class update_schedule {
 public:
  explicit update_schedule(solver_record<I>& record) : record_(record) {}

  [[nodiscard]] bool write() { return count_updates() && list_updates(); }

  // Leaves the starts one place further on, until the lists are there.
  [[nodiscard]] bool count_updates() {
    const I count = record_.supernode_count;
    if (!record_.update_start.allocate(count + std::int64_t{2}, record_.memory, 0)) return false;
    position* const next = record_.update_start.data();
    each_update([&](I, I target, position, position) { ++next[target + 1]; });
    for (I s = 0; s <= count; ++s) next[s + 1] += next[s];
    return true;
  }

  [[nodiscard]] bool list_updates() {
    const I count = record_.supernode_count;
    position* const next = record_.update_start.data();
    if (!record_.has_updates.allocate(count, record_.memory) || !record_.order_of_work.allocate(count, record_.memory) ||
        !record_.update_source.allocate(next[count + 1], record_.memory) ||
        !record_.update_rows.allocate(next[count + 1], record_.memory)) {
      return false;
    }
    position largest = 0, largest_square = 1;
    each_update([&](I source, I target, position from, position to) {
      largest = std::max(largest, length(source, from, to));
      record_.update_source[next[target]] = source;
      record_.update_rows[next[target]++] = static_cast<I>(record_.row_start[source] - 1 - from);
    });
    // Each start has moved to the end of its list, which is where the next panel's begins.
    for (I s = 0; s < count; ++s) {
      record_.has_updates[s] = next[s + 1] > next[s];
      record_.order_of_work[s] = s + 1;
      const position width = scalars(record_.first_column[s], record_.first_column[s + 1]);
      largest_square = std::max(largest_square, width * width);
    }
    // Behind the updates the matrix's own diagonal block waits; a panel of one column needs two numbers for its pivots.
    const position area = record_.block_size * record_.block_size;
    record_.work_length = (largest + std::max<position>(largest_square, 2) + area - 1) / area;
    return true;
  }

 private:
  position scalars(I first, I end) const { return record_.shape().before(end) - record_.shape().before(first); }

  // Scalars behind the rows from place `from` to `to` of the lists.
  position scalar_rows(position from, position to) const {
    if (record_.block_start.data() == nullptr) return (to - from) * record_.block_size;
    position sum = 0;
    for (; from < to; ++from) sum += record_.shape().in(record_.rows[from]);
    return sum;
  }

  position length(I source, position from, position to) const {
    return update_length(scalar_rows(from, record_.row_start[source] - 1), scalar_rows(from, to),
                         scalars(record_.first_column[source - 1], record_.first_column[source]));
  }

  // visit(source, target, places of the first row inside the target and of the first one beyond), sources rising.
  template <class Visit>
  void each_update(Visit&& visit) const {
    for (I source = 1; source <= record_.supernode_count; ++source) {
      const position end = record_.row_start[source] - 1;
      position from = record_.row_start[source - 1] - 1 + record_.first_column[source] - record_.first_column[source - 1];
      while (from < end) {
        const I target = record_.column_supernode[record_.rows[from] - 1];
        position to = from + 1;
        while (to < end && record_.rows[to] < record_.first_column[target]) ++to;
        visit(source, target, from, to);
        from = to;
      }
    }
  }

  solver_record<I>& record_;
};

}  // namespace nuq::solver
