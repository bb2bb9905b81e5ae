/*
 * Factors sparse systems with the direct solver and checks that refined solutions have a small
 * backward error. expect_solutions combines symmetric patterns with storage forms, matrix kinds
 * and two kinds of pivoting. For each combination a factored_system analyses and factors once in
 * its constructor, and solve then reuses that factor for A, its transpose and its conjugate
 * transpose. Only the elimination order has to be undone between the solver's vectors and those of
 * the matrix.
 */
#include "platform/core/solver/records.hpp"

#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// A, its transpose or its conjugate transpose.
struct equation {
  const char* name;
  bool transposed, conjugated;
};

// Builds the equation's matrix with every entry stored, as kind 13, so that residual and
// backward_error can treat all three equations as plain A x = b.
template <class T, class I>
sparse_matrix<T, I> with(const equation& e, const sparse_matrix<T, I>& a) {
  sparse_matrix<T, I> result{13, a.n, {0}, {}, {}};
  std::vector<std::vector<std::pair<I, T>>> rows(a.n);
  for_each_entry(a, [&](I i, I j, T value) {
    rows[e.transposed ? j : i].emplace_back(e.transposed ? i : j, e.conjugated ? conjugate(value) : value);
  });
  for (const auto& row : rows) {
    for (const auto& [j, value] : row) result.columns.push_back(j), result.values.push_back(value);
    result.row_start.push_back(static_cast<I>(result.columns.size()));
  }
  return result;
}

template <class T, class I>
class factored_system {
 public:
  factored_system(const pattern& rows, int kind, storage form, int pivoting_kind)
      : a_(rows, kind, form), rules_(static_cast<solver::matrix_kind>(kind), pivoting_kind) {
    const solver::matrix_pattern<I> matrix = a_.pattern_view();
    error = solver::analyse(record, matrix, settings());
    // Factoring needs a finished analysis, so an error from the analysis is kept and the
    // factorisation skipped.
    if (error == 0) error = factor_all(record, a_.values.data(), pivoting_kind);
  }

  // The worst backward error of two right-hand sides, after two steps of refinement.
  double solve(const equation& e) {
    const sparse_matrix<T, I> a = with(e, a_.scalars);
    const std::int64_t n = a.n;
    rules_.solve_with(e.transposed, e.conjugated);
    std::vector<T> b[2] = {std::vector<T>(n, T(1)), std::vector<T>(n)}, x[2] = {std::vector<T>(n), std::vector<T>(n)};
    // Runs through -2 to 4 and starts again: element 9 is 9 % 7 - 2 = 0. Unlike the column of ones
    // it has mixed signs and zeros.
    for (std::int64_t i = 0; i < n; ++i) b[1][i] = T(static_cast<real_of<T>>(i % 7) - 2);
    for (int step = 0; step < 3; ++step) {
      std::vector<T> z(2 * n);
      for (int c = 0; c < 2; ++c) {
        const std::vector<T> r = residual(a, x[c], b[c]);
        // Into elimination order, and back by the same index when the correction is added to x.
        // Both columns lie in z one after the other, as solve_all gets them in one call.
        for (std::int64_t i = 0; i < n; ++i) z[c * n + i] = r[matrix_row(i)];
      }
      if (!solve_all(record, rules_, z.data(), 2)) return INFINITY;
      for (int c = 0; c < 2; ++c) {
        for (std::int64_t i = 0; i < n; ++i) x[c][matrix_row(i)] += z[c * n + i];
      }
    }
    return std::max(backward_error(a, x[0], b[0]), backward_error(a, x[1], b[1]));
  }

  solver::solver_record<I> record;
  std::int64_t error;

 private:
  static solver::analysis_settings settings() { return {.leaf_domains = 4, .panel_width = 24}; }
  // The permutation counts blocks from 1, and the place within a block is kept: with blocks of 2
  // and permutation[3] = 1, place 7 is row 0 * 2 + 1 = 1.
  std::int64_t matrix_row(std::int64_t place) const {
    const std::int64_t b = record.block_size;
    return (record.permutation[place / b] - 1) * b + place % b;
  }

  stored_matrix<T, I> a_;
  solver::solve_rules rules_;
};

template <class T, class I>
void expect_solutions(std::initializer_list<int> kinds) {
  const struct {
    const char* name;
    storage form;
  } forms[] = {{"scalars", storage::scalar},
               {"rows kept together", storage::kept_together},
               {"blocks of 2", storage::blocks_of_2},
               {"blocks that differ", storage::blocks_that_differ}};
  const equation equations[] = {{"A", false, false}, {"A transposed", true, false}, {"A conjugate-transposed", true, true}};
  with_threads one(1);  // the dissection is the same for any number
  for (const pattern_case& c : patterns()) {
    if (!c.is_symmetric) continue;  // needs its rows exchanged first
    const pattern rows = c.make();
    for (const auto& [storage_name, form] : forms) {
      // Larger graphs, such as the grid in space with 990 rows, are solved as scalars only.
      if (form != storage::scalar && rows.size() > 250) continue;
      for (int kind : kinds) {
        if (!c.suits(kind)) continue;
        for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
          SCOPED_TRACE(testing::Message() << c.name << ", " << storage_name << ", kind " << kind << ", pivoting " << pivoting);
          factored_system<T, I> system(rows, kind, form, pivoting);
          // Leaves the whole function, as solve must not run without a factor; a large error below
          // only marks the test as failed and the other equations still run.
          ASSERT_EQ(system.error, 0);
          for (const equation& e : equations) EXPECT_LT(system.solve(e), 200) << e.name;
        }
      }
    }
  }
}

// The kinds fit the value type: 4 and -4 are Hermitian and appear with complex values only.
TEST(Factor, SolvesRealDouble) { expect_solutions<double, std::int64_t>({2, -2, 11}); }
TEST(Factor, SolvesRealSingle) { expect_solutions<float, std::int32_t>({2, -2, 11}); }
TEST(Factor, SolvesComplexDouble) { expect_solutions<cdouble, std::int32_t>({4, -4, 6, 13}); }
TEST(Factor, SolvesComplexSingle) { expect_solutions<cfloat, std::int64_t>({4, -4, 6, 13}); }

}  // namespace
}  // namespace nuq::test
