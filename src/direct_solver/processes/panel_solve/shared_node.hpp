#pragma once

#include "platform/core/processes/group.hpp"
#include "platform/core/solver/analysis/process_shares.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

template <class I>
inline constexpr supernode_range<I> all_panels{1, std::numeric_limits<I>::max()};

// A node of the dissection whose panels several processes share, each a run of them, and their right-hand sides. A process
// knows only its own rows; in the others it collects what its panels change there.
template <class T, class I>
struct shared_node {
  const distributed::group& processes;
  process_shares<I> shares;
  I level;
  I lowest_rank;          // of the node's processes, among all
  const I* first_column;  // of each panel
  blocks shape;
  columns_view<T> x;  // all columns
  T* buffer;          // for each column as many numbers as the longest run of the node has rows

  struct rows {
    position first = 0, count = 0;
  };

  supernode_range<I> run_of(int member) const { return shares.of(static_cast<I>(lowest_rank + member), level); }
  rows rows_of(int member) const {
    const supernode_range<I> run = run_of(member);
    if (run.empty()) return {};
    const position first = shape.before(first_column[run.first - 1]);
    return {first, shape.before(first_column[run.last]) - first};
  }

  // Several columns travel as one message: they are packed into the buffer. One needs no copy.
  T* pack(const rows& part) const {
    if (x.count == 1) return x.values + part.first;
    for (index_t j = 0; j < x.count; ++j) std::copy_n(x.values + j * x.ld + part.first, part.count, buffer + j * part.count);
    return buffer;
  }
  void unpack(const rows& part) const {
    if (x.count == 1) return;
    for (index_t j = 0; j < x.count; ++j) std::copy_n(buffer + j * part.count, part.count, x.values + j * x.ld + part.first);
  }
  void add_from_buffer(const rows& part) const {
    for (index_t j = 0; j < x.count; ++j) {
      T* const to = x.values + j * x.ld + part.first;
      for (position i = 0; i < part.count; ++i) to[i] += buffer[j * part.count + i];
    }
  }
};

}  // namespace nuq::solver
