/*
 * Checks a sparse direct solver's handling of chosen rows by comparing its Schur complement and
 * solutions with those of a plain dense elimination. A rows_chooser keeps the matrix twice,
 * counted from 0 for the reference and from 1 for the solver, beside the handle, parameters and
 * vectors that successive calls share. Calls go through the Solver type's run, so the checks don't
 * depend on how the solver is reached. Order matters: expect_solutions only solves, so a factor of
 * all rows must exist before it, and parameters stay as the last check left them.
 */
#pragma once

#include <gtest/gtest.h>
#include <nuq/direct_solver.h>

#include <numeric>

#include "direct_solver/matrices.hpp"

namespace nuq::test {

// By rows.
template <class T>
struct dense_matrix {
  std::int64_t rows, columns;
  // Row i lies without gaps from i * columns on, which lets solve_dense swap two rows as plain
  // ranges.
  std::vector<T> values;

  dense_matrix(std::int64_t r, std::int64_t c) : rows(r), columns(c), values(r * c) {}
  T& operator()(std::int64_t i, std::int64_t j) { return values[i * columns + j]; }
  const T& operator()(std::int64_t i, std::int64_t j) const { return values[i * columns + j]; }
};

// By elimination, the largest pivot of each column first.
template <class T>
dense_matrix<T> solve_dense(dense_matrix<T> a, dense_matrix<T> b) {
  // Each pivot clears its column above as well as below, so a ends up diagonal and one division
  // per row gives the result. Both arguments are copies that are used up here. The matrix must
  // have an inverse, since pivots are divided by without a test.
  for (std::int64_t k = 0; k < a.rows; ++k) {
    std::int64_t p = k;
    for (std::int64_t i = k + 1; i < a.rows; ++i) p = std::abs(a(i, k)) > std::abs(a(p, k)) ? i : p;
    std::swap_ranges(&a(k, 0), &a(k, 0) + a.columns, &a(p, 0));
    if (p != k) std::swap_ranges(&b(k, 0), &b(k, 0) + b.columns, &b(p, 0));
    for (std::int64_t i = 0; i < a.rows; ++i) {
      if (i == k) continue;
      // Copied before the loop over a, whose first step at j = k changes a(i, k) itself. That loop
      // can skip the columns before k because earlier pivots have cleared them in row k.
      const T factor = a(i, k) / a(k, k);
      for (std::int64_t j = k; j < a.columns; ++j) a(i, j) -= factor * a(k, j);
      for (std::int64_t j = 0; j < b.columns; ++j) b(i, j) -= factor * b(k, j);
    }
  }
  for (std::int64_t i = 0; i < a.rows; ++i) {
    for (std::int64_t j = 0; j < b.columns; ++j) b(i, j) /= a(i, i);
  }
  return b;
}

// Against the largest number, if that is above 1.
template <class T>
double largest_difference(const std::vector<T>& a, const std::vector<T>& b) {
  // Only a sets the scale, so the expected numbers go first: if 50 is the largest of them, a
  // difference of 0.5 counts as 0.01. b may be longer than a, as the surplus isn't read, but not
  // shorter.
  double largest = 0, size = 1;
  for (const T& number : a) size = std::max<double>(size, std::abs(number));
  for (std::size_t i = 0; i < a.size(); ++i) {
    const double difference = std::abs(a[i] - b[i]);
    if (!(difference <= largest)) largest = difference;
  }
  return largest / size;
}

// What the caller hands over besides parameters.
template <class T, class I>
struct chosen_call {
  void* handle;
  const sparse_matrix<T, I>& a;  // from 1
  I phase;
  std::vector<I>& marks;
  I columns;
  // These may name the same vector, as in the step-by-step solves that work in place.
  std::vector<T>&b, &x;
};

struct on_one_process {
  template <class T, class I>
  static I run(const chosen_call<T, I>& call, I* parameters) {
    // The solver takes its arguments by address, so even constants need a variable.
    const I kind = call.a.kind, silent = 0, one = 1;
    // Success is 0, so a call that never sets this counts as a failure.
    I error = 77;
    // Picks the function whose parameter types accept these pointers, which depends on I. The
    // choice is made at compile time.
    constexpr auto solve = [](auto... arguments) {
      if constexpr (requires { nuq_pds_zarelo(arguments...); })
        nuq_pds_zarelo(arguments...);
      else
        nuq_pds_lp64_zarelo(arguments...);
    };
    solve(call.handle, &one, &one, &kind, &call.phase, &call.a.n, static_cast<const void*>(call.a.values.data()),
          call.a.row_start.data(), call.a.columns.data(), call.marks.data(), &call.columns, parameters, &silent,
          static_cast<void*>(call.b.data()), static_cast<void*>(call.x.data()), &error);
    return error;
  }
};

// A caller who has chosen some rows of a matrix, with two right-hand sides.
template <class T, class I, class Solver>
class rows_chooser {
 public:
  static constexpr I columns = 2;

