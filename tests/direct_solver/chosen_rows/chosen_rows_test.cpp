// Callers choose rows: they get their Schur complement, solve in steps around it, and read or write only parts of vectors.

#include <nuq/direct_solver.h>

#include "direct_solver/chosen_rows/chosen_rows.hpp"
#include "direct_solver/exports/behind_handle/several_vectors.hpp"
#include "direct_solver/user.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T, class I>
void expect_for_all(std::initializer_list<int> kinds) {
  const with<int> any_size(nuq_core_least_share, 0);
  for (int kind : kinds) {
    for (std::int64_t chosen : {0, 1, 40, 168}) {
      for (int threads : {1, 2, 3, 8}) {
        if (threads % 2 == 0 && chosen != 40) continue;
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", " << chosen << " rows, threads " << threads);
        const with_threads team(threads);
        expect_complement_and_solutions<T, I, on_one_process>(grid_pattern(14, 12), kind, chosen);
      }
    }
  }
}

TEST(ChosenRows, RealDouble) { expect_for_all<double, std::int64_t>({2, -2, 11}); }
TEST(ChosenRows, RealSingle) { expect_for_all<float, std::int32_t>({2, -2, 11}); }
TEST(ChosenRows, ComplexDouble) { expect_for_all<cdouble, std::int32_t>({4, -4, 6, 13}); }
TEST(ChosenRows, ComplexSingle) { expect_for_all<cfloat, std::int64_t>({4, -4, 6, 13}); }

TEST(ChosenRows, StandBesideRowsWithoutGoodPivots) {
  const with_threads team(2);
  expect_beside_hard_pivots<double, on_one_process>({-2, 11});
  expect_beside_hard_pivots<cdouble, on_one_process>({-4, 6, 13});
}

// A step of optimal control: the input is cheap, and the state before it is nearly free.
TEST(ChosenRows, ComplementsKeepTheDigitsOfWeakRows) {
  constexpr double price = 1e-8, slack = 1e-9, step = 0.1;
  const double a[3][3] = {{price, step, 0}, {step, -slack, -1}, {0, -1, 0}};
  user<double, std::int64_t> u({{0, 1}, {0, 1, 2}, {1, 2}}, -2);
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return a[i][j]; });
  u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 1;
  u.changes = {0, 0, 1};
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  EXPECT_NEAR(u.x[0] * (step * step + price * slack) / price, 1, 1e-12);
}

// Pressures and fluxes in turn, behind the chosen row: a stiff spring at one end of the chain tells nothing of its scale.
TEST(ChosenRows, ComplementsKeepTheDigitsOfLongChains) {
  constexpr std::int64_t n = 10;
  constexpr double stiffness = 1e12, resistance = 1e-3;
  pattern rows{{0, 2}, {1, 2}, {0, 1, 2, 3}};
  for (std::int64_t i = 3; i + 1 < n; ++i) rows.push_back({i - 1, i, i + 1});
  rows.push_back({n - 2, n - 1});
  user<double, std::int64_t> u(rows, -2);
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) -> double {
    if (i != j) return 1;
    return i == 1 ? stiffness : i + 1 == n ? resistance : 0;
  });
  u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 1;
  u.changes.assign(n, 0);
  u.changes[0] = 1;
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  EXPECT_NEAR(u.x[0] / resistance, 1, 1e-6);
}

// A soft spring behind two stiff ones, whose forces are unknowns: the stiff ones have small pivots of their own, which
// shouldn't come first.
TEST(ChosenRows, ComplementsKeepTheDigitsOfSoftSprings) {
  constexpr double soft = 1, stiff = 1e-6;  // how far a force moves them
  const auto springs = from_dense<double>(
      {{0, 0, 1, 1, 1}, {0, 0, 0, -1, -1}, {1, 0, soft, 0, 0}, {1, -1, 0, stiff, 0}, {1, -1, 0, 0, stiff}}, -2);
  rows_chooser<double, std::int64_t, on_one_process> u(springs, {0, 1, 0, 0, 0});
  u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 1;
  u.parameters[NUQ_PDS_SCALING] = 1;
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  EXPECT_NEAR(u.x[0] * (soft + stiff / 2), -1, 1e-14);
}

