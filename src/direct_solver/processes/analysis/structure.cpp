// The factor's structure. All processes find the same by themselves, but for the counts, which they share.

#include "direct_solver/processes/analysis/steps.hpp"
#include "direct_solver/processes/analysis/together.hpp"
#include "platform/core/solver/analysis/factor_counts.hpp"
#include "platform/core/solver/analysis/factor_structure.hpp"
#include "platform/core/solver/analysis/update_schedule.hpp"

namespace nuq::solver {
namespace {

// Works on the graph and the order that the earlier steps left in record.unfinished. Each process
// finds the whole tree, so only a lack of memory has to be agreed on.
template <class I>
std::int32_t find_tree(distributed_record<I>& record) {
  unfinished_structure<I>& work = record.unfinished;
  return agree_on_memory(record, work.order.find_tree(work.graph, record.whole.memory));
}

template <class I>
std::int32_t count_nonzeros(distributed_record<I>& record) {
  const unfinished_structure<I>& work = record.unfinished;
  const elimination<I>& order = work.order;
  factor_counts<I> counts{{order.count, work.graph.start.data(), work.graph.neighbours.data(), 1},
                          order.node_at.data(),
                          order.place_of.data(),
                          order.parent.data()};
  // Each process counts only its part, which its rank chooses, so the numbers are incomplete until
  // they are summed below.
  counts.part = record.processes.rank();
  counts.parts = record.processes.size();
  const int slices = counts.slices(record.threads);
  // Each slice has its own counter for every column, so the memory grows with the threads: 1000
  // columns in 4 slices take 4000 counters.
  array<I> slice_counts;
  std::int64_t total;
  // The sum over the processes adds up whole arrays, so a column that this process finds nothing
  // for must hold zero.
  std::fill_n(order.nonzeros.data(), order.count, I{0});
  const bool is_done = slice_counts.allocate(std::int64_t{order.count} * slices, record.whole.memory) &&
                       counts.run(slices, slice_counts.data(), order.nonzeros.data(), &total);
  const int error = agree_on_memory(record, is_done);
  // All processes must take part in the sum. It therefore comes after the agreement, and is left
  // out everywhere if one process failed.
  if (error == status::done) record.processes.sum(order.nonzeros.data(), order.count);
  return error;
}

// Decides which process has which panels. The shares only point into two arrays of the record,
// which must live as long as they do. The numbers of processes and leaves are set first because
// the sizes of both arrays follow from them.
template <class I>
bool share_panels(distributed_record<I>& record) {
  process_shares<I>& shares = record.shares;
  shares.processes = static_cast<I>(record.processes.size());
  shares.leaves = record.whole.part_count;
  memory_use& memory = record.whole.memory;
  if (!record.panels_by_process.allocate(shares.panel_words(shares.processes, shares.leaves), memory) ||
      !record.ranks_by_node.allocate(shares.rank_words(shares.leaves), memory)) {
    return false;
  }
  shares.panels = record.panels_by_process.data();
  shares.ranks = record.ranks_by_node.data();
  // Reads the first columns of the panels, so the structure must have been written before.
  shares.share_out(record.whole.dissection(), record.whole.first_column.data());
  return true;
}

// Builds the panels from the order of elimination, then the rows below each, then the factor's
// structure in record.whole. Sends no messages: it answers for this process, and the caller
// agrees.
template <class I>
bool write_structure(distributed_record<I>& record) {
  unfinished_structure<I>& work = record.unfinished;
  memory_use& memory = record.whole.memory;
  supernode_partition<I> partition;
  rows_below<I> below;
  partition.joins_roots = true;
  partition.group_size = work.groups.average_size(work.rows.order);
  if (!partition.build(work.order, memory) || below.build(work.graph, work.order, partition, memory) != status::done)
    return false;
  // The rows below the panels were the last to need the graph here, so its memory is free before
  // the structure is written. The rows, groups and order are still in use.
  work.graph = {};
  factor_structure<I> structure(work.rows, work.groups, work.order, partition, below, record.whole);
  // The order matters: sharing out the panels needs what the first two calls write, and is skipped
  // if one of them fails.
  return structure.write(record.settings) && structure.write_tree() && share_panels(record);
}

template <class I>
std::int32_t find_panels(distributed_record<I>& record) {
  const int error = agree_on_memory(record, write_structure(record));
  // Goes after a failure too. The steps for the tree and the counts read this, so they cannot be
  // repeated alone after this one.
  record.unfinished = {};
  // All have the same status here, so either every process makes the groups or none does.
  if (error == status::done) record.groups.emplace(record.tree(), record.processes);
  return error;
}

}  // namespace
}  // namespace nuq::solver

// The last two steps each make their own update_schedule, so what the counting leaves for the
// listing has to be in record->whole. Their agree_on_memory needs no namespace, because the type
// of the record leads the compiler to it.
#define NUQ_SPREAD_STRUCTURE(prefix, R, I)                                                           \
  extern "C" std::int32_t prefix##parent_omp(nuq::solver::distributed_record<I>* record) {           \
    return nuq::solver::find_tree(*record);                                                          \
  }                                                                                                  \
  extern "C" std::int32_t prefix##nnz_count_omp(nuq::solver::distributed_record<I>* record) {        \
    return nuq::solver::count_nonzeros(*record);                                                     \
  }                                                                                                  \
  extern "C" std::int32_t prefix##symfct_omp(nuq::solver::distributed_record<I>* record) {           \
    return nuq::solver::find_panels(*record);                                                        \
  }                                                                                                  \
  extern "C" std::int32_t prefix##nmod_omp(nuq::solver::distributed_record<I>* record) {             \
    return agree_on_memory(*record, nuq::solver::update_schedule<I>(record->whole).count_updates()); \
  }                                                                                                  \
  extern "C" std::int32_t prefix##for_parallel_fct_omp(nuq::solver::distributed_record<I>* record) { \
    return agree_on_memory(*record, nuq::solver::update_schedule<I>(record->whole).list_updates());  \
  }
NUQ_FOR_EACH_SPREAD_ANALYSIS(NUQ_SPREAD_STRUCTURE)
