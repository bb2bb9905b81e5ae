// The nonzeros of the factor, counted by all processes: each walks the elimination tree for some of the rows.

#include "direct_solver/analysis/factor_counts.hpp"
#include "direct_solver/analysis/routines.hpp"
#include "direct_solver/distributed/input_output/pieces.hpp"
#include "direct_solver/distributed/input_output/routines.hpp"

namespace nuq::distributed {
namespace {

// On process 0 these are the caller's arrays: `start` has n + 1 elements, `columns` start[n] -
// start[0], the others n each. Elsewhere they begin as null, and count_fill points them at its
// copies.
template <class I>
struct count_inputs {
  const I *start, *columns, *permutation, *inverse, *parent;
};
// One total, and n counts each for rows and columns. Away from process 0 the two arrays begin as
// null and get room inside count_fill.
template <class I>
struct fill_counts {
  std::int64_t* total;
  I *rows, *columns;
};

// Process 0 gets the results. The others pass no inputs: they get copies.
template <class I>
int count_fill(const group& processes, I n, count_inputs<I> in, fill_counts<I> result) {
  *result.total = 0;
  // Leaves before any message, so every process must pass the same n, or the others would wait in
  // a broadcast.
  if (n < 1) return 0;
  const bool is_root = processes.rank() == 0;
  const std::int64_t length = n;
  // Room for inverse, parent and permutation (3n), start (n + 1) and both count arrays (2n). With
  // n = 10 that makes 61 elements, the row counts from 41 and the column counts from 51.
  const auto copies = make_work<I>(is_root ? 0 : 6 * length + 1);
  // The processes agree before they go on, because one that returned alone would leave the others
  // in the next broadcast.
  if (!all_have(processes, copies != nullptr)) return solver::status::out_of_memory;
  I* next = copies.get();
  // Takes the next `count` elements of the copies, except on process 0, then broadcasts. All
  // processes must make these calls in the same order and with the same lengths.
  const auto hand_out = [&](const I*& array, std::int64_t count) {
    if (!is_root) array = std::exchange(next, next + count);
    processes.broadcast(const_cast<I*>(array), count);  // nothing is written where it comes from
  };
  hand_out(in.inverse, length);
  hand_out(in.parent, length);
  hand_out(in.permutation, length);
  hand_out(in.start, length + 1);
  // Known elsewhere only once `start` has arrived, hence the second allocation. With start = 1, 3,
  // 4 there are 3 entries.
  const std::int64_t entries = in.start[n] - in.start[0];
  const auto columns = make_work<I>(is_root ? 0 : entries);
  if (!all_have(processes, columns != nullptr)) return solver::status::out_of_memory;
  if (!is_root) next = columns.get();
  hand_out(in.columns, entries);
  if (!is_root) {
    result.rows = copies.get() + 4 * length + 1;
    result.columns = result.rows + length;
  }

  const solver::factor_counts<I> work{
      {n, in.start, in.columns, 1}, in.permutation, in.inverse, in.parent, result.rows, processes.rank(), processes.size()};
  std::int64_t threads;
  nuq_cpds_cpds_get_num_threads(&threads);
  bool is_complete = false;
  // Six slices would be followed by 3 and then 1; after that the division gives 0 and ends the
  // loop.
  for (int slices = work.slices(threads); !is_complete && slices > 0; slices /= 2) {  // fewer threads need less memory
    const auto in_slices = make_work<I>(length * slices, 64);
    // Cleared for each attempt, so that counts from one that gave up are not added to the next.
    std::fill_n(result.rows, n, I{0});
    std::fill_n(result.columns, n, I{0});
    is_complete = in_slices && work.run(slices, in_slices.get(), result.columns, result.total);
  }
  if (!all_have(processes, is_complete)) {
    *result.total = 0;
    return solver::status::out_of_memory;
  }
  // Each process has counted only its part, so the sums at process 0 are the results. The other
  // processes' arrays go away with their copies.
  processes.sum_at(0, result.columns, length);
  processes.sum_at(0, result.rows, length);
  processes.sum_at(0, result.total, 1);
  return 0;
}

template <class I>
int count_on_any(std::int32_t communicator, I n, const count_inputs<I>& in, const fill_counts<I>& result) {
  const group processes(communicator);
  return processes ? count_fill(processes, n, in, result) : solver::status::invalid;
}

}  // namespace
}  // namespace nuq::distributed

// The first entry is for process 0, the `_slave` one for the others, and both must be called for
// the same n. `error` is written only on failure, so the caller sets it beforehand. The slave has
// its own `total`, since count_fill writes through that pointer everywhere.
#define NUQ_FILL_COUNT(prefix, I)                                                                                           \
  void prefix##lnnt_czarelo(const I* n, const I* start, const I* columns, const I* permutation, const I* inverse,           \
                            const I* parent, std::int64_t* total, I* row_counts, I* column_counts, const void*, I* error,   \
                            const std::int32_t* communicator) {                                                             \
    const int status = nuq::distributed::count_on_any<I>(*communicator, *n, {start, columns, permutation, inverse, parent}, \
                                                         {total, row_counts, column_counts});                               \
    if (status != 0) *error = status;                                                                                       \
  }                                                                                                                         \
  void prefix##lnnt_czarelo_slave(const I* n, const std::int32_t* communicator) {                                           \
    std::int64_t total;                                                                                                     \
    nuq::distributed::count_on_any<I>(*communicator, *n, {}, {&total, nullptr, nullptr});                                   \
  }
NUQ_FOR_EACH_SOLVER_WIDTH(NUQ_FILL_COUNT)
