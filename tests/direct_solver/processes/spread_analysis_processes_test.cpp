// Rows spread over processes become the panels that one process would assemble from the whole matrix.

#include <gtest/gtest.h>
#include <mpi.h>

#include <set>

#include "direct_solver/processes/one_process_fails.hpp"
#include "direct_solver/processes/spread_system.hpp"
#include "direct_solver/systems.hpp"
#include "platform/core/solver/analysis/value_places.hpp"
#include "platform/core/solver/supernode/assemble.hpp"

namespace nuq::test {
namespace {

// Analyses a matrix whose rows are spread over processes, sends its values to the panels, and
// compares the result with what a single process makes of the whole matrix. analysed_system adds
// the comparisons to spread_system; analyse_spread and then send_values must have succeeded on its
// record before the panels are compared. Each process builds the expected panels itself and looks
// only at those it keeps. The comparisons broadcast and sum, so all processes have to reach them
// in the same order. Other tests call single steps, spoil the input or let allocations fail.
template <class T, class I>
struct analysed_system : spread_system<T, I> {
  using spread_system<T, I>::spread_system;
  using spread_system<T, I>::record, spread_system<T, I>::matrix, spread_system<T, I>::rows;

  // Of what must be the same on all processes.
  template <class Numbers>
  void expect_same(const char* what, const Numbers& mine) {
    const std::int64_t size = mine.size();
    // The size goes in front and all numbers become 64 bits wide, so one broadcast serves both
    // index types.
    std::vector<std::int64_t> numbers{size};
    numbers.insert(numbers.end(), mine.begin(), mine.end());
    std::vector<std::int64_t> least = numbers;
    std::int64_t length = size;
    record.processes.broadcast(&length, 1);
    // The sizes must agree before the contents are sent, because least has room for just this
    // process's own size + 1 numbers.
    ASSERT_EQ(length, size) << what;
    record.processes.broadcast(least.data(), length + 1);
    EXPECT_EQ(numbers, least) << what;
  }

  // Without the gap between its two parts, which nobody writes.
  static std::vector<I> tree_of(const solver::solver_record<I>& whole) {
    // With 4 parts these are entries 0 to 15; the second part starts at by_thread.
    std::vector<I> result(whole.tree.begin(), whole.tree.begin() + 4 * whole.part_count);
    result.insert(result.end(), whole.tree.begin() + solver::tree_table<I>::by_thread, whole.tree.end());
    return result;
  }

  // That one orders alike only if it finds the same neighbours in the same order.
  void expect_structure_of_one_process() {
    // Adds the mirror of each entry: if row 0 has column 3, row 3 also gets column 0. The loop
    // reads rows, not neighbours, so what it appends isn't visited again.
    pattern neighbours = rows;
    for (std::size_t i = 0; i < rows.size(); ++i)
      for (const std::int64_t j : rows[i]) neighbours[j].push_back(i);
    const auto from_one = make_matrix<T, I>(sorted(neighbours), matrix.kind).one_based();
    // Marked rows and settings are taken from the spread record, because a different choice of
    // either could change the order and with it all arrays compared below.
    const solver::matrix_pattern<I> a{.kind = record.whole.kind,
                                      .order = matrix.n,
                                      .start = from_one.row_start.data(),
                                      .columns = from_one.columns.data(),
                                      .last = record.last};
    solver::solver_record<I> alone;
    ASSERT_EQ(solver::analyse(alone, a, record.settings), 0);
    const auto is_same = [&](auto array) {
      // array is a pointer to a member, so one lambda compares the same array of both records, its
      // length included.
      const auto &mine = record.whole.*array, &expected = alone.*array;
      return std::equal(mine.begin(), mine.end(), expected.begin(), expected.end());
    };
    using whole = solver::solver_record<I>;
    EXPECT_TRUE(is_same(&whole::permutation));
    EXPECT_EQ(tree_of(record.whole), tree_of(alone));
    EXPECT_TRUE(is_same(&whole::rows));
    EXPECT_TRUE(is_same(&whole::update_source));
    EXPECT_TRUE(is_same(&whole::update_rows));
  }

