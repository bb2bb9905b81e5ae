/*
 * Solves Poisson and Helmholtz problems on rectangles and boxes, and checks the grid against the
 * difference equations instead of a known solution. expect_solution() makes a right-hand side that
 * suits the boundary conditions, creates one handle, solves with it in every team and passes the
 * result to equation_error(). The grid goes in with boundary values and right-hand side and comes
 * out as the solution, so each solve works on a fresh copy. The remaining tests look at problems
 * without a solution, the order of convergence, very long axes, refused arguments and failing
 * allocations.
 */
#include <nuq/poisson.h>

#include <array>
#include <cmath>
#include <limits>

#include "support/numbers.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

// Picks the single or double precision entry point by the size of R; both return a status that is
// 0 on success.
template <class R>
int solve(nuq_poisson_handle handle, R* grid, const R* const* slopes) {
  if constexpr (sizeof(R) == sizeof(float))
    return nuq_poisson_s_solve(handle, grid, slopes);
  else
    return nuq_poisson_d_solve(handle, grid, slopes);
}

// The equation is -Laplace(u) + q u = f. Each axis has two letters in sides, for its begin and its
// end: D for a given value, N for a given slope, P for periodic. An axis with n intervals has n +
// 1 points.
struct problem {
  std::vector<index_t> intervals;
  std::string sides;
  double q;
};

// The largest difference between both sides of the discrete equations, against the largest term in them.
template <class R>
double equation_error(const problem& p, const std::vector<double>& h, const std::vector<R>& f, const std::vector<R>& u,
                      const std::vector<std::vector<R>>& slopes) {
  const int dimensions = static_cast<int>(p.intervals.size());
  double worst = 0, largest = 1e-300;
  const index_t points = static_cast<index_t>(u.size());
  for (index_t i = 0; i < points; ++i) {
    std::array<index_t, 3> at{};
    index_t rest = i, step = 1;
    bool is_given = false;
    double left = p.q * u[i], right = f[i], size = std::abs(left) + std::abs(right);
    for (int a = 0; a < dimensions; ++a) at[a] = rest % (p.intervals[a] + 1), rest /= p.intervals[a] + 1;
    for (int a = 0; a < dimensions; ++a) {
      const index_t n = p.intervals[a];
      const char first = p.sides[2 * a], last = p.sides[2 * a + 1];
      const bool at_begin = at[a] == 0, at_end = at[a] == n;
      // A single D side is enough: a corner shared with an N side is a given value too.
      is_given |= (at_begin && first == 'D') || (at_end && last == 'D');
      const double h2 = h[a] * h[a];
      double before = at_begin ? 0 : u[i - step], after = at_end ? 0 : u[i + step];
      // Points 0 and n are the same one, so the neighbour before 0 is n - 1 and the neighbour
      // after n is 1.
      if (first == 'P' && at_begin) before = u[i + (n - 1) * step];
      if (first == 'P' && at_end) {
        after = u[i - (n - 1) * step];
        EXPECT_EQ(u[i], u[i - n * step]);
      }
      if ((first == 'N' && at_begin) || (last == 'N' && at_end)) {
        // The slope tells the value beyond the end.
        index_t number = 0, stride = 1;
        for (int b = 0; b < dimensions; ++b) {
          if (b == a) continue;
          // The slopes of a side are stored like the grid with its axis left out. In a box, a
          // point on a side of axis 1 has the number at[0] + at[2] * (n0 + 1), with n0 the
          // intervals of axis 0.
          number += at[b] * stride;
          stride *= p.intervals[b] + 1;
        }
        const auto& own = slopes[2 * a + (at_end ? 1 : 0)];
        const double slope = own.empty() ? 0 : own[number];
        (at_begin ? before : after) = (at_begin ? after : before) + 2 * h[a] * slope;
        size += std::abs(2 * slope / h[a]);
      }
      left += (2 * u[i] - before - after) / h2;
      size += 4 * std::abs(u[i]) / h2;
      step *= n + 1;
    }
    if (is_given) {
      // Given values have to come back untouched, not merely close.
      EXPECT_EQ(u[i], f[i]);
    } else {
      worst = larger(worst, std::abs(left - right));
      largest = std::max(largest, size);
    }
  }
  return worst / largest / std::numeric_limits<R>::epsilon();
}

