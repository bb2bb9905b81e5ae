#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <ctime>
#include <map>
#include <numeric>
#include <sstream>
#include <thread>

#include "direct_solver/user.hpp"
#include "support/loads.hpp"
#include "support/numbers.hpp"
#include "threading/dispatch/addresses.hpp"

extern "C" nuq::family::addresses<16, std::int64_t> nuq_pds_zarelo_d, nuq_pds_zarelo_s_2d, nuq_pds_lp64_zarelo_s_64;

namespace nuq::test {
namespace {

template <class T, class I>
void expect_solutions(std::initializer_list<int> kinds) {
  I base = 0;
  for (const pattern_case& c : patterns()) {
    for (int kind : kinds) {
      if (!c.suits(kind)) continue;
      base = 1 - base;  // each kind meets both
      user<T, I> u(c.make(), kind, base);
      SCOPED_TRACE(testing::Message() << c.name << ", kind " << kind << ", arrays from " << base);
      ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
      for (I trans : {0, 1, 2}) {
        u.parameters[NUQ_PDS_TRANSPOSED] = trans;
        ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
        EXPECT_LT(u.backward_error_of_x(), 10) << "transposed " << trans;
      }
    }
  }
}

TEST(PublicEntry, SolvesRealDouble) { expect_solutions<double, std::int64_t>({2, -2, 11}); }
TEST(PublicEntry, SolvesRealSingle) { expect_solutions<float, std::int32_t>({2, -2, 11}); }
TEST(PublicEntry, SolvesComplexDouble) { expect_solutions<cdouble, std::int32_t>({4, -4, 6, 13}); }
TEST(PublicEntry, SolvesComplexSingle) { expect_solutions<cfloat, std::int64_t>({4, -4, 6, 13}); }

TEST(PublicEntry, StepsInTurnSolveLikeOne) {
  for (int kind : {-2, 2, 11}) {
    for (int trans : {0, 2}) {
      user<double, std::int64_t> u(grid_pattern(9, 10, 11), kind);
      u.parameters[NUQ_PDS_TRANSPOSED] = trans;
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", transposed " << trans);
      u.expect_same_x_from_steps();
    }
  }
}

TEST(PublicEntry, SolvesGiveEqualBitsWhateverTeamComes) {
  const with_threads count(8);
  for (const int kind : {-2, 2, 11}) {
    user<double, std::int64_t> u(grid_pattern(16, 16, 16), kind);
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    for (const int columns : {1, 2}) {
      for (const int corrections : {0, 2}) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", columns " << columns << ", corrections " << corrections);
        u.columns = columns;
        u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = corrections;
        ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
        const std::vector<double> expected = u.x;
        in_every_load([&] {
          ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
          EXPECT_TRUE(u.x == expected);
        });
      }
    }
  }
}

TEST(PublicEntry, KeepsFactorsOfSeveralMatricesAndCountsEigenvalues) {
  user<double, std::int32_t> u(grid_pattern(17, 13), 2);
  u.factors = 2;
  u.parameters[NUQ_PDS_SOLUTION_REPLACES_B] = 1;
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  EXPECT_EQ(u.parameters[NUQ_PDS_POSITIVE_EIGENVALUES], 17 * 13);
  EXPECT_EQ(u.parameters[NUQ_PDS_NEGATIVE_EIGENVALUES], 0);
  const std::vector<double> b = u.b;
  ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
  const std::vector<double> first = u.b;
  EXPECT_EQ(first, u.x);
  for (double& value : u.values()) value *= 2;
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR, 2), 0);
  u.b = b;
  ASSERT_EQ(u.run(NUQ_PDS_SOLVE, 2), 0);
  for (std::size_t i = 0; i < b.size(); ++i) ASSERT_NEAR(2 * u.x[i], first[i], 1e-12);
  for (double& value : u.values()) value /= 2;
  u.b = b;
  ASSERT_EQ(u.run(NUQ_PDS_SOLVE, 1), 0);
  EXPECT_EQ(u.x, first);
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE, 3), NUQ_PDS_INVALID);
}

// The analysis has paired each constraint with the point that the first matrix ties it to. The second one ties it to another,
// but can't have an analysis of its own while the first factor needs this one.
TEST(PublicEntry, MendsReplacedPivots) {
  constexpr std::int64_t points = 15 * 12, constraints = 40;
  user<double, std::int64_t> u(saddle_point_pattern(15, 12, constraints), -2);
  u.factors = 2;
  u.parameters[NUQ_PDS_PIVOTING] = u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 0;
  for (const std::int64_t factor : {1, 2}) {
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t neighbours) {
      if (j < points) return i == j ? neighbours + 1.0 : -1.0;
      return (i == (j - points) * (points / constraints)) == (factor == 1) ? 1.0 : 0.0;
    });
    ASSERT_EQ(u.run(factor == 1 ? NUQ_PDS_ALL : NUQ_PDS_FACTOR_AND_SOLVE, factor), 0);
    EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS] > 0, factor == 2);
    EXPECT_LT(u.backward_error_of_x(), 10);
  }
  EXPECT_GT(u.parameters[NUQ_PDS_REFINEMENT_DONE], 0);
}

// Moments and deflections of a clamped steel plate. Deflections have zeros on the diagonal: unless each is paired with a large
// number beside it, only the tiny ones of the moments are there to divide by.
class plate : public user<double, std::int64_t> {
 public:
  plate() : user(rows(), -2) {
    parameters[NUQ_PDS_PIVOTING] = 0;
    for (std::size_t i = 0; i < b.size(); ++i) b[i] = static_cast<std::int64_t>(i) % n < points ? 0 : 1;
    set_values([](std::int64_t i, std::int64_t j, std::int64_t) {
      if (i == j) return i < points ? -1e-8 : 0;
      return i == point_of(j) ? 4.0 : -1.0;
    });
  }

  // Of the moments or the deflections, whichever is worse.
  double difference(const std::vector<double>& expected) const {
    double worst = 0;
    for (const auto& [begin, end] : {std::pair{std::int64_t{0}, points}, {points, n}}) {
      double size = 0, found = 0;
      for (std::int64_t i = begin; i < end; ++i) {
        size = std::max(size, std::abs(expected[i]));
        found = larger(found, std::abs(x[i] - expected[i]));
      }
      worst = larger(worst, found / size);
    }
    return worst;
  }

 private:
  static constexpr std::int64_t side = 14, inner = side - 2, points = side * side, n = points + inner * inner;
  static std::int64_t point_of(std::int64_t row) { return ((row - points) / inner + 1) * side + (row - points) % inner + 1; }
  static pattern rows() {
    pattern found = diagonal_pattern(n);
    for (std::int64_t row = points; row < n; ++row)
      for (const std::int64_t step : {std::int64_t{0}, std::int64_t{1}, -std::int64_t{1}, side, -side})
        join(found, point_of(row) + step, row);
    return sorted(found);
  }
};

TEST(PublicEntry, SolvesAlsoWhatTheAnalysisDidNotKnow) {
  plate known;
  ASSERT_EQ(known.run(NUQ_PDS_ALL), 0);
  const struct {
    const char* name;
    void (*change)(plate& u);  // for the analysis
  } cases[] = {
      {"no values", [](plate& u) { std::vector<double>().swap(u.values()); }},
      {"zeros", [](plate& u) { std::fill(u.values().begin(), u.values().end(), 0); }},
      {"an unknown that nothing ties yet",
       [](plate& u) {
         u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i == 5 || j == 5 ? 0.0 : 1.0; });
       }},
      {"no numbers", [](plate& u) { u.values()[7] = NAN; }},
      {"a thicker plate",
       [](plate& u) { u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? -1.0 : 1e-9; }); }},
      {"scaling off", [](plate& u) { u.parameters[NUQ_PDS_SCALING] = 0; }}};
  for (const auto& c : cases) {
    for (const int on_disk : {0, 1}) {
      SCOPED_TRACE(testing::Message() << c.name << ", on disk " << on_disk);
      plate u;
      const std::vector<double> values = u.values();
      u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
      c.change(u);
      ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
      u.values() = values;
      ASSERT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
      EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
      EXPECT_LT(u.difference(known.x), 1e-6);
    }
  }
}

TEST(PublicEntry, SaysWhereMemoryForAnotherAnalysisIsMissing) {
  plate known;
  ASSERT_EQ(known.run(NUQ_PDS_ALL), 0);
  with_each_allocation_failing([&] {
    const std::int64_t failing = std::exchange(controls().fail_allocation, 0);
    plate u;
    const std::vector<double> values = std::exchange(u.values(), {});
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
    u.values() = values;
    controls().fail_allocation = failing;
    const std::int64_t error = u.run(NUQ_PDS_FACTOR_AND_SOLVE);
    const std::int64_t left = std::exchange(controls().fail_allocation, 0);
    EXPECT_TRUE(error == 0 || error == NUQ_PDS_NO_MEMORY) << error;
    if (error == 0) EXPECT_LT(u.difference(known.x), 1e-6);
    EXPECT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
    EXPECT_LT(u.difference(known.x), 1e-6);
    controls().fail_allocation = left;
  });
}

// Parts of a circuit that only leaks tie to the ground. The last pivot of each is small, but so is what it divides.
TEST(PublicEntry, ReplacesNoSmallPivotThatMakesNothingLarge) {
  constexpr std::int64_t parts = 60;
  pattern ties = diagonal_pattern(2 * parts + 1);
  for (std::int64_t first = 1; first < 2 * parts; first += 2) {
    join(ties, first, first + 1);
    join(ties, 0, first + 1);
  }
  user<double, std::int64_t> u(sorted(ties), 11);
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) {
    if (i == j) return 1 + 1e-9;
    return i == 0 || j == 0 ? -1e-14 : -1.0;
  });
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

// No analysis spares singular matrices their replaced pivots: it isn't repeated for each of them. And never while it would take
// another factor's away.
TEST(PublicEntry, RepeatsAnAnalysisOnlyWhereThatHelps) {
  user<double, std::int64_t> springs(grid_pattern(12, 11), -2);
  const auto take_springs = [&](double k) {
    springs.set_values([&](std::int64_t i, std::int64_t j, std::int64_t others) { return i == j ? k * others : -k; });
  };
  springs.parameters[NUQ_PDS_SCALING] = 0;
  take_springs(1);
  ASSERT_EQ(springs.run(NUQ_PDS_ANALYSE), 0);
  const void* const analysed = springs.handle[1];
  for (const double k : {1, 3}) {
    take_springs(k);
    ASSERT_EQ(springs.run(NUQ_PDS_FACTOR), 0);
    EXPECT_GT(springs.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
    EXPECT_EQ(springs.handle[1], analysed);
  }

  plate two;
  const std::vector<double> values = two.values();
  two.factors = 2;
  two.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? -1.0 : 1e-9; });
  ASSERT_EQ(two.run(NUQ_PDS_ALL, 1), 0);
  const std::vector<double> expected = two.x, first = two.values();
  two.values() = values;
  two.run(NUQ_PDS_FACTOR, 2);
  two.values() = first;
  ASSERT_EQ(two.run(NUQ_PDS_SOLVE, 1), 0);
  EXPECT_EQ(two.x, expected);
}

// A caller who sets nothing but the first parameter gets no scaling. The analysis may have no values either.
TEST(PublicEntry, FillsTheDiagonalOfUnsymmetricMatricesAlsoWithoutScaling) {
  for (const pattern_case& c : patterns()) {
    if (c.has_diagonal) continue;
    for (const int on_disk : {0, 1}) {
      for (const bool has_values : {true, false}) {
        SCOPED_TRACE(testing::Message() << c.name << ", on disk " << on_disk << ", values at once " << has_values);
        user<double, std::int64_t> u(c.make(), 11);
        std::fill_n(u.parameters, 64, 0);
        u.parameters[NUQ_PDS_ARE_SET] = 1;
        u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
        const std::vector<double> values = u.values();
        if (!has_values) std::vector<double>().swap(u.values());
        ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
        u.values() = values;
        ASSERT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
        EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
        EXPECT_LT(u.backward_error_of_x(), 1e4);
        u.parameters[NUQ_PDS_TRANSPOSED] = 2;
        ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
        EXPECT_LT(u.backward_error_of_x(), 1e4);
      }
    }
  }
}

