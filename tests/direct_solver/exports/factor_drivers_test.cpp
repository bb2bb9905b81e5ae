/*
 * Runs the exported factorisation drivers and checks what they write against a factorisation by
 * plain loops on one thread. A system_to_factor analyses a matrix, keeps the plain result as
 * expected, and then lends the arrays of its record to a driver as the long argument list the
 * exported functions take. The factor arrays are shared by these runs and refilled before each
 * driver call, so results are compared as copies. Further tests check the order of work, failing
 * pivots, stopping by a progress handler, the Schur complement and the diagonals. The core
 * functions are called directly from a parallel region of two threads, range by range.
 */
#include "direct_solver/exports/factor/factor.hpp"

#include <nuq/service.h>
#include <omp.h>

#include "direct_solver/exports/factor/tree_groups.hpp"
#include "direct_solver/factor/progress.hpp"
#include "direct_solver/lent_arrays.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// What a factorisation writes.
template <class T, class I>
struct outcome {
  std::int64_t status;
  std::vector<T> l, u;
  std::vector<I> pivots, column_pivots;
  std::int64_t replaced, negative, positive;
  // Floating-point values must be equal, not merely close. A NAN is unequal even to itself, so one
  // entry left unwritten by a driver makes the whole comparison fail.
  bool operator==(const outcome&) const = default;
};

// Function is the plain function type deduced from a driver pointer, so it can be compared with
// the type of each listed run. This picks the argument list at compile time.
template <class Function, class... Drivers>
constexpr bool is_one_of = (std::is_same_v<Function, decltype(Drivers::run)> || ...);

// What to ask of the Schur complement of the last rows: mode 0 asks for none, and size is the
// number of rows and columns it has. The defaults give an ordinary factorisation.
struct schur_wish {
  int mode = 0;
  std::int64_t size = 0;
};

// A matrix, analysed, and its factorisation on one thread by plain loops.
template <class T, class I>
class system_to_factor {
 public:
  // Flags the first last_rows rows of the matrix as those to be ordered last, which is how the
  // Schur tests choose their rows. The expected result is computed here from the current values,
  // so a test that changes the values afterwards must call on_one_thread again.
  system_to_factor(const pattern& rows, int kind, storage form, int pivoting, std::int64_t last_rows = 0)
      : matrix(rows, kind, form), pivoting_(pivoting) {
    solver::matrix_pattern<I> a = matrix.pattern_view();
    // Must outlive the call of analyse below, because the view holds just a pointer to it. The
    // pointer is set only if some rows are to come last.
    std::vector<I> last(a.order);
    std::fill(last.begin(), last.begin() + last_rows, I(1));
    if (last_rows > 0) a.last = last.data();
    const solver::analysis_settings settings{.leaf_domains = 4, .panel_width = 24};
    // With rows kept last there is no scaling, so the complement can be compared with plain
    // elimination of the unscaled matrix.
    const bool scales = form == storage::scalar && !is_definite(kind) && last_rows == 0;
    EXPECT_EQ(scales ? analyse_scaled(record, a, matrix.values.data(), settings) : solver::analyse(record, a, settings), 0);
    // A copy of its own, so that tests can reorder, negate or clear it without touching the
    // record.
    order_of_work.assign(record.order_of_work.begin(), record.order_of_work.end());
    expected = on_one_thread();
  }

  // Factors with the current values and record, overwriting the factor in the record. The returned
  // outcome is a copy and survives later runs.
  outcome<T, I> on_one_thread() {
    const std::int64_t status = factor_all(record, matrix.values.data(), pivoting_);
    return written(status, record.factored.replaced_pivots, record.factored.negative, record.factored.positive);
  }

