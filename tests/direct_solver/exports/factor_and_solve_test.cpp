/*
 * Tests the functions that factor and solve in one call on a handle analysed beforehand: their
 * solutions, their factors under different threads and changes, and their answers to wrong input.
 * A call names a phase, the number of a factor and, where values changed in some rows, a list of
 * those rows. The handle keeps its factors from call to call, so the order of calls matters: a
 * solve needs a factor that is whole, and a list of changes builds on an earlier factor of the
 * same number.
 */
#include <nuq/service.h>

#include <map>
#include <thread>

#include "direct_solver/handles.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

constexpr double roundoff = 1e4;  // without corrections, of matrices that have no large diagonal

template <class T, class I>
void expect_solutions() {
  std::map<int, analysed<T, I>> systems;
  for (const member<T, I>& m : members<T, I>()) {
    // Functions of one kind share a system, made for the first of them, so whatever one leaves in
    // the factor, x or b is there for the next.
    analysed<T, I>& s = systems.try_emplace(m.kind, grid_pattern(8, 7, 5), m.kind).first->second;
    SCOPED_TRACE(m.name);
    const auto expect_solution = [&](const char* phases) {
      EXPECT_LT(s.error_of_x(m), roundoff) << phases;
      // 77 marks numbers that a call for fewer columns must not touch. The fill below renews the
      // marks, and keeps an old solution from passing for a new one.
      for (std::size_t i = m.columns * s.matrix.n; i < s.x.size(); ++i) ASSERT_EQ(s.x[i], T(77)) << "beyond the columns";
      std::fill(s.x.begin(), s.x.end(), T(77));
    };
    ASSERT_EQ(s.call(m, 12), 0);
    ASSERT_EQ(s.call(m, 33), 0);
    expect_solution("12, 33");
    for (I phase : {13, 23}) {
      ASSERT_EQ(s.call(m, phase), 0);
      expect_solution("13 and 23");
    }
    const std::vector<T> b = s.b;
    // The three steps make up one solve. Each reads b, so the x of one step has to become the b of
    // the next.
    for (I phase : {331, 332, 333}) {
      ASSERT_EQ(s.call(m, phase), 0);
      std::copy_n(s.x.begin(), m.columns * s.matrix.n, s.b.begin());
    }
    // The solution answers the first right-hand side, not the last step's input, and the next
    // function of this kind needs it back too.
    s.b = b;
    expect_solution("331, 332, 333");
  }
}

TEST(Fused, EveryFunctionSolvesItsSystem) {
  expect_solutions<double, std::int64_t>();
  expect_solutions<float, std::int64_t>();
  expect_solutions<cdouble, std::int64_t>();
  expect_solutions<cfloat, std::int64_t>();
  expect_solutions<double, std::int32_t>();
  expect_solutions<float, std::int32_t>();
  expect_solutions<cdouble, std::int32_t>();
  expect_solutions<cfloat, std::int32_t>();
}

template <class T>
void expect_same_factor(std::initializer_list<int> kinds) {
  for (int kind : kinds) {
    const member<T, std::int64_t> m = function_for<T>(kind);
    analysed<T, std::int64_t> s(grid_pattern(9, 8, 7), kind);
    const auto solve = [&] {
      EXPECT_EQ(s.call(m, 23), 0);
      EXPECT_LT(s.error_of_x(m), roundoff);
      return s.factor_values(1);
    };
    const with_dynamic off(false);  // which leaves small systems to one thread
    std::vector<T> expected;
    // One thread has to come first: its factor is the one that the others must equal, number for
    // number.
    for (int threads : {1, 2, 3, 8}) {
      const with_threads count(threads);
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", threads " << threads);
      const std::vector<T> factor = solve(), x = s.x;
      if (threads == 1) expected = factor;
      EXPECT_EQ(factor, expected);
      solve();
      EXPECT_EQ(s.x, x) << "the second time";
    }
    // Eight threads are asked for from here on, but neither of the next two solves can count on
    // getting them. The factor must come out the same.
    const with_threads eight(8);
    {
      const with_granted fewer(2);
      EXPECT_EQ(solve(), expected) << "fewer threads than asked";
    }
#pragma omp parallel num_threads(2)
#pragma omp single
    EXPECT_EQ(solve(), expected) << "inside a caller's region";
  }
}

