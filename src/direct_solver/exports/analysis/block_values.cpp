// The matrix's values in the blocks that the parallel analysis has found: one block row behind the other, each a dense matrix
// by rows.

#include "direct_solver/exports/analysis/block_values.hpp"
#include "direct_solver/analysis/similar_rows.hpp"

namespace nuq::solver {
namespace {

// Sizing and copying both go through each_column, so the widths summed in `run` match the steps
// that `copy` takes. Rows, columns and blocks count from 0 here.
template <class T, class I>
class block_values {
 public:
  block_values(row_graph<I>& rows, const T* values, int threads) : rows_(rows), values_(values), threads_(threads) {}

  // The earlier values stay until the new ones are complete.
  int run(memory_use& memory) {
    const I blocks = count();
    array<position> start;
    value_array to;
    // One more than the blocks, so that start[blocks] is the total and each block's length is a
    // difference.
    if (!start.allocate(blocks + std::int64_t{1}, memory)) return status::out_of_memory;
    start[0] = 0;
    // A block of 2 rows whose column blocks have sizes 2 and 3 takes 5 * 2 = 10 values.
    for (I block = 0; block < blocks; ++block) {
      position width = 0;
      each_column(block, [&](I other) { width += size(other); });
      start[block + 1] = start[block] + width * size(block);
    }
    if (!to.template allocate<T>(start[blocks], memory)) return status::out_of_memory;
    // Threads take separate runs of blocks, and each block has its own stretch of `to`, so no
    // locking is needed.
    run_team(paying_threads(threads_, 0, static_cast<double>(start[blocks]) * sizeof(T)), [&](int rank, int team) {
      for (I block = first_of(rank, team, start); block < first_of(rank + 1, team, start); ++block) {
        copy(block, to.template values<T>() + start[block], start[block + 1] - start[block]);
      }
    });
    // Only now, with both allocations behind it, does the record change; an earlier return leaves
    // it as it was.
    rows_.block_value_start = std::move(start);
    rows_.block_values = std::move(to);
    return status::done;
  }

 private:
  I count() const { return rows_.graph.count; }
  I size(I block) const { return rows_.block_start[block + 1] - rows_.block_start[block]; }

  // Equal numbers of values for all threads.
  I first_of(int rank, int team, const array<position>& start) const {
    // Finds the first block that starts at or behind the thread's share. With starts 0, 4, 10, 12,
    // 20 and two threads, thread 1 looks for 10 and begins at block 2.
    const position values = start[count()];
    if (rank == team) return count();
    return static_cast<I>(std::lower_bound(start.begin(), start.begin() + count(), values * rank / team) - start.begin());
  }

  // Of a symmetric matrix the blocks from the diagonal on.
  template <class Visit>
  void each_column(I block, Visit&& visit) const {
    // The whole pattern has its own lists of column blocks, which are visited as they stand.
    if (rows_.is_whole) {
      const array<I>& start = rows_.input_block_start;
      std::for_each(rows_.input_block_columns.data() + start[block], rows_.input_block_columns.data() + start[block + 1],
                    visit);
      return;
    }
    // The diagonal block comes first, then the later neighbours, which upper_bound finds only in
    // sorted lists. Block 2 with neighbours 0, 1, 4, 5 visits 2, 4, 5.
    visit(block);
    const I* const nodes = rows_.graph.nodes.data();
    const I* const end = nodes + rows_.graph.start[block + 1];
    std::for_each(std::upper_bound(nodes + rows_.graph.start[block], end, block), end, visit);
  }

  // Zeros first, because the input has only some of the block's entries. Then `to` moves on by
  // each column block's width, row after row.
  void copy(I block, T* to, position values) const {
    std::fill_n(to, values, T(0));
    for (I row = rows_.block_start[block]; row < rows_.block_start[block + 1]; ++row) {
      // `e` goes through the row just once, so columns must ascend in the row and in the visited
      // blocks.
      I e = rows_.input_start[row];
      const I end = rows_.input_start[row + 1];
      each_column(block, [&](I other) {
        const I first = rows_.block_start[other], behind = rows_.block_start[other + 1];
        while (e < end && rows_.input_columns[e] < first) ++e;
        // In a block with columns 3 and 4, an entry of column 4 lands at to[1].
        for (; e < end && rows_.input_columns[e] < behind; ++e) to[rows_.input_columns[e] - first] = values_[e];
        to += behind - first;
      });
    }
  }

  row_graph<I>& rows_;
  const T* values_;
  int threads_;
};

// The values come untyped in the call, so T must be chosen by the entry point. The memory is
// booked on the call's record.
template <class T, class I>
int copy_values(phase_call<I>& call) {
  row_graph<I>& rows = call.record->rows_to_order;
  if (!rows.block_start) return status::done;  // no blocks
  return block_values<T, I>(rows, static_cast<const T*>(call.values), call.threads).run(call.record->memory);
}

}  // namespace
}  // namespace nuq::solver

#define NUQ_BLOCK_VALUES(prefix, kind, T, I)                                                        \
  extern "C" std::int32_t prefix##pds_copy_a2l_value_omp_##kind(nuq::solver::phase_call<I>* call) { \
    return nuq::solver::copy_values<T>(*call);                                                      \
  }
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_BLOCK_VALUES)