  // Calls one driver on the record and returns what it wrote. The pointer type of the driver
  // decides which of the argument lists is used; threads is the number asked for, and the room for
  // the threads is measured by it.
  template <class Driver>
  outcome<T, I> with(Driver* driver, I threads, schur_wish wish = {}) {
    solver::solver_record<I>& r = record;
    // A test may claim a wrong block size here to see the driver refuse it. The work array below
    // is sized with the claimed one too.
    const I bs = static_cast<I>(claimed_block_size != 0 ? claimed_block_size : r.block_size), has_u = is_unsymmetric(r.kind),
            kind = factor_kind(r.kind);
    const I sign = conj_sign(r.kind), pivoting = pivoting_, work_length = static_cast<I>(r.work_length), none = 0, one = 1;
    const I mode = wish.mode, size = static_cast<I>(wish.size);
    const auto* const scaling = r.scaling.template values<real_of<T>>();
    // A null pointer means the analysis made no scaling; the flag and the arrays for scaling
    // passed below all follow from this.
    const I scales = scaling != nullptr;
    // The limit for small pivots depends on the largest entry. A scaled matrix is taken to have
    // largest entry 1, an unscaled one is searched.
    const real_of<T> smallest =
        solver::limits_of_pivots<real_of<T>>(scales ? 1 : largest_size(matrix.values.data(), matrix.values.size())).usual;
    T* const l = r.factored.values.template values<T>();
    T* const u = r.factored.u_values.template values<T>();
    // Wipes the factor left by the previous run, which would otherwise let a driver that writes
    // nothing pass.
    std::fill_n(l, r.value_count, T(NAN));
    std::fill_n(u, r.u_value_count, T(NAN));
    lent_arrays lent;
    const auto lend = [&](const auto& array) { return lent.copy(array); };
    const auto lend_if = [&](bool is_wanted, const auto& array) { return is_wanted ? lent.copy(array) : nullptr; };
    // One stretch of r.order elements for each thread: an order of 100 and 8 threads give 800
    // elements in each array.
    std::int64_t *const maps = lent.room<std::int64_t>(threads * r.order), *const places =
                                                                               lent.room<std::int64_t>(threads * r.order);
    // Work room counts blocks, hence the square of the block size: 3 threads, a work length of 10
    // and blocks of 2 give 3 * 10 * 2 * 2 = 120 elements.
    T* const work = lent.room<T>(threads * r.work_length * bs * bs);
    I* const done = lent.room<I>(r.supernode_count);
    // One flag for each panel, which has to start at zero in each call: flags left from an earlier
    // run would claim panels that are not yet factored.
    std::fill_n(done, r.supernode_count, I(0));
    schur.assign(size * size, T(NAN));
    matrix_diagonal.assign(r.scalar_order, T(NAN));
    factor_diagonal.assign(r.scalar_order, T(NAN));
    // No test expects 77, so an output that the driver never writes shows up as a wrong result.
    I status = 77, replaced = 77, negative = 77, positive = 77;
    // The positions of the blocks come last in both lists, so they are passed as a pack that may
    // be empty. The drivers by groups take the tree and the part count and nothing about Schur
    // complements or diagonals; the others take the opposite. The arguments have no names at the
    // call, so a change of order must be made in step with the signature.
    const auto call = [&](auto... places_of_blocks) {
      if constexpr (is_one_of<Driver, solver::driver::by_groups<T, I>, solver::driver::by_groups_in_blocks<T, I>>) {
        driver(nullptr, lend_if(scales, r.entry_column), matrix.values.data(), &threads, &r.order, &r.supernode_count,
               &r.total_work, nullptr, lend(r.row_start), lend(r.rows), lend(r.column_start), l, maps, places, &work_length,
               work, lend(r.has_updates), lend(r.update_start), lend(r.column_supernode), lend(r.first_column),
               r.factored.pivots.data(), lend(r.map_column_start), lend(r.map_target), lend(r.map_source), lend(r.permutation),
               nullptr, lend(r.tree), &r.part_count, &none, &status, nullptr, lend_if(has_u, r.u_column_start), u,
               lend_if(has_u, r.u_map_column_start), lend_if(has_u, r.u_map_target), r.factored.column_pivots.data(), &replaced,
               &smallest, scaling, &pivoting, &scales, &positive, &negative, lend_if(scales, r.map_scale_index), done, nullptr,
               nullptr, lend(r.update_source), lend(r.update_rows), &has_u, &kind, &sign, order_of_work.data(), lend(r.parent),
               &bs, places_of_blocks...);
      } else {
        driver(nullptr, lend_if(scales, r.entry_column), matrix.values.data(), &threads, &r.order, &r.supernode_count,
               &r.total_work, lend(r.row_start), lend(r.rows), lend(r.column_start), l, maps, places, &work_length, work,
               lend(r.has_updates), lend(r.update_start), lend(r.column_supernode), lend(r.first_column),
               r.factored.pivots.data(), lend(r.map_column_start), lend(r.map_target), lend(r.map_source), lend(r.permutation),
               nullptr, &none, &status, nullptr, lend_if(has_u, r.u_column_start), u, lend_if(has_u, r.u_map_column_start),
               lend_if(has_u, r.u_map_target), r.factored.column_pivots.data(), &replaced, &smallest, scaling, &pivoting,
               &scales, &positive, &negative, lend_if(scales, r.map_scale_index), done, lend(r.update_source),
               lend(r.update_rows), &has_u, &kind, &sign, &mode, &size, schur.data(), matrix_diagonal.data(),
               factor_diagonal.data(), &one, &bs, order_of_work.data(), places_of_blocks...);
      }
    };
    // Null where the record has no such array, as opposed to a pointer to an empty one.
    const auto position_of = [&](const auto& array) -> const std::int64_t* { return array ? lent.copy(array) : nullptr; };
    const auto call_in_blocks = [&](auto... unused) {
      call(unused..., position_of(r.block_value_start), position_of(r.block_row_offset), position_of(r.block_entry_offset),
           position_of(r.block_start));
    };
    if constexpr (is_one_of<Driver, solver::driver::by_updates<T, I>, solver::driver::by_groups<T, I>>) {
      call();
    } else if constexpr (is_one_of<Driver, solver::driver::by_groups_in_blocks<T, I>>) {
      call_in_blocks();
    } else {
      // This driver has one more pointer between the order of work and the four positions. It has
      // to be typed, since a bare nullptr would be deduced as std::nullptr_t.
      call_in_blocks(static_cast<const void*>(nullptr));
    }
    return written(status, replaced, negative, positive);
  }

