// All processes together hold the factor that one process makes of the same matrix.

#include <gtest/gtest.h>
#include <mpi.h>

#include "direct_solver/call/shared_panels.hpp"
#include "direct_solver/exports/processes/factor.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/padded_updates.hpp"
#include "direct_solver/processes/one_process_fails.hpp"
#include "direct_solver/systems.hpp"

namespace nuq::test {
namespace {

using distributed::group;

// Pairs the shared factorisation with a whole factor that each process makes for itself, so
// results can be compared without gathering anything. The constructor analyses and prepares;
// factorise() must have succeeded before own_values() or difference() is asked for. The processes
// have to construct it and factorise together, in the same order.
template <class T, class I>
struct shared_system {
  group all{MPI_COMM_WORLD};
  stored_matrix<T, I> matrix;
  solver::solver_record<I> record;  // every process makes the whole factor for itself, to compare
  solver::shared_panels<T, I> shared{all};
  solver::pivot_counts counts;

  shared_system(const pattern& rows, int kind, storage form, bool is_scaled = false) : matrix(rows, kind, form) {
    // The settings depend on the number of processes and not on the rank, so that the records
    // agree. difference() needs this, as it compares supernodes with the same number.
    solver::analysis_settings settings = solver::settings_for_processes(all.size(), 2);
    settings.panel_width = 24;
    settings.separator_width = 12;
    EXPECT_EQ(is_scaled ? analyse_scaled(record, matrix.pattern_view(), matrix.values.data(), settings)
                        : solver::analyse(record, matrix.pattern_view(), settings),
              0);
    // Process 0 alone hands over its record; the others pass null and learn the structure through
    // shared.
    EXPECT_EQ(shared.prepare(all.rank() == 0 ? &record : nullptr), 0);
  }

  // Returns 0, the row of a pivot that is not positive, or a status code. Only the values of
  // process 0 go in, and counts holds the pivots of the latest call alone.
  std::int64_t factorise(int pivoting, int threads) {
    counts = {};
    return shared.factorise(all.rank() == 0 ? matrix.values.data() : nullptr, pivoting, threads, false, counts);
  }

  // The L panels of this process, as they lie in its storage.
  std::vector<T> own_values() const {
    // The kept panels lie one after another from the start of the array, so their sizes add up to
    // the length to copy. A supernode with a negative level is not on this process.
    std::int64_t count = 0;
    for (I s = 1; s <= record.supernode_count; ++s) {
      if (shared.kept().level_of(s) >= 0) count += shared.kept().at(s).height * shared.kept().at(s).width;
    }
    const T* const values = shared.kept().all.values;
    return {values, values + count};
  }

