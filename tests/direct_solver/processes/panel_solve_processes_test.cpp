// Processes that share a factor solve with it as one process does with the whole one.

#include <gtest/gtest.h>
#include <mpi.h>

#include "direct_solver/call/shared_panels.hpp"
#include "direct_solver/exports/processes/solve.hpp"
#include "direct_solver/exports/processes/solve_steps.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/processes/one_process_fails.hpp"
#include "direct_solver/systems.hpp"

namespace nuq::test {
namespace {

using distributed::group;

template <class T, class I>
struct factored_system {
  group all{MPI_COMM_WORLD};
  stored_matrix<T, I> matrix;
  solver::solver_record<I> record;  // every process also makes the whole factor for itself, to compare
  solver::shared_panels<T, I> shared{all};
  int pivoting;

  factored_system(const pattern& rows, int kind, storage form, int pivoting, int separator_width = 12)
      : matrix(rows, kind, form), pivoting(pivoting) {
    solver::analysis_settings settings = solver::settings_for_processes(all.size(), 4);
    settings.panel_width = 24;
    settings.separator_width = separator_width;
    solver::pivot_counts counts;
    EXPECT_EQ(solver::analyse(record, matrix.pattern_view(), settings), 0);
    EXPECT_EQ(factor_all(record, matrix.values.data(), pivoting), 0);
    EXPECT_EQ(shared.prepare(all.rank() == 0 ? &record : nullptr), 0);
    EXPECT_EQ(shared.factorise(all.rank() == 0 ? matrix.values.data() : nullptr, pivoting, 2, false, counts), 0);
  }

  // The same bits as on one process: then solutions differ by the order of sums alone.
  void take_whole_factor() {
    const solver::factor<T, I> whole = record.template factor<T>(record.factored);
    each_own_panel([&](const solver::panel<T, I>& own, I s) {
      const solver::panel<T, I> p = panel_of(whole, s);
      std::copy_n(p.values, p.height * p.width, own.values);
      if (p.u_values != nullptr) std::copy_n(p.u_values, p.below() * p.width, own.u_values);
      std::copy_n(p.pivots, p.width, own.pivots);
      if (own.column_pivots != nullptr) std::copy_n(p.column_pivots, p.width, own.column_pivots);
    });
  }
  std::vector<T> own_values() const {
    std::vector<T> found;
    each_own_panel([&](const solver::panel<T, I>& own, I) {
      found.insert(found.end(), own.values, own.values + own.height * own.width);
      if (own.u_values != nullptr) found.insert(found.end(), own.u_values, own.u_values + own.below() * own.width);
    });
    return found;
  }

  std::vector<T> right_hand_sides(index_t columns) const {
    std::vector<T> b(record.scalar_order * columns);
    for (std::size_t i = 0; i < b.size(); ++i) {
      b[i] = T(static_cast<real_of<T>>(i % 7) - 2);
      if constexpr (is_complex<T>) b[i] += T(0, static_cast<real_of<T>>(i % 5));
    }
    return b;
  }
  std::vector<T> solution(std::vector<T> b, index_t columns, bool transpose, bool conjugate) const {
    solver::solve_rules rules(record.kind, pivoting);
    rules.solve_with(transpose, conjugate);
    EXPECT_TRUE(solve_all(record, rules, b.data(), columns));
    return b;
  }

  // On process 0, in units of rounding error.
  double distance(const std::vector<T>& x, const std::vector<T>& expected) const {
    if (all.rank() != 0) return 0;
    double largest = 0, size = 0;
    for (std::size_t i = 0; i < x.size(); ++i) {
      const double difference = std::abs(x[i] - expected[i]);
      if (!(difference <= largest)) largest = difference;
      size = std::max<double>(size, std::abs(expected[i]));
    }
    return largest / size / std::numeric_limits<real_of<T>>::epsilon();
  }