  stored_matrix<T, I> matrix;
  solver::solver_record<I> record;
  std::vector<I> order_of_work;
  std::int64_t claimed_block_size = 0;  // 0: the right one
  outcome<T, I> expected;
  std::vector<T> schur, matrix_diagonal, factor_diagonal;

 private:
  // Copies the factor out of the record together with the counts. Column pivots are taken only for
  // unsymmetric kinds; for the others the range is empty, so whatever that array holds does not
  // enter the comparison.
  outcome<T, I> written(std::int64_t status, std::int64_t replaced, std::int64_t negative, std::int64_t positive) const {
    const solver::factor_set<I>& set = record.factored;
    const T* const l = set.values.template values<T>();
    const T* const u = set.u_values.template values<T>();
    const bool has_u = is_unsymmetric(record.kind);
    return {status,
            {l, l + record.value_count},
            {u, u + record.u_value_count},
            {set.pivots.begin(), set.pivots.end()},
            {set.column_pivots.begin(), has_u ? set.column_pivots.end() : set.column_pivots.begin()},
            replaced,
            negative,
            positive};
  }

  int pivoting_;
};

// Pointers to one build's exported drivers. Their types come from the implementing templates, so
// an exported declaration with another signature does not compile here.
template <class T, class I>
struct drivers {
  decltype(solver::driver::by_updates<T, I>::run)* by_updates;
  decltype(solver::driver::by_updates_in_blocks<T, I>::run)* by_updates_in_blocks;
  decltype(solver::driver::by_groups<T, I>::run)* by_groups;
  decltype(solver::driver::by_groups_in_blocks<T, I>::run)* by_groups_in_blocks;
};
// Pastes the names together: nuq_pds_ and real give nuq_pds_blkl_ll_real first. The order must
// follow the fields of drivers.
#define NUQ_DRIVERS(build, kind) \
  {build##blkl_ll_##kind, build##blkl_ll_vbsr_##kind, build##blkl_omp_hcx_##kind, build##blkl_omp_hcx_vbsr_##kind}

// Compares each driver with the one-thread result for each matrix, kind, pivoting and number of
// threads. The same system serves all thread counts, as each run starts by wiping the factor.
template <class T, class I>
void expect_same_factor(std::initializer_list<int> kinds, const drivers<T, I>& driver) {
  // The dense matrix has 20 columns, fewer than the panel width of 24 used in the analysis, so it
  // can fit in a single panel and leave nothing to share out.
  const struct {
    const char* name;
    pattern rows;
    storage form;
  } systems[] = {
      {"scalars", grid_pattern(9, 8, 7), storage::scalar},
      {"one panel", dense_pattern(20), storage::scalar},
      {"blocks of 2", grid_pattern(14, 11), storage::blocks_of_2},
      {"blocks that differ", grid_pattern(13, 11), storage::blocks_that_differ},
  };
  for (const auto& [name, rows, form] : systems) {
    for (int kind : kinds) {
      for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
        system_to_factor<T, I> system(rows, kind, form, pivoting);
        ASSERT_EQ(system.expected.status, 0);
        for (int threads : {1, 2, 3, 8}) {
          SCOPED_TRACE(testing::Message() << name << ", kind " << kind << ", pivoting " << pivoting << ", threads " << threads);
          // Scalars go through all four drivers. Blocks of 2 go only to those that take one block
          // size, and differing blocks only to those that take positions.
          if (form != storage::blocks_that_differ) {
            EXPECT_EQ(system.with(driver.by_updates, threads), system.expected);
            EXPECT_EQ(system.with(driver.by_groups, threads), system.expected);
          }
          if (form != storage::blocks_of_2) {
            EXPECT_EQ(system.with(driver.by_updates_in_blocks, threads), system.expected);
            EXPECT_EQ(system.with(driver.by_groups_in_blocks, threads), system.expected);
          }
        }
        // Holds until the end of this pass of the loop. Arrays are laid out for the 8 threads
        // asked for, and the factor must not depend on how many really come.
        const with_granted fewer(2);
        if (form == storage::scalar)
          EXPECT_EQ(system.with(driver.by_updates, 8), system.expected) << "fewer threads than asked";
      }
    }
  }
}

