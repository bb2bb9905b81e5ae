// A matrix of which each process has some rows is factored and solved without ever standing in one place.

#include <gtest/gtest.h>
#include <mpi.h>

#include "direct_solver/call/spread_system.hpp"
#include "direct_solver/processes/one_process_fails.hpp"
#include "direct_solver/processes/spread/disk_room.hpp"
#include "direct_solver/processes/spread_system.hpp"
#include "platform/core/processes/agreement.hpp"
#include "support/numbers.hpp"

namespace nuq::test {
namespace {

// Factors a spread matrix and solves with it, in memory or with the factor on disk, and judges
// solutions by their backward error. A solvable_system must be analysed first; factor then sends
// the current values and factors them, set_b chooses the right-hand sides, and solve takes b in,
// solves and returns x. Process 0 alone hands over b and x, so error_of_x has something to measure
// only there. These calls are made by all processes together, and many tests check that a failure
// on one gives the same status on all.
template <class T, class I>
struct solvable_system : spread_system<T, I> {
  using spread_system<T, I>::record, spread_system<T, I>::matrix;
  std::vector<T> b, x, inner;

  solvable_system(const pattern& rows, int kind, bool in_blocks = false) : spread_system<T, I>(rows, kind, in_blocks) {
    const std::vector<T> strong = with_strong_diagonal(matrix).values;
    std::copy(strong.begin(), strong.end(), matrix.values.begin());  // in place: the record leads there
    record.whole.parameters[solver::parameter::are_set] = 1;
  }

  int factor() {
    // The values are sent on each call, so a test can change matrix.values and factor again
    // without a new analysis.
    const int error = solver::spread::send_values<T, I>(&record);
    return error != 0 ? error : solver::spread::factor<T, I>(&record);
  }

  void set_b(std::int64_t columns) {
    record.whole.rhs_count = columns;
    b.resize(columns * matrix.n);
    // The values run from -2.5 to 3.5 and none is zero: i = 9 gives 2 - 2.5 = -0.5.
    for (std::size_t i = 0; i < b.size(); ++i) b[i] = T(static_cast<real_of<T>>(i % 7) - real_of<T>(2.5));
    // An entry of x that the solver doesn't write keeps the 99 and spoils the error.
    x.assign(b.size(), T(99));
    inner.resize(b.size());
    const bool is_root = record.processes.rank() == 0;
    // The record gets plain pointers, so b, x and inner must keep their storage until set_b is
    // called again.
    record.vectors = {.b = is_root ? b.data() : nullptr, .x = is_root ? x.data() : nullptr, .inner = inner.data()};
  }
  int solve(std::int64_t step) {
    using namespace solver::spread;
    record.vectors.step = step;
    // One column and several columns take different routes, which is why the tests use both 1 and
    // 3 columns.
    const auto solve_inner = record.whole.rhs_count == 1 ? solve_one<T, I> : solve_all<T, I>;
    int error = take_b<T, I>(&record);
    if (error == 0) error = solve_inner(&record);
    return error != 0 ? error : return_x<T, I>(&record);
  }
  int solve_by_steps() {
    // b is overwritten between the steps, but error_of_x needs the original right-hand side.
    const std::vector<T> given = b;
    for (const int step : {solver::step::forward, solver::step::diagonal, solver::step::backward}) {
      if (const int error = solve(step); error != 0) return error;
      // The result of one step is the input of the next. It is copied because a move or swap would
      // leave the record pointing to the wrong array.
      b = x;
    }
    b = given;
    return 0;
  }