// Where all values are 1, pivots cancel exactly.
template <class T>
void expect_solutions_of_ones(int kind, double most_error) {
  const struct {
    const char* name;
    pattern rows;
  } cases[] = {{"triangles", triangles_pattern(34, 33, true)},
               {"triangles without a diagonal", triangles_pattern(34, 33, false)},
               {"grid", grid_pattern(40, 41)},
               {"random graph", random_graph_pattern(1000, 12, true)},
               {"random graph without a diagonal", random_graph_pattern(1000, 12, false)}};
  for (const auto& c : cases) {
    for (const int on_disk : {0, 1}) {
      SCOPED_TRACE(testing::Message() << c.name << ", kind " << kind << ", on disk " << on_disk);
      user<T, std::int64_t> u(c.rows, kind);
      u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 2;
      u.parameters[NUQ_PDS_PIVOTING] = 0;
      u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
      std::fill(u.values().begin(), u.values().end(), T(1));
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      EXPECT_LT(u.backward_error_of_x(), most_error);
      u.parameters[NUQ_PDS_TRANSPOSED] = 2;
      ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
      EXPECT_LT(u.backward_error_of_x(), most_error);
    }
  }
}

TEST(PublicEntry, SolvesSystemsWhosePivotsCancel) {
  expect_solutions_of_ones<double>(11, 10);
  expect_solutions_of_ones<cdouble>(13, 10);
}

// A ring of springs can be moved as a whole: forces that don't add up to 0 have no solution.
TEST(PublicEntry, SaysWhereASingularSystemHasNoSolution) {
  for (const int kind : {-2, 11}) {
    user<double, std::int64_t> u(grid_pattern(12, 11), kind);
    const std::int64_t n = 12 * 11;
    u.set_values([](std::int64_t i, std::int64_t j, std::int64_t neighbours) { return i == j ? double(neighbours) : -1.0; });
    for (std::int64_t i = 0; i < 2 * n; ++i) u.b[i] = i % 2 == 0 ? 1 : -1;
    EXPECT_EQ(u.run(NUQ_PDS_ALL), 0) << "kind " << kind;
    EXPECT_GT(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
    EXPECT_LT(u.backward_error_of_x(), 1e4);
    u.b[n] = 5;
    EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_NOT_POSITIVE) << "kind " << kind;
    const std::vector<double> given = u.b;
    u.in_place = true;
    EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_NOT_POSITIVE) << "kind " << kind;
    EXPECT_EQ(u.b, given);
  }
}

// Four springs in a ring that nothing holds, one of them far stiffer. Pushed to one side they have no solution, and a huge x
// that has right rows is none either.
TEST(PublicEntry, AStiffSpringHoldsNoRing) {
  for (const double stiff : {3e6, 3e9, 3e12}) {
    const auto stiffness = [=](std::int64_t i, std::int64_t j) { return i + j == 3 && i * j == 2 ? stiff : 3.0; };
    for (const int kind : {-2, 11}) {
      user<double, std::int64_t> u(pattern{{0, 1, 3}, {0, 1, 2}, {1, 2, 3}, {0, 2, 3}}, kind);
      u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
        return i == j ? stiffness(i, (i + 1) % 4) + stiffness(i, (i + 3) % 4) : -stiffness(i, j);
      });
      u.columns = 1;
      u.b.assign(4, 1);
      EXPECT_EQ(u.run(NUQ_PDS_ALL), NUQ_PDS_NOT_POSITIVE) << "kind " << kind << ", stiffness " << stiff;
    }
  }
}

// Heat sources in an insulated box that don't balance. The last pivot is made of rounding errors, and with these temperatures
// of 10^12 solve the system.
TEST(PublicEntry, RefusesHugeTemperatures) {
  constexpr std::int64_t side = 15;
  for (const int kind : {-2, 11}) {
    user<double, std::int64_t> u(grid_pattern(side, side, side), kind);
    u.set_values([](std::int64_t i, std::int64_t j, std::int64_t neighbours) { return i == j ? double(neighbours) : -1.0; });
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    u.columns = 1;
    std::fill(u.b.begin(), u.b.end(), 0);
    u.b[0] = 1, u.b[side] = -1;
    EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0) << "kind " << kind << ", balanced";
    for (int sources = 1; sources < 20; ++sources) {
      for (std::size_t i = 0; i < u.b.size(); ++i) u.b[i] = std::sin(sources * static_cast<double>(i * i));
      EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_NOT_POSITIVE) << "kind " << kind << ", sources " << sources;
    }
  }
}

// How light bodies begin to move: a plate on seven legs, three of whose forces would hold it, and one with eight freedoms and
// five conditions, each stated twice. So many forces solve the system, and huge ones leave the bodies' own rows without digits.
TEST(PublicEntry, RedundantTiesHideNoLoads) {
  struct body {
    std::int64_t freedoms, ties;
    double mass;
    double (*arm)(std::int64_t freedom, std::int64_t tie);
  };
  const auto of_leg = [](std::int64_t freedom, std::int64_t tie) {
    const auto leg = static_cast<double>(tie);
    return freedom == 0 ? 1 : freedom == 1 ? std::sin(5 * leg + 1) : std::cos(leg * leg);
  };
  const auto of_condition = [](std::int64_t freedom, std::int64_t tie) {
    return static_cast<double>(1 + tie % 2) * std::cos(static_cast<double>(tie / 2 * freedom));
  };
  for (const auto& [freedoms, ties, mass, arm] : {body{3, 7, 1e-6, of_leg}, {8, 10, 1e-4, of_condition}}) {
    const std::int64_t n = freedoms + ties;
    const auto value = [&](std::int64_t i, std::int64_t j) {
      if (i == j) return i == 0 ? mass : i < freedoms ? mass / 12 : 0;
      return arm(std::min(i, j), std::max(i, j) - freedoms);
    };
    pattern rows(n);
    for (std::int64_t i = 0; i < n; ++i)
      for (std::int64_t j = 0; j < n; ++j)
        if (i == j || (i < freedoms) != (j < freedoms)) rows[i].push_back(j);
    for (const int kind : {-2, 11}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", ties " << ties);
      user<double, std::int64_t> u(rows, kind);
      u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return value(i, j); });
      u.columns = 1;
      u.b.assign(n, 0);
      std::vector<double> terms(n);  // of a solution with small forces
      for (std::int64_t i = 0; i < n; ++i)
        for (const std::int64_t j : rows[i]) {
          const double term = value(i, j) * (j < freedoms ? 1 : mass);
          u.b[i] += term;
          terms[i] += std::abs(term);
        }
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      for (std::int64_t i = 0; i < n; ++i) {
        double rest = -u.b[i];
        for (const std::int64_t j : rows[i]) rest += value(i, j) * u.x[j];
        EXPECT_LT(std::abs(rest), 1e-12 * terms[i]) << "row " << i;
      }
    }
  }
}

// A step of a linear program: the third condition of each group is the second one and twice the first. Huge prices solve it as
// well as small ones, but leave b few digits.
TEST(PublicEntry, DependentConditionsHideNoSmallSolution) {
  constexpr std::int64_t unknowns = 12;
  constexpr double weights[unknowns] = {0.008, 0.04, 8e-4, 5e-4, 0.01, 0.2, 0.02, 0.5, 1e-4, 0.05, 4e-4, 7e-4};
  using condition = std::map<std::int64_t, double>;
  const std::pair<condition, condition> groups[] = {
      {{{0, -1.6}, {1, 1.6}, {10, 0.2}}, {{3, -0.3}, {7, 0.4}, {10, 0.2}}},
      {{{0, 0.8}, {5, -1.2}, {9, -0.5}}, {{2, 1.2}, {3, -1}, {5, -1.9}}},
      {{{4, -1.8}, {5, -0.6}, {6, -0.3}, {11, -0.6}}, {{1, 1.9}, {4, -0.2}, {6, -1.3}, {8, 1}}}};
  std::map<std::pair<std::int64_t, std::int64_t>, double> a;
  std::int64_t n = unknowns;
  const auto add = [&](const condition& terms, std::int64_t row, double times) {
    for (const auto& [unknown, value] : terms) a[{row, unknown}] += times * value, a[{unknown, row}] += times * value;
  };
  for (const auto& [first, second] : groups) {
    add(first, n, 1), add(second, n + 1, 1);
    add(first, n + 2, 2), add(second, n + 2, 1);
    n += 3;
  }
  for (std::int64_t i = 0; i < n; ++i) a[{i, i}] = i < unknowns ? weights[i] : 0;
  pattern rows(n);
  for (const auto& [place, value] : a) rows[place.first].push_back(place.second);
  user<double, std::int64_t> u(rows, 11);
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return a.at({i, j}); });
  for (std::int64_t i = 0; i < 2 * n; ++i) u.b[i] = i % n < unknowns ? std::cos(i) : 0;
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_LT(u.backward_error_of_x(), 100);
  for (const double x : u.x) EXPECT_LT(std::abs(x), 1e4);
}

// How doors begin to turn, each on three hinges in a line. Rounded to single precision they aren't quite in one: huge forces
// would hold the doors still, and leave the loads no digits.
TEST(PublicEntry, RedundantTiesLeaveSinglePrecisionItsLoads) {
  constexpr std::int64_t doors = 10, size = 6 + 3 * 3;
  const auto place_of_hinge = [](std::int64_t door, std::int64_t hinge, std::int64_t k) {
    return std::sin(3.0 * door + k) + hinge * std::cos(5.0 * door + 2 * k);
  };
  const auto value = [&](std::int64_t i, std::int64_t j) {
    const std::int64_t of_body = std::min(i, j) % size, of_hinge = std::max(i, j) % size - 6;
    if (of_hinge < 0) return i == j ? 0.004 : 0;
    if (of_body >= 6) return 0.0;
    const std::int64_t hinge = of_hinge / 3, k = of_hinge % 3;
    if (of_body == k) return 1.0;
    if (of_body == 3 + (k + 1) % 3) return place_of_hinge(i / size, hinge, (k + 2) % 3);
    return of_body == 3 + (k + 2) % 3 ? -place_of_hinge(i / size, hinge, (k + 1) % 3) : 0;
  };
  pattern rows(doors * size);
  for (std::int64_t i = 0; i < doors * size; ++i)
    for (std::int64_t j = i / size * size; j < (i / size + 1) * size; ++j)
      if (i == j || value(i, j) != 0) rows[i].push_back(j);
  constexpr double near_the_end_of_range = 1e33;
  for (const auto& [kind, load] : {std::pair{-2, 1.0}, {11, 1.0}, {-2, near_the_end_of_range}, {11, near_the_end_of_range}}) {
    SCOPED_TRACE(testing::Message() << "kind " << kind << ", load " << load);
    user<float, std::int64_t> u(rows, kind);
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return static_cast<float>(value(i, j)); });
    u.columns = 1;
    u.b.assign(doors * size, 0);
    for (std::int64_t i = 0; i < doors * size; ++i)
      if (i % size < 6) u.b[i] = static_cast<float>(load * std::sin(i));
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    for (std::int64_t i = 0; i < doors * size; ++i) {
      double rest = -u.b[i];
      for (const std::int64_t j : rows[i]) rest += double{static_cast<float>(value(i, j))} * u.x[j];
      EXPECT_NEAR(rest / load, 0, 1e-3) << "row " << i;
    }
  }
}