TEST(FactorDrivers, GiveOneThreadsFactorRealDouble) {
  expect_same_factor<double, std::int64_t>({2, -2, 11}, NUQ_DRIVERS(nuq_pds_, real));
}
TEST(FactorDrivers, GiveOneThreadsFactorRealSingle) {
  expect_same_factor<float, std::int32_t>({2, -2, 11}, NUQ_DRIVERS(nuq_pds_lp64_sp_, real));
}
TEST(FactorDrivers, GiveOneThreadsFactorComplexDouble) {
  expect_same_factor<cdouble, std::int32_t>({4, -4, 6, 13}, NUQ_DRIVERS(nuq_pds_lp64_, cmplx));
}
TEST(FactorDrivers, GiveOneThreadsFactorComplexSingle) {
  expect_same_factor<cfloat, std::int64_t>({4, -4, 6, 13}, NUQ_DRIVERS(nuq_pds_sp_, cmplx));
}

// The other integers, one kind each.
TEST(FactorDrivers, GiveOneThreadsFactorInTheOtherBuilds) {
  // The setting outlives the test, so it is put back at the end. While it is on, the OpenMP
  // runtime may give a region fewer threads than it asks for.
  const int before = omp_get_dynamic();
  omp_set_dynamic(1);
  expect_same_factor<double, std::int32_t>({11}, NUQ_DRIVERS(nuq_pds_lp64_, real));
  expect_same_factor<float, std::int64_t>({-2}, NUQ_DRIVERS(nuq_pds_sp_, real));
  expect_same_factor<cdouble, std::int64_t>({6}, NUQ_DRIVERS(nuq_pds_, cmplx));
  expect_same_factor<cfloat, std::int32_t>({-4}, NUQ_DRIVERS(nuq_pds_lp64_sp_, cmplx));
  omp_set_dynamic(before);
}

// The first call comes from a single thread of a team that is already running, so the driver's own
// region is nested and may get just one thread. The later calls change the order of work.
TEST(FactorDrivers, WorkInsideACallersRegionAndInAnyValidOrder) {
  system_to_factor<double, std::int64_t> system(grid_pattern(9, 8, 7), 2, storage::scalar, 1);
#pragma omp parallel num_threads(2)
#pragma omp single
  EXPECT_EQ(system.with(nuq_pds_blkl_ll_real, 4), system.expected);

  // Sorts panels without updates to the front and keeps rising numbers within each group: flags 0,
  // 1, 0, 1 give the order 1, 3, 2, 4. Panels still come after those they depend on.
  const auto leaves_first = [&](std::int64_t s) { return std::pair(system.record.has_updates[s - 1], s); };
  std::sort(system.order_of_work.begin(), system.order_of_work.end(),
            [&](std::int64_t a, std::int64_t b) { return leaves_first(a) < leaves_first(b); });
  // A negative entry names the same panel as the positive one. With all of them negative the
  // factor must stay the same.
  for (std::int64_t& s : system.order_of_work) s = -s;
  EXPECT_EQ(system.with(nuq_pds_blkl_ll_real, 4), system.expected);
  // Now parents come before their children. A thread would wait for a panel that nobody has begun,
  // so the driver has to return -1 instead.
  std::reverse(system.order_of_work.begin(), system.order_of_work.end());
  EXPECT_EQ(system.with(nuq_pds_blkl_ll_real, 4).status, -1) << "would wait for ever";
}