TEST(Fused, FactorsDontDependOnThreads) {
  expect_same_factor<double>({2, -2, 11});
  expect_same_factor<cdouble>({4, -4, 6, 13});
}

// Each row of the table changes values of the same factor, which a complete factorisation then gives as well.
template <class T>
void expect_complete_factor(int kind, const pattern& rows, const char* pivoting = "") {
  // Factor 1 lives through the whole table and takes in the changes row by row, while factor 2 is
  // made afresh from the same values each time. They're compared exactly, so an update may not
  // even round differently.
  SCOPED_TRACE(testing::Message() << "kind " << kind << ' ' << pivoting);
  const member<T, std::int64_t> m = function_for<T>(kind, pivoting);
  analysed<T, std::int64_t> s(rows, kind);
  const std::int64_t n = s.matrix.n;
  ASSERT_EQ(s.call(m, 12), 0);
  std::vector<std::int64_t> all{n};
  // A list is a count followed by that many pairs, with a row counted from 0 in front. The -7 just
  // fills the second place.
  for (std::int64_t row = 0; row < n; ++row) all.insert(all.end(), {row, -7});
  const struct {
    const char* name;
    std::vector<std::int64_t> list;
    real_of<T> factor;
  } changes[] = {{"none", {0}, 1},
                 {"first row", {1, 0, -7}, 1.25},
                 {"last row", {1, n - 1, -7}, 1.25},
                 {"a row named twice, and others", {4, n / 2, -7, 3, -7, n / 2, -7, n / 3, -7}, 1.5},
                 {"the same values", {1, n / 2, -7}, 1},
                 {"all", all, 2}};
  for (const auto& [name, list, factor] : changes) {
    SCOPED_TRACE(name);
    std::vector<bool> is_changed(n);
    // The marks keep a row that is named twice from being scaled twice. Changes pile up from one
    // line of the table to the next: row n / 2 is multiplied by 1.5, 1 and 2 and ends at three
    // times its first values.
    for (std::size_t i = 1; i < list.size(); i += 2) is_changed[list[i]] = true;
    for (std::int64_t row = 0; row < n; ++row)
      for (std::int64_t e = s.matrix.row_start[row]; is_changed[row] && e < s.matrix.row_start[row + 1]; ++e)
        s.given.values[e] *= factor;
    ASSERT_EQ(s.call(m, 22, 1, list.data()), 0);
    ASSERT_EQ(s.call(m, 22, 2), 0);
    EXPECT_EQ(s.factor_values(1), s.factor_values(2));
    const solver::kept_factor<std::int64_t>&changed = s.factor(1), &complete = s.factor(2);
    EXPECT_EQ(changed.positive, complete.positive);
    EXPECT_EQ(changed.negative, complete.negative);
    EXPECT_EQ(changed.replaced_pivots, complete.replaced_pivots);
    // A count of 0 says that no row has changed, so this solves with factor 1 as the update left
    // it.
    ASSERT_EQ(s.call(m, 23, 1, std::vector<std::int64_t>{0}.data()), 0);
    EXPECT_LT(s.error_of_x(m), roundoff);
  }
}

TEST(Fused, ChangedRowsGiveTheCompleteFactor) {
  const pattern grid = grid_pattern(9, 8, 7), shuffled = shuffled_rows_pattern(15, 14);
  expect_complete_factor<double>(2, grid);
  expect_complete_factor<double>(-2, saddle_point_pattern(15, 12, 40), "bk");
  expect_complete_factor<double>(11, shuffled);
  expect_complete_factor<cdouble>(-4, grid, "diag");
  expect_complete_factor<cdouble>(13, shuffled);
}

TEST(Fused, ChangedRowsLeaveOtherPanelsAlone) {
  const member<double, std::int64_t> m = function_for<double>(2);
  analysed<double, std::int64_t> s(grid_pattern(9, 8, 7), 2);
  ASSERT_EQ(s.call(m, 12), 0);
  // Refers to the kept factor's own storage. The mark put there would be overwritten if the first
  // panel were computed again, and it can be read afterwards only as long as an update works in
  // place.
  double& first = s.factor(1).values.values<double>()[0];
  const double mark = first = 123;
  // The row that is eliminated last, so no other panel depends on it. The permutation counts from
  // 1 and the list from 0, hence the 1 taken away.
  const std::int64_t last_row = s.record().permutation[s.matrix.n - 1] - 1, list[] = {1, last_row, 0};
  s.given.values[s.matrix.row_start[last_row]] *= 2;  // its diagonal entry, whatever else it has
  ASSERT_EQ(s.call(m, 22, 1, list), 0);
  EXPECT_EQ(first, mark);
}