// A beam that is held at one end and bends by its own weight. Single precision leaves its factor hardly any right digits.
TEST(PublicEntry, ALongCantileverBendsInSinglePrecision) {
  constexpr std::int64_t n = 500;
  constexpr int curvature[] = {1, -2, 1};
  pattern rows(n);
  for (std::int64_t i = 0; i < n; ++i)
    for (std::int64_t j = std::max<std::int64_t>(i - 2, 0); j <= std::min(i + 2, n - 1); ++j) rows[i].push_back(j);
  for (const int kind : {-2, 11}) {
    user<float, std::int64_t> u(rows, kind);
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      int sum = 0;
      for (std::int64_t k = std::max(i, j); k <= std::min(std::min(i, j) + 2, n - 1); ++k)
        sum += curvature[i - k + 2] * curvature[j - k + 2];
      return static_cast<float>(sum);
    });
    u.columns = 1;
    u.b.assign(n, 1);
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0) << "kind " << kind;
    double before = 0, known = 0;
    for (std::int64_t i = 0; i < n; ++i) {
      before = std::exchange(known, 2 * known - before + static_cast<double>((n - i) * (n - i + 1) / 2));
      EXPECT_NEAR(u.x[i] / known, 1, 1e-4) << "kind " << kind << ", place " << i;
    }
  }
}

// Heat in a plate whose middle conducts much better. x is large there, and its rounding alone leaves a hundredth of b. With
// the larger contrast, unscaled or not, a pivot is so small that it gets replaced.
TEST(PublicEntry, ASolutionThatIsRightButForRoundingIsNoError) {
  constexpr std::int64_t side = 80;
  const auto is_inside = [](std::int64_t i) { return std::abs(i % side - 30) < 10 && std::abs(i / side - 30) < 10; };
  for (const auto& [kind, contrast] : {std::pair{2, 500}, {-2, 500}, {11, 500}, {-2, 3'000'000}, {11, 3'000'000}}) {
    const auto conductivity = [&](std::int64_t i, std::int64_t j) { return is_inside(i) && is_inside(j) ? contrast : 1; };
    user<float, std::int64_t> u(grid_pattern(side, side), kind);
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      if (i != j) return -conductivity(i, j);
      return conductivity(i, i - 1) + conductivity(i, i + 1) + conductivity(i, i - side) + conductivity(i, i + side);
    });
    std::fill(u.b.begin(), u.b.end(), 1.0F);
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0) << "kind " << kind << ", contrast " << contrast;
    EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS] > 0, contrast > 500);
    EXPECT_LT(u.backward_error_of_x(), 10);
  }
}

// A chain that a weak tie holds at one end. In single precision the first solution is wrong by some hundredths then, and one
// correction leaves a few of the digits that there could be.
TEST(PublicEntry, SolutionsInSinglePrecisionAreCorrectedUntilTheyStandStill) {
  constexpr std::int64_t n = 60;
  constexpr float tie = 0x1p-14F;
  pattern rows(n);
  for (std::int64_t i = 0; i < n; ++i)
    for (std::int64_t j = std::max<std::int64_t>(i - 1, 0); j <= std::min(i + 1, n - 1); ++j) rows[i].push_back(j);
  for (const int kind : {2, -2, 11}) {
    user<float, std::int64_t> u(rows, kind);
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      return i != j ? -1.0F : (i == 0 ? tie : 1.0F) + (i == n - 1 ? 0.0F : 1.0F);
    });
    u.columns = 1;
    const auto known = [](std::int64_t i) { return static_cast<float>(1 + i * 5 % 7); };
    u.b.assign(n, 0);
    for (std::int64_t i = 0; i < n; ++i) {
      u.b[i] = i == 0 ? tie * known(i) : known(i) - known(i - 1);
      if (i != n - 1) u.b[i] += known(i) - known(i + 1);
    }
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    for (std::int64_t i = 0; i < n; ++i) EXPECT_NEAR(u.x[i], known(i), 1e-5) << "kind " << kind;
  }
}

// The first equation adds up numbers that hide its b. In their own units the second one's is far larger.
TEST(PublicEntry, ASmallBBesideLargeTermsIsNoError) {
  user<double, std::int64_t> u({{0, 1}, {0, 1}, {2, 3}, {2, 3, 4}, {3, 4}}, -2);
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) {
    if (i < 2) return i != j ? 1e-4 : i == 0 ? 1.2e10 : 0;
    return i != j ? (i == 2 ? -1.0 : 1.0) : i == 4 ? 0.0 : 1.0;
  });
  u.parameters[NUQ_PDS_PIVOTING] = 2;
  u.columns = 1;
  u.b = {1, 2, 3, 4, 5};
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_NEAR(u.x[0], 2e4, 1e-6);
  EXPECT_NEAR(u.x[1], -2.4e18, 1e6);
}

// Where it ends up is free, so some unknowns may be tiny beside the others, with no more digits than these leave them.
template <class T>
void expect_solutions_of_chain(const T (&springs)[3]) {
  user<T, std::int64_t> u(pattern{{0, 1}, {0, 1, 2}, {1, 2, 3}, {2, 3}}, -2);
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
    return i != j ? -springs[std::min(i, j)] : (i > 0 ? springs[i - 1] : 0) + (i < 3 ? springs[i] : 0);
  });
  u.columns = 3;
  u.b = {1, -1, 0, 0, 1, 0, -1, 0, 0, 0, 1, -1};
  u.x.resize(u.b.size());
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0) << springs[0];
  const int pulls[3][3] = {{1, 0, 0}, {1, 1, 0}, {0, 0, 1}};
  for (int column = 0; column < 3; ++column)
    for (int i = 0; i < 3; ++i) {
      const T* const x = &u.x[4 * column + i];
      EXPECT_NEAR(springs[i] * (x[0] - x[1]), pulls[column][i], std::sqrt(std::numeric_limits<T>::epsilon())) << springs[0];
    }
}

TEST(PublicEntry, AFloatingChainBearsBalancedLoads) {
  expect_solutions_of_chain<float>({0.3F, 0.1F, 1});
  for (int i = 1; i <= 1000; ++i) {
    const double spring = 0.01 * i;
    expect_solutions_of_chain({spring, spring, spring});
  }
}

// What a large constant part would make exact is lost where single precision rounds it.
TEST(PublicEntry, AFloatingChainKeepsItsLoadsInSinglePrecision) {
  user<float, std::int64_t> u(grid_pattern(3, 1), -2);
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i != j ? -1.0F : i == 1 ? 2.0F : 1.0F; });
  u.columns = 1;
  u.b = {0.172794521F, -0.18013455F, 0.00734002143F};
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_NEAR(u.x[0] - u.x[1], u.b[0], 1e-6);
  EXPECT_NEAR(u.x[2] - u.x[1], u.b[2], 1e-6);
}

// Its last pivot is replaced. Only the row of that pivot shows that the solution is still wrong then.
TEST(PublicEntry, AGridOnOneWeakSpringHasItsSolutionInSinglePrecision) {
  constexpr std::int64_t side = 30, n = side * side;
  user<float, std::int64_t> u(grid_pattern(side, side), -2);
  const auto known = [](std::int64_t i) { return 1 + static_cast<double>(i % 8) / 8; };
  std::vector<double> b(n);
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
    const int neighbours = (i % side > 0) + (i % side < side - 1) + (i >= side) + (i < n - side);
    const float value = i != j ? -1.0F : static_cast<float>(neighbours) + (i == 0 ? 1e-5F : 0);
    b[i] += value * known(j);
    if (i != j) b[j] += value * known(i);
    return value;
  });
  u.columns = 1;
  u.b.assign(b.begin(), b.end());
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  for (std::int64_t i = 0; i < n; ++i) EXPECT_NEAR(u.x[i], known(i), 0.05);
}

// Far from a load that only few feel, single precision has no digits, and further corrections would look for them in vain.
TEST(PublicEntry, ALocalLoadTakesOneCorrectionInSinglePrecision) {
  constexpr std::int64_t n = 200;
  for (const int kind : {2, -2, 11}) {
    user<float, std::int64_t> u(grid_pattern(n, 1), kind);
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? 4.1F : -1.3F; });
    u.columns = 1;
    u.b.assign(n, 0);
    u.b[n / 2] = 1;
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    EXPECT_EQ(u.parameters[NUQ_PDS_REFINEMENT_DONE], 1) << "kind " << kind;
  }
}

// Both equations are differences of large numbers, whose rounding leaves much of b. That excuses every column alike.
TEST(PublicEntry, TakesEqualSolutionsInAllColumns) {
  for (const int kind : {-2, 11}) {
    user<double, std::int64_t> u({{0, 1}, {0, 1}}, kind);
    u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i != j ? -1 : i == 0 ? 1 : 1 + 0x1p-42; });
    u.columns = 8;
    u.b.clear();
    for (int column = 0; column < 8; ++column) u.b.insert(u.b.end(), {1.0 / 3, 0.7});
    u.x = u.b;
    EXPECT_EQ(u.run(NUQ_PDS_ALL), 0) << "kind " << kind;
    EXPECT_LT(u.backward_error_of_x(), 10);
  }
}

// A long beam under its own weight, held at both ends. It hardly resists a wide bend, and pivots are small for that.
template <class T>
void expect_sag_of_beam(std::int64_t n) {
  pattern rows(n);
  for (std::int64_t i = 0; i < n; ++i)
    for (std::int64_t j = std::max<std::int64_t>(i - 2, 0); j <= std::min(i + 2, n - 1); ++j) rows[i].push_back(j);
  for (const int kind : {-2, 11}) {
    SCOPED_TRACE(testing::Message() << "kind " << kind << ", " << n << " points");
    user<T, std::int64_t> u(rows, kind);
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      if (i == j) return i == 0 || i == n - 1 ? 5 : 6;
      return std::abs(i - j) == 1 ? -4 : 1;
    });
    std::fill(u.b.begin(), u.b.end(), T(1));
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    const double sag = 5.0 / 384 * std::pow(n + 1, 4);
    EXPECT_NEAR(u.x[n / 2] / sag, 1, 1e-3);
  }
}

TEST(PublicEntry, SolvesLongBeams) {
  expect_sag_of_beam<float>(500);
  expect_sag_of_beam<double>(3000);
  expect_sag_of_beam<double>(4000);
}

// Of equations, each with the factors of its unknowns.
template <class Value>
pattern rows_of(const std::vector<std::map<std::int64_t, Value>>& a) {
  pattern rows;
  for (const auto& row : a) {
    rows.emplace_back();
    for (const auto& entry : row) rows.back().push_back(entry.first);
  }
  return rows;
}
void expect_solution_of(const std::vector<std::map<std::int64_t, double>>& a) {
  user<double, std::int64_t> u(rows_of(a), 11);
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return a[i].at(j); });
  EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_LT(u.backward_error_of_x(), 100);
}

// A lattice of springs under its own weight, with nothing that holds it. Rounding errors may be all that its last pivots are,
// and still look like pivots.
TEST(PublicEntry, NothingHoldsAFallingBody) {
  const with_threads count(1);  // others order the body in another way
  constexpr std::int64_t width = 10, height = 6, nodes = width * width * height;
  std::vector<std::map<std::int64_t, double>> a(3 * nodes);
  const auto add_spring = [&](std::int64_t from, std::int64_t to, const std::int64_t(&way)[3]) {
    const auto squares = static_cast<double>(way[0] * way[0] + way[1] * way[1] + way[2] * way[2]);
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j) {
        const double stiffness = static_cast<double>(way[i] * way[j]) / squares / std::sqrt(squares);
        for (const std::int64_t node : {from, to}) a[3 * node + i][3 * node + j] += stiffness;
        a[3 * from + i][3 * to + j] = a[3 * to + i][3 * from + j] = -stiffness;
      }
  };
  for (std::int64_t node = 0; node < nodes; ++node) {
    const std::int64_t z = node % height, y = node / height % width, x = node / height / width;
    for (std::int64_t step = 14; step < 27; ++step) {  // to neighbours that come later
      const std::int64_t way[] = {step / 9 - 1, step / 3 % 3 - 1, step % 3 - 1};
      const bool is_inside =
          x + way[0] < width && y + way[1] >= 0 && y + way[1] < width && z + way[2] >= 0 && z + way[2] < height;
      const bool is_diagonal_of_cube = way[0] * way[1] * way[2] != 0;
      if (is_inside && !is_diagonal_of_cube) add_spring(node, node + way[2] + height * (way[1] + width * way[0]), way);
    }
  }
  for (const int kind : {-2, 11}) {
    user<double, std::int64_t> u(rows_of(a), kind);
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return a[i].at(j); });
    u.columns = 1;
    u.parameters[NUQ_PDS_PIVOTING] = 0;
    for (std::int64_t i = 0; i < 3 * nodes; ++i) u.b[i] = i % 3 == 2 ? -1 : 0;
    EXPECT_EQ(u.run(NUQ_PDS_ALL), NUQ_PDS_NOT_POSITIVE) << "kind " << kind;
  }
}