// Positions of differing blocks already count scalars, so they go with block size 1. A claimed
// size of 2 beside them must be refused with -1 by both drivers.
TEST(FactorDrivers, RefuseBlocksOfBlocks) {
  system_to_factor<double, std::int64_t> system(grid_pattern(13, 11), 11, storage::blocks_that_differ, 1);
  system.claimed_block_size = 2;
  EXPECT_EQ(system.with(nuq_pds_blkl_ll_vbsr_real, 2).status, -1);
  EXPECT_EQ(system.with(nuq_pds_blkl_omp_hcx_vbsr_real, 2).status, -1);
}

// With a total work of 0 there is no ratio to form, yet the report must still end at 100 %.
TEST(FactorDrivers, SayThatNothingIsDone) {
  std::int64_t done = 0;
  std::int32_t percent = 0;
  solver::factor_progress progress(0, true, done, percent);
  testing::internal::CaptureStdout();
  progress.open();
  EXPECT_TRUE(progress.complete());
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Factorization of the matrix\n100 % done\n");
}

// The status must be the number of the failing row in the caller's matrix, not its place in the
// factor. With several failing rows it must be the one that comes first in the factor, whichever
// thread meets its own first.
TEST(FactorDrivers, FindTheFirstColumnThatIsNotPositive) {
  system_to_factor<double, std::int32_t> system(grid_pattern(9, 8, 7), 2, storage::scalar, 1);
  const std::vector<double> good = system.matrix.values;
  const std::int32_t n = system.record.order;
  // Places count from 1 in the factor's order. Each list begins with its smallest, which is the
  // one expected below: n = 80 gives 10, 26, 40 and 79, and the row at place 10 is reported.
  for (const std::vector<std::int32_t>& places :
       std::vector<std::vector<std::int32_t>>{{1}, {n / 2}, {n}, {n / 8, n / 3, n / 2, n - 1}}) {
    system.matrix.values = good;
    for (std::int32_t place : places) {  // the diagonal comes first in its row
      // From place to row to the first entry of that row; each of the three arrays holds or is
      // given numbers from 1, hence three subtractions. A zero diagonal less the squares taken off
      // by elimination cannot give a positive pivot.
      system.matrix.values[system.matrix.start[system.record.permutation[place - 1] - 1] - 1] = 0;
    }
    for (int threads : {1, 2, 8}) {
      EXPECT_EQ(system.with(nuq_pds_lp64_blkl_ll_real, threads).status, system.record.permutation[places[0] - 1]) << threads;
    }
  }
}

// A handler that returns nonzero asks the factorisation to stop, here from 50 percent on.
int stop_at_half(const void*, const void* percent, const char*, int) { return *static_cast<const int*>(percent) >= 50; }

TEST(FactorDrivers, StopWhenTheHandlerAsks) {
  system_to_factor<double, std::int64_t> system(grid_pattern(9, 8, 7), 11, storage::scalar, 1);
  // The handler is global, so the former one is kept and put back. The checks between do not leave
  // the test early, which would skip that.
  const auto before = nuq_serv_set_progress(stop_at_half);
  for (int threads : {1, 2, 8}) EXPECT_EQ(system.with(nuq_pds_blkl_ll_real, threads).status, -13);
  nuq_serv_set_progress(before);
}

