/*
 * Tests the LU factorization getrf on teams of threads, with and without packing, by multiplying
 * its factors and comparing pivots with core::xgetrf. on_teams produces tuning answers that send
 * small matrices down the path of large ones, and factored runs the driver on a copy.
 * expect_factors holds the checks for matrices without a zero pivot. The other tests look at zero
 * pivots, stopping, failing allocations, wrong arguments and equal bits from run to run.
 */
#include "lapack/drivers.hpp"
#include "lapack/lu/factors.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/reports.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Getrf : testing::Test {};
TYPED_TEST_SUITE(Getrf, all_types);

struct shape {
  index_t m, n;
};

// Small matrices, factored the way large ones are.
std::vector<tuning_answer> on_teams(index_t width, index_t team, index_t packing = 100000) {
  // The default for packing is far above the sizes used here and keeps it off, while 0 turns it
  // on. The smallest and largest team get the same size below, which leaves no choice between
  // them.
  std::vector<tuning_answer> answers = {{"GETRF", query::crossover, 0},
                                        {"GETRF", query::packing, packing},
                                        {"GETRF", query::by_number + query::panel_width, width},
                                        {"GETRF", query::by_number + query::smallest_panel_width, 4}};
  for (const int size : {query::smallest_factoring_team, query::largest_factoring_team, query::smallest_updating_team,
                         query::largest_updating_team}) {
    answers.push_back({"GETRF", query::by_number + size, team});
  }
  return answers;
}

template <class T>
struct factored {
  explicit factored(const matrix<T>& a) : lu(a), pivots(std::min(*a.rows(), *a.columns())) {
    driver::getrf(lu.rows(), lu.columns(), lu.data(), lu.ld(), pivots.data(), &info);
  }
  matrix<T> lu;
  std::vector<index_t> pivots;
  index_t info = 7;
};

template <class T>
void expect_factors(const matrix<T>& a) {
  const factored<T> f(a);
  EXPECT_EQ(f.info, 0);
  EXPECT_LT(error(product_of_factors(f.lu, *a.columns()), exchanged(a, f.pivots)), sound);
  EXPECT_TRUE(has_sound_guards(f.lu));

  matrix<T> twin = a;
  std::vector<index_t> pivots(f.pivots.size());
  index_t info;
  core::xgetrf(twin.rows(), twin.columns(), twin.data(), twin.ld(), pivots.data(), &info);
  // Equal pivots are asked for, but not equal factors, whose rounding may differ with the order of
  // operations.
  EXPECT_EQ(f.pivots, pivots);
}

struct team_case {
  index_t width, team;
  bool packs;
  int granted;
};
// Some cases grant fewer threads than the teams would need, down to a team of 4 with one thread.
constexpr team_case team_cases[] = {{8, 1, false, 8}, {16, 1, false, 3}, {8, 2, false, 8}, {8, 2, true, 8},
                                    {8, 2, true, 3},  {16, 4, false, 8}, {16, 4, true, 8}, {16, 4, true, 1}};

TYPED_TEST(Getrf, FactorsOnTeamsOfEverySize) {
  const with_threads count(8);
  for (const auto [m, n] : {shape{17, 17}, {90, 90}, {100, 37}, {37, 100}}) {
    const matrix<TypeParam> a(m, n, fractions<TypeParam>(m * n, 1));
    for (const team_case& c : team_cases) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ", panels of " << c.width << ", teams of " << c.team << " out of "
                                      << c.granted << (c.packs ? ", packing" : ""));
      const with_tuning tuning(on_teams(c.width, c.team, c.packs ? 0 : 100000));
      const with_granted cap(c.granted);
      expect_factors(a);
    }
  }
}

TYPED_TEST(Getrf, FactorsWithoutTuningForTests) {
  for (const auto [m, n] : {shape{1, 1}, {16, 5}, {17, 3}, {3, 700}, {650, 620}}) {
    SCOPED_TRACE(testing::Message() << m << " x " << n);
    expect_factors(matrix<TypeParam>(m, n, fractions<TypeParam>(m * n, 2)));
  }
}

// The reciprocals of nearly all pivots are infinite.
TYPED_TEST(Getrf, FactorsMatricesOfTheSmallestNumbers) {
  const with_threads count(8);
  for (const index_t n : {5, 90}) {
    const matrix<TypeParam> a = tiny(matrix<TypeParam>(n, n, fractions<TypeParam>(n * n, 2)));
    expect_factors(a);
    // Tuning ends with each pass of the loop, so both sizes are factored once without it and once
    // in panels of 8.
    const with_tuning tuning(on_teams(8, 2));
    expect_factors(a);
  }
}