TEST(ChosenRows, HugeTermsThatCancelLeaveNoErrors) { expect_complement_behind_a_chain<on_one_process>(); }

// Each step makes one direction 4 times as long and the other one shorter, and the last one leads back to the first: the factor
// grows, and only a whole solution can be corrected.
TEST(ChosenRows, PartsOfSolutionsAreRightBesideGrownFactors) {
  constexpr std::int64_t steps = 32, n = 2 * steps;
  constexpr double own = (4 + 0.25) / 2, other = (4 - 0.25) / 2;
  std::vector<std::vector<double>> ring(n, std::vector<double>(n));
  for (std::int64_t i = 0; i < n; ++i) {
    ring[i][i] = own;
    ring[i][i ^ 1] = other;
    ring[i][(i + 2) % n] = -1;
  }
  std::vector<std::int64_t> chosen(n);
  chosen[steps] = 1;
  rows_chooser<double, std::int64_t, on_one_process> u(from_dense<double>(ring, 11), chosen);
  u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 0;
  u.parameters[NUQ_PDS_SCALING] = 1;
  u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 2;
  u.parameters[NUQ_PDS_PARTIAL_SOLVE] = 3;
  u.b.assign(u.b.size(), own + other - 1);
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_NEAR(u.x[steps], 1, 1e-12);
}

// A step of an interior point method near its end. All pivots are its own, but small ones among the other rows cost digits that
// the chosen row never sees.
TEST(ChosenRows, OtherRowsMayLoseDigitsAmongThemselves) {
  constexpr struct {
    int row, column;
    double value;
  } entries[] = {{0, 0, 4e9},    {0, 11, -2},   {0, 17, 2},    {1, 1, 0.5},   {1, 11, 1},  {1, 16, 2},   {2, 2, 3e9},
                 {2, 9, 0.3},    {2, 12, -0.4}, {2, 14, 1},    {3, 3, 1e-10}, {3, 12, 1},  {4, 4, 2},    {4, 13, 1},
                 {5, 5, 5e9},    {5, 8, 1},     {5, 17, -0.6}, {6, 6, 3e-10}, {6, 14, 1},  {6, 17, 0.7}, {7, 7, 2e-10},
                 {7, 13, -0.06}, {7, 15, 1},    {8, 8, 2},     {8, 13, 1.6},  {9, 9, 0.5}, {9, 15, -1},  {9, 16, 0.03},
                 {10, 10, 0.7},  {10, 11, 2},   {10, 14, -0.2}};
  constexpr int n = 18, chosen = 4;
  std::vector<std::vector<double>> a(n, std::vector<double>(n));
  for (const auto& [row, column, value] : entries) a[row][column] = a[column][row] = value;
  std::vector<std::int64_t> marks(n);
  marks[chosen] = 1;
  rows_chooser<double, std::int64_t, on_one_process> u(from_dense<double>(a, -2), marks);
  u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 1;
  u.parameters[NUQ_PDS_SCALING] = 0;
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  EXPECT_NEAR(u.x[0], 2.7812472441771208, 1e-8);  // by fractions
}

TEST(ChosenRows, MayBeBothEndsOfATie) { expect_solutions_around_ties<on_one_process>(); }
TEST(ChosenRows, StepsOfSolvesAreCorrected) { expect_steps_beside_small_pivots<on_one_process>(); }