// Two threads of one group share the leaves first, then the separators.
template <class T, class I, class Core, class... Blocks>
void expect_factor_by_ranges(system_to_factor<T, I>& system, Core* core, Blocks... of_blocks) {
  auto& r = system.record;
  const auto* const scaling = r.scaling.template values<real_of<T>>();
  const real_of<T> smallest =
      solver::limits_of_pivots<real_of<T>>(scaling != nullptr ? 1 : largest_size(system.matrix.values.data(), r.entries)).usual;
  T* const l = r.factored.values.template values<T>();
  std::fill_n(l, r.value_count, T(NAN));
  // The barriers, flags, counters and error declared before the region are shared by both threads.
  // What is declared inside it, such as map, places, work and counts, belongs to one thread.
  nuq_barrier group_barrier, team_barrier;
  std::vector<I> done(r.supernode_count);
  std::vector<std::int64_t> next(1), slots(2);
  std::int64_t work_done = 0;
  I error = 0;
  std::int32_t percent = 0;
  // The tree array gives the first panel after the leaves, so the leaves are panels 1 to
  // last_leaf.
  const I last_leaf = r.tree[2 * r.part_count] - 1, has_u = is_unsymmetric(r.kind);
#pragma omp parallel num_threads(2)
  {
    std::vector<std::int64_t> map(r.order), places(r.order);
    std::vector<T> work(r.work_length);
    I counts[3] = {};
    const I thread = omp_get_thread_num(), threads = omp_get_num_threads();
    // Both threads call the core with the same range and share its panels. The barrier that ends
    // each pass keeps either from starting on the separators while the other still works on leaves
    // they need.
    for (const auto& [first, last] : {std::pair{I{1}, last_leaf}, std::pair{I(last_leaf + 1), r.supernode_count}}) {
      core(0, &group_barrier, &team_barrier, 0, slots.data(), 1, thread, 0, next.data(), r.order, r.row_start.data(),
           r.rows.data(), r.column_start.data(), l, r.u_column_start.data(), r.factored.u_values.template values<T>(),
           map.data(), places.data(), static_cast<I>(r.work_length), work.data(), r.has_updates.data(), r.update_start.data(),
           r.column_supernode.data(), r.first_column.data(), &error, r.update_source.data(), r.update_rows.data(), first, last,
           1, r.factored.column_pivots.data(), &counts[0], r.factored.pivots.data(), 1, &counts[2], &counts[1], threads, 1,
           nullptr, done.data(), has_u, factor_kind(r.kind), conj_sign(r.kind), scaling != nullptr, system.matrix.values.data(),
           scaling, r.map_column_start.data(), r.map_target.data(), r.u_map_column_start.data(), r.u_map_target.data(),
           r.entry_column.data(), r.map_source.data(), r.map_scale_index.data(), r.permutation.data(),
           system.order_of_work.data(), r.parent.data(), 0, 1, 0, r.total_work, &work_done, &percent, of_blocks..., smallest);
#pragma omp barrier
    }
  }
  EXPECT_EQ(error, 0);
  // Both ranges together must account for the whole work, which would not hold if a panel were
  // left out or counted twice.
  EXPECT_EQ(work_done, r.total_work);
  EXPECT_EQ(std::vector(l, l + r.value_count), system.expected.l);
}

// Runs the scalar core on a scalar matrix and the block core on differing blocks, both
// unsymmetric: kind 13 for complex values, 11 for real ones.
template <class T, class I, class Core, class CoreInBlocks>
void expect_factor_by_ranges(Core* core, CoreInBlocks* core_in_blocks) {
  system_to_factor<T, I> scalars(grid_pattern(9, 8, 7), is_complex<T> ? 13 : 11, storage::scalar, 1);
  expect_factor_by_ranges(scalars, core);
  system_to_factor<T, I> blocks(grid_pattern(13, 11), is_complex<T> ? 13 : 11, storage::blocks_that_differ, 1);
  auto& r = blocks.record;
  const auto position_of = [](const auto& array) { return static_cast<const std::int64_t*>(array.data()); };
  expect_factor_by_ranges(blocks, core_in_blocks, position_of(r.block_value_start), position_of(r.block_row_offset),
                          position_of(r.block_entry_offset), position_of(r.block_start));
}
// Expands to two arguments, the scalar core and then the one in blocks, as the function above
// takes them.
#define NUQ_CORES(build, kind) build##blklcore_omp_hcx_##kind, build##blklcore_omp_hcx_vbsr_##kind

TEST(FactorDrivers, FactorRangesOfPanelsInsideACallersRegion) {
  expect_factor_by_ranges<double, std::int64_t>(NUQ_CORES(nuq_pds_, real));
  expect_factor_by_ranges<double, std::int32_t>(NUQ_CORES(nuq_pds_lp64_, real));
  expect_factor_by_ranges<float, std::int64_t>(NUQ_CORES(nuq_pds_sp_, real));
  expect_factor_by_ranges<float, std::int32_t>(NUQ_CORES(nuq_pds_lp64_sp_, real));
  expect_factor_by_ranges<cdouble, std::int64_t>(NUQ_CORES(nuq_pds_, cmplx));
  expect_factor_by_ranges<cdouble, std::int32_t>(NUQ_CORES(nuq_pds_lp64_, cmplx));
  expect_factor_by_ranges<cfloat, std::int64_t>(NUQ_CORES(nuq_pds_sp_, cmplx));
  expect_factor_by_ranges<cfloat, std::int32_t>(NUQ_CORES(nuq_pds_lp64_sp_, cmplx));
}