  rows_chooser(const pattern& rows, int kind, std::int64_t chosen)
      : rows_chooser(well_conditioned(rows, kind), evenly(rows.size(), chosen)) {}
  // chosen needs one entry per row, with 1 for a chosen row. The rows are split in ascending
  // order, and the reference complement has its rows and columns in the order of last.
  rows_chooser(const sparse_matrix<T, I>& a, const std::vector<I>& chosen) : marks(chosen), a_(a), given_(a_.one_based()) {
    const std::int64_t n = a_.n;
    for (std::int64_t i = 0; i < n; ++i) (marks[i] == 1 ? last : first).push_back(i);
    parameters[NUQ_PDS_ARE_SET] = 1;
    parameters[NUQ_PDS_PIVOTING] = 1;
    parameters[NUQ_PDS_SINGLE_PRECISION] = sizeof(real_of<T>) == 4;
    parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 2;
    // The numbers run from -2 to 4 and repeat. The second right-hand side follows the first: with
    // n = 10 it starts at i = 10 with 10 % 7 - 2 = 1.
    for (std::int64_t i = 0; i < columns * n; ++i) b.push_back(T(static_cast<real_of<T>>(i % 7) - 2));
    x.assign(b.size(), T(77));
  }
  // A copy would hold the same handle, and both destructors would release it.
  rows_chooser(const rows_chooser&) = delete;
  ~rows_chooser() { run(NUQ_PDS_RELEASE); }

  I run(I phase) { return run(phase, b, x); }
  // In a factor phase `to` takes the complement, in a solve phase the solution.
  I run(I phase, std::vector<T>& from, std::vector<T>& to) {
    return Solver::run(chosen_call<T, I>{handle, given_, phase, marks, columns, from, to}, parameters);
  }

  std::int64_t n() const { return a_.n; }
  dense_matrix<T> part(const std::vector<std::int64_t>& of_rows, const std::vector<std::int64_t>& of_columns) const {
    // This one is by columns, with entry (i, j) at i + j * n, while the result is by rows.
    const std::vector<T> all = dense(a_);
    dense_matrix<T> result(of_rows.size(), of_columns.size());
    for (std::size_t i = 0; i < of_rows.size(); ++i)
      for (std::size_t j = 0; j < of_columns.size(); ++j) result(i, j) = all[of_rows[i] + of_columns[j] * n()];
    return result;
  }
  dense_matrix<T> expected_complement() const {
    dense_matrix<T> s = part(last, last);
    // x solves A(first, first) x = A(first, last), and the loops then take A(last, first) x from
    // A(last, last). The block of the rows that weren't chosen must have an inverse of its own,
    // even if the whole matrix has one.
    const dense_matrix<T> x = solve_dense(part(first, first), part(first, last)), left = part(last, first);
    for (std::int64_t i = 0; i < s.rows; ++i)
      for (std::int64_t k = 0; k < left.columns; ++k)
        for (std::int64_t j = 0; j < s.columns; ++j) s(i, j) -= left(i, k) * x(k, j);
    return s;
  }
  // Without `others`, the right-hand sides of the rows that weren't chosen are 0.
  std::vector<T> expected_solution(bool others = true) const {
    std::vector<std::int64_t> all(n());
    std::iota(all.begin(), all.end(), 0);
    dense_matrix<T> rhs(n(), columns);
    for (std::int64_t i = 0; i < n(); ++i)
      for (std::int64_t c = 0; c < columns; ++c) rhs(i, c) = others || marks[i] == 1 ? b[c * n() + i] : T(0);
    const dense_matrix<T> solution = solve_dense(part(all, all), rhs);
    std::vector<T> result(b.size());
    for (std::int64_t i = 0; i < n(); ++i)
      for (std::int64_t c = 0; c < columns; ++c) result[c * n() + i] = solution(i, c);
    return result;
  }
  // What a caller does between the first and the last step.
  void solve_reduced(const dense_matrix<T>& complement, std::vector<T>& vectors) const {
    // Only the chosen rows' entries are read and replaced. The others keep what the forward step
    // left, for the steps that follow.
    dense_matrix<T> rhs(last.size(), columns);
    for (std::size_t i = 0; i < last.size(); ++i)
      for (std::int64_t c = 0; c < columns; ++c) rhs(i, c) = vectors[c * n() + last[i]];
    const dense_matrix<T> solution = solve_dense(complement, rhs);
    for (std::size_t i = 0; i < last.size(); ++i)
      for (std::int64_t c = 0; c < columns; ++c) vectors[c * n() + last[i]] = solution(i, c);
  }

