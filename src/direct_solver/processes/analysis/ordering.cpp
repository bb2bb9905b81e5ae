// The order of elimination: all processes cut the graph alike, then each orders a part of its own.

#include "direct_solver/analysis/node_ordering.hpp"
#include "direct_solver/processes/analysis/steps.hpp"
#include "direct_solver/processes/analysis/together.hpp"
#include "platform/core/solver/analysis/dissection.hpp"

namespace nuq::solver {
namespace {

template <class I>
void count_from_one(array<I>& numbers) {
  for (I& number : numbers) ++number;
}

// The graph of groups of rows, from that of the rows.
template <class I>
[[nodiscard]] bool join_groups(const row_groups<I>& groups, symmetric_graph<I>& graph, memory_use& memory) {
  // Joining rows can only drop edges, so the old number of neighbours is room enough. On failure
  // the old graph is still whole, as it is replaced only at the end.
  array<I> start, neighbours, seen_by;
  if (!start.allocate(groups.count + std::int64_t{1}, memory) || !neighbours.allocate(graph.neighbours.size(), memory) ||
      !seen_by.allocate(groups.count, memory, 0)) {
    return false;
  }
  I next = start[0] = 1;
  for (I group = 1; group <= groups.count; ++group) {
    // A group counts itself as seen, which keeps edges between its own rows out of the result.
    seen_by[group - 1] = group;
    for (I i = 0; i < groups.size(group); ++i) {
      const I row = groups.row(group, i);
      for (I e = graph.start[row - 1]; e < graph.start[row]; ++e) {
        const I other = groups.of(graph.neighbours[e - 1]);
        // Lists each neighbouring group once. If rows 1 and 2 form group 1, rows 3 and 4 group 2,
        // and the edges are 1-3, 1-4 and 2-3, the first one finds 0 in seen_by[1], leaves 1 there
        // and lists group 2; the other two find 1 and add nothing. start[1] is then 2.
        if (std::exchange(seen_by[other - 1], group) != group) neighbours[next++ - 1] = other;
      }
    }
    start[group] = next;
  }
  graph = {groups.count, std::move(start), std::move(neighbours)};
  return true;
}

// From now on rows are known by the blocks that they belong to, and all numbers count from 1.
template <class I>
bool take_graph(distributed_record<I>& record) {
  unfinished_structure<I>& work = record.unfinished;
  row_graph<I>& rows = record.whole.rows_to_order;
  // Must be asked before the move below empties the array.
  const bool in_blocks = static_cast<bool>(rows.block_of_row);
  if (in_blocks) {
    work.group = std::move(rows.block_of_row);
    count_from_one(work.group);
  } else {
    work.group = std::move(record.group);
  }
  work.rows = {.kind = record.whole.kind, .order = record.order};
  // Points into work.group, which therefore has to stay in place as long as work.rows is used.
  work.rows.group = work.group.data();
  work.rows.group_count = in_blocks ? rows.graph.count : record.group_count;
  work.rows.stores_blocks = in_blocks;
  work.graph.count = rows.graph.count;
  work.graph.start = std::move(rows.graph.start);
  work.graph.neighbours = std::move(rows.graph.nodes);
  count_from_one(work.graph.start);
  count_from_one(work.graph.neighbours);
  // Gives back what was not moved out; the count was needed until here.
  rows = {};
  memory_use& memory = record.whole.memory;
  // The order matters: the groups must be read before their count is compared, and joining changes
  // the count that the last allocation uses. A graph with one node per group already needs no
  // joining.
  return work.groups.read(work.rows, memory) &&
         (work.graph.count == work.groups.count || join_groups(work.groups, work.graph, memory)) &&
         work.order.allocate(work.graph.count, memory);
}

// How many rows each leaf and each separator has: level by level from the leaves up, the root at 2 leaves - 2.
template <class I>
class range_sizes {
 public:
  range_sizes(const unfinished_structure<I>& work, I* sizes) : work_(work), sizes_(sizes) {}

  void write(I all_slots) const {
    std::fill_n(sizes_, all_slots, I{0});
    const I leaves = work_.order.leaves;
    if (leaves == 1) {
      sizes_[all_slots - 2] = rows(0);
    } else {
      // Leaves are pairs 0 to leaves - 1 of the tree, separators follow from leaves + 1, each
      // before those of its two halves. The halving needs a power of two.
      visit(leaves, 0, leaves + 1, all_slots, 1, 0);
    }
  }

 private:
  // `nodes`: of the tree at this level.
  void visit(I leaves, I first_leaf, I separator, I all_slots, I nodes, I node) const {
    // With 8 slots and 4 leaves, the root goes to 6, its two separators to 4 and 5, and the leaves
    // to 0 to 3. With only 2 leaves in the same 8 slots, these go to 4 and 5, and 0 to 3 stay 0.
    sizes_[all_slots - 2 * nodes + node] = rows(leaves == 1 ? first_leaf : separator);
    if (leaves == 1) return;
    const I half = leaves / 2;
    visit(half, first_leaf, separator + 1, all_slots, 2 * nodes, 2 * node);
    visit(half, first_leaf + half, separator + half, all_slots, 2 * nodes, 2 * node + 1);
  }
  I rows(I pair) const {
    I sum = 0;
    // Each pair holds a first and a last place, both included and counted from 1; a last place
    // below the first gives 0 rows.
    for (I place = work_.order.tree[2 * pair]; place <= work_.order.tree[2 * pair + 1]; ++place)
      sum += work_.groups.size(work_.order.node_at[place - 1]);
    return sum;
  }

  const unfinished_structure<I>& work_;
  I* sizes_;
};

template <class I>
std::int32_t order_rows(distributed_record<I>& record, I* sizes) {
  unfinished_structure<I>& work = record.unfinished;
  record.whole.last_rows = record.last != nullptr ? std::count(record.last, record.last + record.order, I{1}) : 0;
  const bool has_graph = take_graph(record);
  dissection<I> order(work.graph, work.groups, record.last, work.order, record.whole.memory);
  const bool is_ready = has_graph && order.prepare(record.settings.leaf_domains);
  // A process that lacks memory does not return by itself: all agree first, so that none enters
  // the common ordering alone.
  if (const int error = agree_on_memory(record, is_ready); error != status::done) return error;
  // Kept now, since the ordering gets `leaves` by reference and may change it. `sizes` needs room
  // for twice this number.
  const I wanted_leaves = work.order.leaves;
  const auto together = [&](I count, const I* start, const I* neighbours, I* node_at, I* place_of, I* tree, I& leaves) {
    return ordering::order_together<I>(record.processes, {count, start, neighbours, 1}, record.threads, node_at, place_of, tree,
                                       leaves);
  };
  const bool is_ordered = order.order_with(together);
  const int error = agree_on_memory(record, is_ordered && order.take_order());
  if (error == status::done && sizes != nullptr) range_sizes<I>(work, sizes).write(2 * wanted_leaves);
  return error;
}

}  // namespace
}  // namespace nuq::solver

#define NUQ_SPREAD_ORDERING(prefix, R, I)                                                              \
  extern "C" std::int32_t prefix##my_metis_omp(nuq::solver::distributed_record<I>* record, I* sizes) { \
    return nuq::solver::order_rows(*record, sizes);                                                    \
  }
NUQ_FOR_EACH_SPREAD_ANALYSIS(NUQ_SPREAD_ORDERING)
