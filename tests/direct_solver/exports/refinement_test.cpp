/*
 * Tests the refinement of solutions on three levels. The loop itself runs on small or diagonal
 * systems whose product and solve are lambdas, which makes the error of each solve known
 * beforehand, so the tests can tell how many corrections are due, when a solution counts as
 * useless and when x has to stay as it was. The exports then refine with the factor of a nearby
 * matrix, which the handle holds. Last come the product and the division by a diagonal, compared
 * with plain loops or with quotients worked out by hand.
 */
#include "direct_solver/refinement/refine.hpp"

#include <array>
#include <random>

#include "direct_solver/exports/refinement/exports.hpp"
#include "direct_solver/handles.hpp"
#include "direct_solver/systems.hpp"
#include "support/numbers.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// Equations d_i x_i = b_i in two columns, with solves that are off.
struct diagonal_system {
  static constexpr std::int64_t n = 5000;
  std::vector<double> d, b, x;
  // A solve gives 1 + solve_error times the right correction, so it leaves -solve_error times the
  // rest it was given. With 0.1 a rest of 1.5 becomes -0.15, with 1.5 it grows to -2.25.
  double solve_error = 0.1;
  // The number of the solve that fails, counted from 1. As solves is raised before it is compared,
  // 0 lets none fail.
  int failing_solve = 0, solves = 0;
  std::int64_t corrections = 77;

  // With b = 1, x = 0.5 and d going from 1 to 5, the rests b - d x are 0.5, 0, -0.5, -1 and -1.5,
  // so both columns start with an error of 1.5.
  diagonal_system() : b(2 * n, 1.0), x(2 * n, 0.5) {
    for (std::int64_t i = 0; i < n; ++i) d.push_back(1 + static_cast<double>(i % 5));
  }
  // Runs the loop on both columns at once and returns its error. x is corrected in place, so a
  // second call goes on from where the first ended.
  int refine(std::int64_t allowed, int threads = 3) {
    solver::refinement<double> loop{.n = n, .columns = 2, .b = b.data(), .x = x.data(), .allowed = allowed, .team = threads};
    solver::refinement<double>::outcome end;
    const int error = loop.run(
        [&](const double* from, double* to) {
          // The columns lie one behind the other, and i % n finds the same d for either.
          for (std::int64_t i = 0; i < 2 * n; ++i) to[i] = d[i % n] * from[i];
        },
        [&](const double* r, double* to) {
          if (++solves == failing_solve) return -2;
          for (std::int64_t i = 0; i < 2 * n; ++i) to[i] = r[i] / d[i % n] * (1 + solve_error);
          return 0;
        },
        end);
    corrections = end.corrections;
    return error;
  }
  double error(std::int64_t column) const {
    double largest = 0;
    for (std::int64_t i = 0; i < n; ++i) largest = larger(largest, std::abs(x[column * n + i] * d[i] - b[column * n + i]));
    return largest;
  }
};

TEST(Refinement, CorrectsUntilItIsEnough) {
  // Each correction leaves a tenth of 1.5: 0.15 after one, 0.015 after two. Of the 20 allowed the
  // loop takes nine, which leave about 1.5e-9.
  for (const auto& [allowed, done, error] : {std::tuple{0, 0, 1.6}, {1, 1, 0.16}, {2, 2, 0.016}, {20, 9, 1e-8}}) {
    diagonal_system s;
    EXPECT_EQ(s.refine(allowed), 0);
    EXPECT_EQ(s.corrections, done);
    EXPECT_LE(s.error(0), error) << allowed;
  }
}