// y'' = -rate y' with y given at both ends, by collocation at two points of each step. Most rows get their pivot from a
// neighbour, so that no piece of the chain can be eliminated by itself.
TEST(PublicEntry, SolvesBoundaryValueProblems) {
  constexpr std::int64_t steps = 1000;
  constexpr double rate = 3 * steps, h = 1.0 / steps;
  const double weights[2][2] = {{0.25, 0.25 - std::sqrt(3) / 6}, {0.25 + std::sqrt(3) / 6, 0.25}};
  std::vector<std::map<std::int64_t, double>> a{{{0, 1}}};
  for (std::int64_t y = 0; y < 6 * steps; y += 6) {  // and behind it y', then the slopes of both at each point
    for (const int point : {0, 1}) {
      const std::int64_t slope = y + 2 + 2 * point;
      a.push_back({{slope, 1}, {y + 1, -1}, {y + 3, -h * weights[point][0]}, {y + 5, -h * weights[point][1]}});
      a.push_back({{y + 1, rate}, {y + 3, h * rate * weights[point][0]}, {y + 5, h * rate * weights[point][1]}});
      a.back()[slope + 1] += 1;
    }
    for (const int i : {0, 1}) a.push_back({{y + i, -1}, {y + 2 + i, -h / 2}, {y + 4 + i, -h / 2}, {y + 6 + i, 1}});
  }
  a.push_back({{6 * steps, 1}});
  expect_solution_of(a);
}

// Two strips that exchange heat, with a temperature of 1 at all ends. Each piece gives the temperatures and flows at its end by
// those at its beginning. What differs between the strips grows faster on the way than what they share: in a short path it
// hides the solution, and along a longer one takes most of its digits.
TEST(PublicEntry, SolvesForStatesKnownAtBothEnds) {
  constexpr double fast = 20;
  for (const auto& [pieces, slow] : {std::pair{4, 10.0}, {20, 2.0}}) {
    SCOPED_TRACE(testing::Message() << pieces << " pieces");
    const auto in_piece = [slow](int i, int j) {
      const bool is_flow = (i ^ j) >= 2, is_same_strip = (i ^ j) % 2 == 0;
      const double shared = is_flow ? std::sinh(slow) : std::cosh(slow), other = is_flow ? std::sinh(fast) : std::cosh(fast);
      return (is_same_strip ? shared + other : shared - other) / 2;
    };
    const std::int64_t end = 4 * pieces;
    std::vector<std::map<std::int64_t, double>> a{{{0, 1}}, {{1, 1}}};
    for (std::int64_t piece = 0; piece < end; piece += 4)
      for (int i = 0; i < 4; ++i) {
        a.push_back({{piece + 4 + i, 1}});
        for (int j = 0; j < 4; ++j) a.back()[piece + j] = -in_piece(i, j);
      }
    a.insert(a.end(), {{{end, 1}}, {{end + 1, 1}}});
    const auto make = [&] {
      auto u = std::make_unique<user<double, std::int64_t>>(rows_of(a), 11);
      u->parameters[NUQ_PDS_PIVOTING] = 0;
      u->columns = 1;
      u->set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return a[i].at(j); });
      std::fill(u->b.begin(), u->b.end(), 0.0);
      for (const std::int64_t row : {std::int64_t{0}, std::int64_t{1}, end + 2, end + 3}) u->b[row] = 1;
      return u;
    };
    const auto solve_twice = [&](user<double, std::int64_t>& u) {
      for (int k = 0; k < 2; ++k) {
        std::fill(u.x.begin(), u.x.end(), 0.0);
        ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
        for (std::int64_t i = 0; i <= end + 1; i += i % 4 == 0 ? 1 : 3) {
          const double from_middle = static_cast<double>(i / 4) - pieces / 2.0;
          EXPECT_NEAR(u.x[i], std::cosh(slow * from_middle) / std::cosh(slow * pieces / 2), 1e-6) << i;
        }
      }
    };
    const auto owner = make(), guest = make();  // solve with one factor
    ASSERT_EQ(owner->run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    std::copy_n(owner->handle, 64, guest->handle);
    std::thread neighbour([&] { solve_twice(*guest); });
    solve_twice(*owner);
    neighbour.join();
    std::fill_n(guest->handle, 64, nullptr);
  }
}

// Where a part of y grows and another one fades from step to step, and the end is tied to the start, pieces of the ring are
// nearly singular, though no entry of theirs is small. Numbers may leave their range on the way.
TEST(PublicEntry, SolvesBoundaryValuesInARing) {
  for (const auto& [steps, growth, is_crossed] :
       {std::tuple{40, 1.5, false}, {60, 2, true}, {200, 0.5, false}, {400, 3, true}, {1000, 1, false}}) {
    SCOPED_TRACE(testing::Message() << steps << " steps, growth " << growth);
    const double up = std::exp(5 * growth / 6) / 2, down = std::exp(-7 * growth / 6) / 2;
    std::vector<std::map<std::int64_t, double>> a;
    for (std::int64_t y = 0; y < 2 * steps; y += 2) {
      const bool is_last = y + 2 == 2 * steps;
      for (const int i : {0, 1}) {
        a.push_back({{y + i, -up - down}, {y + 1 - i, down - up}});
        a.back()[is_last ? (is_crossed ? 1 - i : i) : y + 2 + i] = 1;
      }
    }
    expect_solution_of(a);
    // The length of all steps may be wanted as well. Then one more equation has to say where the ring begins. In a long ring
    // these two would fill Q and R.
    for (auto& row : a) row[2 * steps] = 1;
    a.emplace_back();
    for (std::int64_t i = 0; i < 2 * steps; ++i) a.back()[i] = 1;
    expect_solution_of(a);
  }
}

// A ring whose period is wanted too, where only one number isn't 0. Only near the solution do most equations add up next
// to nothing: single precision has to search again then.
TEST(PublicEntry, FindsTheOnlyNumberInARing) {
  constexpr std::int64_t period = 400, only = 133;
  const auto value = [](std::int64_t i, std::int64_t j) {
    if (i == period || j == period) return 1.0f;
    return j == i ? -1.25f : j == (i ^ 1) ? -0.75f : 1.0f;
  };
  pattern rows(period + 1);
  for (std::int64_t i = 0; i < period; ++i) {
    rows[i] = {i, i ^ 1, (i + 2) % period, period};
    std::sort(rows[i].begin(), rows[i].end());
    rows[period].push_back(i);
  }
  user<float, std::int64_t> u(rows, 11);
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return value(i, j); });
  u.columns = 1;
  u.b.assign(period + 1, 0);
  for (std::int64_t i = 0; i <= period; ++i)
    if (std::binary_search(rows[i].begin(), rows[i].end(), only)) u.b[i] = value(i, only);
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  for (std::int64_t i = 0; i <= period; ++i) EXPECT_NEAR(u.x[i], i == only ? 1 : 0, 1e-6) << i;
}

// A factor of millions of values, none of which costs much.
TEST(PublicEntry, SolvesBoundaryValuesInALongRing) {
  constexpr std::int64_t n = 600'000;
  const double up = std::exp(2.5) / 2, down = std::exp(-3.5) / 2;
  pattern rows(n);
  for (std::int64_t i = 0; i < n; ++i) {
    rows[i] = {i, i ^ 1, (i + 2) % n};
    std::sort(rows[i].begin(), rows[i].end());
  }
  user<double, std::int64_t> u(rows, 11);
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
    return j == i ? -up - down : j == (i ^ 1) ? down - up : 1;
  });
  EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_LT(u.backward_error_of_x(), 100);
}

// A rail on elastic ground, closed to a ring: deflection, slope, moment and shear force of each point, in metres and newtons.
// Units hide how near each equation ties them, and no order of elimination suits all parts of the solution.
TEST(PublicEntry, SolvesForARailInARing) {
  constexpr std::int64_t points = 1500;
  constexpr double length = 0.1, stiffness = 1e8, ground = 1e8;
  const double slopes[] = {1, -1 / stiffness, 1, ground};  // how each one changes along the rail with the next one
  std::vector<std::map<std::int64_t, double>> a;
  for (std::int64_t point = 0; point < points; ++point) {
    const std::int64_t here = 4 * point, there = 4 * ((point + 1) % points);
    for (int i = 0; i < 4; ++i) {
      const double half = length / 2 * slopes[i];
      a.push_back({{here + i, -1}, {there + i, 1}, {here + (i + 1) % 4, -half}, {there + (i + 1) % 4, -half}});
    }
  }
  expect_solution_of(a);
}

// A part of y grows and another one fades around a ring, and its factor loses digits. Beside a huge b of one more equation all
// that the others leave is little.
TEST(PublicEntry, AHugeEquationHidesNoWrongOnes) {
  constexpr std::int64_t n = 80;
  const double up = std::exp(0.5) / 2, down = std::exp(-0.7) / 2;
  pattern rows;
  for (std::int64_t i = 0; i < n; ++i) rows.push_back({i, i ^ 1, (i + 2) % n});
  for (auto& row : rows) std::sort(row.begin(), row.end());
  rows.push_back({n});
  user<float, std::int64_t> u(rows, 11);
  u.columns = 1;
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  const auto expected = [](std::int64_t i) { return static_cast<float>(1 + i % 3); };
  std::fill(u.b.begin(), u.b.end(), 0.0F);
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
    const double value = i == n ? 1e8 : j == i ? -up - down : j == (i ^ 1) ? down - up : 1;
    u.b[i] += static_cast<float>(value) * expected(j);
    return value;
  });
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  for (std::int64_t i = 0; i < n; ++i) ASSERT_NEAR(u.x[i], expected(i), 1e-3) << i;
}

// Sums of a long row lose digits in single precision. What they leave mustn't correct x.
TEST(PublicEntry, RefinementKeepsWhatIsRightBesideALongRow) {
  constexpr std::int64_t n = 30'000;
  user<float, std::int64_t> u(arrow_pattern(n), 2);
  u.columns = 1;
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t others) { return i == j ? double(others + 1) : -1.0; });
  std::fill_n(u.b.begin(), n, 1.0F);
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  for (std::int64_t i = 0; i < n; ++i) ASSERT_NEAR(u.x[i], 1, 2e-7) << i;
}

TEST(PublicEntry, SolvesForMoreRightHandSidesThanItTakesAtOnce) {
  user<double, std::int64_t> u(grid_pattern(9, 8), -2);
  const std::vector<double> two = u.b;
  u.columns = 600;
  u.b.resize(600 * 72);
  for (std::size_t i = two.size(); i < u.b.size(); ++i) u.b[i] = static_cast<double>(i / 72 + 1) * two[i % 72];
  u.x = u.b;
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
  for (std::size_t i = two.size(); i < u.x.size(); ++i)
    ASSERT_NEAR(u.x[i], static_cast<double>(i / 72 + 1) * u.x[i % 72], 1e-9) << i;
}

TEST(PublicEntry, SolvesOnEveryScale) {
  const auto expect_solution = [](auto matrix, auto right_side) {
    using T = decltype(matrix);
    for (const int kind : {2, -2, 11}) {
      user<T, std::int64_t> u(grid_pattern(9, 8), kind);
      u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 2;
      for (T& value : u.values()) value *= matrix;
      for (T& value : u.b) value *= right_side;
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
      for (T& value : u.x) value *= matrix / right_side;  // the same solution for all
      for (T& value : u.values()) value /= matrix;
      for (T& value : u.b) value /= right_side;
      EXPECT_LT(u.backward_error_of_x(), 10) << "kind " << kind << ", matrix " << matrix << ", right side " << right_side;
    }
  };
  for (const double right_side : {1e-200, 1.0, 1e160}) expect_solution(1.0, right_side);
  expect_solution(1e-200, 1e-200);
  expect_solution(1e200, 1e200);
  expect_solution(1e-30F, 1e-30F);
}

