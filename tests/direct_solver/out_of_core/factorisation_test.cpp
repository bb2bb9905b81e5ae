/*
 * Checks the factorisation that keeps its panels on disk against the one in memory on one thread.
 * system_on_disk analyses a matrix once; in_core and on_disk then factor the same record and
 * return copies of the values, which are compared within rounding, or exactly between thread
 * counts. The memory given to the buffers decides how panels are grouped, so the tests vary it.
 * The remaining tests make transfers and allocations fail, stop a run through the progress
 * handler, and spoil a pivot.
 */
#include "platform/core/solver/out_of_core/factorise.hpp"

#include <gtest/gtest.h>

#include <set>

#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "platform/core/solver/analysis/analyse_scaled.hpp"
#include "support/switches.hpp"

namespace nuq::solver {
namespace {

using test::controls;

// How a factorisation on disk is run.
struct way {
  int pivoting = pivoting::bunch_kaufman;
  int threads = 1;
  // 0 isn't a limit: runs with it are expected to succeed, while 1 byte is expected to be too
  // little.
  std::int64_t memory = 0;  // of the buffers, in bytes
};

// Equality compares the status and every value exactly, without a tolerance.
template <class T>
struct written_factor {
  std::int64_t status;
  std::vector<T> l, u;
  bool operator==(const written_factor&) const = default;
};

template <class T, class I>
class system_on_disk {
 public:
  // Definite kinds are analysed from the pattern alone. The others also hand over their values,
  // from which the analysis may take a scaling.
  system_on_disk(const test::pattern& rows, int kind, int leaves = 8) : matrix(rows, kind, test::storage::scalar) {
    const analysis_settings settings{.leaf_domains = leaves, .panel_width = 24};
    const matrix_pattern<I> a = matrix.pattern_view();
    EXPECT_EQ(
        test::is_definite(kind) ? analyse(system, a, settings) : analyse_scaled(system, a, matrix.values.data(), settings),
        status::done);
  }

  // The values are copied out, so the result doesn't depend on what later happens to the record.
  written_factor<T> in_core(int pivoting) {
    const std::int64_t status = test::factor_all(system, matrix.values.data(), pivoting);
    const T *l = system.factored.values.template values<T>(), *u = system.factored.u_values.template values<T>();
    return {status, {l, l + system.value_count}, {u, u + system.u_value_count}};
  }

  // Opens a new disk_factor for each call. groups is set only once open has succeeded; after a
  // failed open it still tells of the run before.
  written_factor<T> on_disk(const way& w) {
    disk_factor<I> disk;
    std::int64_t needed = 0;
    std::int64_t status = disk.template open<T>(system, "/tmp", w.memory, needed);
    if (status != status::done) return {status, {}, {}};
    groups = disk.plan.groups;
    pivot_counts counts;
    // The same choice as in factor_all. The matrix is stored by scalars, so entries needs no block
    // area.
    const real_of<T> smallest = smallest_pivot(system.scaling ? 1 : test::largest_size(matrix.values.data(), system.entries));
    status = disk_factorisation<T, I>(system, disk)
                 .run(matrix.values.data(), system.entry_column.data(), w.pivoting, smallest, w.threads, false, counts);
    // Both arrays start as zeros, and a run that fails returns them so.
    written_factor<T> result{status, std::vector<T>(system.value_count), std::vector<T>(system.u_value_count)};
    if (status != status::done) return result;
    // Reads all panels back. A failed read replaces the status, so tests that make transfers fail
    // see it as well. For symmetric kinds u isn't read.
    result.status = disk.store[panel_data::values].read(1, system.supernode_count, result.l.data());
    if (result.status == transfer::done && is_unsymmetric(system.kind)) {
      result.status = disk.store[panel_data::u_values].read(1, system.supernode_count, result.u.data());
    }
    return result;
  }

  // Asks for 1 byte, so that open refuses and reports in needed how much it wants at least.
  std::int64_t smallest_memory() {
    disk_factor<I> disk;
    std::int64_t needed = 0;
    EXPECT_EQ((disk.template open<T>(system, "/tmp", 1, needed)), status::out_of_memory);
    return needed;
  }