TEST(Refinement, TreatsEachColumnByItsOwnSize) {
  diagonal_system s;
  // Column 0 shrinks to 1e-12 of its size, along with its rest. Measured beside column 1 it would
  // seem solved from the start. Its bound of 1e-20 is the same 1e-8 relative to b that column 1
  // has to meet.
  for (std::int64_t i = 0; i < s.n; ++i) s.b[i] *= 1e-12, s.x[i] *= 1e-12;
  EXPECT_EQ(s.refine(20), 0);
  EXPECT_LT(s.error(0), 1e-20);
  EXPECT_LT(s.error(1), 1e-8);
  // With b = 0 there is no size to compare the rest with. The loop then has to set x to exact
  // zeros without a correction.
  std::fill(s.b.begin(), s.b.end(), 0.0);
  EXPECT_EQ(s.refine(20), 0);
  EXPECT_EQ(s.corrections, 0);
  EXPECT_EQ(s.x, s.b) << "no division by zero";
}

TEST(Refinement, MakesNoSolutionWorse) {
  // These errors turn the rest r into -1.5 r, into something huge or into NaN. One solve is enough
  // to show it, and x must come back bit for bit, with 0 as the result. NaN compares as neither
  // smaller nor larger, so a test for growth alone would miss it.
  for (double error : {1.5, 1e300, double{NAN}}) {
    diagonal_system s;
    const std::vector<double> before = s.x;
    s.solve_error = error;
    EXPECT_EQ(s.refine(20), 0);
    EXPECT_EQ(s.x, before);
    EXPECT_EQ(s.corrections, 0);
    EXPECT_EQ(s.solves, 1);
  }
  diagonal_system s;
  // The first correction stays in x, which leaves 0.15, and is counted, though the second solve's
  // error ends the loop and is returned.
  s.failing_solve = 2;
  EXPECT_EQ(s.refine(20), -2);
  EXPECT_EQ(s.corrections, 1);
  EXPECT_LT(s.error(0), 0.17);
}

// Two equal rows can't give 1 and 0. Sums in different orders seem to.
TEST(Refinement, IsntDeceivedByLargeNumbersThatCancel) {
  const double b[] = {1, 0, 1};
  // Both rows add up x0 + x1 + x2. Row 0 cancels 2^54 first and gets 1. Row 1 starts with 1 -
  // 2^54, which rounds to -2^54, and gets 0. So the rest is exactly 0, and only the size of the
  // terms beside it shows that x means nothing.
  double x[] = {0x1p54, -0x1p54, 1};
  solver::refinement<double> wanted{.n = 3, .b = b, .x = x};
  wanted.allow(2, true);
  solver::refinement<double>::outcome end;
  const double ones[] = {1, 1, 1, 1, 1, 1, 1};
  // The product gets its values as an argument instead of capturing them, so the same function can
  // serve for other values in the same places. The order of the sums is what the test is about and
  // has to stay.
  const solver::matrix_with_values matrix{ones, 7, [](const double* a, const double* from, double* to) {
                                            to[0] = (a[0] * from[0] + a[1] * from[1]) + a[2] * from[2];
                                            to[1] = (a[5] * from[2] + a[4] * from[1]) + a[3] * from[0];
                                            to[2] = a[6] * from[2];
                                          }};
  const auto solve = [](const double* r, double* to) {
    std::copy_n(r, 3, to);
    return 0;
  };
  EXPECT_EQ(wanted.run(matrix, solve, end), 0);
  EXPECT_TRUE(end.is_useless);
}

// A column of large numbers belongs to a small unknown, whose product with them is no larger than others.
TEST(Refinement, KeepsSolutionsOfUnequalColumns) {
  const double sizes[] = {1e14, 1, 1}, b[] = {1, 1, 1};
  // x is right already, as each row's term is 1. A bound made of the largest value and the largest
  // unknown would be 1e14 instead, and beside that the solution would look like numbers that
  // cancel.
  double x[] = {1e-14, 1, 1};
  solver::refinement<double> wanted{.n = 3, .b = b, .x = x};
  wanted.allow(2, true);
  solver::refinement<double>::outcome end;
  const solver::matrix_with_values matrix{sizes, 3, [](const double* a, const double* from, double* to) {
                                            for (int i = 0; i < 3; ++i) to[i] = a[i] * from[i];
                                          }};
  const auto solve = [&](const double* r, double* to) {
    for (int i = 0; i < 3; ++i) to[i] = r[i] / sizes[i];
    return 0;
  };
  EXPECT_EQ(wanted.run(matrix, solve, end), 0);
  EXPECT_FALSE(end.is_useless);
  EXPECT_DOUBLE_EQ(x[0], 1e-14);
}