template <class R>
void expect_solution(const problem& p) {
  SCOPED_TRACE(testing::Message() << p.sides << ", q " << p.q);
  const int dimensions = static_cast<int>(p.intervals.size());
  std::vector<double> lengths, h;
  index_t points = 1;
  for (int a = 0; a < dimensions; ++a) {
    lengths.push_back(1 + 0.3 * a);
    h.push_back(lengths[a] / static_cast<double>(p.intervals[a]));
    points *= p.intervals[a] + 1;
  }
  std::vector<R> f = fractions<R>(points, 3);
  std::vector<std::vector<R>> slopes(2 * dimensions);
  std::vector<const R*> slope_arrays(2 * dimensions);
  // With q = 0 and no given value, any constant can be added to a solution, and only some
  // right-hand sides have one. The slopes then stay null, which counts as 0, and f alone has to be
  // made to fit.
  const bool is_singular = p.q == 0 && p.sides.find('D') == std::string::npos;
  for (int end = 0; end < 2 * dimensions; ++end) {
    if (p.sides[end] != 'N' || is_singular) continue;
    slopes[end] = fractions<R>(points / (p.intervals[end / 2] + 1), 7 + end);
    // Random slopes would differ between the two copies of a periodic point; a constant can't.
    if (p.sides.find('P') != std::string::npos) std::fill(slopes[end].begin(), slopes[end].end(), R(0.3));  // periodic as well
    slope_arrays[end] = slopes[end].data();
  }
  // Periodic points stand twice.
  for (index_t i = 0; i < points; ++i) {
    index_t rest = i, from = i, step = 1;
    for (int a = 0; a < dimensions; ++a) {
      const index_t n = p.intervals[a], at = rest % (n + 1);
      // Leads from the last point of each periodic axis back to its first. That source is never
      // itself moved, so a single pass in rising order is enough.
      if (p.sides[2 * a] == 'P' && at == n) from -= n * step;
      rest /= n + 1, step *= n + 1;
    }
    f[i] = f[from];
  }
  if (is_singular) {  // a right-hand side that fits: each point counts by the area around it
    double sum = 0, weights = 0;
    // The first round adds up, the second subtracts the weighted mean. An end with a slope counts
    // half, a corner of two such axes a quarter, and of a periodic pair only the first point
    // counts.
    for (const bool subtract : {false, true}) {
      for (index_t i = 0; i < points; ++i) {
        double weight = 1;
        index_t rest = i;
        for (int a = 0; a < dimensions; ++a) {
          const index_t n = p.intervals[a], at = rest % (n + 1);
          if (at == 0 || at == n) weight *= p.sides[2 * a] == 'P' ? (at == n ? 0 : 1) : 0.5;
          rest /= n + 1;
        }
        if (subtract)
          f[i] -= static_cast<R>(sum / weights);
        else
          sum += weight * f[i], weights += weight;
      }
    }
  }
  nuq_poisson_handle handle;
  ASSERT_EQ(nuq_poisson_create(&handle, dimensions, p.intervals.data(), lengths.data(), p.sides.c_str(), p.q), 0);
  // One handle serves all teams, so a solve must not leave anything in it that disturbs the next
  // one.
  in_every_team([&] {
    std::vector<R> u = f;
    EXPECT_EQ(solve(handle, u.data(), slope_arrays.data()), 0);
    EXPECT_LT(equation_error(p, h, f, u, slopes), 40);
  });
  nuq_poisson_free(&handle);
}

template <class R>
struct Poisson : testing::Test {};
TYPED_TEST_SUITE(Poisson, real_types);

// P is only possible at both ends of an axis, which leaves these five pairs.
const char* const pairs[] = {"DD", "DN", "ND", "NN", "PP"};