  void* handle[64] = {};
  I parameters[64] = {};
  std::vector<I> marks;
  std::vector<std::int64_t> first, last;
  std::vector<T> b, x;

 private:
  static std::vector<I> evenly(std::int64_t n, std::int64_t chosen) {
    std::vector<I> marks(n);
    // With n = 10 and 3 chosen, this marks rows 0, 3 and 6. The rows are distinct as long as
    // chosen is at most n, and with none chosen the division isn't reached.
    for (std::int64_t k = 0; k < chosen; ++k) marks[k * n / chosen] = 1;
    return marks;
  }
  // Pivots are good where they stand, whichever rows are chosen.
  static sparse_matrix<T, I> well_conditioned(const pattern& rows, int kind) {
    sparse_matrix<T, I> a = make_matrix<T, I>(rows, kind);
    // Mixed signs would contradict a definite kind, so those matrices stay as they were made. Only
    // diagonal entries that are stored can be replaced.
    for (I i = 0; i < a.n && !is_definite(kind); ++i)
      for (I p = a.row_start[i]; p < a.row_start[i + 1]; ++p)
        if (a.columns[p] == i) a.values[p] = T(static_cast<real_of<T>>(i % 3 == 0 ? -12 : 12));
    return a;
  }

  // given_ is made from a_, and members are initialised in the order of their declaration, so a_
  // has to come first.
  sparse_matrix<T, I> a_, given_;
};

// Mode 1 analyses and factors, but mode 2 only factors. It therefore needs mode 1 before it in the
// list, or a caller that has run the analysis. With the default list, the factor left behind is
// the one expect_solutions needs.
template <class T, class I, class Solver>
void expect_complement_and_steps(rows_chooser<T, I, Solver>& u, double exact, std::initializer_list<int> modes = {1, 2}) {
  const std::vector<T> expected = u.expected_solution();
  const dense_matrix<T> complement = u.expected_complement();
  // The extra entry at the end must still be 77 after the call, or the solver wrote too far.
  std::vector<T> found(complement.values.size() + 1, T(77));
  for (int mode : modes) {
    u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = mode;
    ASSERT_EQ(u.run(mode == 1 ? NUQ_PDS_ANALYSE_AND_FACTOR : NUQ_PDS_FACTOR, u.b, found), 0);
    EXPECT_EQ(found.back(), T(77)) << "beyond the complement";
    EXPECT_LT(largest_difference(complement.values, found), exact);

    std::vector<T> x = u.b;
    ASSERT_EQ(u.run(NUQ_PDS_SOLVE_FORWARD, x, x), 0);
    // Mode 1 leaves the system of the chosen rows to the caller, who solves it between the steps.
    // In mode 2 the solver's own steps cover it.
    if (mode == 1) u.solve_reduced(complement, x);
    ASSERT_EQ(u.run(NUQ_PDS_SOLVE_DIAGONAL, x, x), 0);
    ASSERT_EQ(u.run(NUQ_PDS_SOLVE_BACKWARD, x, x), 0);
    EXPECT_LT(largest_difference(expected, x), exact) << "step by step, mode " << mode;
  }
}

// With a factor of all rows.
template <class T, class I, class Solver>
void expect_solutions(rows_chooser<T, I, Solver>& u, double exact) {
  const std::vector<T> expected = u.expected_solution(), from_chosen = u.expected_solution(false);
  // This is compared with the whole solution, so NUQ_PDS_PARTIAL_SOLVE must still be 0 here. The
  // loop below leaves it at 3.
  ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
  EXPECT_LT(largest_difference(expected, u.x), exact) << "at once";
  for (int partial : {1, 2, 3}) {
    u.parameters[NUQ_PDS_PARTIAL_SOLVE] = partial;
    // Settings 1 and 2 count only the chosen rows' right-hand sides, though u.b still holds the
    // others. Settings 1 and 3 return only the chosen rows.
    std::vector<T> wanted = partial == 3 ? expected : from_chosen;
    for (std::size_t i = 0; i < wanted.size(); ++i) {
      // 77 stands for an entry the solver must leave alone. The remainder finds the row in either
      // column: with n = 4, entry 6 belongs to row 2.
      if (partial != 2 && u.marks[i % u.n()] == 0) wanted[i] = T(77);
    }
    std::fill(u.x.begin(), u.x.end(), T(77));
    ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
    EXPECT_LT(largest_difference(wanted, u.x), exact) << "partial solve " << partial;
  }
}

template <class T, class I, class Solver>
void expect_complement_and_solutions(const pattern& rows, int kind, std::int64_t chosen) {
  const double exact = sizeof(real_of<T>) == 4 ? 2e-4 : 1e-12;
  rows_chooser<T, I, Solver> u(rows, kind, chosen);
  // Has to go first, as it makes the factor that the solutions use.
  expect_complement_and_steps(u, exact);
  expect_solutions(u, exact);
}

// By rows, and whole. Zeros don't belong to the pattern.
template <class T>
sparse_matrix<T, std::int64_t> from_dense(const std::vector<std::vector<double>>& rows, int kind) {
  sparse_matrix<T, std::int64_t> a{kind, static_cast<std::int64_t>(rows.size()), {0}, {}, {}};
  for (std::int64_t i = 0; i < a.n; ++i) {
    // Where only the upper triangle is stored, a row may end up empty. {{2, 0, 1}, {0, 3, -1}, {1,
    // -1, 0}} then gives the row starts 0, 2, 4, 4.
    for (std::int64_t j = stores_upper_triangle(kind) ? i : 0; j < a.n; ++j) {
      if (rows[i][j] == 0) continue;
      a.columns.push_back(j);
      a.values.push_back(T(rows[i][j]));
    }
    a.row_start.push_back(a.columns.size());
  }
  return a;
}

template <class T, class Solver>
void expect_beside_hard_pivots(std::initializer_list<int> kinds) {
  // In the second case, eliminating the first row leaves about 2^-33 as the next pivot, found by
  // cancellation from numbers near 1, hence the loose bound. The complement is about 1 - 2^-34 /
  // 2^-33 = 0.5, so an error in that pivot shows fully.
  const double k = 1e5, leak = std::ldexp(1.0, -33), weak = std::ldexp(1.0, -17);
  const struct {
    const char* name;
    std::vector<std::vector<double>> matrix;
    std::vector<std::int64_t> chosen;
    double exact;
    // False where the rows that weren't chosen can't be eliminated by themselves. In the last case
    // that block is a single 0, though the whole matrix has an inverse.
    bool has_complement = true;
  } cases[] = {
      {"springs joined by a multiplier", {{k, 0, 0, 1}, {0, k, -k, -1}, {0, -k, k, 0}, {1, -1, 0, 0}}, {0, 0, 1, 0}, 1e-10},
      {"nothing but a leak holds the others", {{1 + leak, -1, 0}, {-1, 1, weak}, {0, weak, 1}}, {0, 0, 1}, 1e-4},
      {"a multiplier between chosen rows", {{2, 0, 1}, {0, 3, -1}, {1, -1, 0}}, {1, 1, 0}, 1e-10, false},
  };
  for (const auto& c : cases) {
    for (const int kind : kinds) {
      for (const int scaling : {0, 1}) {
        for (const int on_disk : {0, 1}) {
          SCOPED_TRACE(testing::Message() << c.name << ", kind " << kind << ", scaling " << scaling << ", on disk " << on_disk);
          rows_chooser<T, std::int64_t, Solver> u(from_dense<T>(c.matrix, kind), c.chosen);
          u.parameters[NUQ_PDS_SCALING] = scaling;
          u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
          if (c.has_complement) {
            expect_complement_and_steps(u, c.exact);
          } else {
            ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
          }
          expect_solutions(u, c.exact);
        }
      }
    }
  }
}

// A pivot that is large beside the others may be small beside the chosen row. It takes huge terms from that, and the next ones
// give them back.
template <class Solver>
void expect_complement_behind_a_chain() {
  constexpr std::int64_t n = 24;
  std::vector<std::vector<double>> chain(n, std::vector<double>(n));
  // Starts at 2, so row 0 isn't tied to row 1. The chosen row meets the chain only in row 2.
  for (std::int64_t i = 2; i < n; ++i) chain[i - 1][i] = chain[i][i - 1] = 1;
  chain[0][2] = chain[2][0] = 1;
  // Eliminating row 1 leaves -1e-9 on row 2's diagonal. Taken as a pivot, that would add 1e9 to
  // the chosen row's diagonal, while the true complement is only about 1e-3.
  chain[1][1] = 1e9;
  chain[n - 1][n - 1] = 1e-3;
  std::vector<std::int64_t> chosen(n);
  chosen[0] = 1;
  for (const int on_disk : {0, 1}) {
    SCOPED_TRACE(testing::Message() << "on disk " << on_disk);
    rows_chooser<double, std::int64_t, Solver> u(from_dense<double>(chain, -2), chosen);
    u.parameters[NUQ_PDS_SCALING] = 1;
    u.parameters[NUQ_PDS_OUT_OF_CORE] = on_disk;
    expect_complement_and_steps(u, 1e-10, {1});
    EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
  }
}

// Chosen rows come last, and these ties have nothing else to hold on to: one has no pivot, and the other one's costs half of
// the digits.
template <class Solver>
void expect_solutions_around_ties() {
  // In the soft tie, eliminating the last row adds 1 / slack = 1e10 to 0.7 and 0.4, of which a
  // double then keeps only about six decimals.
  constexpr double bond = 1e-19, slack = 1e-10;
  const struct {
    const char* name;
    std::vector<std::vector<double>> matrix;
    std::vector<std::int64_t> chosen;
  } cases[] = {
      {"atoms", {{2 * bond, -bond, 0, 1}, {-bond, 2 * bond, -bond, 0}, {0, -bond, bond, -1}, {1, 0, -1, 0}}, {1, 0, 1, 0}},
      {"a soft tie", {{0.7, 0, 1}, {0, 0.4, -1}, {1, -1, -slack}}, {1, 1, 0}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    rows_chooser<double, std::int64_t, Solver> u(from_dense<double>(c.matrix, -2), c.chosen);
    u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 0;
    u.parameters[NUQ_PDS_SCALING] = 1;
    u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 2;
    u.parameters[NUQ_PDS_PARTIAL_SOLVE] = 3;
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    // Back to 0, because expect_solutions begins with a solve for all rows.
    u.parameters[NUQ_PDS_PARTIAL_SOLVE] = 0;
    expect_solutions(u, 1e-12);
  }
}

// A film of oil lets next to nothing through for its pressure, beside what two wider gaps do. The thinnest one has its pivot
// replaced; others keep theirs, and hide what the gaps let through themselves.
template <class Solver>
void expect_steps_beside_small_pivots() {
  for (const int kind : {-2, 11}) {
    for (const double film : {1e-15, 1e-12, 1e-6}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", a film of " << film);
      rows_chooser<double, std::int64_t, Solver> u(from_dense<double>({{film, 2, 1}, {2, 1, 0}, {1, 0, 3}}, kind), {0, 1, 1});
      u.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 2;
      // Mode 2 alone doesn't analyse, so that has to happen here.
      ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
      expect_complement_and_steps(u, 1e-12, {2});
      EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], film < 1e-14 ? 1 : 0);

      u.parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 0;  // the factor is the same
      std::vector<double> x = u.b;
      // No solve_reduced in between, since the factor from mode 2 includes the chosen rows.
      for (const int phase : {NUQ_PDS_SOLVE_FORWARD, NUQ_PDS_SOLVE_DIAGONAL, NUQ_PDS_SOLVE_BACKWARD})
        ASSERT_EQ(u.run(phase, x, x), 0);
      EXPECT_LT(largest_difference(u.expected_solution(), x), 1e-12);
    }
  }
}

}  // namespace nuq::test