// The first equation's rest is far larger than the second one's, but next to nothing of its own terms.
TEST(Refinement, MeasuresRowsByTheirOwnTerms) {
  const double values[] = {1e12, 1}, b[] = {3e12, 3};
  // Refines from the given start and returns how far x1 is from 3. A correction makes the first
  // unknown worse, as its solve has the wrong sign, so a loop that judged by the largest absolute
  // rest would reject it.
  const auto error_of_last = [&](double first, double last, std::int64_t corrections) {
    double x[] = {first, last};
    solver::refinement<double> wanted{.n = 2, .b = b, .x = x};
    wanted.allow(2, false);
    solver::refinement<double>::outcome end;
    const solver::matrix_with_values matrix{values, 2, [](const double* a, const double* from, double* to) {
                                              for (int i = 0; i < 2; ++i) to[i] = a[i] * from[i];
                                            }};
    const auto solve = [&](const double* r, double* to) {
      to[0] = -r[0] / values[0];  // of no use
      to[1] = r[1] / values[1];
      return 0;
    };
    EXPECT_EQ(wanted.run(matrix, solve, end), 0);
    EXPECT_EQ(end.corrections, corrections);
    return std::abs(x[1] - 3);
  };
  const double next = std::nextafter(3.0, 4.0);
  // x0 is one rounding step above 3, which leaves about 5e-4 in the first row, but only some 1e-16
  // of its 3e12. The second row's 1e-6 is smaller and yet 3e-7 of its terms, so it calls for one
  // correction.
  EXPECT_EQ(error_of_last(next, 3 + 1e-6, 1), 0);
  // Now both unknowns are one rounding step off. No correction is due, and the error stays.
  EXPECT_GT(error_of_last(next, next, 0), 0) << "nothing but rounding errors";
}

constexpr double ones[] = {1, 1};
// Multiplies in double for is_useless<float> too, where only x, b and the solve are in single
// precision.
const solver::matrix_with_values identity{ones, 2, [](const double* a, const double* from, double* to) {
                                            for (int i = 0; i < 2; ++i) to[i] = a[i] * from[i];
                                          }};

// x of two equations, where solves make nothing of the second one's rest.
template <class T>
bool is_useless(std::array<T, 2> x, const std::array<T, 2>& b) {
  // x is a copy, so it may be changed in place. The second unknown gets no correction whatever its
  // rest is, which leaves the verdict to the x that the test starts from.
  solver::refinement<T> wanted{.n = 2, .b = b.data(), .x = x.data()};
  wanted.allow(2, true);
  typename solver::refinement<T>::outcome end;
  const auto solve = [](const T* r, T* to) {
    to[0] = r[0];
    to[1] = 0;
    return 0;
  };
  EXPECT_EQ(wanted.run(identity, solve, end), 0);
  return end.is_useless;
}

// Far from a local b an unknown that should be 0 is all that its equation adds up, and no direction makes it exact.
TEST(Refinement, AllowsTracesWhereUnknownsAreZero) {
  // The second equation's only term is the trace itself, so in both cases its rest is as large as
  // its terms. What differs is the size beside the first unknown's 1: 1e-22 passes, 1e-10 doesn't.
  EXPECT_FALSE(is_useless<double>({1, 1e-22}, {1, 0}));
  EXPECT_TRUE(is_useless<double>({1, 1e-10}, {1, 0})) << "a unit may be as small";
}

// Replaced pivots leave more than rounding errors in large singular systems.
TEST(Refinement, AllowsMoreInSinglePrecision) {
  // The second unknown is off by 1e-5 or 1e-4, some 80 or 800 times the 1.2e-7 that is float's
  // epsilon. The limit lies between them.
  EXPECT_FALSE(is_useless<float>({10, 1 + 1e-5F}, {10, 1}));
  EXPECT_TRUE(is_useless<float>({10, 1 + 1e-4F}, {10, 1}));
}