TEST(Fused, TakesAsManyRightHandSidesAsTheLatestCall) {
  member<double, std::int64_t> m = function_for<double>(2);
  analysed<double, std::int64_t> s(grid_pattern(9, 8), 2);
  for (const std::int64_t columns : {2, 1}) {
    ASSERT_EQ(s.enter(NUQ_PDS_FACTOR_AND_SOLVE, columns), 0);
    std::fill(s.x.begin(), s.x.end(), 77);
    ASSERT_EQ(s.call(m, 33), 0);
    // Set after the solve, for error_of_x: the number of columns has to come from the call to
    // enter. After two columns the last number of x is overwritten, after one it's still 77.
    m.columns = columns;
    EXPECT_LT(s.error_of_x(m), roundoff);
    EXPECT_EQ(s.x.back() == 77, columns == 1);
  }
}

// Nobody reads values that haven't changed, and no factor is made anew.
TEST(Fused, NeedsNoValuesWithoutChanges) {
  const member<double, std::int64_t> m = function_for<double>(11);
  for (const std::int64_t on_disk : {0, 1}) {
    analysed<double, std::int64_t> s(grid_pattern(9, 8), 11);
    s.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
    ASSERT_EQ(s.enter(NUQ_PDS_FACTOR), 0);
    std::vector<double> values;
    const std::int64_t no_row = 0;
    // Takes the matrix's values away for the two calls below. error_of_x gets them back before it
    // needs them.
    values.swap(s.given.values);
    EXPECT_EQ(s.call(m, 23, 1, &no_row), 0) << "on disk: " << on_disk;
    EXPECT_EQ(s.call(m, 23, 2, &no_row), NUQ_PDS_INVALID) << "there is no second factor yet";
    values.swap(s.given.values);
    EXPECT_LT(s.error_of_x(m), roundoff) << "on disk: " << on_disk;
  }
}

// Phase 12 says how long it took also where no row has changed.
TEST(Fused, TimesAFactorisationOfNothing) {
  const member<double, std::int64_t> m = function_for<double>(2);
  analysed<double, std::int64_t> s(grid_pattern(9, 8), 2);
  ASSERT_EQ(s.call(m, 12), 0);
  const std::int64_t one = 1, phase = 12, nothing = 0;
  std::int64_t error = 77;
  s.parameters[NUQ_PDS_CHANGED_ROWS] = 1;
  testing::internal::CaptureStdout();
  // Called directly to pass a 1 in the place before the error, where TwoThreadsSolveWithOneFactor
  // passes its silent 0, since what gets printed is what counts here.
  m.call(&one, &phase, s.parameters, nullptr, nullptr, s.given.values.data(), &s.smallest_pivot, &nothing, nullptr, nullptr,
         s.handle, &one, &error);
  const std::string printed = testing::internal::GetCapturedStdout();
  EXPECT_EQ(error, 0);
  EXPECT_EQ(std::count(printed.begin(), printed.end(), '\n'), 3) << printed;
}

TEST(Fused, AZeroPivotThatNobodyReplacesIsAnError) {
  for (const int kind : {-2, 11}) {
    analysed<double, std::int64_t> s({{0, 1}, {0, 1}}, kind);
    // In a matrix of ones the first pivot is 1 and leaves 1 - 1 * 1 = 0 for the second, for both
    // kinds.
    std::fill(s.given.values.begin(), s.given.values.end(), 1.0);
    s.smallest_pivot = -1;
    EXPECT_EQ(s.call(function_for<double>(kind), 22), NUQ_PDS_NOT_POSITIVE) << "kind " << kind;
  }
}