// Lists of panels without updates may hold anything.
TEST(FactorDrivers, UpdateNoPanelWhoseFlagIsZero) {
  system_to_factor<double, std::int64_t> system(grid_pattern(9, 8, 7), 2, storage::scalar, 1);
  auto& r = system.record;
  const std::vector<std::int64_t> starts(r.update_start.begin(), r.update_start.end());
  // With all starts equal each list is empty, so the plain loops give a factor without updates.
  // That becomes the expected result.
  std::fill(r.update_start.begin(), r.update_start.end(), 0);
  system.expected = system.on_one_thread();
  std::copy(starts.begin(), starts.end(), r.update_start.begin());
  // Now the lists are full again but the flags are zero. The drivers must go by the flags and so
  // reach the same factor as with empty lists.
  std::fill(r.has_updates.begin(), r.has_updates.end(), 0);
  EXPECT_EQ(system.with(nuq_pds_blkl_ll_real, 3), system.expected);
  EXPECT_EQ(system.with(nuq_pds_blkl_omp_hcx_real, 3), system.expected);
  expect_factor_by_ranges(system, nuq_pds_blklcore_omp_hcx_real);
}

TEST(FactorDrivers, LeaveAnOrderOfWork) {
  // Panels 1 and 2 hang under 3, panels 4 and 5 under 6, and 3 and 6 under the root 7, whose
  // parent is 0.
  const std::int64_t parent[] = {3, 3, 7, 6, 6, 7, 0};
  // Leaves come first with a minus sign, then the others. In the range 3 to 6 the children of 3
  // lie outside, so 3 counts as a leaf and gives -3. Entries outside the range, and the whole
  // array for the empty range 3 to 2, keep their 77.
  for (const auto& [name, range, expected] :
       {std::tuple{"tree", solver::supernode_range<std::int64_t>{1, 7}, std::vector<std::int64_t>{-1, -2, -4, -5, 3, 6, 7}},
        {"children and parents elsewhere", {3, 6}, {77, 77, -3, -4, -5, 6, 77}},
        {"no panels", {3, 2}, std::vector<std::int64_t>(7, 77)}}) {
    std::vector<std::int64_t> order(7, 77), children(7);
    solver::write_order_of_work(range, parent, children.data(), order.data());
    EXPECT_EQ(order, expected) << name;
  }

  system_to_factor<double, std::int64_t> system(grid_pattern(9, 8, 7), 2, storage::scalar, 1);
  // Checks that the order was written, starting with a leaf, and that another driver can work by
  // it. It then clears the order, so the next writer cannot pass on the entries of the last one.
  const auto expect_order = [&](const char* by) {
    EXPECT_LT(system.order_of_work[0], 0) << by;
    EXPECT_EQ(system.with(nuq_pds_blkl_ll_real, 4), system.expected) << "in the order of " << by;
    std::fill(system.order_of_work.begin(), system.order_of_work.end(), 0);
  };
  std::fill(system.order_of_work.begin(), system.order_of_work.end(), 0);
  // Called just for the order of work it leaves behind; the factor is checked elsewhere.
  system.with(nuq_pds_blkl_omp_hcx_real, 2);
  expect_order("the driver");
  expect_factor_by_ranges(system, nuq_pds_blklcore_omp_hcx_real);
  expect_order("threads with ranges");
}

// The whole matrix in the factor's order, after `count` steps of elimination.
template <class T, class I>
std::vector<T> eliminated(const system_to_factor<T, I>& system, std::int64_t count) {
  const std::int64_t n = system.record.order;
  const std::vector<T> a = dense(system.matrix.scalars);
  std::vector<T> b(n * n);
  // Turns the matrix from columns in the caller's order into rows in the factor's order.
  for (std::int64_t i = 0; i < n; ++i)
    for (std::int64_t j = 0; j < n; ++j)
      b[i * n + j] = a[system.record.permutation[i] - 1 + (system.record.permutation[j] - 1) * n];
  // Elimination without exchanges, in place. After count steps the trailing square is the Schur
  // complement: for rows (4, 2) and (2, 3) one step leaves 3 - 2 * 2 / 4 = 2.
  for (std::int64_t k = 0; k < count; ++k)
    for (std::int64_t i = k + 1; i < n; ++i)
      for (std::int64_t j = k + 1; j < n; ++j) b[i * n + j] -= b[i * n + k] * b[k * n + j] / b[k * n + k];
  return b;
}