TYPED_TEST(Getrf, FactorsTallMatricesByHalves) {
  const with_threads count(3);
  const index_t m = 500, n = 70;
  for (const index_t zero_column : {-1, 3, 37, 69}) {
    SCOPED_TRACE(zero_column);
    matrix<TypeParam> a(m, n, fractions<TypeParam>(m * n, 7));
    // With -1 no column is cleared and the expected info below becomes 0.
    for (index_t i = 0; i < m && zero_column >= 0; ++i) a(i, zero_column) = 0;
    const factored<TypeParam> f(a);
    EXPECT_EQ(f.info, zero_column + 1);
    // The factorization must be finished in spite of a zero pivot, so the product is checked in
    // that case too.
    EXPECT_LT(error(product_of_factors(f.lu, n), exchanged(a, f.pivots)), sound);
  }
}

TYPED_TEST(Getrf, NamesTheFirstZeroPivot) {
  const with_threads count(8);
  const with_tuning tuning(on_teams(8, 2));
  const index_t n = 60;
  for (const std::vector<index_t>& zeros : {std::vector<index_t>{2, 5}, {21, 44}, {59}}) {
    matrix<TypeParam> a(n, n, fractions<TypeParam>(n * n, 3));
    for (const index_t column : zeros) {
      for (index_t i = 0; i < n; ++i) a(i, column) = 0;
    }
    const factored<TypeParam> f(a);
    EXPECT_EQ(f.info, zeros.front() + 1);
    EXPECT_LT(error(product_of_factors(f.lu, n), exchanged(a, f.pivots)), sound);
  }
}

TEST(Getrf, StopsWhenTheUserWants) {
  // Static because the callback is a plain function pointer and cannot capture, and atomic because
  // a report may come from another thread.
  static std::atomic<int> calls;
  const auto before = nuq_serv_set_progress([](const void*, const void* columns, const char*, int) {
    ++calls;
    // A nonzero answer stops the run. Panels of 8 report 8, 16 and 24 columns, which makes 3
    // calls, and none may follow the one that stops.
    return int{*static_cast<const int*>(columns) == 24};
  });
  const with_threads count(8);
  const matrix<double> a(60, 60, fractions<double>(3600, 4));
  // Read before the first run and compared after the last, so that stopped runs are seen to leave
  // the count as it was.
  const std::int64_t blocks = controls().allocations;
  for (const index_t team : {1, 2, 4}) {
    const with_tuning tuning(on_teams(8, team));
    for (int run = 0; run < 30; ++run) {  // slow threads may begin when it is over
      calls = 0;
      EXPECT_EQ(factored<double>(a).info, -1002);
      EXPECT_EQ(calls, 3);
    }
  }
  {
    const with_tuning tuning({{"GETRF", query::crossover, 1}});
    const matrix<double> panel(60, 24, fractions<double>(60 * 24, 4));
    // Here 24 is the whole width, so the wish to stop arrives with the last column and must still
    // give -1002.
    EXPECT_EQ(factored<double>(panel).info, -1002);
  }
  EXPECT_EQ(controls().allocations, blocks);
  // The callback is shared by the whole process. Left in place, it would stop later tests at 24
  // columns.
  nuq_serv_set_progress(before);
}

TEST(Getrf, NeedsNoMemory) {
  const with_threads count(4);
  // Packing is turned on so that work space is wanted. The factors must come out right when it
  // cannot be had.
  const with_tuning tuning(on_teams(8, 2, 0));
  const matrix<double> a(50, 50, fractions<double>(2500, 5));
  with_each_allocation_failing([&] {
    const factored<double> f(a);
    EXPECT_LT(error(product_of_factors(f.lu, 50), exchanged(a, f.pivots)), sound);
  });
}

TEST(Getrf, ReportsWrongArguments) {
  const with_reports reports;
  const with_threads count(4);
  const with_tuning tuning(on_teams(8, 1));
  std::vector<double> a(10000);
  std::vector<index_t> pivots(100);
  const auto info = [&](index_t m, index_t n, index_t lda) {
    index_t result = 7;
    driver::getrf(&m, &n, a.data(), &lda, pivots.data(), &result);
    return result;
  };
  EXPECT_EQ(info(100, 100, 99), -4);
  EXPECT_EQ(info(-1, 100, 100), -1);
  EXPECT_EQ(info(100, -1, 100), -2);
  // With several arguments wrong or small, the first one is named.
  EXPECT_EQ(info(-1, 5, 1), -1);
  EXPECT_EQ(reports.take(), "DGETRF 4;DGETRF 1;DGETRF 2;DGETRF 1;");
  // Without rows an lda of 0 is accepted here, unlike in getrf_ib.
  EXPECT_EQ(info(0, 5, 0), 0);
}

// Whichever thread takes a task, a column sees the same operations.
TEST(Getrf, GivesTheSameBitsInEveryRun) {
  const with_threads count(8);
  const with_tuning tuning(on_teams(8, 1));
  const matrix<double> a(50, 50, fractions<double>(2500, 6));
  const factored<double> first(a);
  // Compares exactly, with no tolerance, and ends at the first run that differs. Many runs give
  // the threads the chance to take the tasks in different orders.
  for (int run = 0; run < 300; ++run) ASSERT_EQ(factored<double>(a).lu, first.lu);
}

}  // namespace
}  // namespace nuq::test
