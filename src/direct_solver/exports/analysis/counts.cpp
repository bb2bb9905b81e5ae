// The counts of factor_counts.hpp for callers with plain arrays, and for the record of the parallel analysis.

#include "direct_solver/analysis/record_routines.hpp"
#include "direct_solver/analysis/routines.hpp"
#include "platform/core/solver/analysis/factor_counts.hpp"

namespace nuq::solver {
namespace {

// For n of zero or less this returns at once and leaves total, column_counts and status as they
// were. Otherwise status becomes 0, or 1 when the work array can't be had or the run fails.
template <class I>
void count_nonzeros(const factor_counts<I>& work, std::int64_t* total, I* column_counts, I* status) {
  const I n = work.pattern.count;
  if (n <= 0) return;
  std::int64_t threads;
  nuq_pds_pds_get_omp_num_threads(&threads);
  const int slices = work.slices(threads);
  const work_array<I> counts = make_work<I>(static_cast<std::int64_t>(n) * slices, 64);
  if (counts && n == 1) *column_counts = 0;  // others add to what stands there
  *status = counts && work.run(slices, counts.get(), column_counts, total) ? 0 : 1;
}

// The total is needed only as an output of run and is dropped here; the column counts are what the
// record keeps.
template <class I>
std::int32_t count_nonzeros(solver_record<I>& record) {
  row_graph<I>& rows = record.rows_to_order;
  const I n = rows.graph.count;
  // The pattern is given without the trailing 1, and the work without the row counts, that
  // NUQ_FACTOR_COUNTS passes, so both members take their defaults.
  const factor_counts<I> work{
      {n, rows.graph.start.data(), rows.graph.nodes.data()}, rows.node_at.data(), rows.place_of.data(), rows.parent.data()};
  const int slices = work.slices(rows.threads);
  array<I> counts, slice_counts;
  std::int64_t total;
  if (!counts.allocate(n, record.memory, 0) || !slice_counts.allocate(static_cast<std::int64_t>(n) * slices, record.memory) ||
      !work.run(slices, slice_counts.data(), counts.data(), &total)) {
    return status::out_of_memory;
  }
  // The record gets the new counts only after the run has succeeded; when memory runs out, its
  // column_counts stay as they were.
  rows.column_counts = std::move(counts);
  return status::done;
}

}  // namespace
}  // namespace nuq::solver

// The scalar inputs come by address, and the unnamed pointer before status is ignored.
#define NUQ_FACTOR_COUNTS(prefix, I)                                                                                          \
  extern "C" void prefix##lnnt_zarelo(const I* n, const I* start, const I* columns, const I* permutation, const I* inverse,   \
                                      const I* parent, std::int64_t* total, I* row_counts, I* column_counts, const void*,     \
                                      I* status) {                                                                            \
    nuq::solver::count_nonzeros<I>({{*n, start, columns, 1}, permutation, inverse, parent, row_counts}, total, column_counts, \
                                   status);                                                                                   \
  }
NUQ_FOR_EACH_SOLVER_WIDTH(NUQ_FACTOR_COUNTS)

#define NUQ_RECORD_COUNTS(prefix, I)                                                         \
  extern "C" std::int32_t prefix##pds_nnz_count_omp(nuq::solver::solver_record<I>* record) { \
    return nuq::solver::count_nonzeros(*record);                                             \
  }
NUQ_FOR_EACH_SOLVER_BUILD(NUQ_RECORD_COUNTS)