  test::stored_matrix<T, I> matrix;
  solver_record<I> system;
  int groups = 0;
};

// The largest one, in units of rounding error. The upper triangle of symmetric diagonal blocks has no meaning.
template <class T, class I>
double difference(const solver_record<I>& system, const std::vector<T>& a, const std::vector<T>& b) {
  // size starts at 1, so factors with only small values are compared absolutely, not relative to
  // their largest value.
  double largest = 0, size = 1;
  const auto compare = [&](position i) {
    const double own = std::abs(a[i] - b[i]);
    if (!(own <= largest)) largest = own;
    size = std::max<double>(size, std::abs(a[i]));
  };
  if (is_unsymmetric(system.kind)) {
    for (position i = 0; i < static_cast<position>(a.size()); ++i) compare(i);
  } else if (!a.empty()) {
    for (I column = 1; column <= system.order; ++column) {
      // Skips the entries above the diagonal. In a supernode that begins at column 5, column 7 has
      // above = 2, and its first two entries are left out.
      const I above = column - system.first_column[system.column_supernode[column - 1] - 1];
      for (position i = system.column_start[column - 1] - 1 + above; i < system.column_start[column] - 1; ++i) compare(i);
    }
  }
  // With a largest value of 100, a difference of 2.2e-12 in double gives about 100 units.
  return largest / size / std::numeric_limits<real_of<T>>::epsilon();
}

// Updates come in another order where the dissection's levels are grouped, so rounding differs from that in memory. But it
// doesn't depend on threads.
template <class T, class I>
void expect_factor_of_one_thread(std::initializer_list<int> kinds, std::initializer_list<int> pivotings) {
  for (int kind : kinds) {
    system_on_disk<T, I> system(test::grid_pattern(12, 13, 14), kind);
    const std::int64_t least = system.smallest_memory();
    for (int pivoting : pivotings) {
      const written_factor<T> expected = system.in_core(pivoting);
      ASSERT_EQ(expected.status, status::done);
      std::set<int> ways;
      // The memory sizes are chosen to give different groupings, and ways checks at the end that
      // at least three really occurred. Otherwise the test could pass while covering one path
      // again and again.
      for (const auto& [memory, threads] : {std::pair{std::int64_t{0}, 8}, {least, 1}, {4 * least, 3}, {6 * least, 2}}) {
        // Each grouping has its own run on one thread as reference: against memory it may differ
        // by rounding, against more threads not at all.
        const written_factor<T> alone = system.on_disk({pivoting, 1, memory});
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", pivoting " << pivoting << ", groups " << system.groups);
        ASSERT_EQ(alone.status, status::done);
        EXPECT_LT(difference(system.system, expected.l, alone.l), 1e4);
        EXPECT_LT(difference(system.system, expected.u, alone.u), 1e4);
        if (threads > 1) EXPECT_EQ(system.on_disk({pivoting, threads, memory}), alone) << threads;
        ways.insert(system.groups);
      }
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
    // Counted after a good run, so that what the system itself keeps is included. Failed runs have
    // to return to this number.
    const std::int64_t blocks = controls().allocations;
    const auto is_done_or = [&](auto&& is_failure) {
      const std::int64_t status = system.on_disk(w).status;
      EXPECT_TRUE(status == status::done || is_failure(status)) << status;
      if (status != status::done) failures.insert(status);
    };
    test::with_each_transfer_failing([&] { is_done_or(is_transfer_error); }, system.groups == 0 ? 299 : 5);
    test::with_each_allocation_failing([&] { is_done_or([](auto status) { return status == status::out_of_memory; }); });
    EXPECT_EQ(controls().allocations, blocks);
    // The system has been through many failed runs by now, and must still give exactly the same
    // factor.
    EXPECT_EQ(system.on_disk(w), good);
  }
  // Equality asks for both directions: each of these failures was seen at least once, and no
  // other.
  EXPECT_EQ(failures,
            (std::set<std::int64_t>{transfer::not_read, transfer::not_written, transfer::no_room, status::out_of_memory}));
}

// The handler below gets no pointer of the test's own, so the limit is shared through this
// variable.
int stop_at = 0;
int stop(const void*, const void* percent, const char*, int) { return *static_cast<const int*>(percent) >= stop_at; }

// A limit of 0 stops at the first report, 50 on the way, and 100 only where a report of the end is
// made. The old handler is put back so that other tests aren't stopped.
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

// Rows and starts count from 1, hence both subtractions. The first entry of the row that comes
// 301st in the factor's order becomes negative, and every way of running must name that row as the
// matrix counts it, not its place in the factor.
TEST(FactorOnDisk, FindsTheColumnThatIsNotPositive) {
  system_on_disk<double, std::int32_t> system(test::grid_pattern(9, 9, 5), 2);
  const std::int32_t row = system.system.permutation[300];
  system.matrix.values[system.matrix.start[row - 1] - 1] = -1;
  for (const way& w : {way{0, 1, 0}, way{0, 3, 0}, way{0, 1, system.smallest_memory()}}) {
    EXPECT_EQ(system.on_disk(w).status, row);
  }
}

}  // namespace
}  // namespace nuq::solver