  void expect_panels_of_one_process() {
    solver::solver_record<I>& whole = record.whole;
    // These four are compared between processes first, since what follows uses this process's own
    // copy of the structure.
    expect_same("permutation", whole.permutation);
    expect_same("tree", tree_of(whole));
    expect_same("rows", whole.rows);
    expect_same("updates", whole.update_source);

    // What one process makes of the same structure.
    const sparse_matrix<T, I> from_one = matrix.one_based();
    solver::matrix_pattern<I> a{
        .kind = whole.kind, .order = matrix.n, .start = from_one.row_start.data(), .columns = from_one.columns.data()};
    a.stores_blocks = static_cast<bool>(whole.block_start);
    // With blocks the comparison with a separate analysis is left out, and only the panel values
    // are checked.
    if (!a.stores_blocks) expect_structure_of_one_process();
    ASSERT_TRUE(solver::value_places<I>(a, whole).write());
    std::vector<T> l(whole.value_count), u(whole.u_value_count);
    std::vector<I> pivots(whole.scalar_order);
    // The layout comes from the record, but the values go to the local arrays l and u, so the
    // expected panels are assembled beside the kept ones.
    solver::factor<T, I> expected = whole.template factor<T>(whole.factored);
    expected.values = l.data();
    expected.u_values = u.data();
    const solver::factor_rules rules(whole.kind, 0);
    solver::assemble<T, I>(expected, whole.map(), whole.permutation.data(), whole.order, rules, {matrix.values.data()}, 1,
                           whole.order);
    const solver::kept_panels<T, I> kept = record.template kept<T>();
    std::int64_t owned = 0;
    for (I s = 1; s <= whole.supernode_count; ++s) {
      // A negative level means that this process doesn't keep the panel.
      if (kept.level_of(s) < 0) continue;
      ++owned;
      const auto own = kept.at(s), other = panel_of(expected, s);
      // The comparison is exact, without a tolerance, so it has to run before the panels are
      // factored.
      EXPECT_TRUE(std::equal(own.values, own.values + own.height * own.width, other.values)) << "panel " << s;
      if (solver::is_unsymmetric(whole.kind))
        EXPECT_TRUE(std::equal(own.u_values, own.u_values + own.below() * own.width, other.u_values)) << "panel " << s;
    }
    // Each process counts the panels it compared. Should one be kept by nobody, the sum would fall
    // short unless another were kept twice.
    record.processes.sum(&owned, 1);
    EXPECT_EQ(owned, whole.supernode_count);
  }
};

template <class T, class I>
void expect_all_panels(std::initializer_list<int> kinds) {
  std::vector<pattern_case> cases = patterns();
  // The blocks have 1, 2, 3, 1, 2, 3 and so on rows, so neighbouring rows are alike and can be
  // gathered.
  cases.push_back({"similar rows", [] { return in_blocks(grid_pattern(12, 11), [](std::int64_t v) { return 1 + v % 3; }); }});
  for (const pattern_case& c : cases) {
    for (int kind : kinds) {
      for (bool gathers_rows : {false, true}) {
        if (!c.suits(kind)) continue;
        SCOPED_TRACE(testing::Message() << c.name << ", kind " << kind << (gathers_rows ? ", in blocks" : ""));
        analysed_system<T, I> system(c.make(), kind, gathers_rows);
        ASSERT_EQ(solver::analyse_spread(system.record), 0);
        // Only for the similar rows, which are last in the list, is it certain what gathering must
        // give. The comparison of addresses needs c to be a reference into cases.
        if (&c == &cases.back()) EXPECT_EQ(static_cast<bool>(system.record.whole.block_start), gathers_rows);
        // The second round sends doubled values after the same analysis. Panels that added them to
        // the old ones would hold 3v where 2v is expected.
        for (int repeat = 0; repeat < 2; ++repeat) {
          ASSERT_EQ((solver::spread::send_values<T, I>(&system.record)), 0);
          system.expect_panels_of_one_process();
          for (T& value : system.matrix.values) value *= 2;
        }
      }
    }
  }
}

TEST(SpreadAnalysis, GivesThePanelsOfOneProcessReal) { expect_all_panels<double, std::int64_t>({2, -2, 11}); }
// Complex values go with 32-bit indices and real ones with 64-bit indices, so both widths are
// tested.
TEST(SpreadAnalysis, GivesThePanelsOfOneProcessComplex) { expect_all_panels<cfloat, std::int32_t>({4, -4, 6, 13}); }

TEST(SpreadAnalysis, LeavesMarkedRowsToTheEnd) {
  for (const bool in_blocks : {false, true}) {
    SCOPED_TRACE(in_blocks);
    analysed_system<double, std::int64_t> system(grid_pattern(17, 13), 11, in_blocks);
    std::vector<std::int64_t> marks(system.matrix.n);
    // The rows are counted from 1, and the grid has 17 * 13 = 221 of them.
    const std::vector<std::int64_t> marked{4, 101, 200};
    for (const std::int64_t row : marked) marks[row - 1] = 1;
    // The record keeps this pointer and the comparison at the end reads it again, so marks must
    // live as long.
    system.record.last = marks.data();
    ASSERT_EQ(solver::analyse_spread(system.record), 0);
    ASSERT_EQ((solver::spread::send_values<double, std::int64_t>(&system.record)), 0);
    const auto& order = system.record.whole.permutation;
    // The marked rows must be the last three of the permutation, and in ascending order.
    EXPECT_TRUE(std::equal(marked.begin(), marked.end(), order.end() - marked.size()));
    EXPECT_EQ(system.record.whole.last_rows, 3);
    system.expect_panels_of_one_process();
  }
}

// Callers of single steps may gather rows twice, and ask for columns when the pattern has been dropped.
TEST(SpreadAnalysis, StepsMayBeCalledLaterOrAgain) {
  for (const int kind : {2, 11}) {
    const pattern rows = in_blocks(grid_pattern(12, 11), [](std::int64_t v) { return 1 + v % 3; });
    analysed_system<double, std::int64_t> whole(rows, kind, true), stepwise(rows, kind, true);
    ASSERT_EQ(solver::analyse_spread(whole.record), 0);
    EXPECT_EQ(nuq_cpds_create_vbsr_omp(&whole.record), 0);
    // 77 would remain if the call below were not made at all. Each attempt overwrites it, so in
    // the end it tells how the final one went.
    std::int32_t last = 77;
    with_each_allocation_failing_on_one(whole.record.processes, [&] { last = nuq_cpds_create_full_ja_omp(&whole.record); });
    EXPECT_EQ(last, 0);
    // The blocks are made twice in a row on purpose: the second call must find its input still
    // usable.
    for (const auto step : {nuq_cpds_create_pattern_for_metis_omp, nuq_cpds_create_vbsr_omp, nuq_cpds_create_vbsr_omp})
      ASSERT_EQ(step(&stepwise.record), 0);
    ASSERT_EQ(nuq_cpds_my_metis_omp(&stepwise.record, nullptr), 0);
    // These steps build on the order found just before and must run in this sequence.
    for (const auto step : {nuq_cpds_parent_omp, nuq_cpds_nnz_count_omp, nuq_cpds_symfct_omp, nuq_cpds_create_full_ja_omp})
      ASSERT_EQ(step(&stepwise.record), 0);
    const auto &columns = whole.record.own_columns, &expected = stepwise.record.own_columns;
    // Two empty arrays would be equal too, so the next line proves something only if there are
    // columns.
    EXPECT_GT(expected.size(), 0);
    EXPECT_TRUE(std::equal(columns.begin(), columns.end(), expected.begin(), expected.end()));
  }
}

TEST(SpreadAnalysis, RefusesRowsThatDontFollowEachOtherEverywhere) {
  analysed_system<double, std::int64_t> system(grid_pattern(6, 5), 11, false);
  const int last = system.record.processes.size() - 1;
  // The last process now claims one row less, so the rows end before the matrix does. Only this
  // process has wrong input, yet all must return invalid.
  if (system.record.processes.rank() == last) --system.record.own.count;
  EXPECT_EQ(solver::analyse_spread(system.record), solver::status::invalid);
  if (system.record.processes.rank() == last) ++system.record.own.count;
  // The same record must work once the count is right again.
  EXPECT_EQ(solver::analyse_spread(system.record), 0);
}

TEST(SpreadAnalysis, SaysEverywhereThatOneProcessHasNoMemory) {
  analysed_system<double, std::int64_t> system(grid_pattern(6, 5), 11, true);
  with_each_allocation_failing_on_one(system.record.processes, [&] {
    std::int64_t status = solver::analyse_spread(system.record);
    EXPECT_TRUE(status == 0 || status == solver::status::out_of_memory) << status;
    if (status == 0) status = solver::spread::send_values<double, std::int64_t>(&system.record);
    // The least status must equal the largest, which is minus the least of the negated ones. If
    // one process had -2 and another 0, this would compare -2 with 0.
    EXPECT_EQ(system.record.processes.least(status), -system.record.processes.least(-status));
  });
  // After all the failed attempts the same record must still give correct panels.
  ASSERT_EQ(solver::analyse_spread(system.record), 0);
  ASSERT_EQ((solver::spread::send_values<double, std::int64_t>(&system.record)), 0);
  system.expect_panels_of_one_process();
}

TEST(SpreadAnalysis, TellsThatTheGraphOfBlocksHasNoMemory) {
  analysed_system<double, std::int64_t> system(grid_pattern(6, 5), 11, true);
  std::set<std::int64_t> seen;
  with_each_allocation_failing_on_one(system.record.processes, [&] {
    // The failure is put aside while the pattern is made and set again for the blocks, so the
    // counted allocation is one of nuq_cpds_create_vbsr_omp. The pattern is made anew for each
    // attempt.
    const std::int64_t failing = std::exchange(controls().fail_allocation, 0);
    ASSERT_EQ(nuq_cpds_create_pattern_for_metis_omp(&system.record), 0);
    controls().fail_allocation = failing;
    const std::int64_t status = nuq_cpds_create_vbsr_omp(&system.record);
    EXPECT_EQ(system.record.processes.least(status), -system.record.processes.least(-status));
    seen.insert(status);
  });
  // Both error statuses and the success must occur at least once, and no other status may.
  EXPECT_EQ(seen, (std::set<std::int64_t>{-2, -1, 0}));
}

TEST(SpreadAnalysis, ProcessZeroPrintsWhoHadNoMemory) {
  analysed_system<double, std::int64_t> system(grid_pattern(6, 5), 11, false);
  const int last = system.record.processes.size() - 1, rank = system.record.processes.rank();
  system.record.prints = true;
  // Just the first allocation of the last process fails, but the message has to come from process
  // 0.
  if (rank == last) controls().fail_allocation = 1;
  testing::internal::CaptureStdout();
  const int status = solver::analyse_spread(system.record);
  const std::string text = testing::internal::GetCapturedStdout();
  controls().fail_allocation = 0;
  EXPECT_EQ(status, solver::status::out_of_memory);
  const std::string expected = "RANK #  " + std::to_string(last) + " failed to allocate 0.0000 Gb (";
  // On the other processes the beginning must be empty, which it is only if they printed nothing.
  EXPECT_EQ(text.substr(0, expected.size()), rank == 0 ? expected : "");
}

}  // namespace
}  // namespace nuq::test