TYPED_TEST(Poisson, RectanglesFulfilTheDiscreteEquations) {
  for (const std::string x : pairs) {
    // A periodic axis needs an even number of intervals, so 9 becomes 10.
    for (const std::string y : pairs) {
      for (const double q : {0.0, 2.5}) expect_solution<TypeParam>({{12, 9 + (y == "PP")}, x + y, q});
    }
  }
  for (const char* sides : {"DDND", "NNDD"}) expect_solution<TypeParam>({{48, 20}, sides, 0});  // lines that are halved
  for (const double q : {0.0, 2.5, -30.7}) expect_solution<TypeParam>({{10, 94}, "PPPP", q});  // a small grid with long columns
  // Too large for transforms out of the grid.
  for (const char* sides : {"PPDN", "PPPP", "NDPP"}) expect_solution<TypeParam>({{200, 200}, sides, 0});
}

TYPED_TEST(Poisson, BoxesFulfilTheDiscreteEquations) {
  for (const char* sides : {"DDNNPP", "PPDNND", "NDPPDD", "DNDDNN", "NNNNNN", "PPPPPP", "NNPPDN"}) {
    expect_solution<TypeParam>({{8, 10, 6}, sides, 0});
  }
  expect_solution<TypeParam>({{7, 20, 13}, "DNNDNN", 1.5});
}

// A negative q brings lines that elimination can't solve: with this one, that of the even mode has pivots 1 and 0.
TYPED_TEST(Poisson, WavesFulfilTheDiscreteEquations) {
  // With 10 intervals on a length of 1.3, q h² is -1. The diagonal 2 - 1 gives the first pivot 1,
  // and the second is 1 - 1 / 1 = 0. The other constant does the same for 7 intervals on 1.6.
  constexpr double second_pivot_is_0 = -100 / (1.3 * 1.3), in_a_box = -49 / (1.6 * 1.6);
  for (const std::string x : pairs) {
    for (const std::string y : pairs) {
      // The eigenvalues stay below 4 * 144 + 4 * 59.2, about 813, so -1e4 lies beyond them all,
      // while the other two values lie among them.
      for (const double q : {second_pivot_is_0, -30.7, -1e4}) expect_solution<TypeParam>({{12, 10}, x + y, q});
    }
    expect_solution<TypeParam>({{8, 6, x == "PP" ? 8 : 7}, "NNPP" + x, in_a_box});
  }
}

// Sets q to minus a sum of one eigenvalue per axis, which makes the equations singular. Creating
// the handle still has to succeed; only the solve says that there is no solution.
TYPED_TEST(Poisson, EigenvaluesHaveNoSolution) {
  const double lengths[] = {1, 1.5, 0.7};
  for (const int dimensions : {2, 3}) {
    for (const index_t n : {2, 4, 8, 64}) {
      for (const std::string& last : pairs) {
        SCOPED_TRACE(testing::Message() << dimensions << " dimensions, " << n << " intervals, " << last);
        const index_t intervals[] = {n, n, n};
        // The eigenvalue of the difference operator for a wave with this many half turns along the
        // axis. For n = 2 and length 1, one half turn gives 2 / 0.25 = 8.
        const auto eigenvalue = [&](int axis, double half_turns) {
          const double h = lengths[axis] / static_cast<double>(n);
          return (2 - 2 * std::cos(M_PI * half_turns / static_cast<double>(n))) / (h * h);
        };
        // A periodic wave needs a full turn, equal ends allow a half, and a D facing an N a
        // quarter.
        const double of_last = last == "PP" ? 2 : last == "DD" || last == "NN" ? 1 : 0.5;
        double q = -eigenvalue(0, 1) - eigenvalue(dimensions - 1, of_last);
        // The middle axis is ND, where 1.5 half turns make the second wave; it exists even for n =
        // 2.
        if (dimensions == 3) q -= eigenvalue(1, 1.5);
        for (const bool is_beside : {false, true}) {
          nuq_poisson_handle handle;
          const std::string sides = "DD" + std::string(dimensions == 3 ? "ND" : "") + last;
          // The cosine is rounded, so the solver has to recognise a pivot that is only nearly 0,
          // yet still solve when q is off by a thousandth.
          ASSERT_EQ(nuq_poisson_create(&handle, dimensions, intervals, lengths, sides.c_str(), is_beside ? q * 1.001 : q), 0);
          std::vector<TypeParam> grid((n + 1) * (n + 1) * (dimensions == 3 ? n + 1 : 1), 1);
          EXPECT_EQ(solve<TypeParam>(handle, grid.data(), nullptr), is_beside ? NUQ_POISSON_DONE : NUQ_POISSON_NO_SOLUTION);
          nuq_poisson_free(&handle);
        }
      }
    }
  }
}