 private:
  template <class Visit>
  void each_own_panel(Visit&& visit) const {
    for (I s = 1; s <= record.supernode_count; ++s) {
      if (shared.kept().level_of(s) >= 0) visit(shared.kept().at(s), s);
    }
  }
};

const struct {
  const char* name;
  pattern rows;
  storage form;
  int separator_width;
} systems[] = {
    {"scalars", grid_pattern(9, 8, 7), storage::scalar, 12},
    {"fewer panels in a separator than processes", grid_pattern(17, 16), storage::scalar, 64},
    {"one panel", dense_pattern(10), storage::scalar, 12},
    {"blocks of 2", grid_pattern(14, 11), storage::blocks_of_2, 12},
    {"blocks that differ", grid_pattern(13, 11), storage::blocks_that_differ, 12},
};

template <class T, class I>
void expect_the_solutions_of_one_process(std::initializer_list<int> kinds) {
  for (const auto& [name, rows, form, separator_width] : systems) {
    for (int kind : kinds) {
      for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
        if (is_definite(kind) && pivoting == solver::pivoting::diagonal) continue;
        SCOPED_TRACE(testing::Message() << name << ", kind " << kind << ", pivoting " << pivoting);
        factored_system<T, I> system(rows, kind, form, pivoting, separator_width);
        system.take_whole_factor();
        const std::vector<T> factor = system.own_values();
        for (const auto& [transpose, conjugate] : {std::pair(false, false), {true, false}, {true, true}}) {
          for (index_t columns : {1, 3}) {
            SCOPED_TRACE(testing::Message() << columns << " columns, " << transpose << conjugate);
            const std::vector<T> b = system.right_hand_sides(columns);
            const std::vector<T> expected = system.solution(b, columns, transpose, conjugate);
            std::vector<T> x = b, by_steps = b;
            ASSERT_EQ(system.shared.solve(x.data(), columns, solver::step::all, transpose, conjugate, 1), 0);
            EXPECT_LT(system.distance(x, expected), 1e5);
            if (columns == 1 && conjugate) continue;
            for (int step : {solver::step::forward, solver::step::diagonal, solver::step::backward}) {
              ASSERT_EQ(system.shared.solve(by_steps.data(), columns, step, transpose, conjugate, 1), 0);
            }
            EXPECT_LT(system.distance(by_steps, expected), 1e5) << "step by step";
          }
        }
        EXPECT_EQ(system.own_values(), factor) << "the factor was written to";
      }
    }
  }
}

TEST(SharedSolve, FindsTheSolutionsOfOneProcessRealDouble) {
  expect_the_solutions_of_one_process<double, std::int64_t>({2, -2, 11});
}
TEST(SharedSolve, FindsTheSolutionsOfOneProcessComplexDouble) {
  expect_the_solutions_of_one_process<cdouble, std::int32_t>({4, -4, 6, 13});
}

TEST(SharedSolve, GivesTheSameBitsAgainWithManyThreadsAndColumns) {
  factored_system<double, std::int64_t> system(grid_pattern(20, 19, 5), 11, storage::scalar, solver::pivoting::diagonal, 48);
  for (index_t columns : {1, 17}) {
    const std::vector<double> b = system.right_hand_sides(columns);
    const std::vector<double> expected = system.solution(b, columns, false, false);
    std::vector<double> x = b;
    ASSERT_EQ(system.shared.solve(x.data(), columns, solver::step::all, false, false, 4), 0);
    EXPECT_LT(system.distance(x, expected), 1e6);
    for (int i = 0; i < 3; ++i) {
      std::vector<double> again = b;
      ASSERT_EQ(system.shared.solve(again.data(), columns, solver::step::all, false, false, 4), 0);
      EXPECT_EQ(again, x);
    }
  }
}

TEST(SharedSolve, FailsTogetherWithoutMemoryAndWorksAfterwards) {
  factored_system<double, std::int64_t> system(grid_pattern(9, 8, 7), -2, storage::scalar, solver::pivoting::diagonal);
  for (index_t columns : {1, 3}) {
    const std::vector<double> b = system.right_hand_sides(columns);
    const std::vector<double> expected = system.solution(b, columns, false, false);
    const std::int64_t blocks = controls().allocations;
    with_each_allocation_failing_on_one(system.all, [&] {
      std::vector<double> x = b;
      const std::int64_t result = system.shared.solve(x.data(), columns, solver::step::all, false, false, 4);
      EXPECT_TRUE(result == 0 || result == solver::status::out_of_memory) << result;
      EXPECT_EQ(distributed::agree(system.all, result), result) << "others have another status";
      if (result == 0) EXPECT_LT(system.distance(x, expected), 1e6);
    });
    EXPECT_EQ(controls().allocations, blocks);
  }
}

// Those that are granted need not be those that memory was allocated for.
TEST(SharedSolve, WorksWithFewerThreadsThanAsked) {
  factored_system<double, std::int64_t> system(grid_pattern(9, 8, 7), 11, storage::scalar, solver::pivoting::diagonal);
  for (int granted : {1, 2, 3}) {
    const with_granted cap(granted);
    for (index_t columns : {1, 5}) {
      std::vector<double> x = system.right_hand_sides(columns);
      const std::vector<double> expected = system.solution(x, columns, false, false);
      ASSERT_EQ(system.shared.solve(x.data(), columns, solver::step::all, false, false, 8), 0);
      EXPECT_LT(system.distance(x, expected), 1e6);
    }
  }
}

// The exported drivers take everything one by one, the other processes from their stores.
template <class T, class I, class Column, class Columns, class ColumnInBlocks, class ColumnsInBlocks>
void expect_the_same_from(int kind, Column* column, Columns* columns, ColumnInBlocks* column_in_blocks,
                          ColumnsInBlocks* columns_in_blocks) {
  for (const auto& [name, rows, form, separator_width] : systems) {
    SCOPED_TRACE(testing::Message() << name << ", kind " << kind);
    factored_system<T, I> system(rows, kind, form, solver::pivoting::diagonal, separator_width);
    const solver::kept_panels<T, I>& kept = system.shared.kept();
    const solver::factor<T, I>& own = kept.all;
    const bool is_root = system.all.rank() == 0;
    const I n = system.record.order, panels = own.count, leaves = kept.shares.leaves, diagonally = system.pivoting;
    const I bs = static_cast<I>(own.shape.size), factor = factor_kind(system.record.kind);
    const I has_u = is_unsymmetric(system.record.kind), sign = conj_sign(system.record.kind), whole = 0;
    const I* const tree = system.shared.tree().tree().pairs;
    const I *const shares = is_root ? nullptr : kept.shares.panels, *const ranks = is_root ? nullptr : kept.shares.ranks;
    const std::int32_t communicator = MPI_COMM_WORLD;
    std::vector<I> state(panels);
    for (const I trans : {0, 2}) {
      for (const I count : {1, 4}) {
        const I given = count == 1 ? 2 : count;  // drivers for one column leave the others alone
        std::vector<T> expected = system.right_hand_sides(given), x = expected;
        ASSERT_EQ(system.shared.solve(expected.data(), count, whole, trans != 0, trans == 2, 2), 0);
        I status = 77;
        const auto call = [&](auto* driver, auto... with_state) {
          return [&, driver, with_state...](auto... places) {
            return driver(nullptr, &n, nullptr, &given, nullptr, &panels, own.first_column, own.row_start, own.rows,
                          own.column_start, own.values, own.u_column_start, own.u_values, own.pivots, own.column_pivots,
                          x.data(), &diagonally, with_state..., &leaves, tree, shares, ranks, &has_u, &factor, &sign, &whole,
                          &trans, &bs, &status, &communicator, places...);
          };
        };
        const auto with_places = [&](auto driver) {
          return driver(own.places.value_start, own.places.row_offset, own.shape.start);
        };
        const bool varies = form == storage::blocks_that_differ;
        if (count == 1) {
          varies ? with_places(call(column_in_blocks, state.data())) : call(column, state.data())();
        } else {
          EXPECT_EQ(varies ? with_places(call(columns_in_blocks)) : call(columns)(), 0);
        }
        EXPECT_EQ(status, 0);
        EXPECT_LT(system.distance(x, expected), 1e5);
      }
    }
  }
}
#define NUQ_DRIVERS(build, kind) \
  build##slv_omp_##kind, build##slv_omp_nrhs_##kind, build##slv_omp_vbsr_##kind, build##slv_omp_nrhs_vbsr_##kind

TEST(SharedSolve, WorksThroughEachDriver) {
  const with_threads threads(2);
  expect_the_same_from<double, std::int64_t>(11, NUQ_DRIVERS(nuq_pds_, real));
  expect_the_same_from<float, std::int64_t>(2, NUQ_DRIVERS(nuq_pds_sp_, real));
  expect_the_same_from<double, std::int32_t>(-2, NUQ_DRIVERS(nuq_pds_lp64_, real));
  expect_the_same_from<float, std::int32_t>(2, NUQ_DRIVERS(nuq_pds_lp64_sp_, real));
  expect_the_same_from<cdouble, std::int64_t>(4, NUQ_DRIVERS(nuq_pds_, cmplx));
  expect_the_same_from<cfloat, std::int64_t>(4, NUQ_DRIVERS(nuq_pds_sp_, cmplx));
  expect_the_same_from<cdouble, std::int32_t>(6, NUQ_DRIVERS(nuq_pds_lp64_, cmplx));
  expect_the_same_from<cfloat, std::int32_t>(4, NUQ_DRIVERS(nuq_pds_lp64_sp_, cmplx));
}

// Each process has a run of panels with two columns each, the last one none.
template <class T, class I, class Reduce, class... Start>
void expect_sums(Reduce* reduce, I block_size, Start... scalar_start) {
  const group all(MPI_COMM_WORLD);
  const I size = all.size(), columns = 2, panels = 2 * size, blocks = 2 * panels, rows = blocks * 2;
  std::vector<I> shares, first_column;
  for (I rank = 0; rank < size; ++rank) {
    const bool has_some = rank + 1 < size || size == 1;
    shares.insert(shares.end(), {static_cast<I>(2 * rank + 1), static_cast<I>(has_some ? 2 * rank + 2 : 2 * rank)});
  }
  for (I s = 0; s <= panels; ++s) first_column.push_back(2 * s + 1);
  std::vector<T> x(rows * columns), work(rows * columns);
  for (std::size_t i = 0; i < x.size(); ++i) x[i] = T(static_cast<real_of<T>>((i + 1) * (all.rank() + 1)));
  std::vector<T> expected = x;
  for (I i = 0; all.rank() + 1 < size && i < 8; ++i) {
    for (I j = 0; j < columns; ++j) {
      T& sum = expected[j * rows + all.rank() * 8 + i] = 0;
      for (I rank = all.rank(); rank < size; ++rank)
        sum += T(static_cast<real_of<T>>((j * rows + all.rank() * 8 + i + 1) * (rank + 1)));
    }
  }
  I status = -2;
  reduce(x.data(), work.data(), block_size == 2 ? blocks : rows, blocks, columns, shares.data(), first_column.data(), 0, 1, 0,
         block_size, MPI_COMM_WORLD, &status, scalar_start...);
  EXPECT_EQ(x, expected);
  EXPECT_EQ(status, -2) << "an earlier failure is forgotten";
}

TEST(Reduction, GivesEachProcessTheSumsOfThoseBehindIt) {
  std::vector<std::int64_t> start;
  for (int i = 0; i < 100; ++i) start.push_back(2 * i + 1);
  const std::int64_t* const two_each = start.data();
  expect_sums<double, std::int64_t>(nuq_pds_reduce_rhs_real, 2);
  expect_sums<float, std::int32_t>(nuq_pds_lp64_sp_reduce_rhs_real, 2);
  expect_sums<cdouble, std::int32_t>(nuq_pds_lp64_reduce_rhs_vbsr_cmplx, 1, two_each);
  expect_sums<cfloat, std::int64_t>(nuq_pds_sp_reduce_rhs_vbsr_cmplx, 1, two_each);
}

}  // namespace
}  // namespace nuq::test