// An infinite x is no success. One that is right as far as its numbers go is, however few digits these have near to 0.
TEST(PublicEntry, KnowsTheEndsOfTheRange) {
  const auto expect = [](auto matrix, auto right_side, int status) {
    using T = decltype(matrix);
    for (const int kind : is_complex<T> ? std::vector{4, -4, 6, 13} : std::vector{2, -2, 11}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", matrix " << matrix << ", right side " << right_side);
      user<T, std::int64_t> u(grid_pattern(9, 8), kind);
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      const std::vector<T> usual = u.x;
      const std::size_t n = usual.size() / 2;
      for (T& value : u.values()) value *= matrix;
      for (std::size_t i = 0; i < 2 * n; ++i) u.b[i] *= i < n ? right_side : matrix;
      ASSERT_EQ(u.run(NUQ_PDS_ALL), status);
      const double scale = std::abs(right_side) / std::abs(matrix), last_digit = std::numeric_limits<real_of<T>>::denorm_min();
      for (std::size_t i = 0; status == 0 && i < 2 * n; ++i) {
        const cdouble expected = (i < n ? scale : 1) * cdouble(usual[i]);
        ASSERT_LE(std::abs(cdouble(u.x[i]) - expected), 10 * last_digit + 1e-5 * std::abs(expected)) << i;
      }
    }
  };
  expect(1e-200, 1e200, NUQ_PDS_NOT_POSITIVE);
  expect(cdouble(1e-200), cdouble(1e200), NUQ_PDS_NOT_POSITIVE);
  expect(1e-30F, 1e20F, NUQ_PDS_NOT_POSITIVE);
  expect(1e200, 1e-120, 0);
  expect(1e15F, 1e-25F, 0);
  expect(1.0F, 1e-42F, 0);
  expect(cfloat(1e15F), cfloat(1e-25F), 0);
  expect(1e-310, 1e-310, 0);
  expect(cdouble(1e-310), cdouble(1e-310), 0);
}

TEST(PublicEntry, ARightHandSideThatIsNoNumberChangesNoOther) {
  const auto expect = [](auto odd) {
    using T = decltype(odd);
    for (const int kind : is_complex<T> ? std::vector{4, -4, 6, 13} : std::vector{2, -2, 11}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", " << odd);
      user<T, std::int64_t> u(grid_pattern(9, 8), kind);
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      const std::vector<T> usual = u.x;
      const std::size_t n = usual.size() / 2;
      u.b[3] = odd;
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      EXPECT_TRUE(std::any_of(u.x.begin(), u.x.begin() + n, [](T x) { return !std::isfinite(std::abs(x)); }));
      EXPECT_TRUE(std::equal(u.x.begin() + n, u.x.end(), usual.begin() + n));
    }
  };
  expect(NAN);
  expect(double{INFINITY});
  expect(cfloat(NAN));
}

// The inverse of such a pivot is infinite. Columns of a diagonal matrix share a panel.
TEST(PublicEntry, DividesByDenormalPivots) {
  for (const int kind : {2, -2, 11}) {
    for (const std::int64_t n : {1, 5}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", order " << n);
      pattern rows(n);
      for (std::int64_t i = 0; i < n; ++i) rows[i] = {i};
      user<double, std::int64_t> u(rows, kind);
      u.parameters[NUQ_PDS_SCALING] = 0;
      for (double& value : u.values()) value = 1e-310;
      std::fill(u.b.begin(), u.b.end(), 2e-310);
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      for (const double x : u.x) EXPECT_NEAR(x, 2, 1e-12);
    }
  }
}

// An equation with a penalty for its unknown, beside two ordinary ones whose right sides are far smaller. A residual that it
// would leave is no excuse for theirs.
TEST(PublicEntry, PenaltiesExcuseNoOtherEquation) {
  const auto expect = [](auto penalty, std::initializer_list<double> right_sides) {
    using T = decltype(penalty);
    for (const int scales : {0, 1}) {
      for (const double size : right_sides) {
        SCOPED_TRACE(testing::Message() << "penalty " << penalty << ", right sides near " << size << ", scaled " << scales);
        user<T, std::int64_t> u({{0}, {1, 2}, {1, 2}}, is_complex<T> ? 13 : 11);
        u.parameters[NUQ_PDS_SCALING] = scales;
        const T t = static_cast<T>(size);
        u.values() = {penalty, T(2), T(1), T(1), T(3)};
        u.b = {0, T(3) * t, T(4) * t, 0, t, T(-2) * t};
        ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
        const double expected[] = {0, 1, 1, 0, 1, -1};
        for (int i = 0; i < 6; ++i) EXPECT_LT(std::abs(cdouble(u.x[i]) / size - expected[i]), 1e-4) << i;
        u.values() = {penalty, T(1), T(1), T(1), T(1)};
        u.b = {0, t, T(2) * t, 0, t, t};
        EXPECT_EQ(u.run(NUQ_PDS_ALL), NUQ_PDS_NOT_POSITIVE);
      }
    }
  };
  expect(1e30F, {1, 1e-8, 1e-15, 1e-30});
  expect(cfloat(1e30F), {1e-15});
  expect(1e30, {1, 1e-200});
  expect(1e200, {1e150, 1, 1e-100, 1e-200});
  expect(cdouble(1e200), {1e-100});
}

// Here they share unknowns. What is left of an ordinary equation counts against its own numbers.
TEST(PublicEntry, PenaltiesLeaveOtherEquationsTheirDigits) {
  const struct {
    const char* name;
    int kind;
    double a[3][3], x[3];
  } cases[] = {{"rows that could change places", 11, {{-2, 0, 3}, {0, 3, -1}, {3, 1, 1e12}}, {1, 2, 1}},
               {"a pivot of order 2", -2, {{1e12, 0, -1}, {0, 0, 2}, {-1, 2, 0}}, {1, 2, 3}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    user<double, std::int64_t> u({{0, 1, 2}, {0, 1, 2}, {0, 1, 2}}, c.kind);
    u.columns = 1;
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return c.a[i][j]; });
    for (int i = 0; i < 3; ++i) u.b[i] = std::inner_product(c.a[i], c.a[i] + 3, c.x, 0.0);
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    for (int i = 0; i < 3; ++i) {
      double rest = -u.b[i], terms = std::abs(u.b[i]);
      for (int j = 0; j < 3; ++j) rest += c.a[i][j] * u.x[j], terms += std::abs(c.a[i][j] * u.x[j]);
      EXPECT_LT(std::abs(rest), 1e-14 * terms) << "row " << i;
    }
  }
}

// 5 V behind a good conductor, and two nodes that hang between this and earth by leaks: so weakly that a pivot is next to
// nothing. What is left of the first row may be more than all that theirs add up. Without leaks the two are cut off: what flows
// into one has to flow out of the other.
TEST(PublicEntry, AHugeRowExcusesNoOtherBesideSmallPivots) {
  constexpr double joint = 1e-3;
  for (const int kind : {-2, 11}) {
    for (const double leak : {1e-14, 3e-15, 1e-15, 0.0}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", leaks of " << leak);
      user<double, std::int64_t> u({{0, 1}, {0, 1, 2}, {1, 2}}, kind);
      const double a[3][3] = {{1000 + leak, -leak, 0}, {-leak, joint + leak, -joint}, {0, -joint, joint + leak}};
      u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return a[i][j]; });
      u.columns = 1;
      u.b = {5000 + 2 * leak, joint - 2 * leak, 2 * leak - joint};  // x = 5, 3, 2
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS] > 0, leak == 0);
      EXPECT_NEAR(u.x[0], 5, 1e-12);
      EXPECT_NEAR(u.x[1] - u.x[2], 1, 1e-3);
      if (leak == 0) {
        u.b[2] = joint;
        for (const int digits : {0, 8, 13}) {
          u.parameters[NUQ_PDS_PIVOT_DIGITS] = digits;
          EXPECT_EQ(u.run(NUQ_PDS_ALL), NUQ_PDS_NOT_POSITIVE) << digits << " digits";
        }
      } else {
        EXPECT_NEAR(u.x[1] + u.x[2], 5, 1e-3);
      }
    }
  }
}

// A last pivot costs x no more digits than the matrix itself does.
TEST(PublicEntry, KeepsSmallPivotsThatDivideNothing) {
  constexpr double small = 0x1p-30;
  for (const int kind : {-2, 11}) {
    user<double, std::int64_t> u({{0, 1}, {0, 1}}, kind);
    u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i + j == 2 ? 1 + small : 1; });
    u.columns = 1;
    u.b = {3, 3 + 2 * small};
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
    EXPECT_EQ(u.parameters[NUQ_PDS_REFINEMENT_DONE], 0);
    EXPECT_NEAR(u.x[0], 1, 1e-6);
    EXPECT_NEAR(u.x[1], 2, 1e-6);
  }
}

// Parts of a circuit that only leaks tie to each other, the last one to the ground. Each has a pivot of the leaks' size, and it
// divides as much.
TEST(PublicEntry, KeepsPivotsThatLeaksLeave) {
  constexpr std::int64_t parts = 20, n = 4 * parts;
  constexpr double leak = 1e-9;
  const auto part = [](std::int64_t i) { return i / 4; };
  const auto tie = [&](std::int64_t i, std::int64_t j) {
    if (part(i) == part(j)) return (j - i + 4) % 2 == 1 ? 1.0 : 0.0;
    return std::abs(i - j) == 1 ? leak : 0.0;
  };
  pattern rows(n);
  for (std::int64_t i = 0; i < n; ++i)
    for (std::int64_t j = 0; j < n; ++j)
      if (i == j || tie(i, j) != 0) rows[i].push_back(j);
  for (const int kind : {-2, 11}) {
    user<double, std::int64_t> u(rows, kind);
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      if (i != j) return -tie(i, j);
      double sum = i == n - 1 ? leak : 0;
      for (std::int64_t other = 0; other < n; ++other) sum += other != i ? tie(i, other) : 0;
      return sum;
    });
    u.columns = 1;
    u.b.assign(n, 0);
    u.b[0] = leak;
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0) << "kind " << kind;
    EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0) << "kind " << kind;
    for (std::int64_t i = 0; i < n; ++i) EXPECT_NEAR(u.x[i], parts - part(i), 1e-2) << "kind " << kind;
  }
}

// A network that hangs by a weak tie, in units of all sizes. What flows into one node may be a small number beside those with
// which the others answer: rounding leaves more of these than b is.
TEST(PublicEntry, ALoadMayStandInAnotherUnitThanWhatAnswersIt) {
  const pattern rows = {{0, 1, 3, 4}, {0, 1, 2}, {1, 2, 3}, {0, 2, 3, 4, 5}, {0, 3, 4, 5}, {3, 4, 5}};
  const double upper[6][6] = {{1757019581251584, -3670016, 0, -3377699720527872, -844424930131968, 0},
                              {0, 4.875, -16, 0, 0, 0},
                              {0, 0, 320.00000005960464, -536870912, 0, 0},
                              {0, 0, 0, 9077567998918656, -5629499534213120, -917504},
                              {0, 0, 0, 0, 1.0358279142952141e+17, -10485760},
                              {0, 0, 0, 0, 0, 0.004150390625}};
  const auto value = [&](std::int64_t i, std::int64_t j) { return upper[std::min(i, j)][std::max(i, j)]; };
  user<double, std::int64_t> u(rows, -2);
  u.columns = 1;
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return value(i, j); });
  for (int load = 0; load < 6; ++load) {
    SCOPED_TRACE(load);
    u.b.assign(6, 0);
    u.b[load] = 1;
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    for (int i = 0; i < 6; ++i) {
      double rest = -u.b[i], terms = std::abs(u.b[i]);
      for (int j = 0; j < 6; ++j) rest += value(i, j) * u.x[j], terms += std::abs(value(i, j) * u.x[j]);
      EXPECT_LT(std::abs(rest), 1e-13 * terms) << "row " << i;
    }
  }
}