TEST(PoissonSolver, ErrorFallsFourfoldWhenTheStepIsHalved) {
  double before = 0;
  for (const index_t n : {16, 32, 64}) {
    const index_t intervals[] = {n, n};
    const double lengths[] = {1, 1};
    nuq_poisson_handle handle;
    ASSERT_EQ(nuq_poisson_create(&handle, 2, intervals, lengths, "DNDD", 0), 0);
    std::vector<double> grid((n + 1) * (n + 1)), slope(n + 1);
    const auto exact = [=](index_t i, index_t k) {
      const double x = static_cast<double>(i) / static_cast<double>(n), y = static_cast<double>(k) / static_cast<double>(n);
      // For this function -Laplace(u) is 8 u, since x contributes -u and y contributes 9 u.
      return std::exp(x) * std::sin(3 * y);
    };
    for (index_t k = 0; k <= n; ++k) {
      for (index_t i = 0; i <= n; ++i) grid[i + k * (n + 1)] = i == 0 || k == 0 || k == n ? exact(i, k) : 8 * exact(i, k);
      // At x = 1 the outward slope of exp(x) is the function itself.
      slope[k] = exact(n, k);
    }
    // Ordered as begin and end of the first axis, then of the second; only the end of x has a
    // slope.
    const double* const slopes[] = {nullptr, slope.data(), nullptr, nullptr};
    EXPECT_EQ(nuq_poisson_d_solve(handle, grid.data(), slopes), 0);
    double error = 0;
    for (index_t k = 0; k <= n; ++k) {
      for (index_t i = 0; i <= n; ++i) error = larger(error, std::abs(grid[i + k * (n + 1)] - exact(i, k)));
    }
    // The error goes with h², so half the step leaves a quarter. The first grid has nothing to
    // compare with.
    if (before > 0) EXPECT_NEAR(before / error, 4, 0.2);
    before = error;
    nuq_poisson_free(&handle);
  }
}

// On the swept axis, which is the last one, a mode of the other one is as little as 1e-8 beside a diagonal of 2.
TYPED_TEST(Poisson, LongAxesGiveTheSameSolutionWhicheverIsLast) {
  constexpr index_t n = 4, m = 8000;
  // Zeros at the ends serve as boundary values for D and agree for P, so one right-hand side suits
  // each combination.
  const auto value = [](index_t i, index_t k) {  // 0 at both ends of either axis
    const double x = static_cast<double>(i) / n, y = static_cast<double>(k) / m;
    return static_cast<TypeParam>(x * (1 - x) * y * (1 - y));
  };
  for (const std::string own : pairs) {
    // With PP the short axis has a mode with eigenvalue 0, and then q h² is all that is added to
    // the diagonal.
    for (const std::string other : {"DD", "PP"}) {
      for (const double q : {0.1, -0.1}) {
        SCOPED_TRACE(testing::Message() << own << other << ", q " << q);
        std::vector<TypeParam> is_last, is_first;
        for (index_t k = 0; k <= m; ++k) {
          for (index_t i = 0; i <= n; ++i) is_last.push_back(value(i, k));
        }
        for (index_t i = 0; i <= n; ++i) {
          for (index_t k = 0; k <= m; ++k) is_first.push_back(value(i, k));
        }
        // Solves in place and frees the handle, so both orientations start from a new one.
        const auto solve_on = [&](std::array<index_t, 2> intervals, const std::string& sides, std::vector<TypeParam>& grid) {
          const double lengths[] = {1, 1};
          nuq_poisson_handle handle;
          ASSERT_EQ(nuq_poisson_create(&handle, 2, intervals.data(), lengths, sides.c_str(), q), 0);
          EXPECT_EQ(solve<TypeParam>(handle, grid.data(), nullptr), 0);
          nuq_poisson_free(&handle);
        };
        solve_on({n, m}, other + own, is_last);
        solve_on({m, n}, own + other, is_first);
        double difference = 0, largest = 0;
        for (index_t k = 0; k <= m; ++k) {
          for (index_t i = 0; i <= n; ++i) {
            const double u = is_last[i + k * (n + 1)];
            largest = std::max(largest, std::abs(u));
            // The two grids are transposes of each other, hence the exchanged indices.
            difference = larger(difference, std::abs(u - is_first[k + i * (m + 1)]));
          }
        }
        EXPECT_LT(difference / largest, sizeof(TypeParam) == sizeof(float) ? 1e-5 : 1e-9);
      }
    }
  }
}

