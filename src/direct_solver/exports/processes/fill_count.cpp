// The nonzeros of the factor, counted by all processes: each walks the elimination tree for some of the rows.

#include "direct_solver/exports/processes/structure.hpp"
#include "direct_solver/processes/input_output/pieces.hpp"
#include "platform/core/solver/analysis/factor_counts.hpp"

namespace nuq::distributed {
namespace {

// `start` has n + 1 entries, the others next to `columns` have n. The processes that come with
// null pointers get them replaced in arrays_elsewhere::fill.
template <class I>
struct count_inputs {
  const I *start, *columns, *permutation, *inverse, *parent;
};
// `total` has to point to a number on all processes, since count_fill writes to it before anything
// else. `rows` and `columns`, n entries each, may be null outside process 0 until fill sets them.
template <class I>
struct fill_counts {
  std::int64_t* total;
  I *rows, *columns;
};

// Other processes than the first come without arrays: here they get copies of its inputs, and room for their own counts.
template <class I>
class arrays_elsewhere {
 public:
  // All processes must get here with the same n, because the broadcasts and the two checks for
  // memory pair up by their order. Outside process 0, `in` and `own` afterwards point into this
  // object, so it has to outlive the count.
  int fill(const group& processes, std::int64_t n, count_inputs<I>& in, fill_counts<I>& own) {
    const bool is_root = processes.rank() == 0;
    // Four inputs take 4n + 1 numbers and the two counts 2n. With n = 10 that is 61: `start` lies
    // at 30 to 40, the row counts begin at 41 and the column counts at 51.
    vectors_ = make_work<I>(is_root ? 0 : 6 * n + 1);
    if (!all_have(processes, vectors_ != nullptr)) return solver::status::out_of_memory;
    I* next = vectors_.get();
    const auto hand_out = [&](const I*& array, std::int64_t count) {
      // The array gets the current position, and `next` moves on behind it. Process 0 keeps the
      // caller's pointer and sends from there.
      if (!is_root) array = std::exchange(next, next + count);
      processes.broadcast(const_cast<I*>(array), count);  // nothing is written where it comes from
    };
    hand_out(in.inverse, n);
    hand_out(in.parent, n);
    hand_out(in.permutation, n);
    hand_out(in.start, n + 1);
    if (!is_root) own = {own.total, next, next + n};

    // The number of entries is known elsewhere only once `start` has arrived, hence a second
    // allocation. Subtracting start[0] makes it right for any base: {1, 4, 6} gives 5 entries.
    const std::int64_t entries = in.start[n] - in.start[0];
    columns_ = make_work<I>(is_root ? 0 : entries);
    if (!all_have(processes, columns_ != nullptr)) return solver::status::out_of_memory;
    next = columns_.get();
    hand_out(in.columns, entries);
    return solver::status::done;
  }

 private:
  work_array<I> vectors_, columns_;
};

// Process 0 gets the results.
template <class I>
int count_fill(const group& processes, I n, count_inputs<I> in, fill_counts<I> result) {
  *result.total = 0;
  // This returns before any communication, with a total of 0, so an empty matrix needs no partner.
  if (n < 1) return solver::status::done;
  arrays_elsewhere<I> arrays;
  if (const int error = arrays.fill(processes, n, in, result); error != solver::status::done) return error;

  const solver::factor_counts<I> work{
      {n, in.start, in.columns, 1}, in.permutation, in.inverse, in.parent, result.rows, processes.rank(), processes.size()};
  std::int64_t threads;
  nuq_cpds_cpds_get_num_threads(&threads);
  bool is_complete = false;
  // With 8 slices at first, the tries are 8, 4, 2 and 1; then the division gives 0 and the loop
  // ends with `is_complete` still false.
  for (int slices = work.slices(threads); !is_complete && slices > 0; slices /= 2) {  // fewer threads need less memory
    const auto in_slices = make_work<I>(std::int64_t{n} * slices, 64);
    // A try that didn't finish may have left counts behind, so each try starts from zeros.
    std::fill_n(result.rows, n, I{0});
    std::fill_n(result.columns, n, I{0});
    is_complete = in_slices && work.run(slices, in_slices.get(), result.columns, result.total);
  }
  // One process that failed makes all of them return here. Otherwise the rest would wait for it in
  // the sums below.
  if (!all_have(processes, is_complete)) {
    *result.total = 0;
    return solver::status::out_of_memory;
  }
  // Each process has counted a part, so the arrays are whole only after these sums, and only at
  // process 0. Elsewhere the counts vanish with `arrays`.
  processes.sum_at(0, result.columns, n);
  processes.sum_at(0, result.rows, n);
  processes.sum_at(0, result.total, 1);
  return solver::status::done;
}

template <class I>
int count_on_any(std::int32_t communicator, I n, const count_inputs<I>& in, const fill_counts<I>& result) {
  const group processes(communicator);
  return processes ? count_fill(processes, n, in, result) : solver::status::invalid;
}

}  // namespace
}  // namespace nuq::distributed

// `error` is written only on failure, so the caller has to set it to 0 beforehand. Processes that
// call the slave function bring just n and the communicator; their total goes to a local number
// and their status is dropped.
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