// As where a factor has grown. Beside what a huge x adds up any rest would seem right: the terms of what corrections leave
// count.
TEST(Refinement, FindsNewTermsOnceAHugeSolutionIsCorrected) {
  const double b[] = {1, 1};
  // Each solve leaves 1e-10 of the rest: 1e12 becomes 100, then 1e-8. Beside the first terms of
  // 1e12 that would look like 1e-20, though 1e-8 is far more than the 1e-14 allowed below. So the
  // terms have to be taken from the new x.
  double x[] = {1e12, -1e12};
  solver::refinement<double> wanted{.n = 2, .b = b, .x = x};
  wanted.allow(2, false);
  solver::refinement<double>::outcome end;
  const auto solve = [](const double* r, double* to) {
    for (int i = 0; i < 2; ++i) to[i] = (1 - 1e-10) * r[i];
    return 0;
  };
  EXPECT_EQ(wanted.run(identity, solve, end), 0);
  for (const double found : x) EXPECT_NEAR(found, 1, 1e-14);
}

// As where a first solution has left the range of numbers. A correction is worse than nothing, but two directions are enough.
TEST(Refinement, SearchesFromNothing) {
  const double b[] = {1, 1};
  double x[] = {0, 0};
  solver::refinement<double> wanted{.n = 2, .b = b, .x = x};
  wanted.allow(2, true);
  solver::refinement<double>::outcome end;
  const auto solve = [](const double* r, double* to) {
    // From x = 0 the correction is (1, -2), which turns the rest (1, 1) into (0, 3) and so is
    // worse than none. Two independent directions span both unknowns, though, so a combination of
    // them reaches (1, 1).
    to[0] = r[0];
    to[1] = -2 * r[1];
    return 0;
  };
  EXPECT_EQ(wanted.run(identity, solve, end), 0);
  EXPECT_FALSE(end.is_useless);
  for (const double found : x) EXPECT_NEAR(found, 1, 1e-14);
}

// As with the factor of a matrix that is twice as large: each correction leaves half, and one direction has it all.
TEST(Refinement, DoesntWaitForSlowCorrections) {
  const double b[] = {1, 3};
  // Halving the rest of 1.5 down to 1e-14 would take some 47 solves. The correction r / 2 points
  // straight at the solution, though, and twice its length gets there at once.
  double x[] = {0.5, 1.5};
  solver::refinement<double> wanted{.n = 2, .b = b, .x = x};
  wanted.allow(2, true);
  solver::refinement<double>::outcome end;
  int solves = 0;
  const auto solve = [&](const double* r, double* to) {
    ++solves;
    for (int i = 0; i < 2; ++i) to[i] = r[i] / 2;
    return 0;
  };
  EXPECT_EQ(wanted.run(identity, solve, end), 0);
  for (int i = 0; i < 2; ++i) EXPECT_NEAR(x[i], b[i], 1e-14);
  EXPECT_LT(solves, 6);
}

// Solves that keep two digits are off by something else each time. So only what is left tells what is missing, and not what an
// earlier solve was off by.
TEST(Refinement, SearchesForWhatCorrectionsHaveLeft) {
  constexpr int n = 200;
  const std::vector<double> ones(n, 1.0);
  std::vector<double> b(n), x(n);
  for (int i = 0; i < n; ++i) b[i] = 1 + i / 7.0;
  solver::refinement<double> wanted{.n = n, .b = b.data(), .x = x.data()};
  wanted.allow(2, false);
  solver::refinement<double>::outcome end;
  const solver::matrix_with_values matrix{ones.data(), n, [](const double* a, const double* from, double* to) {
                                            for (int i = 0; i < n; ++i) to[i] = a[i] * from[i];
                                          }};
  // The fixed seed makes the errors of the solves repeat from run to run.
  std::mt19937 dice(1);
  const auto solve = [&](const double* r, double* to) {
    // Each unknown's correction is off by up to one percent, by a new amount in each call. So a
    // correction leaves at most a hundredth of the rest, but in a direction of its own.
    for (int i = 0; i < n; ++i) to[i] = r[i] * std::uniform_real_distribution(0.99, 1.01)(dice);
    return 0;
  };
  EXPECT_EQ(wanted.run(matrix, solve, end), 0);
  EXPECT_FALSE(end.is_useless);
  for (int i = 0; i < n; ++i) EXPECT_NEAR(x[i], b[i], 1e-13 * b[i]);
}