TEST(Fused, SaysWhatFailedAndGoesOn) {
  const member<double, std::int64_t> m = function_for<double>(2);
  analysed<double, std::int64_t> s(grid_pattern(9, 8), 2);
  s.parameters[NUQ_PDS_ARE_SET] = 0;  // for the main entry, which isn't called here
  const std::vector<double> untouched = s.x;
  // Rows count from 0, so `list` names the first row, and n in `beyond` is one past the last.
  const std::vector<std::int64_t> list{1, 0, 0}, beyond{1, s.matrix.n, 0};
  s.parameters[NUQ_PDS_CHECK_VALUES] = 1;
  EXPECT_EQ(s.call(m, 33), NUQ_PDS_INVALID) << "no factor yet";
  EXPECT_EQ(s.call(m, 11), NUQ_PDS_INVALID);
  EXPECT_EQ(s.call(m, 23, 3), NUQ_PDS_INVALID) << "no such factor";
  EXPECT_EQ(s.call(function_for<double>(11), 23), NUQ_PDS_INVALID) << "another kind";
  ASSERT_EQ(s.call(m, 12), 0);
  EXPECT_EQ(s.call(m, 22, 1, beyond.data()), NUQ_PDS_INVALID);
  const double good = s.given.values[0];
  // The check of values finds the NaN, while -1 passes it and fails as a pivot. Both are tried
  // with a list and without, as an update and a complete factorisation have to report alike.
  for (const auto& [value, error] : {std::pair{double{NAN}, NUQ_PDS_STOPPED}, std::pair{-1.0, NUQ_PDS_NOT_POSITIVE}}) {
    for (const std::int64_t* changes : {list.data(), static_cast<const std::int64_t*>(nullptr)}) {
      s.given.values[0] = value;
      EXPECT_EQ(s.call(m, 23, 1, changes), error);
      EXPECT_EQ(s.call(m, 33), NUQ_PDS_INVALID) << "the factor isn't whole";
      EXPECT_EQ(s.x, untouched);
      s.given.values[0] = good;
      // The list says that nothing changed, though the value was just put back. This works because
      // a factor that failed isn't updated but computed from all the values.
      ASSERT_EQ(s.call(m, 23, 1, std::vector<std::int64_t>{0}.data()), 0) << "a failed factor is made anew";
      EXPECT_LT(s.error_of_x(m), roundoff);
      s.x = untouched;
    }
  }
  with_each_allocation_failing([&] {
    // A new value each time gives each call something to do. A call that succeeds after a failed
    // one must also take in the change that the failed one didn't finish, or the solution would be
    // wrong.
    s.given.values[0] *= 1.5;
    std::int64_t error = s.call(m, 23, 1, list.data());
    EXPECT_TRUE(error == 0 || error == NUQ_PDS_NO_MEMORY) << error;
    if (error == 0) EXPECT_LT(s.error_of_x(m), roundoff);
  });
}

TEST(Fused, TwoThreadsSolveWithOneFactor) {
  const member<cdouble, std::int64_t> m = function_for<cdouble>(13), t = function_for<cdouble>(13, "_c_");
  analysed<cdouble, std::int64_t> s(grid_pattern(9, 8, 7), 13);
  ASSERT_EQ(s.call(m, 12), 0);
  const auto solve = [&](const member<cdouble, std::int64_t>& by) {
    // Parameters, x and error belong to the single call, so the two threads share just the handle
    // and b, which is only read. Phase 33 gets by without the matrix, hence the null pointers.
    const std::int64_t one = 1, phase = 33, silent = 0;
    const double smallest = 0;
    std::vector<std::int64_t> parameters(64);
    std::vector<cdouble> x(s.b.size());
    std::int64_t error;
    by.call(&one, &phase, parameters.data(), nullptr, nullptr, nullptr, &smallest, nullptr, x.data(), s.b.data(), s.handle,
            &silent, &error);
    return x;
  };
  // Both answers are made before the second thread starts, so they come from solves that nothing
  // disturbed.
  const std::vector<cdouble> expected = solve(m), expected_t = solve(t);
  bool agrees = true;
  std::thread neighbour([&] {
    // The neighbour writes its verdict to a flag, which the main thread reads after join and so
    // without a race. After a first difference it stops solving.
    for (int i = 0; i < 20; ++i) agrees = agrees && solve(t) == expected_t;
  });
  for (int i = 0; i < 20; ++i) EXPECT_EQ(solve(m), expected);
  neighbour.join();
  EXPECT_TRUE(agrees);
}

}  // namespace
}  // namespace nuq::test
