/*
 * Deals the rows of a test matrix out over the processes of MPI_COMM_WORLD, in runs that grow with
 * the rank. Every process makes the whole matrix, then describes its run in `record`, which
 * borrows from `matrix` and `starts`, so the object must outlive the record's use.
 */
#pragma once

#include <mpi.h>

#include "direct_solver/matrices.hpp"
#include "direct_solver/processes/analysis/analyse.hpp"
#include "direct_solver/processes/spread/drivers.hpp"

namespace nuq::test {

// A process's rows of a matrix that follow each other by rank.
template <class T, class I>
struct spread_system {
  std::vector<I> starts;
  pattern rows;
  sparse_matrix<T, I> matrix;
  solver::distributed_record<I> record;

  spread_system(const pattern& rows, int kind, bool in_blocks) : rows(rows), matrix(make_matrix<T, I>(rows, kind)) {
    record.processes = distributed::group(MPI_COMM_WORLD);
    record.threads = 1 + record.processes.rank() % 3;
    record.settings = {4, 24, 12};
    record.order = matrix.n;
    record.whole.kind = static_cast<solver::matrix_kind>(kind);
    record.whole.parameters[solver::parameter::row_similarity] = in_blocks ? -80 : 0;
    // The first process has fewer rows than the others, or none.
    const int rank = record.processes.rank(), size = record.processes.size();
    // First row of process r, from 0: 10 rows over 2 processes begin at 0, 3 and 10, so 3 rows and
    // 7.
    const auto begin = [&](std::int64_t r) { return static_cast<I>(matrix.n * r * (r + 1) / (size * (size + 1))); };
    record.own = {static_cast<I>(begin(rank) + 1),
                  static_cast<I>(begin(rank + 1) - begin(rank)),
                  matrix.row_start.data() + begin(rank),
                  matrix.columns.data() + matrix.row_start[begin(rank)],
                  0,
                  nullptr};
    starts.assign(record.own.start, record.own.start + record.own.count + 1);
    // Counted from the run's first entry, as columns and values are.
    for (I& start : starts) start -= matrix.row_start[begin(rank)];
    record.own.start = starts.data();
    record.own.values = matrix.values.data() + matrix.row_start[begin(rank)];
  }
};

}  // namespace nuq::test
