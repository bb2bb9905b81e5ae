/*
 * Checks that permuted_solve takes right-hand sides and returns solutions in the caller's row
 * order, though the factor has an order of its own. A factored_system analyses and factors a
 * matrix once; the tests then build solves on its record for different transpositions and thread
 * counts. Results are judged in three ways: by the residual against the unfactored matrix, by
 * comparing many columns with the same columns solved singly, and by comparing a solve restricted
 * to some rows with a full one. Step 0 runs the whole solve, while steps 1, 2 and 3 must follow
 * one another on the same array.
 */
#include "direct_solver/solve/permuted_solve.hpp"

#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// A factored matrix of order n; b has two columns, and so has every solution.
template <class T>
class factored_system {
 public:
  factored_system(const pattern& rows, int kind, storage form, std::int64_t last_rows = 0) : matrix(rows, kind, form) {
    solver::matrix_pattern<std::int64_t> a = matrix.pattern_view();
    // One flag for each row, of which the first last_rows are set. The pattern holds only a
    // pointer to it, so the vector must live until the analysis below has returned.
    std::vector<std::int64_t> last(a.order);
    std::fill(last.begin(), last.begin() + last_rows, 1);
    if (last_rows > 0) a.last = last.data();
    const solver::analysis_settings settings{.leaf_domains = 4, .panel_width = 24};
    // The analysis that also looks at the values is used only for scalar storage, kinds that
    // aren't definite and no rows chosen to stand last; everything else goes through the plain
    // one.
    const bool scales = form == storage::scalar && !is_definite(kind) && last_rows == 0;
    EXPECT_EQ(scales ? analyse_scaled(record, a, matrix.values.data(), settings) : solver::analyse(record, a, settings), 0);
    EXPECT_EQ(factor_all(record, matrix.values.data(), solver::pivoting::diagonal), 0);
    for (std::int64_t i = 0; i < 2 * n(); ++i) b.push_back(T(static_cast<real_of<T>>(i % 7) - 2));
  }

  std::int64_t n() const { return matrix.scalars.n; }
  solver::solve_rules rules(int trans) const {
    solver::solve_rules result(record.kind, solver::pivoting::diagonal);
    result.solve_with(trans != 0, trans == 2);
    return result;
  }

  // The largest element of op(A) x - b, for the transposition 0, 1 or 2.
  double residual(int trans, const std::vector<T>& x) const {
    // Starts from b and subtracts one matrix entry at a time, using the scalar form of the matrix
    // and nothing of the factor.
    std::vector<T> r = b;
    for_each_entry(matrix.scalars, [&](std::int64_t i, std::int64_t j, T value) {
      if (trans != 0) std::swap(i, j);
      // The two columns lie one after the other, n apart. With n = 168 and trans 1, entry (3, 5)
      // is swapped to (5, 3) and changes r[5] by x[3] and r[173] by x[171].
      for (std::int64_t first : {std::int64_t{0}, n()}) r[first + i] -= (trans == 2 ? conjugate(value) : value) * x[first + j];
    });
    double largest = 0;
    for (const T& value : r) largest = std::abs(value) <= largest ? largest : std::abs(value);
    return largest;
  }

  stored_matrix<T, std::int64_t> matrix;
  solver::solver_record<std::int64_t> record;
  std::vector<T> b;
};

template <class T>
void expect_solutions(std::initializer_list<int> kinds) {
  for (int kind : kinds) {
    for (storage form : {storage::scalar, storage::blocks_of_2, storage::blocks_that_differ}) {
      const factored_system<T> system(grid_pattern(14, 12), kind, form);
      for (int trans : {0, 1, 2}) {
        const solver::solve_rules rules = system.rules(trans);
        for (int threads : {1, 3}) {
          SCOPED_TRACE(testing::Message() << "kind " << kind << ", storage " << static_cast<int>(form) << ", transposed "
                                          << trans << ", threads " << threads);
          const solver::permuted_solve<T, std::int64_t> solve(system.record, system.record.factored, rules, threads);
          std::vector<T> x(system.b.size(), T(NAN)), steps = system.b;
          ASSERT_EQ(solve.run(0, 2, system.b.data(), x.data()), 0);
          EXPECT_LT(system.residual(trans, x), 1e-9);
          // Each step reads what the one before left in the same array, so the order matters, and
          // b and x may be the same memory.
          for (int step : {1, 2, 3}) ASSERT_EQ(solve.run(step, 2, steps.data(), steps.data()), 0);
          EXPECT_LT(system.residual(trans, steps), 1e-9) << "step by step, in place";
        }
      }
    }
  }
}