// A point on a spring, which a force keeps on a line across it. In the cosine of that right angle rounding leaves a trace, and
// units in which it would count make the force look like nothing.
TEST(PublicEntry, ATieOfRoundingErrorsMakesNoUnit) {
  for (const double cosine : {6.123233995736766e-17, 1e-16, 8e-7}) {
    SCOPED_TRACE(cosine);
    user<double, std::int64_t> u({{0, 2}, {1, 2}, {0, 1, 2}}, -2);
    const double a[3][3] = {{100, 0, cosine}, {0, 0, 1}, {cosine, 1, 0}};
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return a[i][j]; });
    u.columns = 1;
    u.b = {100 + cosine, 1, 1 + cosine};
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(u.x[i], 1, 1e-12);
  }
}

// Stages of two nodes that only leaks join. What a source at the last one leaves of voltage is next to nothing some stages
// away, and rounding errors there are no reason to refuse the others.
TEST(PublicEntry, FarAwayNothingIsLeftToBeWrong) {
  constexpr std::int64_t stages = 5, n = 2 * stages;
  constexpr double joint = 1000, earth = 1e-7;
  for (const int kind : {-2, 11}) {
    for (const double leak : {1e-8, 1e-10, 1e-12}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", leaks of " << leak);
      user<double, std::int64_t> u(grid_pattern(n, 1), kind);
      u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
        if (i != j) return std::max(i, j) % 2 == 1 ? -joint : -leak;
        return joint + earth + (i == 0 || i == n - 1 ? 0 : leak);
      });
      u.columns = 1;
      u.b.assign(n, 0);
      u.b[n - 1] = 1;
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      EXPECT_NEAR(u.x[n - 1] * (2 * earth + leak), 1, leak / earth + 1e-5);
    }
  }
}

// A long implicit step of shallow water: speeds and heights push each other in turn, and next to nothing stands on the
// diagonal. Pivots are large enough there, but the factor grows, and corrections hardly help.
template <class T>
class lake : public user<T, std::int64_t> {
 public:
  lake(std::int64_t width, std::int64_t height, double step) : lake(values_of(width, height, step)) {}

  double error_of_x() const {
    double worst = 0;
    for (std::size_t i = 0; i < this->x.size(); ++i) worst = larger(worst, std::abs(this->x[i] - x_at(i)));
    return worst;
  }

 private:
  using value_map = std::map<std::pair<std::int64_t, std::int64_t>, double>;

  explicit lake(const value_map& a) : user<T, std::int64_t>(rows_of(a), 11) {
    this->columns = 1;
    this->parameters[NUQ_PDS_PIVOTING] = 0;
    this->parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 2;
    this->set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return a.at({i, j}); });
    std::vector<double> sums(a.rbegin()->first.first + 1);
    for (const auto& [place, value] : a) sums[place.first] += static_cast<T>(value) * x_at(place.second);
    this->b.assign(sums.begin(), sums.end());
    this->x.resize(sums.size());
  }

  static double x_at(std::int64_t i) { return static_cast<double>(1 + i % 3); }
  static value_map values_of(std::int64_t width, std::int64_t height, double step) {
    constexpr double turn = 1.4e-4, weight = 9.81;
    const std::int64_t n = 3 * width * height;
    value_map a;
    const auto push = [&](std::int64_t speed, std::int64_t level, double sign) {
      a[{speed, level}] += sign * weight;
      a[{level, speed}] -= sign;
    };
    for (std::int64_t u = 0; u < n; u += 3) {  // and v = u + 1, the level u + 2
      for (std::int64_t i = u; i < u + 3; ++i) a[{i, i}] += 1 / step;
      a[{u, u + 1}] -= turn, a[{u + 1, u}] += turn;
      if (u / 3 % width + 1 < width) push(u, u + 5, 1), push(u, u + 2, -1);
      if (u + 3 * width < n) push(u + 1, u + 2 + 3 * width, 1), push(u + 1, u + 2, -1);
    }
    return a;
  }
  static pattern rows_of(const value_map& a) {
    pattern rows(a.rbegin()->first.first + 1);
    for (const auto& [place, value] : a) rows[place.first].push_back(place.second);
    return rows;
  }
};

TEST(PublicEntry, FindsWhatAGrownFactorHasLost) {
  lake<double> u(4, 5, 1e8);
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_LT(u.error_of_x(), 1e-5);
}

// An analysis without values leaves pivots to the diagonal. The factor's growth shows it.
TEST(PublicEntry, AGrownFactorBringsAnotherAnalysis) {
  lake<float> u(3, 5, 600);
  const std::vector<float> values = std::exchange(u.values(), {});
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
  u.values() = values;
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
  EXPECT_LT(u.error_of_x(), 1e-4);
}

// The last step of an optimisation, with the analysis of its first one: one unknown has become free, the others hardly move.
TEST(PublicEntry, NewValuesKeepTheSignsOfAllPivots) {
  constexpr std::int64_t unknowns = 40, constraints = 8;
  pattern rows = diagonal_pattern(unknowns + constraints);
  for (std::int64_t i = 0; i < unknowns; ++i)
    for (std::int64_t k = 0; k < constraints; ++k) rows[i].push_back(unknowns + k);
  user<double, std::int64_t> u(rows, -2);
  for (const bool is_last : {false, true}) {
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      if (i != j) return std::sin(static_cast<double>((i + 1) * (j - unknowns + 1)));
      return i >= unknowns ? 0 : !is_last ? 1 : i == 0 ? 1e-10 : 1e10;
    });
    ASSERT_EQ(u.run(is_last ? NUQ_PDS_FACTOR_AND_SOLVE : NUQ_PDS_ANALYSE), 0);
  }
  EXPECT_EQ(u.parameters[NUQ_PDS_NEGATIVE_EIGENVALUES], constraints);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

// Corrections can't find it with the factor of other values. Even for a body it pays to make another one.
TEST(PublicEntry, SolvesWhatItsFactorDoesNot) {
  for (const pattern& grid : {grid_pattern(12, 11), grid_pattern(18, 18, 18)}) {
    for (const bool in_place : {false, true}) {
      SCOPED_TRACE(testing::Message() << grid.size() << " unknowns, in place " << in_place);
      user<double, std::int64_t> u(grid, 11);
      u.in_place = in_place;
      u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? 10 : 1; });
      ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
      u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? 4 + i % 5 : j > i ? -3 : 0.25; });
      const std::vector<double> b = u.b;
      ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
      if (in_place) u.x = std::exchange(u.b, b);
      EXPECT_LT(u.backward_error_of_x(), 100);
    }
  }
}

// A later step of a transport program with the factor of its first one, which finds a good solution. Q and R would bring some
// more digits, and take a few hundred times as long as the factor.
TEST(PublicEntry, DoesWithoutLongWaysToTheLastDigits) {
  constexpr std::int64_t places = 110, flows = places * places;
  pattern rows = diagonal_pattern(flows + 2 * places);  // and what leaves and reaches each place
  for (std::int64_t i = 0; i < flows; ++i)
    for (const std::int64_t sum : {i / places, places + i % places}) join(rows, i, flows + sum);
  user<double, std::int64_t> u(sorted(rows), 11);
  const auto time = [&](int phase, double spread) {
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      return i != j ? 1 : i < flows ? std::exp(spread * std::sin(i * i)) : 0;
    });
    const std::clock_t begin = std::clock();
    EXPECT_EQ(u.run(phase), 0);
    return std::clock() - begin;
  };
  std::fill(u.b.begin(), u.b.end(), 1);
  const std::clock_t of_factor = time(NUQ_PDS_ANALYSE_AND_FACTOR, 0);
  EXPECT_LT(time(NUQ_PDS_SOLVE, 1), 200 * of_factor);
  EXPECT_LT(u.backward_error_of_x(), 1e5);
}

// The second factor has to do with the analysis of the first one's values.
TEST(PublicEntry, SolvesARingBesideAnotherFactor) {
  constexpr std::int64_t n = 80;
  pattern ring(n);
  for (std::int64_t i = 0; i < n; ++i) ring[i] = {std::min(i, (i + 1) % n), std::max(i, (i + 1) % n)};
  user<double, std::int64_t> u(ring, 11);
  u.factors = 2;
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? 4 : 1; });
  ASSERT_EQ(u.run(NUQ_PDS_ALL, 1), 0);
  const std::vector<double> first = u.values();
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? 1e-6 : 1; });
  EXPECT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE, 2), 0);
  EXPECT_LT(u.backward_error_of_x(), 100);
  u.values() = first;
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE, 1), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

// Something is spread and carried round by a vortex. Entries along the current are larger than the diagonal, and where rows
// follow it, errors grow.
TEST(PublicEntry, SolvesTransportByACurrent) {
  constexpr std::int64_t side = 80;
  const auto stream = [](double x, double y) { return 160 * std::sin(M_PI * x / side) * std::sin(M_PI * y / side); };
  user<double, std::int64_t> u(grid_pattern(side, side), 11);
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
    const double x = static_cast<double>(i % side) + 0.5, y = static_cast<double>(i / side) + 0.5;
    const double along_x = stream(x, y + 0.5) - stream(x, y - 0.5), along_y = stream(x - 0.5, y) - stream(x + 0.5, y);
    if (i == j) return 4.0;
    return std::abs(i - j) == 1 ? -1 + static_cast<double>(j - i) * along_x : -1 + (j > i ? along_y : -along_y);
  });
  EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_LT(u.backward_error_of_x(), 1000);
}

// An insulated plate, whose sources were measured: they don't quite balance.
TEST(PublicEntry, SolvesSingularSystemsButForRoundedLoads) {
  for (const int kind : {-2, 11}) {
    for (const std::int64_t side : {11, 17, 40}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", side " << side);
      user<double, std::int64_t> u(grid_pattern(side, side, 1), kind);
      const auto joints = [&](std::int64_t i) {
        const std::int64_t x = i % side, y = i / side;
        return (x > 0) + (x + 1 < side) + (y > 0) + (y + 1 < side);
      };
      u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? joints(i) : -1; });
      u.columns = 1;
      const auto heat = [&](std::int64_t i) { return 20 + std::exp(-3.0 * (i % side) / side) * (i / side); };
      for (std::int64_t i = 0; i < side * side; ++i) {
        double source = joints(i) * heat(i);
        for (const std::int64_t j : {i - side, i - 1, i + 1, i + side}) {
          const bool is_near = j >= 0 && j < side * side && (j % side == i % side || j / side == i / side);
          if (is_near) source -= heat(j);
        }
        u.b[i] = std::round(source * 1e6) / 1e6;
      }
      ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
      for (std::int64_t i = 0; i < side * side; ++i) EXPECT_NEAR(u.x[i] - u.x[0], heat(i) - heat(0), 1e-3) << i;
      EXPECT_LT(std::abs(u.x[0]), 1000);  // all may be off by the same, but that costs digits
    }
  }
}

// Electrons in a crystal, near the middle of their band: their hops in all directions are alike, and larger than the diagonal.
TEST(PublicEntry, SolvesACrystal) {
  for (const bool rows_have_units : {false, true}) {
    SCOPED_TRACE(rows_have_units);
    user<double, std::int64_t> u(grid_pattern(14, 14, 14), 11);
    u.parameters[NUQ_PDS_PIVOTING] = 0;
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      return (i == j ? 0.3 : -1) * (rows_have_units ? std::pow(10, i * 7 % 11 - 5) : 1);
    });
    EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
    EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
    EXPECT_LT(u.backward_error_of_x(), 10);
  }
}

