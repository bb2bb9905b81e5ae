// Schur complements and parts of solutions of a matrix that is spread over processes.

#include <mpi.h>

#include "direct_solver/chosen_rows/chosen_rows.hpp"
#include "platform/core/processes/group.hpp"

namespace nuq::test {
namespace {

// Each process has some rows of the matrix and of b; results go to process 0, and from there to all, to be checked.
struct on_all_processes {
  // Plugs into the shared checks of chosen rows as their way of calling the solver. All processes
  // have to call it together, since both the solver and the broadcast communicate.
  template <class T, class I>
  static I run(const chosen_call<T, I>& call, I* parameters) {
    const distributed::group all(MPI_COMM_WORLD);
    const sparse_matrix<T, I>& a = call.a;
    // Rows first to end - 1, counted from 0. With 168 rows on 5 processes, rank 1 gets 33 to 66.
    // The product is formed in 64 bits, as it could overflow a 32-bit I. skipped is the number of
    // entries before the first own row.
    const I first = static_cast<I>(std::int64_t{a.n} * all.rank() / all.size()),
            end = static_cast<I>(std::int64_t{a.n} * (all.rank() + 1) / all.size()), skipped = a.row_start[first] - 1;
    parameters[NUQ_PDS_SPREAD] = NUQ_PDS_ROWS_TO_FIRST;
    parameters[NUQ_PDS_FIRST_ROW] = first + 1;
    // end is exclusive from 0, which is the same number as the last row counted from 1.
    parameters[NUQ_PDS_LAST_ROW] = end;
    std::vector<I> start(a.row_start.begin() + first, a.row_start.begin() + end + 1);
    // Each process's starts have to begin with 1 again, matching the shifted pointers to values
    // and columns.
    for (I& s : start) s -= skipped;
    std::vector<T> b;
    for (I c = 0; c < call.columns; ++c) b.insert(b.end(), call.b.begin() + c * a.n + first, call.b.begin() + c * a.n + end);

    const I kind = a.kind, silent = 0, one = 1;
    const std::int32_t communicator = MPI_COMM_WORLD;
    I error = 77;
    // Picks the entry point by which one accepts the pointer types: that for 64-bit integers if it
    // fits, otherwise the lp64 one.
    constexpr auto solve = [](auto... arguments) {
      if constexpr (requires { nuq_cpds_zarelo(arguments...); })
        nuq_cpds_zarelo(arguments...);
      else
        nuq_cpds_lp64_zarelo(arguments...);
    };
    // Marks are given by process 0 alone; the others pass null.
    solve(call.handle, &one, &one, &kind, &call.phase, &a.n, static_cast<const void*>(a.values.data() + skipped), start.data(),
          a.columns.data() + skipped, all.rank() == 0 ? call.marks.data() : nullptr, &call.columns, parameters, &silent,
          static_cast<void*>(b.data()), static_cast<void*>(call.x.data()), &error, &communicator);
    all.broadcast(call.x.data(), static_cast<std::int64_t>(call.x.size()));
    return error;
  }
};

// Covers no chosen row, a single one, and 40 of the 168.
template <class T, class I>
void expect_for_all(std::initializer_list<int> kinds) {
  for (const int kind : kinds) {
    for (const std::int64_t chosen : {0, 1, 40}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", " << chosen << " rows");
      expect_complement_and_solutions<T, I, on_all_processes>(grid_pattern(14, 12), kind, chosen);
    }
  }
}

TEST(SpreadChosenRows, RealDouble) { expect_for_all<double, std::int64_t>({2, -2, 11}); }
TEST(SpreadChosenRows, ComplexDouble) { expect_for_all<cdouble, std::int32_t>({4, -4, 6, 13}); }

TEST(SpreadChosenRows, StandBesideRowsWithoutGoodPivots) {
  expect_beside_hard_pivots<double, on_all_processes>({-2, 11});
  expect_beside_hard_pivots<cdouble, on_all_processes>({-4, 6, 13});
}

TEST(SpreadChosenRows, KeepTheirDigits) {
  expect_complement_behind_a_chain<on_all_processes>();
  expect_solutions_around_ties<on_all_processes>();
  expect_steps_beside_small_pivots<on_all_processes>();
}

}  // namespace
}  // namespace nuq::test