TEST(PermutedSolve, KeepsTheCallersOrder) {
  expect_solutions<double>({2, -2, 11});
  expect_solutions<cdouble>({4, -4, 6, 13});
}

// Many columns go through the factor side by side, in strips of which the last one isn't full.
template <class T>
void expect_columns_as_alone(std::initializer_list<int> kinds) {
  constexpr std::int64_t columns = 19;
  for (int kind : kinds) {
    const factored_system<T> system(grid_pattern(14, 12), kind, storage::scalar);
    const std::int64_t n = system.n();
    std::vector<T> b(columns * n), x(columns * n), alone(columns * n);
    for (std::int64_t i = 0; i < columns * n; ++i) b[i] = T(static_cast<real_of<T>>(i % 11) - 4);
    for (int trans : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", transposed " << trans);
      const solver::permuted_solve<T, std::int64_t> solve(system.record, system.record.factored, system.rules(trans), 3);
      ASSERT_EQ(solve.run(0, columns, b.data(), x.data()), 0);
      // The reference: each column by itself, from the same solve object and the same b.
      for (std::int64_t j = 0; j < columns; ++j) ASSERT_EQ(solve.run(0, 1, &b[j * n], &alone[j * n]), 0);
      double largest = 0, difference = 0;
      for (std::int64_t i = 0; i < columns * n; ++i) {
        largest = std::max<double>(largest, std::abs(alone[i]));
        difference = std::max<double>(difference, std::abs(x[i] - alone[i]));
      }
      // The two ways may round differently, so they only have to agree to 1000 units of rounding
      // error against the largest element of all columns.
      EXPECT_LE(difference, 1000 * std::numeric_limits<real_of<T>>::epsilon() * largest);
    }
  }
}

TEST(PermutedSolve, GivesManyColumnsWhatEachGetsAlone) {
  expect_columns_as_alone<float>({2, 11});
  expect_columns_as_alone<double>({2, -2, 11});
  expect_columns_as_alone<cdouble>({4, -4, 6, 13});
}

// The first 10 rows of the matrix stand last in the factor.
TEST(PermutedSolve, ReadsAndWritesChosenRowsAlone) {
  factored_system<double> system(grid_pattern(14, 12), 11, storage::scalar, 10);
  // A position in the factor's order, where the 10 chosen rows fill the end: with n = 168 they
  // stand at 158 to 167, though the caller knows them as 0 to 9.
  const std::int64_t n = system.n(), first = n - 10;
  const solver::solve_rules rules = system.rules(0);
  const solver::permuted_solve<double, std::int64_t> solve(system.record, system.record.factored, rules, 1);
  const std::vector<double> whole = system.b;
  // The full solve gets zeros outside the chosen rows. That makes it equal to a solve that never
  // reads the other rows.
  for (std::int64_t i = 0; i < 2 * n; ++i) system.b[i] = i % n < 10 ? whole[i] : 0;
  std::vector<double> expected(2 * n), x(2 * n, 77);
  ASSERT_EQ(solve.run(0, 2, system.b.data(), expected.data()), 0);
  solver::solve_part<std::int64_t> part(0, system.record.supernode_count);
  part.first_read = part.first_written = first;
  // All three sweeps can start at the panel that holds the first chosen column. The zeros before
  // it stay zero on the way forward, and the backward sweep reaches the last panels first, so they
  // need nothing from earlier ones.
  part.forward.first = part.diagonal.first = part.backward.first = system.record.column_supernode[first];
  // Gets the right-hand side with its other rows filled in: reading any of them would move the
  // result away from expected.
  ASSERT_EQ(solve.run(part, 2, whole.data(), x.data()), 0);
  for (std::int64_t i = 0; i < 2 * n; ++i) {
    const bool chosen = i % n < 10;
    // Outside the chosen rows the 77 from before the call must still stand, which shows that they
    // weren't written.
    EXPECT_NEAR(x[i], chosen ? expected[i] : 77, 1e-12) << i;
  }
}

}  // namespace
}  // namespace nuq::test