// Water in even ground: what flows from one cell to the next follows from their pressures. All ties are alike, and not all ways
// to pair them leave pivots.
TEST(PublicEntry, SolvesForFluxesAndPressures) {
  constexpr std::int64_t side = 40, cells = side * side;
  pattern rows = diagonal_pattern(cells);
  std::vector<std::int64_t> source;  // of each flux
  for (const std::int64_t step : {std::int64_t{1}, side})
    for (std::int64_t i = 0; i < cells; ++i)
      if (i / step % side + 1 < side) {
        const std::int64_t flux = std::ssize(rows);
        rows.push_back({flux});
        join(rows, flux, i), join(rows, flux, i + step);
        source.push_back(i);
      }
  user<double, std::int64_t> u(sorted(rows), 11);
  u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
    if (i == j) return i < cells ? -1e-8 : 1.0;
    return source[std::max(i, j) - cells] == std::min(i, j) ? 1.0 : -1.0;
  });
  EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

// Steps towards a steady flow in a closed box, with the factor of an earlier one. Nobody fixes the pressure, and all that the
// speeds leave in a cell are rounding errors, which don't add up to 0.
TEST(PublicEntry, SolvesForAFlowWhosePressureIsFree) {
  constexpr std::int64_t side = 4, cells = side * side, n = cells + 2 * side * (side - 1), steps[] = {1, side};
  const auto stream = [](double x, double y) { return std::sin(M_PI * x / side) * std::sin(M_PI * y / side); };
  const auto has_next = [&](std::int64_t cell, std::int64_t step) { return cell / step % side + 1 < side; };
  std::vector<std::map<std::int64_t, std::pair<double, double>>> a(n);  // without a current, and what that adds
  std::int64_t next = cells;
  for (const std::int64_t to_next : steps) {
    std::map<std::int64_t, std::int64_t> speeds;  // from these cells to the next ones
    for (std::int64_t cell = 0; cell < cells; ++cell)
      if (has_next(cell, to_next)) speeds[cell] = next++;
    for (const auto& [cell, speed] : speeds) {
      a[speed][speed].first = 4;
      a[speed][cell].first = a[cell + to_next][speed].first = -1;
      a[speed][cell + to_next].first = a[cell][speed].first = 1;
      const double x = static_cast<double>(cell % side) + (to_next == 1 ? 1 : 0.5);
      const double y = static_cast<double>(cell / side) + (to_next == 1 ? 0.5 : 1);
      for (const std::int64_t step : steps) {
        const double current = step == 1 ? stream(x, y + 0.5) - stream(x, y - 0.5) : stream(x - 0.5, y) - stream(x + 0.5, y);
        if (has_next(cell, step) && speeds.contains(cell + step)) a[speed][speeds[cell + step]] = {-1, current / 2};
        if (cell / step % side > 0) a[speed][speeds[cell - step]] = {-1, -current / 2};
      }
    }
  }
  user<double, std::int64_t> u(rows_of(a), 11);
  const auto set_current = [&](double strength) {
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t) {
      const auto [still, moved] = a[i].at(j);
      return still + strength * moved;
    });
  };
  u.columns = 1;
  for (std::int64_t i = 0; i < n; ++i) u.b[i] = std::sin(i * i) * (i < cells ? 1e-8 : 1);
  for (const double earlier : {1, 10, 100}) {
    set_current(earlier);
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    for (double strength = 1; strength < 1000; strength *= 1.2) {
      set_current(strength);
      EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0) << strength << " after " << earlier;
      for (std::int64_t i = 0; i < n; ++i) {
        double rest = -u.b[i];
        for (const auto& [j, value] : a[i]) rest += (value.first + strength * value.second) * u.x[j];
        EXPECT_NEAR(rest, 0, 0.05) << strength << " after " << earlier << ", row " << i;
      }
    }
  }
}

// Two unknowns stand alike in all equations along a current. Scale factors of pairs run away there, and the one row that has no
// solution must not count as nothing.
TEST(PublicEntry, RefusesTwoUnknownsThatAreAlike) {
  constexpr std::int64_t n = 999, one = n / 3, other = n / 2;
  pattern rows(n);
  for (std::int64_t i = 0; i < n; ++i)
    for (std::int64_t j = std::max<std::int64_t>(i - 1, 0); j <= std::min(i + 1, n - 1); ++j)
      if (j != other) rows[i].push_back(j);
  for (const std::int64_t i : {one - 1, one, one + 1}) rows[i].push_back(other);
  user<double, std::int64_t> u(rows, 11);
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) {
    const std::int64_t like = j == other ? one : j;
    return i == like ? 2 : i > like ? -1.5 : -0.5;
  });
  for (std::size_t i = 0; i < u.b.size(); ++i) u.b[i] = static_cast<double>(i * 7919 % 13) - 6.5;
  EXPECT_EQ(u.run(NUQ_PDS_ALL), NUQ_PDS_NOT_POSITIVE);
}

// Two nodes that hang between a driven one and earth by leaks, with the analysis of other values. It may scale a leak in one
// direction as if it were a good conductor: then the driven node's rounding errors would count as what leaks.
TEST(PublicEntry, NewValuesKeepWeakTiesWeak) {
  constexpr double leak = 1e-12, joint = 0.01;
  user<double, std::int64_t> u({{0, 1}, {0, 1, 2}, {1, 2}}, 11);
  u.columns = 1;
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.values() = {0.046, -0.0218, -0.00936, 0.00191, -9.13e-13, -2.43e-12, 0.135};
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  u.values() = {joint + leak, -joint, -joint, joint + 2 * leak, -leak, -leak, 1 + leak};
  u.b = {joint + leak - joint, joint + 2 * leak - joint - leak, 1 + leak - leak};
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(u.x[i], 1, 1e-5);
}

// Each value on the diagonal is the largest one of its row, but not of its column: only another analysis finds the units.
TEST(PublicEntry, HalfOfTheEquationsMayStandInAnotherUnit) {
  constexpr std::int64_t n = 20 * 20;
  user<double, std::int64_t> u(grid_pattern(20, 20), 11);
  u.parameters[NUQ_PDS_SCALING] = 0;
  u.set_values([](std::int64_t i, std::int64_t j, std::int64_t others) {
    return (i == j ? static_cast<double>(others) + 1 : i < j ? -0.5 : -1.25) * (i < n / 2 ? 1 : 1e30);
  });
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

TEST(PublicEntry, AnInfiniteValueTellsNothingAboutLaterOnes) {
  user<float, std::int64_t> u({{0, 2}, {0, 1, 2}, {0, 1, 2}}, 11);
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  u.values() = {0, -3, INFINITY, 0, 2600, -6e5F, -0.015F, 0};
  EXPECT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), NUQ_PDS_NOT_POSITIVE);
  u.values()[2] = -1e-5F;
  EXPECT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

TEST(PublicEntry, FindsSolutionsOfSingularSystemsOfSmallNumbers) {
  user<float, std::int64_t> u({{0, 2, 3, 4}, {1}, {1, 2, 3}, {1, 3, 4}, {3, 4}}, 11);
  u.parameters[NUQ_PDS_SCALING] = 0;
  u.columns = 1;
  u.values() = {-7.68107211e-36F, -3.50433599e-30F, 4.42557546e-29F, -5.52413884e-29F, 0,
                -9.18488268e-29F, -3.39097354e-28F, 2.27659966e-29F, 3.57383354e-29F,  4.92612291e-28F,
                2.55136426e-29F,  -3.21838211e-29F, -4.2972206e-28F};
  u.b = {-3.51994542e-29F, 0, 7.98045605e-29F, -3.83782889e-29F, -2.39969595e-28F};
  EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
}

TEST(PublicEntry, ADiagonalThatIsNoNumberIsAnError) {
  for (const int kind : {2, -2, 11}) {
    for (const int pivoting : {0, 1}) {
      user<double, std::int64_t> u(diagonal_pattern(2), kind);
      u.parameters[NUQ_PDS_PIVOTING] = pivoting;
      u.values()[0] = NAN;
      EXPECT_EQ(u.run(NUQ_PDS_ALL), NUQ_PDS_NOT_POSITIVE) << "kind " << kind;
    }
  }
}

// That counts from the largest value of the pivot's row, whatever unit this has: one unknown's makes no other pivot small.
TEST(PublicEntry, ReplacesPivotsBelowTheCallersLimit) {
  constexpr double left = 0x1p-36;  // of the second row
  const struct {
    double unit;
    int digits, replaced;
  } cases[] = {{1, 0, 0}, {1, 13, 0}, {1, 9, 1}, {1e-12, 0, 0}, {1e-12, 13, 0}, {1e12, 9, 1}};
  for (const int way : {NUQ_PDS_ARE_SET, NUQ_PDS_OUT_OF_CORE, NUQ_PDS_INVERTED_BLOCKS}) {
    user<double, std::int64_t> u({{0, 1}, {0, 1}, {2}}, -2);
    u.parameters[way] = 1;
    u.parameters[NUQ_PDS_SCALING] = 0;
    for (const auto& [unit, digits, replaced] : cases) {
      u.values() = {1, 1, 1 + left, unit};
      u.parameters[NUQ_PDS_PIVOT_DIGITS] = digits;
      ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
      EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], replaced)
          << "beside " << unit << ", " << digits << " digits, parameter " << way;
    }
  }
}

// A solution in double precision has nothing to gain here, one in single precision always has.
TEST(PublicEntry, RefinesAsOftenAsAllowedWhereThatHelps) {
  const auto expect = [](auto one, int allowed, int done) {
    user<decltype(one), std::int64_t> u(grid_pattern(17, 13), 2);
    u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = allowed;
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    EXPECT_EQ(u.parameters[NUQ_PDS_REFINEMENT_DONE], done) << "allowed " << allowed;
  };
  for (const int allowed : {-1, 0, 1}) expect(1.0F, allowed, std::max(allowed, 0));
  expect(1.0, 2, 0);
}

TEST(PublicEntry, SolvesByTheFactorsOwnPivots) {
  for (const int on_disk : {0, 1}) {
    user<double, std::int64_t> u(grid_pattern(17, 13), -2);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    u.parameters[NUQ_PDS_PIVOTING] = 0;  // the factor has pivots of order 2
    ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
    EXPECT_LT(u.backward_error_of_x(), 10) << "on disk " << on_disk;
  }
}

// The old factor is left to those who give no values, and to the steps of a solve.
TEST(PublicEntry, ASolveCorrectsTowardsTheValuesThatItGets) {
  for (const int on_disk : {0, 1}) {
    SCOPED_TRACE(testing::Message() << "on disk " << on_disk);
    user<double, std::int64_t> u(grid_pattern(17, 13), 11);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
    u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 10;
    ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
    const std::vector<double> old = u.x, b = u.b;
    for (double& value : u.values()) value *= 1.01;
    ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
    for (std::size_t i = 0; i < old.size(); ++i) ASSERT_NEAR(1.01 * u.x[i], old[i], 1e-9);
    for (const int phase : {NUQ_PDS_SOLVE_FORWARD, NUQ_PDS_SOLVE_DIAGONAL, NUQ_PDS_SOLVE_BACKWARD}) {
      ASSERT_EQ(u.run(phase), 0);
      u.b = u.x;
    }
    for (std::size_t i = 0; i < old.size(); ++i) ASSERT_NEAR(u.x[i], old[i], 1e-9);
    u.b = b;
    std::vector<double>().swap(u.values());
    ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
    for (std::size_t i = 0; i < old.size(); ++i) ASSERT_NEAR(u.x[i], old[i], 1e-9);
  }
}

void change_first_value(user<double, std::int64_t>& u) {
  u.values()[0] *= 3;
  u.changes = {1, 0, 0};
  u.parameters[NUQ_PDS_CHANGED_ROWS] = 1;
}

