/*
 * Compares factors made on disk with the one made in memory, then puts the factorisation through
 * failures, progress handlers and a matrix that isn't positive. A `way` names pivoting, threads
 * and memory; the memory decides how the work is grouped, which system.groups tells after a run.
 * Tests vary the memory to reach the different routes, and those that set a progress handler put
 * the former one back at their end.
 */
#include "direct_solver/disk/factorisation.hpp"

#include <set>

#include "direct_solver/disk/system_on_disk.hpp"
#include "support/switches.hpp"

namespace nuq::solver {
namespace {

using test::controls;

// Updates come in another order where the dissection's levels are grouped, so rounding differs from that in memory, and small
// pivots enlarge the difference. But it doesn't depend on threads.
template <class T, class I>
void expect_factor_of_one_thread(std::initializer_list<int> kinds, std::initializer_list<int> pivotings) {
  // Counted in rounding errors: 3e5 * 1.2e-7 is about 0.036 for float, and 1e7 * 2.2e-16 about
  // 2e-9 for double.
  const double most = std::is_same_v<real_of<T>, float> ? 3e5 : 1e7;  // rounding errors: 4% and 2e-9
  for (int kind : kinds) {
    system_on_disk<T, I> system(test::grid_pattern(12, 13, 14), kind);
    const std::int64_t least = system.smallest_memory();
    for (int pivoting : pivotings) {
      const written_factor<T> expected = system.in_core(pivoting);
      ASSERT_EQ(expected.status, status::done);
      std::set<int> ways;
      for (const auto& [memory, threads] : {std::pair{std::int64_t{0}, 8}, {least, 1}, {4 * least, 3}, {6 * least, 2}}) {
        const written_factor<T> alone = system.on_disk({pivoting, 1, memory});
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", pivoting " << pivoting << ", groups " << system.groups);
        ASSERT_EQ(alone.status, status::done);
        EXPECT_LT(difference(system.system, expected.l, alone.l), most);
        EXPECT_LT(difference(system.system, expected.u, alone.u), most);
        // Compared for equality and not within a bound: with the same memory, more threads mustn't
        // change the factor.
        if (threads > 1) EXPECT_EQ(system.on_disk({pivoting, threads, memory}), alone) << threads;
        ways.insert(system.groups);
      }
      // Four ways have to give at least three different groupings, or the choice of memory no
      // longer reaches each route.
      EXPECT_GE(ways.size(), 3) << "one group, several, and panel by panel";
    }
  }
}

TEST(FactorOnDisk, IsThatOfOneThreadRealDouble) {
  expect_factor_of_one_thread<double, std::int64_t>({2, -2, 11}, {pivoting::bunch_kaufman, pivoting::diagonal});
}
TEST(FactorOnDisk, IsThatOfOneThreadRealSingle) {
  expect_factor_of_one_thread<float, std::int32_t>({-2, 11}, {pivoting::bunch_kaufman});
}
TEST(FactorOnDisk, IsThatOfOneThreadComplexDouble) {
  expect_factor_of_one_thread<cdouble, std::int32_t>({4, -4, 6, 13}, {pivoting::bunch_kaufman});
}

// Each transfer fails, then each allocation.
TEST(FactorOnDisk, EndsWithAStatusWhateverFails) {
  system_on_disk<double, std::int64_t> system(test::grid_pattern(9, 9, 5), 11);
  const std::int64_t least = system.smallest_memory();
  std::set<std::int64_t> failures;
  for (const way& w : {way{0, 3, 0}, way{0, 2, 6 * least}, way{0, 1, least}}) {
    const written_factor<double> good = system.on_disk(w);
    ASSERT_EQ(good.status, status::done);
    // Has to be the same after the failures: a run that ends early still gives back its memory.
    const std::int64_t blocks = controls().allocations;
    const auto is_done_or = [&](auto&& is_failure) {
      const std::int64_t status = system.on_disk(w).status;
      // A run may also be done, where the failure was set for later than its last transfer or
      // allocation.
      EXPECT_TRUE(status == status::done || is_failure(status)) << status;
      if (status != status::done) failures.insert(status);
    };
    test::with_each_transfer_failing([&] { is_done_or(is_transfer_error); }, system.groups == 0 ? 299 : 5);
    test::with_each_allocation_failing([&] { is_done_or([](auto status) { return status == status::out_of_memory; }); });
    EXPECT_EQ(controls().allocations, blocks);
    EXPECT_EQ(system.on_disk(w), good);
  }
  // Gathered over the three ways, so each kind of failure must have turned up at least once.
  EXPECT_EQ(failures,
            (std::set<std::int64_t>{transfer::not_read, transfer::not_written, transfer::no_room, status::out_of_memory}));
}

int stop_at = 0;
// Asks to stop from stop_at percent on: with 0 that's the first call, with 50 the first report of
// 50 or more.
int stop(const void*, const void* percent, const char*, int) { return *static_cast<const int*>(percent) >= stop_at; }

TEST(FactorOnDisk, StopsWhenTheHandlerAsks) {
  system_on_disk<double, std::int64_t> system(test::grid_pattern(9, 9, 5), 2);
  const auto before = nuq_serv_set_progress(stop);
  for (const way& w : {way{0, 1, 0}, way{0, 3, 0}, way{0, 1, system.smallest_memory()}}) {
    const int at_the_end = w.memory == 0 ? -1 : 0;  // which the way panel by panel doesn't report
    for (const auto& [percent, status] : {std::pair{0, -1}, {50, -13}, {100, at_the_end}}) {
      stop_at = percent;
      EXPECT_EQ(system.on_disk(w).status, status) << percent;
    }
  }
  nuq_serv_set_progress(before);
}

int calls = 0, last_percent = 0;
int stop_where_nothing_moves(const void*, const void* percent, const char*, int) {
  const int now = *static_cast<const int*>(percent);
  return now == std::exchange(last_percent, now) && ++calls > 2;  // the beginning is told twice
}

TEST(FactorOnDisk, HearsTheHandlerOnlyWhereThePercentageHasGrown) {
  system_on_disk<double, std::int64_t> system(test::grid_pattern(9, 9, 5), 2);
  const auto before = nuq_serv_set_progress(stop_where_nothing_moves);
  for (const way& w : {way{0, 1, 0}, way{0, 1, system.smallest_memory()}}) {
    calls = last_percent = 0;
    EXPECT_EQ(system.on_disk(w).status, 0);
    EXPECT_GT(calls, 10);
  }
  nuq_serv_set_progress(before);
}

TEST(FactorOnDisk, FindsTheColumnThatIsNotPositive) {
  system_on_disk<double, std::int32_t> system(test::grid_pattern(9, 9, 5), 2);
  // permutation[300] is the row, counted from 1, that is eliminated in place 301. Its first stored
  // entry, the diagonal, becomes -1, and the status has to name the row as the caller numbers it,
  // not the place.
  const std::int32_t row = system.system.permutation[300];
  system.matrix.values[system.matrix.start[row - 1] - 1] = -1;
  for (const way& w : {way{0, 1, 0}, way{0, 3, 0}, way{0, 1, system.smallest_memory()}}) {
    EXPECT_EQ(system.on_disk(w).status, row);
  }
}

}  // namespace
}  // namespace nuq::solver