// Two points tied to each other, and hardly to anything else. The second one's load, in a much smaller unit, doesn't quite fit.
// Where both are shifted 500 times as far it does, but the first row is left with more.
TEST(Refinement, TakesBackWhatOnlyGrows) {
  // The start leaves 5e-8 in row 0 and about 2 units in row 1. Shifting both unknowns by s changes
  // row 1 by only 4e-9 s units, so clearing it takes s = 5e8, and 5e-14 s then leaves 2.5e-5 in
  // row 0. x has to stay near its start instead.
  constexpr double unit = 1e-6, ground = 4e-9, shift = 1e6, too_much = 2;
  const double values[] = {1, 5e-14 - 1, -unit, unit * (1 + ground)}, b[] = {1, unit * (too_much - 1)};
  double x[] = {shift + 1, shift};
  solver::refinement<double> wanted{.n = 2, .b = b, .x = x};
  wanted.allow(2, true);
  solver::refinement<double>::outcome end;
  const solver::matrix_with_values matrix{values, 4, [](const double* a, const double* from, double* to) {
                                            for (int i = 0; i < 2; ++i) to[i] = a[2 * i] * from[0] + a[2 * i + 1] * from[1];
                                          }};
  const auto solve = [](const double* r, double* to) {
    // Moves both unknowns alike, by what row 1 lacks in its own unit. That is about 2 at the
    // start, well within the 10 by which x[0] may be off.
    to[0] = to[1] = r[1] / unit;
    return 0;
  };
  EXPECT_EQ(wanted.run(matrix, solve, end), 0);
  EXPECT_FALSE(end.is_useless);
  EXPECT_NEAR(x[0], shift, 10);
}

TEST(Refinement, DoesntDependOnThreads) {
  // The solutions have to be equal bit for bit, so no sum may depend on how the 5000 rows are
  // divided among threads.
  diagonal_system one, eight;
  one.refine(3, 1);
  eight.refine(3, 8);
  EXPECT_EQ(one.x, eight.x);
}