TEST(PublicEntry, FewNewValuesWithOtherPivots) {
  user<double, std::int64_t> u(grid_pattern(17, 13), -2);
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  change_first_value(u);
  u.parameters[NUQ_PDS_PIVOTING] = 0;
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

TEST(PublicEntry, APlainFactorOnDiskFollowsOneWithInvertedBlocks) {
  user<double, std::int64_t> u(grid_pattern(17, 13), 2);
  u.parameters[NUQ_PDS_OUT_OF_CORE] = u.parameters[NUQ_PDS_INVERTED_BLOCKS] = 1;
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  u.parameters[NUQ_PDS_INVERTED_BLOCKS] = 0;
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
}

TEST(PublicEntry, TakesNewValuesOfFewRows) {
  user<double, std::int64_t> u(grid_pattern(17, 13), 2);
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  change_first_value(u);
  u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 0;
  ASSERT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
  EXPECT_EQ(u.parameters[NUQ_PDS_POSITIVE_EIGENVALUES], 17 * 13) << "of all panels";
}

// In the units of the last factor its pivot would look like a rounding error. No other analysis can help while a second factor
// needs this one.
TEST(PublicEntry, ANewRowMayStandInAnotherUnit) {
  user<double, std::int64_t> u(grid_pattern(17, 13), 11);
  const auto run_in_unit = [&](double unit, int phase, int factor) {
    u.set_values([&](std::int64_t i, std::int64_t j, std::int64_t others) {
      return (i == 0 ? unit : 1) * (i == j ? static_cast<double>(others) + 1 : -1);
    });
    u.b[0] = u.b[17 * 13] = unit;
    ASSERT_EQ(u.run(phase, factor), 0);
  };
  u.factors = 2;
  u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 0;
  run_in_unit(1, NUQ_PDS_ALL, 1);
  run_in_unit(1, NUQ_PDS_FACTOR, 2);
  const std::vector<double> expected = u.x;
  u.changes = {1, 0, 0};
  u.parameters[NUQ_PDS_CHANGED_ROWS] = 1;
  run_in_unit(1e-16, NUQ_PDS_FACTOR_AND_SOLVE, 2);
  EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
  for (std::size_t i = 0; i < expected.size(); ++i) ASSERT_NEAR(u.x[i], expected[i], 1e-12);
}

TEST(PublicEntry, NoOldFactorIsLeftWhereMemoryForNewValuesIsMissing) {
  const with_threads one(1);
  user<double, std::int64_t> u(grid_pattern(17, 13), 2);
  u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 0;
  const std::vector<double> b = u.b;
  with_each_allocation_failing([&] {
    const std::int64_t failing = std::exchange(controls().fail_allocation, 0);
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    for (double& value : u.values()) value *= 2;
    controls().fail_allocation = failing;
    u.in_place = true;
    u.run(NUQ_PDS_FACTOR_AND_SOLVE);
    u.in_place = false;
    u.b = b;
    if (controls().fail_allocation <= 0 && u.run(NUQ_PDS_SOLVE) == 0)
      EXPECT_LT(u.backward_error_of_x(), 10) << "allocation " << failing;
  });
}

TEST(PublicEntry, AFactorThatStaysTellsItsReplacedPivots) {
  for (const int on_disk : {0, 1}) {
    user<double, std::int64_t> u({{0, 1}, {0, 1}}, -2);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
    u.values() = {1, 1, 1};
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    u.changes = {0};
    u.parameters[NUQ_PDS_CHANGED_ROWS] = 1;
    ASSERT_EQ(u.run(NUQ_PDS_FACTOR), 0);
    EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 1) << "on disk " << on_disk;
  }
}

TEST(PublicEntry, RefusesWhatMakesNoSenseAndGoesOn) {
  user<double, std::int64_t> u(grid_pattern(9, 8), 2);
  for (int phase : std::initializer_list<int>{NUQ_PDS_FACTOR, NUQ_PDS_SOLVE, NUQ_PDS_SOLVE_DIAGONAL, 0, 21, 34})
    EXPECT_EQ(u.run(phase), NUQ_PDS_INVALID);
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_INVALID);
  const double good = u.values()[0];
  u.values()[0] = -1;
  EXPECT_EQ(u.run(NUQ_PDS_FACTOR), NUQ_PDS_NOT_POSITIVE);
  EXPECT_LE(u.parameters[NUQ_PDS_POSITIVE_EIGENVALUES] + u.parameters[NUQ_PDS_NEGATIVE_EIGENVALUES], 9 * 8);
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_INVALID);
  u.values()[0] = NAN;
  u.parameters[NUQ_PDS_CHECK_VALUES] = 1;
  EXPECT_EQ(u.run(NUQ_PDS_FACTOR), NUQ_PDS_STOPPED);
  u.values()[0] = good;
  EXPECT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
  EXPECT_LT(u.backward_error_of_x(), 10);
  u.run(NUQ_PDS_RELEASE);
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_INVALID);
}

int stop_from = 0;
int stop(const void*, const void* percent, const char*, int) { return *static_cast<const int*>(percent) >= stop_from; }

TEST(PublicEntry, ProgressHandlerStopsAFactorisation) {
  for (const int on_disk : {0, 1}) {
    user<double, std::int64_t> u(grid_pattern(9, 8), 2);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
    for (const int percent : {0, 50, 100}) {
      SCOPED_TRACE(testing::Message() << "from " << percent << " %, on disk " << on_disk);
      stop_from = percent;
      const nuq_progress_handler usual = nuq_serv_set_progress(stop);
      EXPECT_EQ(u.run(NUQ_PDS_ALL), NUQ_PDS_STOPPED);
      nuq_serv_set_progress(usual);
      EXPECT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
      EXPECT_LT(u.backward_error_of_x(), 10);
    }
  }
}

TEST(PublicEntry, SaysHowFarItIsAndHowLongItTook) {
  const std::string begin = "Factorization of the matrix", factored = "Numerical factorization time           ",
                    solved = "Forward and Backward substitution time ", all = "Total time                             ",
                    operations = "Zarelo FLOPS                      ";
  for (const int on_disk : {0, 1}) {
    user<double, std::int64_t> u(grid_pattern(9, 8), 2);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
    const auto lines_of = [&](int phase, int level) {
      u.message_level = level;
      testing::internal::CaptureStdout();
      EXPECT_EQ(u.run(phase), 0);
      std::istringstream text(testing::internal::GetCapturedStdout());
      std::vector<std::string> lines;
      for (std::string line; std::getline(text, line);) {
        if (!line.ends_with(" % done")) lines.push_back(line.substr(0, line.find(':')));
      }
      return lines;
    };
    using lines = std::vector<std::string>;
    EXPECT_EQ(lines_of(NUQ_PDS_ALL, 1), (lines{begin, factored, solved, all, operations})) << "on disk " << on_disk;
    EXPECT_EQ(lines_of(NUQ_PDS_SOLVE, 1), (lines{solved, all}));
    EXPECT_EQ(lines_of(NUQ_PDS_FACTOR, 2), lines{begin});
    if (on_disk != 0) continue;
    u.changes = {0};
    u.parameters[NUQ_PDS_CHANGED_ROWS] = 1;
    EXPECT_EQ(lines_of(NUQ_PDS_FACTOR, 1), lines{}) << "no row has changed";
  }
}

TEST(PublicEntry, RefinesASolutionThatReplacesItsRightHandSideAndRefusesRepeatedColumns) {
  const auto solve = [](std::vector<std::int64_t> starts, std::vector<std::int64_t> columns, std::vector<double> values,
                        double* b_and_x) {
    const std::int64_t one = 1, kind = NUQ_PDS_REAL_UNSYMMETRIC, n = 2, silent = 0;
    void* handle[64] = {};
    std::int64_t error = 77;
    for (const std::int64_t phase : {NUQ_PDS_ALL, NUQ_PDS_RELEASE}) {
      std::int64_t released;
      nuq_pds_zarelo(handle, &one, &one, &kind, &phase, &n, values.data(), starts.data(), columns.data(), nullptr, &one,
                     nullptr, &silent, b_and_x, b_and_x, phase == NUQ_PDS_ALL ? &error : &released);
    }
    return error;
  };
  double vector[] = {7, 5};
  ASSERT_EQ(solve({1, 3, 5}, {2, 1, 1, 2}, {1, 3, 1, 2}, vector), 0);
  EXPECT_NEAR(vector[0], 1.8, 1e-14);
  EXPECT_NEAR(vector[1], 1.6, 1e-14);
  EXPECT_EQ(solve({1, 4, 5}, {1, 2, 1, 2}, {3, 1, 1, 2}, vector), NUQ_PDS_INVALID);
}

// Their names say what the values and integers are. So parameters that only `init` has set, for double precision, do for all.
TEST(PublicEntry, FunctionsForOneKindOfValues) {
  const auto expect_solution = [](auto* solver, auto one) {
    using T = decltype(one);
    std::int64_t factors = 1, kind = 2, phase = NUQ_PDS_ALL, n = 2, starts[] = {1, 3, 4}, columns[] = {1, 2, 2}, silent = 0,
                 error = 77, parameters[64];
    T values[] = {4, 1, 3}, b[] = {5, 4}, x[2];
    void* handle[64] = {&n};
    ASSERT_EQ(nuq_pds_zareloinit(handle, &kind, parameters), 0);
    for (const std::int64_t step : {NUQ_PDS_ALL, NUQ_PDS_RELEASE}) {
      phase = step;
      EXPECT_EQ(solver(handle, &factors, &factors, &kind, &phase, &n, values, starts, columns, nullptr, &factors, parameters,
                       &silent, b, x, &error),
                0);
      EXPECT_EQ(error, 0);
    }
    EXPECT_NEAR(x[0], 1, 1e-6);
    EXPECT_NEAR(x[1], 1, 1e-6);
  };
  expect_solution(nuq_pds_zarelo_d, 1.0);
  expect_solution(nuq_pds_zarelo_s_2d, 1.0F);
  expect_solution(nuq_pds_lp64_zarelo_s_64, 1.0F);
}

TEST(PublicEntry, SurvivesEveryFailedAllocation) {
  mallopt(M_PERTURB, 0x55);  // new memory holds no numbers that happen to be harmless
  for (int kind : {2, -2, 11}) {
    user<double, std::int64_t> u(grid_pattern(17, 13), kind);
    if (kind == 11) u.set_values([](std::int64_t i, std::int64_t j, std::int64_t) { return i == j ? 0.3 : -1; });  // a crystal
    std::int64_t last = NUQ_PDS_NO_MEMORY;
    with_each_allocation_failing([&] {
      last = u.run(NUQ_PDS_ALL);
      EXPECT_TRUE(last == 0 || last == NUQ_PDS_NO_MEMORY) << last;
      if (last == 0) EXPECT_LT(u.backward_error_of_x(), 10);
    });
    EXPECT_EQ(last, 0);
  }
}

TEST(PublicEntry, ThreadsShareAFactorAndAForkedChildSolves) {
  user<cdouble, std::int64_t> u(grid_pattern(9, 8, 7), -4);
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  const std::vector<cdouble> expected = u.x;
  const auto solve = [&](std::int64_t trans) {  // with arrays of its own, and other conjugates than its neighbour
    std::vector<std::int64_t> parameters(u.parameters, u.parameters + 64);
    parameters[NUQ_PDS_TRANSPOSED] = trans;
    std::vector<cdouble> b = u.b, x(b.size());
    const std::int64_t one = 1, two = 2, kind = -4, phase = NUQ_PDS_SOLVE, n = static_cast<std::int64_t>(b.size() / 2),
                       silent = 0;
    std::int64_t error;
    nuq_pds_zarelo(u.handle, &one, &one, &kind, &phase, &n, u.values().data(), nullptr, nullptr, nullptr, &two,
                   parameters.data(), &silent, b.data(), x.data(), &error);
    double difference = error == 0 ? 0 : INFINITY;
    for (std::size_t i = 0; i < x.size(); ++i)
      difference = larger(difference, std::abs(x[i] - (trans == 2 ? std::conj(expected[i]) : expected[i])));
    return difference;  // b is real: the transposed system has the conjugate solution
  };
  double transposed = INFINITY;
  std::thread neighbour([&] {
    transposed = 0;
    for (int i = 0; i < 20; ++i) transposed = larger(transposed, solve(2));
  });
  for (int i = 0; i < 20; ++i) EXPECT_LT(solve(1), 1e-8);
  neighbour.join();
  EXPECT_LT(transposed, 1e-8);

  const pid_t child = fork();
  if (child == 0) _exit(solve(0) < 1e-8 ? 0 : 1);
  int status = 1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace nuq::test