// A rod with a given temperature at one end. The chosen row isn't there when the others are paired: scale factors of such pairs
// don't suit the matrix.
TEST(ChosenRows, MayStandBesideHugeDiagonals) {
  constexpr double k = 4e5, huge = 1e30;
  const auto rod = from_dense<double>({{k, -k, 0}, {-k, 2 * k, -k}, {0, -k, huge}}, 11);
  rows_chooser<double, std::int64_t, on_one_process> u(rod, {1, 0, 0});
  u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 0;
  u.parameters[NUQ_PDS_SCALING] = 1;
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.parameters[NUQ_PDS_PARTIAL_SOLVE] = 3;
  u.b = {0, 0, huge - k, 0, 0, huge - k};
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_NEAR(u.x[0], 1, 1e-12);
}

// Chosen rows keep their units: large numbers there say nothing against the analysis.
TEST(ChosenRows, StiffOnesNeedNoNewAnalysis) {
  user<double, std::int64_t> springs(grid_pattern(14, 12), -2);
  springs.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 1;
  springs.changes.assign(14 * 12, 0);
  std::fill_n(springs.changes.begin(), 10, 1);
  const void* analysed = nullptr;
  for (const double k : {1e9, 2e9}) {
    springs.set_values([&](std::int64_t i, std::int64_t j, std::int64_t others) { return i == j ? k * (others + 1) : -k; });
    ASSERT_EQ(springs.run(analysed == nullptr ? NUQ_PDS_ANALYSE_AND_FACTOR : NUQ_PDS_FACTOR), 0);
    if (analysed != nullptr) EXPECT_EQ(springs.handle[1], analysed);
    analysed = springs.handle[1];
  }
}

TEST(ChosenRows, SolutionsThatReplaceBStandInXToo) {
  user<double, std::int64_t> u(grid_pattern(14, 12), -2);
  u.parameters[NUQ_PDS_SOLUTION_REPLACES_B] = 1;
  u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 2;
  u.changes.assign(14 * 12, 0);
  std::fill_n(u.changes.begin(), 40, 1);
  u.expect_same_x_from_steps();
}

template <class T, class I, class Solve>
void expect_solutions_behind_handle(int kind, Solve* solve) {
  rows_chooser<T, I, on_one_process> u(grid_pattern(14, 12), kind, 40);
  const I one = 1, phase = 33, silent = 0;
  I error = 77;
  const auto run = [&] {
    solve(&one, &phase, u.parameters, nullptr, nullptr, nullptr, nullptr, nullptr, u.x.data(), u.b.data(), u.handle, &silent,
          &error);
    return error;
  };
  EXPECT_EQ(run(), NUQ_PDS_INVALID) << "before the analysis";
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
  EXPECT_EQ(run(), NUQ_PDS_INVALID) << "before the factorisation";
  std::vector<T> complement(40 * 40);
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR, u.b, complement), 0);
  ASSERT_EQ(run(), 0);
  EXPECT_LT(largest_difference(u.expected_solution(), u.x), 1e-12);
  for (const I trans : {1, 2}) {
    std::vector<T> expected = u.x;
    u.parameters[NUQ_PDS_TRANSPOSED] = trans;
    ASSERT_EQ(u.run(NUQ_PDS_SOLVE, u.b, expected), 0);
    u.parameters[NUQ_PDS_ARE_SET] = 0;  // for the main entry, which isn't called here
    ASSERT_EQ(run(), 0);
    EXPECT_LT(largest_difference(expected, u.x), 1e-12) << "transposed " << trans;
    u.parameters[NUQ_PDS_ARE_SET] = 1;
  }
  u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 1;
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR, u.b, complement), 0);
  EXPECT_EQ(run(), NUQ_PDS_INVALID) << "the chosen rows aren't factored";
}

TEST(SeveralVectors, AreSolvedBehindAHandle) {
  for (int kind : {2, -2, 11}) expect_solutions_behind_handle<double, std::int64_t>(kind, nuq_pds_pds_slv_nrhs_par_real);
  for (int kind : {4, -4, 6, 13}) {
    expect_solutions_behind_handle<cdouble, std::int32_t>(kind, nuq_pds_lp64_pds_slv_nrhs_seq_cmplx);
  }
}

}  // namespace
}  // namespace nuq::test