template <class T, class Driver>
void expect_schur_complement(std::initializer_list<int> kinds, Driver* driver) {
  for (int kind : kinds) {
    for (std::int64_t size : {0, 1, 40}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", size " << size);
      system_to_factor<T, std::int64_t> system(grid_pattern(15, 12), kind, storage::scalar, 1, size);
      const std::int64_t n = system.record.order;
      for (std::size_t i = 0; i < system.matrix.scalars.values.size(); ++i) {  // no pivot needs an exchange
        // Counting the starts up to i + 1 gives the row from 1: with starts 1, 4, 6 the entry i =
        // 3 lies in row 2.
        const std::int64_t row =
            std::upper_bound(system.matrix.start.begin(), system.matrix.start.end(), i + 1) - system.matrix.start.begin();
        if (system.matrix.columns[i] == row) {
          // Both copies must change together: the factorisations read values, while the reference
          // is built from scalars. Negative entries in each third row make the matrix indefinite;
          // definite kinds get 12 throughout just below.
          system.matrix.values[i] = system.matrix.scalars.values[i] = T(static_cast<real_of<T>>(row % 3 == 0 ? -12 : 12));
        }
        if (is_definite(kind) && system.matrix.columns[i] == row)
          system.matrix.values[i] = system.matrix.scalars.values[i] = 12;
      }
      // The result kept by the constructor belongs to the old diagonal, so it is computed anew.
      const auto expected = system.on_one_thread();
      const std::vector<T> reference = eliminated(system, n - size);
      for (int mode : {0, 1, 2}) {
        const auto found = system.with(driver, 3, {mode, size});
        EXPECT_EQ(found.status, 0);
        // Mode 1 with a complement is not held to the full factor; just its complement is checked.
        if (mode != 1 || size == 0) EXPECT_EQ(found, expected);
        // The complement is stored by rows and is full for symmetric kinds too. With n = 10 and
        // size = 2 its first entry is compared with reference[8 * 10 + 8]. An entry still NAN
        // fails the comparison.
        for (std::int64_t i = 0; i < size && mode != 0; ++i)
          for (std::int64_t j = 0; j < size; ++j)
            ASSERT_LT(std::abs(system.schur[i * size + j] - reference[(n - size + i) * n + n - size + j]), 1e-12)
                << i << ' ' << j;
      }
    }
  }
}

TEST(FactorDrivers, GiveTheSchurComplement) {
  expect_schur_complement<double>({2, -2, 11}, nuq_pds_blkl_ll_real);
  expect_schur_complement<cdouble>({4, -4, 6, 13}, nuq_pds_blkl_ll_cmplx);
}

TEST(FactorDrivers, GiveBothDiagonals) {
  for (const auto& [rows, form] :
       {std::pair{grid_pattern(9, 8, 7), storage::scalar}, std::pair{grid_pattern(14, 11), storage::blocks_of_2}}) {
    system_to_factor<cdouble, std::int64_t> system(rows, 4, form, 1);
    ASSERT_EQ(system.with(nuq_pds_blkl_ll_cmplx, 3).status, 0);
    const std::vector<cdouble> a = dense(system.matrix.scalars);
    const std::int64_t n = system.record.scalar_order, b = system.record.block_size;
    for (std::int64_t i = 0; i < n; ++i) {
      // The permutation moves whole blocks. With blocks of 2, i = 5 is the second row of block 2
      // from 0; if permutation[2] is 4, the row is (4 - 1) * 2 + 1 = 7.
      const std::int64_t row = (system.record.permutation[i / b] - 1) * b + i % b;
      ASSERT_EQ(system.matrix_diagonal[i], a[row * (n + 1)]) << i;
    }
    // The pivots come in another order than those of the dense factor, so their products are
    // compared. Sums of logarithms keep the products from overflowing.
    double determinant = 0, expected = 0;  // their logarithms
    for (const cdouble& pivot : system.factor_diagonal) determinant += std::log(pivot.real());
    std::vector<cdouble> full = a;
    index_t info;
    core::xpotrf("L", &n, full.data(), &n, &info);
    // The dense factor holds square roots of pivots, hence the 2. Rows (4, 2) and (2, 3) give 2
    // and sqrt(2), and the logarithms add up to log(8), the determinant 4 * 3 - 2 * 2.
    for (std::int64_t i = 0; i < n; ++i) expected += 2 * std::log(full[i * (n + 1)].real());
    EXPECT_NEAR(determinant, expected, 1e-9 * std::abs(expected));
  }
}

}  // namespace
}  // namespace nuq::test
