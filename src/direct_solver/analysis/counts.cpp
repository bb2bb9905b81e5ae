// Counts the nonzeros of the factor without forming it. Row j of L has a node t for each walk up the elimination tree that
// starts at an entry of the matrix's row j and passes t before it reaches j.

#include <algorithm>
#include <atomic>

#include "direct_solver/analysis/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// Each thread counts columns in a slice of its own; together the slices stay small.
template <class I>
int slices(I n) {
  std::int64_t threads;
  nuq_pds_pds_get_omp_num_threads(&threads);
  while (threads > 1 && static_cast<double>(n) * static_cast<double>(threads) > 64e6) threads /= 2;
  return paying_threads(static_cast<int>(std::min<std::int64_t>(threads, 16)), 0, 200.0 * static_cast<double>(n));
}

template <class I>
struct structure_counts {
  I n;
  const I *start, *columns, *permutation, *inverse, *parent;
  I* row_counts;

  std::int64_t count_row(I j, I* marks, I* in_columns) const {
    I found = 0;
    const I row = permutation[j - 1];
    for (I e = start[row - 1]; e < start[row]; ++e) {
      for (I t = inverse[columns[e - 1] - 1]; t < j && marks[t - 1] < j; t = parent[t - 1]) {
        marks[t - 1] = j;
        ++in_columns[t - 1];
        ++found;
      }
    }
    row_counts[j - 1] = found;
    return found;
  }

  // False: no memory for one of the threads, and the counts aren't complete.
  bool run(int threads, I* counts, std::int64_t* total) const {
    constexpr I chunk = 100;
    std::atomic<std::int64_t> next{2}, sum{0};
    std::atomic<bool> complete{true};
    std::fill_n(counts, static_cast<std::int64_t>(n) * threads, I{0});
    run_team(threads, [&](int rank, int) {
      // A row's number marks the nodes that it has met. Rows only grow for a thread, so nothing needs to be cleared.
      const work_array<I> marks = make_work<I>(n, 64);
      if (!marks) complete.store(false, std::memory_order_relaxed);
      if (!complete.load(std::memory_order_relaxed)) return;
      std::fill_n(marks.get(), n, I{0});
      std::int64_t own = 0;
      for (std::int64_t j; (j = next.fetch_add(chunk, std::memory_order_relaxed)) <= n;) {
        for (const std::int64_t end = std::min<std::int64_t>(j + chunk, n + std::int64_t{1}); j < end; ++j) {
          own += count_row(static_cast<I>(j), marks.get(), counts + rank * static_cast<std::int64_t>(n));
        }
      }
      sum.fetch_add(own, std::memory_order_relaxed);
    });
    *total = sum + n;
    return complete;
  }
};

template <class I>
void count_nonzeros(I n, const structure_counts<I>& work, std::int64_t* total, I* column_counts, I* status) {
  if (n <= 0) return;
  const int threads = slices(n);
  const work_array<I> counts = make_work<I>(static_cast<std::int64_t>(n) * threads, 64);
  if (!counts) {
    *status = 1;
    return;
  }
  std::fill_n(work.row_counts, n, I{0});
  *status = work.run(threads, counts.get(), total) ? 0 : 1;
  for (int slice = 0; slice < threads; ++slice) {
    const I* own = counts.get() + slice * static_cast<std::int64_t>(n);
    for (I t = 0; t < n; ++t) column_counts[t] += own[t];
  }
  for (I t = 0; t < n; ++t) ++column_counts[t];
}

}  // namespace
}  // namespace nuq

#define NUQ_FACTOR_COUNTS(prefix, I)                                                                                          \
  extern "C" void prefix##lnnt_zarelo(const I* n, const I* start, const I* columns, const I* permutation, const I* inverse,   \
                                      const I* parent, std::int64_t* total, I* row_counts, I* column_counts, const void*,     \
                                      I* status) {                                                                            \
    nuq::count_nonzeros<I>(*n, {*n, start, columns, permutation, inverse, parent, row_counts}, total, column_counts, status); \
  }
NUQ_FOR_EACH_SOLVER_WIDTH(NUQ_FACTOR_COUNTS)