  double error_of_x() const {
    // The other processes return 0, so a limit on the error holds there trivially.
    if (record.processes.rank() != 0) return 0;
    const I trans = record.whole.parameters[solver::parameter::transposed];
    // Both 1 and 2 turn the matrix and differ in the flag given to transposed; 0 leaves it as it
    // is.
    const sparse_matrix<T, I> a = trans != 0 ? transposed(matrix, trans == 1) : matrix;
    double largest = 0;
    for (std::int64_t k = 0; k < record.whole.rhs_count; ++k) {
      const auto column = [&](const std::vector<T>& v) {
        // Columns lie one after another: with n = 504, column 1 has the entries 504 to 1007.
        return std::vector<T>(v.begin() + k * a.n, v.begin() + (k + 1) * a.n);
      };
      const double error = backward_error(a, column(x), column(b));
      if (!(error <= largest)) largest = error;
    }
    return largest;
  }
};

template <class T, class I>
void expect_solutions(std::initializer_list<int> kinds) {
  const std::vector<pattern_case> cases{
      {"grid in space", [] { return grid_pattern(9, 8, 7); }},
      {"similar rows", [] { return in_blocks(grid_pattern(12, 11), [](std::int64_t v) { return 1 + v % 3; }); }},
      {"order 1", [] { return diagonal_pattern(1); }}};
  for (const pattern_case& c : cases) {
    for (const int kind : kinds) {
      for (const int pivoting : {0, 1}) {
        SCOPED_TRACE(testing::Message() << c.name << ", kind " << kind << ", pivoting " << pivoting);
        // Only the similar rows are gathered in blocks.
        solvable_system<T, I> system(c.make(), kind, &c == &cases[1]);
        I* const parameters = system.record.whole.parameters;
        parameters[solver::parameter::pivoting_kind] = pivoting;
        ASSERT_EQ(solver::analyse_spread(system.record), 0);
        ASSERT_EQ(system.factor(), 0);
        // With the strengthened diagonal no pivot should need replacing.
        EXPECT_EQ(parameters[solver::parameter::replaced_pivots], 0);
        // Kinds below zero count the signs of their pivots, and the two counts together must give
        // the order, so none was left out.
        if (kind < 0)
          EXPECT_EQ(parameters[solver::parameter::positive_eigenvalues] + parameters[solver::parameter::negative_eigenvalues],
                    system.matrix.n);
        for (const int trans : {0, 1, 2}) {
          for (const int columns : {1, 3}) {
            SCOPED_TRACE(testing::Message() << "transposed " << trans << ", " << columns << " columns");
            parameters[solver::parameter::transposed] = trans;
            parameters[solver::parameter::spread] = columns == 1 ? 0 : -1;  // which means the same
            system.set_b(columns);
            ASSERT_EQ(system.solve(solver::step::all), 0);
            EXPECT_LT(system.error_of_x(), 20);
            // One column with trans 1 is solved only in one go; with three columns trans 1 is also
            // solved by steps.
            if (columns == 1 && trans == 1) continue;
            ASSERT_EQ(system.solve_by_steps(), 0);
            EXPECT_LT(system.error_of_x(), 20) << "step by step";
          }
        }
      }
    }
  }
}

TEST(SpreadSolve, SolvesRealDouble) { expect_solutions<double, std::int64_t>({2, -2, 11}); }
// The four tests pair each value type with one index type, and each index type serves two of them.
TEST(SpreadSolve, SolvesRealSingle) { expect_solutions<float, std::int32_t>({-2, 11}); }
TEST(SpreadSolve, SolvesComplexDouble) { expect_solutions<cdouble, std::int32_t>({4, -4, 6, 13}); }
TEST(SpreadSolve, SolvesComplexSingle) { expect_solutions<cfloat, std::int64_t>({-4, 13}); }

TEST(SpreadSolve, CorrectsSolutionsByTheirResiduals) {
  for (const int kind : {-4, 6, 13}) {
    for (const int trans : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", transposed " << trans);
      solvable_system<cfloat, std::int32_t> system(grid_pattern(9, 8, 7), kind);
      std::int32_t* const parameters = system.record.whole.parameters;
      ASSERT_EQ(solver::analyse_spread(system.record), 0);
      ASSERT_EQ(system.factor(), 0);
      parameters[solver::parameter::transposed] = trans;
      parameters[solver::parameter::refinement_allowed] = 3;
      system.set_b(2);
      ASSERT_EQ(system.solve(solver::step::all), 0);
      // Every entry is made one per cent too large, far more than single precision loses, so only
      // working corrections can bring the error below the limit.
      for (cfloat& value : system.x) value *= 1.01F;
      ASSERT_EQ((solver::spread::refine<cfloat, std::int32_t>(&system.record)), 0);
      // All the allowed corrections must have been made.
      EXPECT_EQ(parameters[solver::parameter::refinement_done], 3);
      EXPECT_LT(system.error_of_x(), 5);
    }
  }
}

// Whole right-hand sides on each process would make more processes need more memory.
void expect_shares_of_memory(int kind) {
  SCOPED_TRACE(kind);
  const std::int64_t columns = 600;  // more than are solved at a time
  spread_system<double, std::int64_t> given(grid_pattern(20, 20), kind, false);
  const std::int64_t n = given.matrix.n;
  // This goes through the class that callers use, while given only supplies the matrix and this
  // process's rows.
  solver::spread_system<std::int64_t> system(MPI_COMM_WORLD, static_cast<solver::matrix_kind>(kind), n, false);
  solver::distributed_record<std::int64_t>& record = system.record();
  record.settings = {8, 24, 12};
  record.whole.rhs_count = columns;
  record.whole.parameters[solver::parameter::refinement_allowed] = 2;
  const solver::own_rows<std::int64_t> rows = given.record.own;
  const auto whole = given.matrix.one_based();
  const solver::matrix_pattern<std::int64_t> pattern{
      .kind = record.whole.kind, .order = n, .start = whole.row_start.data(), .columns = whole.columns.data()};
  // Pivots are prepared from the whole matrix before the analysis; kind 2 gets no scaling from it.
  ASSERT_EQ(solver::prepare_pivots(record, pattern, whole.values.data(), true), 0);
  EXPECT_EQ(static_cast<bool>(record.whole.scaling), kind != 2);
  ASSERT_EQ(system.analyse(rows, 1, false, nullptr), 0);
  ASSERT_EQ(system.factor(1, static_cast<const double*>(rows.values), false), 0);

  std::vector<double> b, x(rows.count * columns);
  // Column j has j + 1 in all its rows, so its solution must be j + 1 times that of column 0.
  for (std::int64_t j = 0; j < columns; ++j) b.insert(b.end(), rows.count, static_cast<double>(j + 1));
  solver::memory_use& memory = record.whole.memory;
  // The peak is lowered to what is in use now, so that afterwards it tells what the solve alone
  // took.
  const std::int64_t before = memory.peak = memory.now;
  // The range counts from 0, the rows from 1. The same range serves b and x, so each process gets
  // back the rows it gave.
  const range own{rows.first - 1, rows.count};
  ASSERT_EQ(system.solve<double>(1, solver::step::all, {own, own, b.data(), x.data()}), 0);
  EXPECT_EQ(memory.now, before);
  std::int64_t taken = memory.peak - before;
  record.processes.sum(&taken, 1);
  // The limit is 4 * 400 * 600 * 8 = 7,680,000 bytes however many processes there are, so whole
  // copies on each would exceed it as their number grows.
  EXPECT_LT(taken, 4 * n * columns * static_cast<std::int64_t>(sizeof(double))) << "on all processes together";
  for (std::size_t i = 0; i < x.size(); ++i) {
    // With 100 rows here, i = 250 is row 50 of column 2. A process without rows has an empty x and
    // doesn't divide by zero.
    const std::int64_t column = static_cast<std::int64_t>(i) / rows.count, row = static_cast<std::int64_t>(i) % rows.count;
    ASSERT_NEAR(x[i], static_cast<double>(column + 1) * x[row], 1e-9 * std::abs(x[i])) << "column " << column;
  }
}
TEST(SpreadSolve, ManyRightHandSidesNeedOnlyTheirShareOfMemory) {
  for (const int kind : {2, 11}) expect_shares_of_memory(kind);
}

// A factor that is many times as large as its largest panel.
template <class T>
struct system_on_disk : solvable_system<T, std::int64_t> {
  using solvable_system<T, std::int64_t>::record;
  explicit system_on_disk(int kind) : solvable_system<T, std::int64_t>(grid_pattern(11, 10, 9), kind) {
    record.folder = "/tmp";
    record.whole.parameters[solver::parameter::pivoting_kind] = 1;
    // A constructor can't return early from an ASSERT, so this is an EXPECT.
    EXPECT_EQ(solver::analyse_spread(record), 0);
  }
  void use_disk(std::int64_t memory) {
    record.whole.parameters[solver::parameter::out_of_core] = 1;
    record.memory = memory;
  }
  // Depends on the panels this process has, so it is known only after the analysis and may differ
  // between processes.
  std::int64_t least_memory() { return solver::disk_room<T, std::int64_t>(record).least(); }