TEST(PoissonSolver, RefusesWhatItCantSolveAndSaysWhenMemoryIsMissing) {
  nuq_poisson_handle handle;
  const index_t intervals[] = {9, 8, 8};
  const double lengths[] = {1, 1, 1};
  EXPECT_EQ(nuq_poisson_create(&handle, 2, intervals, lengths, "PPDD", 0), NUQ_POISSON_WRONG_ARGUMENT);  // an odd period
  // P at only one end of an axis is refused.
  EXPECT_EQ(nuq_poisson_create(&handle, 2, intervals, lengths, "DPDD", 0), NUQ_POISSON_WRONG_ARGUMENT);
  // Three axes need six letters.
  EXPECT_EQ(nuq_poisson_create(&handle, 3, intervals, lengths, "DDDD", 0), NUQ_POISSON_WRONG_ARGUMENT);
  // In some of these even the number of points overflows 64 bits, as with 2^62 times 81. That has
  // to end as missing memory too, not as a small allocation from a wrapped product.
  for (const std::array<index_t, 3>& absurd : {std::array<index_t, 3>{index_t{1} << 40, 8, 8},
                                               {8, index_t{1} << 62, 8},
                                               {8, 8, std::numeric_limits<index_t>::max()},
                                               {index_t{1} << 38, 2, 2},
                                               {1 << 20, 1 << 20, 1 << 20}}) {
    EXPECT_EQ(nuq_poisson_create(&handle, 3, absurd.data(), lengths, "DDNNDN", 0), NUQ_POISSON_NO_MEMORY);
  }
  // Taken before the first allocation that may fail and compared at the end, so that a block lost
  // on a failure path shows.
  const int64_t blocks = controls().allocations;
  with_each_allocation_failing([&] {
    // Only a handle that was created is freed: after a failure, create has to have released its
    // own blocks.
    if (nuq_poisson_create(&handle, 3, intervals, lengths, "DDPPNN", 0) == 0) nuq_poisson_free(&handle);
  });
  ASSERT_EQ(nuq_poisson_create(&handle, 3, intervals, lengths, "DDPPNN", -20), 0);  // some lines have buffers of their own
  const with_threads threads(3);
  // 10 * 9 * 9 points for 9, 8 and 8 intervals.
  std::vector<double> expected(810, 1), grid;
  EXPECT_EQ(nuq_poisson_d_solve(handle, expected.data(), nullptr), 0);
  with_each_allocation_failing([&] {
    grid.assign(810, 1);
    const int status = nuq_poisson_d_solve(handle, grid.data(), nullptr);
    // A solve may report a failure or manage without the memory, but success with a different grid
    // is wrong.
    EXPECT_TRUE(status != 0 || grid == expected);
  });
  // The last round left its grid here, and it has to match to the last bit.
  EXPECT_EQ(grid, expected);
  nuq_poisson_free(&handle);
  EXPECT_EQ(controls().allocations, blocks);
}

}  // namespace
}  // namespace nuq::test