  // Between the panels of this process and the same ones in the whole factor, in units of rounding error.
  double difference() {
    // This reads what factor_all() left in the record, so it must have run before with the same
    // values and pivoting.
    const solver::factor<T, I> whole = record.template factor<T>(record.factored);
    const bool has_u = solver::is_unsymmetric(record.kind);
    double largest = 0;
    // The error is absolute for small numbers and relative for large ones: 0.001 against 0 gives
    // 0.001, and so does 1000 against 999.
    const auto compare = [&](const T* a, const T* b) {
      const double difference = std::abs(*a - *b) / (1 + std::abs(*b));
      if (!(difference <= largest)) largest = difference;
    };
    for (I s = 1; s <= record.supernode_count; ++s) {
      if (shared.kept().level_of(s) < 0) continue;
      const auto own = shared.kept().at(s), expected = panel_of(whole, s);
      EXPECT_EQ(own.height, expected.height);
      EXPECT_EQ(std::vector(own.rows, own.rows + own.row_count), std::vector(expected.rows, expected.rows + own.row_count));
      for (index_t j = 0; j < own.width; ++j) {
        // Panels lie by columns: with a height of 5, row 3 of column 2 is at 2 * 5 + 3 = 13.
        // Without U only the part from the diagonal down counts; with U the whole square on top
        // does.
        for (index_t i = has_u ? 0 : j; i < own.height; ++i)
          compare(own.values + j * own.height + i, expected.values + j * own.height + i);
        // Row exchanges must agree exactly, not just up to rounding.
        if (!solver::is_positive(record.kind)) EXPECT_EQ(own.pivots[j], expected.pivots[j]);
      }
      for (index_t i = 0; has_u && i < own.width * own.below(); ++i) compare(own.u_values + i, expected.u_values + i);
    }
    return largest / std::numeric_limits<real_of<T>>::epsilon();
  }
};

const struct {
  const char* name;
  pattern rows;
  storage form;
  bool is_scaled = false;
} systems[] = {
    {"scalars", grid_pattern(9, 8, 7), storage::scalar},
    {"scaled", grid_pattern(8, 7, 3), storage::scalar, true},
    {"one panel", dense_pattern(10), storage::scalar},
    {"blocks of 2", grid_pattern(14, 11), storage::blocks_of_2},
    {"blocks that differ", grid_pattern(13, 11), storage::blocks_that_differ},
};

// The shared factor on one thread must match the local one up to rounding. With more threads it
// must then match the first bit for bit, so a sum whose order depends on the timing of threads
// would fail here.
template <class T, class I>
void expect_the_same_factor(std::initializer_list<int> kinds) {
  for (const auto& [name, rows, form, is_scaled] : systems) {
    for (int kind : kinds) {
      if (is_scaled && solver::is_positive(static_cast<solver::matrix_kind>(kind))) continue;
      shared_system<T, I> system(rows, kind, form, is_scaled);
      for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
        SCOPED_TRACE(testing::Message() << name << ", kind " << kind << ", pivoting " << pivoting);
        ASSERT_EQ(factor_all(system.record, system.matrix.values.data(), pivoting), 0);
        ASSERT_EQ(system.factorise(pivoting, 1), 0);
        EXPECT_LT(system.difference(), 1e5);  // small pivots of indefinite matrices enlarge it
        if (system.all.rank() == 0) {
          EXPECT_EQ(system.counts.replaced, system.record.factored.replaced_pivots);
          EXPECT_EQ(system.counts.positive, system.record.factored.positive);
          EXPECT_EQ(system.counts.negative, system.record.factored.negative);
        }
        // A copy, because the next factorisation overwrites the panels.
        const std::vector<T> on_one_thread = system.own_values();
        // The first number goes to the solver and the second caps what it gets: (8, 2) asks for
        // eight threads and has to get by with two, without changing a bit.
        for (const auto& [asked, granted] : {std::pair(3, 3), std::pair(8, 2), std::pair(8, 8)}) {
          // With the kinds {2, -2, 11}, only kind 2 runs the pairs that ask for eight.
          if (asked > 3 && kind != *kinds.begin()) continue;  // many threads take long where others work, too
          const with_granted cap(granted);
          ASSERT_EQ(system.factorise(pivoting, asked), 0);
          EXPECT_EQ(system.own_values(), on_one_thread) << granted << " of " << asked << " threads";
        }
      }
    }
  }
}

TEST(SharedFactorisation, MakesTheFactorOfOneProcessRealDouble) { expect_the_same_factor<double, std::int64_t>({2, -2, 11}); }
TEST(SharedFactorisation, MakesTheFactorOfOneProcessComplexDouble) {
  expect_the_same_factor<cdouble, std::int32_t>({4, -4, 6, 13});
}

// The exported drivers take everything one by one. Their factor has the same bits.
template <class T, class I, class Plain, class InBlocks>
void expect_the_same_from(int kind, Plain* plain, InBlocks* in_blocks) {
  for (const auto& [name, rows, form, is_scaled] : systems) {
    if (is_scaled) continue;
    SCOPED_TRACE(testing::Message() << name << ", kind " << kind);
    shared_system<T, I> system(rows, kind, form);
    const int pivoting = solver::pivoting::diagonal;
    ASSERT_EQ(system.factorise(pivoting, 2), 0);
    const std::vector<T> expected = system.own_values();

    const bool is_root = system.all.rank() == 0;
    solver::solver_record<I>& r = system.record;
    const solver::target_lists<I> targets = system.shared.targets();
    const I bs = static_cast<I>(r.block_size), has_u = is_unsymmetric(r.kind), factor = factor_kind(r.kind), none = 0, one = 1;
    const I sign = conj_sign(r.kind), diagonally = pivoting, work_length = static_cast<I>(r.work_length);
    const padded_updates<I> updates(r);
    const std::int64_t update_count = std::ssize(updates.source), values = system.matrix.values.size();
    // The drivers are told the size below which a pivot is replaced, while factorise() takes no
    // such argument. It has to come from the same matrix, or other pivots could be replaced and
    // the bits would differ.
    const real_of<T> smallest =
        solver::limits_of_pivots<real_of<T>>(largest_size(system.matrix.values.data(), r.entries * bs * bs)).usual;
    std::vector<T> l(r.value_count), u(r.u_value_count), work(2 * r.work_length * bs * bs);
    std::vector<std::int64_t> maps(2 * r.order), places(2 * r.order);
    std::vector<I> done(r.supernode_count + 1), pivots(r.scalar_order), column_pivots(r.scalar_order);
    // State that lasts from one call to the next hangs on these pointers. Through l_table a
    // process other than 0 finds its part of L after a call.
    void *words[56] = {}, *l_table[1] = {}, *u_table[1] = {};
    words[21] = l_table;
    words[33] = u_table;
    const std::int32_t communicator = MPI_COMM_WORLD;
    I block_size = bs, status = 77, replaced = 77, positive = 77, negative = 77;
    const auto here = [&](auto* array) { return is_root ? array : nullptr; };  // the others have only scalars
    // The pack holds what the driver for blocks that differ takes beyond the plain one. Scalars go
    // by address, so a later change to block_size reaches the next call.
    const auto call = [&](auto* driver, auto... of_blocks) {
      driver(words, nullptr, here(r.entry_column.data()), here(system.matrix.values.data()), nullptr, &r.order,
             &r.supernode_count, &r.value_count, nullptr, here(r.row_start.data()), here(r.rows.data()),
             here(r.column_start.data()), here(l.data()), here(maps.data()), here(places.data()), &work_length,
             here(work.data()), here(r.has_updates.data()), here(updates.start.data()), here(r.column_supernode.data()),
             here(r.first_column.data()), here(pivots.data()), here(r.map_column_start.data()), here(r.map_target.data()),
             here(r.map_source.data()), here(r.permutation.data()), nullptr, here(r.tree.data()), &r.part_count, &none, &status,
             &r.u_value_count, here(r.u_column_start.data()), here(u.data()), here(r.u_map_column_start.data()),
             here(r.u_map_target.data()), here(column_pivots.data()), &replaced, here(&smallest), nullptr, &diagonally, &none,
             &positive, &negative, here(r.map_scale_index.data()), here(&update_count), here(done.data()), here(targets.start),
             here(targets.column), here(targets.rows), here(updates.source.data()), here(updates.rows.data()), &has_u, &factor,
             &sign, &one, &block_size, &communicator, of_blocks...);
    };
    const auto places_of = [&](const auto& array) { return here(static_cast<const std::int64_t*>(array.data())); };
    const auto call_in_blocks = [&] {
      call(in_blocks, places_of(r.block_value_start), places_of(r.block_row_offset), places_of(r.block_entry_offset),
           places_of(r.block_start), &values);
    };
    const with_threads two(2);
    for (int time = 0; time < 2; ++time) {  // the second one finds the structure in the stores
      std::fill(done.begin(), done.end(), I(0));
      form == storage::blocks_that_differ ? call_in_blocks() : call(plain);
      EXPECT_EQ(status, 0);
      const T* const own = is_root ? l.data() : static_cast<const T*>(l_table[0]);
      EXPECT_EQ(std::vector<T>(own, own + expected.size()), expected);
      // On process 0 this compares the count with that of the first run; on the others it demands
      // that the driver reports 0.
      EXPECT_EQ(is_root ? replaced : 0, is_root ? system.counts.replaced : replaced);
    }
    if (form == storage::blocks_that_differ) {
      for (I blocks_of_blocks : {2, 4}) {
        block_size = blocks_of_blocks;
        call_in_blocks();
        EXPECT_EQ(status, -2) << "blocks of " << block_size;
      }
    }
    // The vectors of process 0 free themselves, but the panels of the others belong to the store
    // behind words.
    if (!is_root) solver::process_store(words).release(1);
  }
}
// Gives two arguments: NUQ_DRIVERS(nuq_pds_, real) becomes nuq_pds_blkl_czarelo_real,
// nuq_pds_blkl_czarelo_vbsr_real.
#define NUQ_DRIVERS(build, kind) build##blkl_czarelo_##kind, build##blkl_czarelo_vbsr_##kind

TEST(SharedFactorisation, HasADriverForEachBuild) {
  expect_the_same_from<double, std::int64_t>(2, NUQ_DRIVERS(nuq_pds_, real));
  expect_the_same_from<float, std::int64_t>(11, NUQ_DRIVERS(nuq_pds_sp_, real));
  expect_the_same_from<double, std::int32_t>(-2, NUQ_DRIVERS(nuq_pds_lp64_, real));
  expect_the_same_from<float, std::int32_t>(2, NUQ_DRIVERS(nuq_pds_lp64_sp_, real));
  expect_the_same_from<cdouble, std::int64_t>(4, NUQ_DRIVERS(nuq_pds_, cmplx));
  expect_the_same_from<cfloat, std::int64_t>(13, NUQ_DRIVERS(nuq_pds_sp_, cmplx));
  expect_the_same_from<cdouble, std::int32_t>(6, NUQ_DRIVERS(nuq_pds_lp64_, cmplx));
  expect_the_same_from<cfloat, std::int32_t>(-4, NUQ_DRIVERS(nuq_pds_lp64_sp_, cmplx));
}

TEST(SharedFactorisation, FindsTheFirstRowThatIsNotPositiveOnEveryProcess) {
  shared_system<double, std::int64_t> system(grid_pattern(9, 8, 7), 2, storage::scalar);
  const std::vector<double> good = system.matrix.values;
  const std::int64_t n = system.record.order;
  // Places are positions in the order of elimination, from 1. With n = 504 the last case spoils
  // places 168 and 503, and each process has to report the earlier one.
  for (const std::vector<std::int64_t>& places : std::vector<std::vector<std::int64_t>>{{1}, {n / 2}, {n}, {n / 3, n - 1}}) {
    system.matrix.values = good;
    for (std::int64_t place : places) {  // the diagonal comes first in its row
      // The lookups count from 1: place to row, row to its first entry. A diagonal of -1 makes the
      // pivot negative at that place and not sooner, because earlier pivots don't depend on it.
      system.matrix.values[system.matrix.start[system.record.permutation[place - 1] - 1] - 1] = -1;
    }
    EXPECT_EQ(system.factorise(0, 2), system.record.permutation[places[0] - 1]);
  }
  system.matrix.values = good;
  EXPECT_EQ(system.factorise(0, 3), 0);
}

// A result other than 0 asks the solver to stop: 49 percent gives 0, and 50 gives 1.
int stop_at_half(const void*, const void* percent, const char*, int) { return *static_cast<const int*>(percent) >= 50; }

TEST(SharedFactorisation, StopsEverywhereWhenProcess0IsAskedTo) {
  shared_system<double, std::int64_t> system(grid_pattern(9, 8, 7), 11, storage::scalar);
  const auto before = nuq_serv_set_progress(stop_at_half);
  EXPECT_EQ(system.factorise(1, 2), solver::status::stopped);
  // Without this the next run would stop halfway, too.
  nuq_serv_set_progress(before);
  EXPECT_EQ(system.factorise(1, 2), 0);
}

TEST(SharedFactorisation, FailsTogetherWithoutMemoryAndWorksAfterwards) {
  shared_system<double, std::int64_t> system(grid_pattern(9, 8), -2, storage::scalar);
  shared_system<double, std::int64_t> other(grid_pattern(7, 6), -2, storage::scalar);
  ASSERT_EQ(system.factorise(1, 2), 0);
  const std::vector<double> expected = system.own_values();
  // prepare() changes the structure in system.shared while factorise() reads system.matrix, so the
  // matrices are swapped to fit. Two rounds swap them back; only then does own_values(), which
  // goes by system.record, fit again.
  const auto change_structure_and_back = [&] {
    for (auto* next : {&other, &system}) {
      ASSERT_EQ(system.shared.prepare(system.all.rank() == 0 ? &next->record : nullptr), 0);
      std::swap(system.matrix, other.matrix);
      ASSERT_EQ(system.factorise(1, 2), 0);
    }
  };
  change_structure_and_back();  // arrays that leave a record's common block get blocks of their own
  const std::int64_t blocks = controls().allocations;
  with_each_allocation_failing_on_one(system.all, [&] {
    const std::int64_t status = system.shared.prepare(system.all.rank() == 0 ? &system.record : nullptr);
    // Either all processes go on to factorise or none does. If their status differed here, some
    // would wait for the others.
    const std::int64_t result = status != 0 ? status : system.factorise(1, 2);
    EXPECT_TRUE(result == 0 || result == solver::status::out_of_memory) << result;
    EXPECT_EQ(distributed::agree(system.all, result), result) << "others have another status";
  });
  ASSERT_EQ(system.factorise(1, 2), 0);
  // Now the structure stays and only the factorisation can fail. Its status is ignored, but the
  // stores of processes other than 0 must survive.
  const auto fail_again = [&] {
    system.factorise(1, 2);
    EXPECT_TRUE(system.all.rank() == 0 || system.shared.store().is_filled()) << "other matrices' factors are lost";
  };
  with_each_allocation_failing_on_one(system.all, fail_again, 3);
  // The same bits and the same number of allocations are due after the failures, so a stale
  // structure or a forgotten block would show.
  change_structure_and_back();
  EXPECT_EQ(system.own_values(), expected);
  EXPECT_EQ(controls().allocations, blocks);
}

}  // namespace
}  // namespace nuq::test