  // Of this process's panels.
  std::vector<T> factor_values() const {
    const auto kept = record.template kept<T>();
    std::vector<T> all;
    for (std::int64_t s = 1; s <= record.whole.supernode_count; ++s) {
      if (kept.level_of(s) < 0) continue;
      // The panel is held only while p exists, so its values are copied before the next one is
      // taken.
      const solver::held_panel<T, std::int64_t> p(kept.at_level(kept.level_of(s)), s, false);
      all.insert(all.end(), p.values, p.values + p.height * p.width);
      if (p.u_values != nullptr) all.insert(all.end(), p.u_values, p.u_values + p.below() * p.width);
    }
    return all;
  }
};

template <class T>
void expect_same_factor_on_disk(int kind) {
  SCOPED_TRACE(kind);
  system_on_disk<T> system(kind);
  // The factor made in memory is the reference for all those on disk.
  ASSERT_EQ(system.factor(), 0);
  const std::vector<T> expected = system.factor_values();
  const std::int64_t least = system.least_memory();
  // The comparison counts as 1 on process 0, which gets one byte less than it needs while the
  // others have just enough. All must still report the failure.
  system.use_disk(least - (system.record.processes.rank() == 0));
  EXPECT_EQ(system.factor(), solver::status::out_of_memory) << "the largest panels have no room on process 0";
  // From the tightest room that works to plenty, and 0 as well. The same record is factored again
  // each time.
  for (const std::int64_t memory : {least, 2 * least, std::int64_t{1} << 30, std::int64_t{0}}) {
    SCOPED_TRACE(testing::Message() << memory << " bytes");
    system.use_disk(memory);
    ASSERT_EQ(system.factor(), 0);
    const std::vector<T> values = system.factor_values();
    ASSERT_EQ(values.size(), expected.size());
    double difference = 0;
    for (std::size_t i = 0; i < values.size(); ++i) difference = larger(difference, std::abs(values[i] - expected[i]));
    // Small differences are allowed, unlike in the number of values, which must match.
    EXPECT_LT(difference, 1e-12);
    for (const int columns : {1, 3}) {
      system.set_b(columns);
      ASSERT_EQ(system.solve(solver::step::all), 0);
      EXPECT_LT(system.error_of_x(), 20);
    }
  }
}

TEST(SpreadSolve, OnDiskTheFactorIsTheSameWithAnyBuffers) {
  expect_same_factor_on_disk<double>(2);
  expect_same_factor_on_disk<cdouble>(-4);
  expect_same_factor_on_disk<double>(11);
}

TEST(SpreadSolve, EveryoneLearnsOfADiskThatFails) {
  system_on_disk<double> system(2);
  const distributed::group& all = system.record.processes;
  system.use_disk(system.least_memory());
  const auto with_failing_transfer = [&](std::int64_t number, const auto& call) {
    if (all.rank() == all.size() - 1) controls().fail_transfer = number;
    const int status = call();
    EXPECT_EQ(distributed::agree(all, status), status) << "others have another status";
    // The control counts down, so 0 tells that the chosen transfer was reached. Only the last
    // process knows this and has to tell the others, or their loops would end at different times.
    std::int64_t has_failed = all.rank() == all.size() - 1 && controls().fail_transfer == 0;
    all.broadcast(&has_failed, 1, all.size() - 1);
    // A count that wasn't used up would otherwise strike in a later call.
    controls().fail_transfer = 0;
    EXPECT_EQ(status, has_failed ? solver::status::disk_failed : 0);
    return has_failed != 0;
  };
  // Lets transfers 1, 3, 7, 15 and so on fail, until the number exceeds what a call makes. That
  // last call succeeds, so a good factor is left for the solves below.
  for (std::int64_t number = 1; with_failing_transfer(number, [&] { return system.factor(); });) number = 2 * number + 1;
  system.set_b(1);
  for (std::int64_t number = 1; with_failing_transfer(number, [&] { return system.solve(solver::step::all); });)
    number = 2 * number + 1;
  // x comes from the last solve, in which nothing failed.
  EXPECT_LT(system.error_of_x(), 20);
}

TEST(SpreadSolve, EveryoneLearnsOfANegativePivotAndTheNextValuesWork) {
  solvable_system<double, std::int64_t> system(grid_pattern(9, 8, 7), 2);
  ASSERT_EQ(solver::analyse_spread(system.record), 0);
  const solver::solver_record<std::int64_t>& whole = system.record.whole;
  const std::vector<double> good = system.matrix.values;
  for (const std::int64_t place : {std::int64_t{0}, whole.scalar_order - 1}) {  // in a leaf, and in the top separator
    SCOPED_TRACE(place);
    // The permutation counts rows from 1: if it holds 7, the first stored entry of the row with
    // index 6 is changed.
    system.matrix.values[system.matrix.row_start[whole.permutation[place] - 1]] = -1000;
    EXPECT_EQ(system.factor(), solver::status::not_positive);
    system.set_b(1);
    // After a failed factorisation there is nothing to solve with, and solve must say so.
    EXPECT_EQ(system.solve(solver::step::all), solver::status::invalid);
    system.matrix.values = good;
    // The analysis is kept; new values alone must make the record usable again.
    EXPECT_EQ(system.factor(), 0);
    EXPECT_EQ(system.solve(solver::step::all), 0);
    EXPECT_LT(system.error_of_x(), 20);
  }
}

TEST(SpreadSolve, FailsTogetherWithoutMemoryAndWorksAfterwards) {
  solvable_system<double, std::int64_t> system(grid_pattern(9, 8, 3), 11);
  ASSERT_EQ(solver::analyse_spread(system.record), 0);
  system.set_b(3);
  system.record.folder = "/tmp";
  for (const bool on_disk : {false, true}) {
    system.record.whole.parameters[solver::parameter::out_of_core] = on_disk;
    // All attempts share one system, so a success that follows failures also shows that these left
    // nothing behind that spoils x.
    with_each_allocation_failing_on_one(system.record.processes, [&] {
      std::int64_t status = system.factor();
      if (status == 0) status = system.solve(solver::step::all);
      EXPECT_TRUE(status == 0 || status == solver::status::out_of_memory) << status;
      // agree gives the common status, and each process compares its own with it.
      EXPECT_EQ(distributed::agree(system.record.processes, status), status) << "others have another status";
      if (status == 0) EXPECT_LT(system.error_of_x(), 20);
    });
  }
}

}  // namespace
}  // namespace nuq::test