// The number isn't passed to the function. It goes into m.columns, for the check of x.
template <class T, class I>
using refinements = std::initializer_list<std::pair<solver::fused::function<T, I>*, I>>;  // with the number of vectors
#define NUQ_REFINEMENTS(prefix, kind)     \
  {{prefix##iter_ref_par_##kind, 1},      \
   {prefix##iter_ref_seq_##kind, 1},      \
   {prefix##iter_ref_par_nrhs_##kind, 2}, \
   {prefix##iter_ref_seq_nrhs_##kind, 2}}

// The factor is that of a matrix with slightly other values.
template <class T, class I>
void expect_refined(std::initializer_list<int> kinds, refinements<T, I> functions) {
  constexpr bool is_single = sizeof(real_of<T>) == 4;
  for (int kind : kinds) {
    analysed<T, I> s(grid_pattern(8, 7, 5), kind);
    member<T, I> m{};
    for (const member<T, I>& other : members<T, I>())
      if (other.kind == kind && other.pivoting == solver::pivoting::diagonal) m = other;
    const std::vector<T> values = s.given.values;
    // The handle keeps the factor of these values, while the calls below are given the original
    // ones. A solve is thus off by some 1e-5, which the corrections have to make up for.
    for (std::size_t i = 0; i < values.size(); ++i) s.given.values[i] *= 1 + real_of<T>(i % 3) * real_of<T>(1e-5);
    ASSERT_EQ(s.call(m, 12), 0);
    s.given.values = values;
    for (const auto& [call, columns] : functions) {
      for (I trans : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", columns " << columns << ", transposed " << trans);
        const I one = 1, silent = 0;
        // Unlike 0, 77 can't be taken for success if a function never writes its error.
        I error = 77;
        s.parameters[NUQ_PDS_TRANSPOSED] = trans;
        s.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 20;
        std::fill(s.x.begin(), s.x.end(), T(0));
        // No row starts or columns are passed, so the functions have to get the matrix's structure
        // from the handle.
        call(&one, &one, s.parameters, nullptr, nullptr, s.given.values.data(), &s.smallest_pivot, nullptr, s.x.data(),
             s.b.data(), s.handle, &silent, &error);
        EXPECT_EQ(error, 0);
        EXPECT_GE(s.parameters[NUQ_PDS_REFINEMENT_DONE], 2);
        m.columns = columns;
        m.solved = trans == 0   ? solver::transposition::none
                   : trans == 1 ? solver::transposition::conjugate_transposed
                                : solver::transposition::transposed;
        // The bound for double precision is about 4.5e6, which is 1e-9 divided by an epsilon of
        // 2.2e-16.
        EXPECT_LT(s.error_of_x(m), is_single ? 10 : 1e-9 / std::numeric_limits<double>::epsilon());
      }
    }
  }
}

TEST(Refinement, CorrectsWithTheFactorOfANearMatrix) {
  expect_refined<double, std::int64_t>({2, -2, 11}, NUQ_REFINEMENTS(nuq_pds_, real));
  expect_refined<float, std::int64_t>({2, -2, 11}, NUQ_REFINEMENTS(nuq_pds_sp_, real));
  expect_refined<double, std::int32_t>({2, -2, 11}, NUQ_REFINEMENTS(nuq_pds_lp64_, real));
  expect_refined<float, std::int32_t>({2, -2, 11}, NUQ_REFINEMENTS(nuq_pds_lp64_sp_, real));
  expect_refined<cdouble, std::int64_t>({4, -4, 6, 13}, NUQ_REFINEMENTS(nuq_pds_, cmplx));
  expect_refined<cfloat, std::int64_t>({4, -4, 6, 13}, NUQ_REFINEMENTS(nuq_pds_sp_, cmplx));
  expect_refined<cdouble, std::int32_t>({4, -4, 6, 13}, NUQ_REFINEMENTS(nuq_pds_lp64_, cmplx));
  expect_refined<cfloat, std::int32_t>({4, -4, 6, 13}, NUQ_REFINEMENTS(nuq_pds_lp64_sp_, cmplx));
}

TEST(Refinement, RefusesFactorsThatArentThere) {
  analysed<double, std::int64_t> s(grid_pattern(8, 7), 11);
  const member<double, std::int64_t> m = function_for<double>(11);
  ASSERT_EQ(s.call(m, 12), 0);
  s.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 2;
  // Factors count from 1, the number used in expect_refined. 0 lies before the first and the
  // others past the factors there are, so the number has to be checked before it serves as an
  // index.
  for (const std::int64_t number : {std::int64_t{0}, std::int64_t{3}, std::int64_t{1000}, std::int64_t{1} << 40}) {
    const std::int64_t silent = 0;
    std::int64_t error = 77;
    nuq_pds_iter_ref_par_real(&number, nullptr, s.parameters, nullptr, nullptr, s.given.values.data(), nullptr, nullptr,
                              s.x.data(), s.b.data(), s.handle, &silent, &error);
    EXPECT_EQ(error, NUQ_PDS_INVALID) << number;
  }
}

// Against loops over the whole matrix.
template <class T, class I>
void expect_products(std::initializer_list<int> kinds, solver::refined::product<T, I>* multiply) {
  for (int kind : kinds) {
    for (storage form : {storage::scalar, storage::blocks_of_2}) {
      // a.scalars holds the same matrix entry by entry, and the expected product is made from it,
      // whatever the storage of a.
      const stored_matrix<T, I> a(grid_pattern(7, 6), kind, form);
      const std::int64_t n = a.scalars.n, b = a.block_size;
      for (I by_row : {0, 1}) {
        std::vector<T> values = a.values;
        // Swapping the middle two of each four values, (a, b, c, d) to (a, c, b, d), turns a block
        // of 2 by column into one by row. Single values are the same either way, so by_row mustn't
        // matter for them.
        for (std::size_t first = 0; by_row == 1 && b == 2 && first < values.size(); first += 4)
          std::swap(values[first + 1], values[first + 2]);
        for (I operation : {0, 1, 2}) {
          for (I vectors : {1, 3}) {
            SCOPED_TRACE(testing::Message() << "kind " << kind << ", blocks of " << b << ", by row " << by_row << ", operation "
                                            << operation << ", vectors " << vectors);
            std::vector<T> x(3 * n), y(3 * n, T(77)), expected(3 * n);
            for (std::size_t i = 0; i < x.size(); ++i) x[i] = T(static_cast<real_of<T>>(i % 7) - 2);
            for_each_entry(a.scalars, [&](std::int64_t i, std::int64_t j, T value) {
              // Here 1 is transposed and 2 conjugate transposed, the other way round from
              // NUQ_PDS_TRANSPOSED in expect_refined. Swapping i and j gives the transposed
              // product from the same entries.
              if (operation != 0) std::swap(i, j);
              for (I v = 0; v < 3; ++v) expected[v * n + i] += (operation == 2 ? conjugate(value) : value) * x[v * n + j];
            });
            const I size = static_cast<I>(b), type = kind, parameters[3] = {};
            // A copy to compare afterwards: the product has to leave the columns as it found them.
            const std::vector<I> columns = a.columns;
            multiply(&operation, &a.order, &vectors, &type, &by_row, parameters, a.start.data(), columns.data(), values.data(),
                     x.data(), y.data(), nullptr, &size);
            EXPECT_EQ(columns, a.columns);
            // Columns past the number of vectors must still hold the 77 they started with.
            for (std::int64_t i = 0; i < 3 * n; ++i)
              ASSERT_LT(std::abs(y[i] - (i < vectors * n ? expected[i] : T(77))), 1e-4) << i;
          }
        }
      }
    }
  }
}

TEST(Refinement, MultipliesWithTheSolversMatrix) {
  expect_products<double, std::int64_t>({2, -2, 11}, nuq_pds_amuxy_zarelo);
  expect_products<float, std::int64_t>({2, -2, 11}, nuq_pds_sp_amuxy_zarelo);
  expect_products<double, std::int32_t>({2, -2, 11}, nuq_pds_lp64_amuxy_zarelo);
  expect_products<float, std::int32_t>({2, -2, 11}, nuq_pds_lp64_sp_amuxy_zarelo);
  expect_products<cdouble, std::int64_t>({4, -4, 6, 13}, nuq_pds_c_amuxy_zarelo);
  expect_products<cfloat, std::int64_t>({4, -4, 6, 13}, nuq_pds_sp_c_amuxy_zarelo);
  expect_products<cdouble, std::int32_t>({4, -4, 6, 13}, nuq_pds_lp64_c_amuxy_zarelo);
  expect_products<cfloat, std::int32_t>({4, -4, 6, 13}, nuq_pds_lp64_sp_c_amuxy_zarelo);
}

template <class R, class I>
void expect_real_quotients(solver::refined::diagonal<R, I, I*, I*>* divide) {
  // error is minus the row, counted from 1, of the first zero, and counting stops there. With NaN
  // in row 4 and -0 in row 5 the error is -5, positive counts 2 and 3, others counts -1 and NaN,
  // and the last 5 goes uncounted. scales = 1 asks for quotients and 2 for counts only, and copies
  // = 1 puts the quotients into b as well.
  const struct {
    const char* name;
    std::vector<R> d;
    I scales, copies, error, positive, others;
  } cases[] = {{"no rows", {}, 1, 1, 0, 0, 0},
               {"a zero in the first row", {0, 2}, 1, 1, -1, 0, 0},
               {"not a number, then a negative zero", {2, -1, 3, R(NAN), R(-0.0), 5}, 1, 1, -5, 2, 2},
               {"only counts", {2, -4}, 2, 1, 0, 1, 1},
               {"keeps b", {2, -4, 8}, 1, 0, 0, 2, 1},
               {"replaces b", {2, -4, 8}, 1, 1, 0, 2, 1}};
  for (const auto& c : cases) {
    for (I threads : {1, 8}) {
      SCOPED_TRACE(c.name);
      const I n = static_cast<I>(c.d.size()), two = 2;
      // 16 divided by 2, -4 or 8 is exact, so the vectors can be compared for equality.
      std::vector<R> b(2 * n, R(16)), x(2 * n, R(77)), quotients = x;
      // Where only counts are wanted or a zero is found, x and b have to stay as they were, even
      // in rows before the zero.
      const bool divides = c.scales == 1 && c.error == 0;
      // Both columns are divided by the same d. With no rows the loop ends before i % n could
      // divide by 0.
      for (I i = 0; divides && i < 2 * n; ++i) quotients[i] = 16 / c.d[i % n];
      I error = 77, positive = 77, others = 77;
      divide(&n, &two, nullptr, nullptr, c.d.data(), b.data(), x.data(), &error, &c.copies, &c.scales, &threads, &positive,
             &others);
      EXPECT_EQ(std::tuple(error, positive, others), std::tuple(c.error, c.positive, c.others));
      EXPECT_EQ(x, quotients);
      EXPECT_EQ(b, divides && c.copies == 1 ? quotients : std::vector<R>(2 * n, R(16)));
    }
  }
}

template <class R, class I>
void expect_complex_quotients(solver::refined::diagonal<std::complex<R>, I, const I*>* divide) {
  using T = std::complex<R>;
  // Squared, these fall below the smallest number of their type, so dividing by |d|^2 would mean
  // dividing by 0. The right quotient is 1 / (1 + i) = 0.5 - 0.5i.
  const R tiny = sizeof(R) == 8 ? R(1e-200) : R(1e-30);
  // 1 / i is -i, and with d conjugated 1 / -i is i. For d = 0 the error names row 1 and x keeps
  // its 77.
  for (const auto& [d, b, conjugated, expected, wanted_error] : {std::tuple<T, T, I, T, I>{{0, 1}, {1, 0}, 0, {0, -1}, 0},
                                                                 {{0, 1}, {1, 0}, 1, {0, 1}, 0},
                                                                 {{tiny, tiny}, {tiny, 0}, 0, {0.5, -0.5}, 0},
                                                                 {{0, 0}, {1, 0}, 0, {77, 0}, -1}}) {
    const I one = 1, none = 0;
    T given = b, x = 77;
    I error;
    divide(&one, &one, nullptr, nullptr, &d, &given, &x, &error, &none, &one, &one, &conjugated);
    EXPECT_EQ(error, wanted_error);
    EXPECT_LT(std::abs(x - expected), 1e-6);
  }
}

TEST(Refinement, DividesByADiagonal) {
  expect_real_quotients(nuq_pds_diag_zarelo);
  expect_real_quotients(nuq_pds_sp_diag_zarelo);
  expect_real_quotients(nuq_pds_lp64_diag_zarelo);
  expect_real_quotients(nuq_pds_lp64_sp_diag_zarelo);
  expect_complex_quotients(nuq_pds_c_diag_zarelo);
  expect_complex_quotients(nuq_pds_sp_c_diag_zarelo);
  expect_complex_quotients(nuq_pds_lp64_c_diag_zarelo);
  expect_complex_quotients(nuq_pds_lp64_sp_c_diag_zarelo);
}

}  // namespace
}  // namespace nuq::test
