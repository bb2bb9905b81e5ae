/*
 * Counts the eigenvalues of symmetric matrices in an interval and compares the number with
 * eigenvalues found by dense means or known from a formula. Some tests run whole routines, which
 * either choose an interval for a wanted number or count between two given bounds. Others follow
 * the steps of the estimate: moments become coefficients, these become counts, and from the
 * coefficients a point is searched or an interval is divided. The last test finds all eigenvalues
 * of a grid in an interval, copies included.
 */
#include <numbers>

#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/support/dense_eigen.hpp"
#include "support/switches.hpp"

// How many eigenvalues there are, by estimates and exactly, and all those of an interval.
namespace nuq::test {
namespace {

constexpr nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0},
    lower{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};

// The lower bound is left out and the upper one belongs to the interval, so an eigenvalue on the
// border of two neighbouring intervals is counted once.
index_t count_of(const std::vector<double>& values, double above, double up_to) {
  return std::count_if(values.begin(), values.end(), [&](double value) { return value > above && value <= up_to; });
}

template <class Pair>
class EigenvalueCounts : public testing::Test {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using routines = eigen_routines<T, I>;

  const with_threads on_one{1};  // teams for thousands of small products would take long
};
TYPED_TEST_SUITE(EigenvalueCounts, eigen_types);

TYPED_TEST(EigenvalueCounts, AreExactInTheIntervalFound) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const index_t n = 100, k = 15;
  const matrix<double> dense = random_symmetric(n, 1), second = random_positive(n, 2);
  for (const nuq_sparse_descriptor& of : {general, lower}) {
    const matrix_under_test<T, I> a(stored_as<T>(dense, of), {}), b(stored_as<T>(second, of), {});
    for (const char which : {'L', 'S'}) {
      SCOPED_TRACE(testing::Message() << which << ", type " << of.type);
      I count = 0;
      T from, to;
      ASSERT_EQ(TestFixture::routines::evcount(&which, n, a.handle(), of, k, &count, &from, &to), 0);
      // The routine chooses the interval itself, and where it lies may vary, but the count in it
      // has to be exact.
      EXPECT_EQ(count, count_of(all_eigenvalues(dense), from, to));
      // The number expected is a third above k: 15 + 5 = 20, give or take 20 / 3 = 6, so 14 to 26
      // are accepted.
      EXPECT_NEAR(count, k + k / 3, (k + k / 3) / 3);

      // Three steps that need this order: the upper triangle of b goes into rows, columns and
      // values, factorize_matrix factors it, and gvcount works with the finished record.
      b_factor_record<T, I> factor = {};
      ASSERT_EQ(TestFixture::routines::convert_to_upper_tr(b.handle(), of, &factor.rows, &factor.columns, &factor.values), 0);
      ASSERT_EQ(TestFixture::routines::factorize_matrix(n, &factor), 0);
      ASSERT_EQ(TestFixture::routines::gvcount(&which, n, a.handle(), of, b.handle(), factor, k, &count, &from, &to), 0);
      EXPECT_EQ(count, count_of(all_eigenvalues(dense, second), from, to));
      // At most a tenth of k may be missing: 15 - 1 = 14 are enough.
      EXPECT_GE(count, k - k / 10);
      // The solver is released first, while the arrays of the record it is called with still
      // exist. After that the blocks of the record are freed one by one.
      call_solver(factor, I{NUQ_PDS_RELEASE}, I{n});
      for (void* block :
           {static_cast<void*>(factor.rows), static_cast<void*>(factor.columns), static_cast<void*>(factor.values),
            static_cast<void*>(factor.solver), static_cast<void*>(factor.permutation), static_cast<void*>(factor.parameters)})
        nuq_serv_free(block);
    }
  }
}

// Columns beyond the last row count too.
TYPED_TEST(EigenvalueCounts, UpperTriangleOfAWideMatrix) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  matrix<T> wide(2, 100'000);
  // The entries are in columns 0, 9999 and so on up to 99990, eleven in each row. Row 1 loses the
  // one in column 0, which is below the diagonal, so 11 and 10 entries give the starts 1, 12 and
  // 22. Each value is its column counted from 1, so values and columns can be compared directly.
  for (index_t j = 0; j < 100'000; j += 9'999) wide(0, j) = wide(1, j) = static_cast<T>(j + 1);
  const matrix_under_test<T, I> a(wide, {.sorted = true});
  triangle_rows<T, I> upper;
  ASSERT_EQ(upper.take(a.handle(), general), 0);
  EXPECT_EQ(std::vector(upper.rows.get(), upper.rows.get() + 3), (std::vector<I>{1, 12, 22}));
  for (I e = 0; e < 21; ++e) EXPECT_EQ(upper.values[e], static_cast<T>(upper.columns[e]));
}

// From the signs of two factors, whatever the storage. The answer tells whether the number is near the target.
TYPED_TEST(EigenvalueCounts, BetweenTwoNumbers) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // 60 can be divided by both block sizes, 2 and 3.
  const index_t n = 60;
  const matrix<double> dense = random_symmetric(n, 1), second = random_positive(n, 2);
  const std::vector<double> values = all_eigenvalues(dense), of_pencil = all_eigenvalues(dense, second);
  const storage_case storages[] = {
      {.base = 1},
      {.format = storage_format::bsr, .block_size = 2},
      {.format = storage_format::bsr, .base = 1, .block_size = 3, .block_layout = NUQ_SPARSE_COLUMN_MAJOR}};
  for (const storage_case& storage : storages) {
    SCOPED_TRACE(testing::Message() << storage);
    const matrix_under_test<T, I> a(stored_as<T>(dense, lower), storage), b(stored_as<T>(second, lower), storage);
    // The count must be the same for both targets, and just the answer changes: 1 if the target is
    // the true number, 0 if it is three times as large. The interval has to hold at least one
    // eigenvalue, or both targets would be 0 and ask for different answers.
    const auto expect_count = [&](index_t expected, const auto& check) {
      for (const auto& [target, answer] : {std::pair{expected, 1}, std::pair{3 * expected, 0}}) {
        I count = -1;
        EXPECT_EQ(check(static_cast<I>(target), &count), answer) << "target " << target;
        EXPECT_EQ(count, expected);
      }
    };
    // The bounds are rounded to T before the dense count too, so both sides use the very same
    // interval.
    const T from = static_cast<T>(-1.01), to = static_cast<T>(2.02);
    expect_count(count_of(values, from, to), [&](I target, I* count) {
      return TestFixture::routines::sylvestr_check_ev(n, a.handle(), lower, target, count, from, to);
    });
    const T less = static_cast<T>(-0.101), more = static_cast<T>(0.502);
    expect_count(count_of(of_pencil, less, more), [&](I target, I* count) {
      return TestFixture::routines::sylvestr_check_gv(n, a.handle(), b.handle(), lower, target, count, less, more);
    });
  }
}

// With exact moments the expansion counts to within 2, at both ends.
TYPED_TEST(EigenvalueCounts, FollowFromMoments) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I n = 200, degree = 1024;
  std::vector<I> starts(n + 1), columns(n);
  std::vector<T> values(n), moments(degree);
  // A diagonal matrix, counted from 1, with the eigenvalues 0.5, 1.5 and so on up to 199.5. There
  // is one for each unit of length, so a number of eigenvalues is also a distance, on which the
  // checks below rely.
  for (I i = 0; i <= n; ++i) starts[i] = i + 1;
  for (I i = 0; i < n; ++i) columns[i] = i + 1, values[i] = static_cast<T>(i + 0.5);
  for (const char which : {'L', 'S'}) {
    // All eigenvalues lie between 0 and 200.
    const T center = which == 'L' ? n : 0;
    ASSERT_EQ(TestFixture::routines::cheb_pol_ev_exact(0, n, degree, starts.data(), columns.data(), values.data(),
                                                       moments.data(), center, n),
              0);
    std::vector<std::complex<T>> coefficients(degree), counts(4 * degree);
    ASSERT_EQ(TestFixture::routines::cheb_exp_coeff(degree, moments.data(), coefficients.data(), 0, &which), 0);
    ASSERT_EQ(TestFixture::routines::fft(coefficients.data(), counts.data(), degree, &which), 0);
    for (I i = 0; i <= degree; i += 64) {
      // Point i lies 200 * sin(pi / 2 * i / 1024) away from the center, and this is the number of
      // eigenvalues up to there as well: about 141.4 at i = 512, and 200 at the end.
      const double expected = n * std::sin(std::numbers::pi / 2 * static_cast<double>(i) / degree);
      EXPECT_NEAR(counts[i].real(), expected, 2) << which << " at " << i;
    }
    T point;
    for (const I target : {20, 150}) {
      // Looks for the point that has `target` eigenvalues between itself and the center. For 20 of
      // them it is near 180 with L and near 20 with S.
      ASSERT_EQ(TestFixture::routines::bisection(degree, coefficients.data(), target, &point, center, T(n), center, n - center),
                0);
      EXPECT_NEAR(std::abs(point - center), target, 2);
    }
    // Just the outer bounds are given, the first of the lower and the last of the upper ones, and
    // the call fills in those between. The interval has 100 eigenvalues, so each of the 4 parts
    // should get 25 and be about 25 long.
    std::vector<T> lowers{which == 'L' ? T(100) : T(0), 0, 0, 0}, uppers{0, 0, 0, which == 'L' ? T(200) : T(100)};
    ASSERT_EQ(
        TestFixture::routines::subdivide(&which, coefficients.data(), 100, 4, degree, lowers.data(), uppers.data(), center, n),
        0);
    for (int part = 0; part < 4; ++part) EXPECT_NEAR(uppers[part] - lowers[part], 25, 3) << "part " << part;
  }
}

TYPED_TEST(EigenvalueCounts, MomentsGoOnWhereTheyStopped) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I n = 40, vectors = 20, half = 32, degree = 64;
  const matrix_under_test<T, I> a(stored_as<T>(random_symmetric(n, 1), general), {});
  const auto run = [&](std::vector<I> degrees, I unused_size) {
    std::vector<T> moments(degree), even(n * vectors), odd(n * vectors);
    // The moments, both sets of vectors and `known` outlive the single call, because a later call
    // goes on from what the earlier one left in them.
    I known = 0;
    for (const I each : degrees) {
      EXPECT_EQ(TestFixture::routines::cheb_pol_ev(vectors, n, unused_size, each, &known, a.handle(), general, moments.data(),
                                                   even.data(), odd.data(), 0, 0, 10),
                0);
      EXPECT_EQ(known, each);
    }
    return moments;
  };
  // Compared without a tolerance: 32 moments carried on to 64 must be the same numbers as 64 at
  // once. The third argument is 0 in one run and n in the other, and mustn't matter.
  EXPECT_EQ(run({half, degree}, 0), run({degree}, n));
}

// Vectors of the matrix itself have an element for each column, whatever the number of rows says.
TYPED_TEST(EigenvalueCounts, LanczosStepsOfAMatrixDontNeedItsRows) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I n = 40, steps = 5;
  const matrix_under_test<T, I> a(stored_as<T>(random_symmetric(n, 1), general), {});
  const auto diagonal = [&](I rows) {
    // `next` is all ones at the start of both runs, so their diagonals can be compared exactly.
    std::vector<T> basis(n * steps), next(n, T(1)), alpha(steps), beta(steps);
    I reached = steps;
    EXPECT_EQ(TestFixture::routines::m_step_lanczos('N', "R", 0, rows, n, 0, a.handle(), general, &reached, basis.data(),
                                                    next.data(), alpha.data(), beta.data(), 3, basis.data()),
              0);
    EXPECT_EQ(reached, steps);
    return alpha;
  };
  EXPECT_EQ(diagonal(0), diagonal(n));
}

// The eigenvalues of a square grid: most of them are double, and one has as many copies as a side has points.
template <class T>
struct grid {
  explicit grid(index_t side) : n(side * side) {
    for (index_t i = 0; i < n; ++i) {
      // Stores the upper triangle, counted from 1: the point itself, its right neighbour unless
      // the line of the grid ends here, and the point in the next line if there is one. Joining in
      // this order keeps the columns of a row rising.
      const auto join = [&](index_t j, double value) { columns.push_back(j + 1), values.push_back(static_cast<T>(value)); };
      join(i, 4);
      if (i % side + 1 < side) join(i + 1, -1);
      if (i + side < n) join(i + side, -1);
      rows.push_back(static_cast<index_t>(columns.size()) + 1);
      // With p and q from 1 to `side`, each pair gives the eigenvalue 4 - 2 cos(p * step) - 2
      // cos(q * step). Exchanging p and q gives the same one again, and where p + q = side + 1 the
      // cosines cancel, so 4 appears `side` times.
      const double step = std::numbers::pi / static_cast<double>(side + 1);
      expected.push_back(4 - 2 * std::cos(step * static_cast<double>(i % side + 1)) -
                         2 * std::cos(step * static_cast<double>(i / side + 1)));
    }
    std::sort(expected.begin(), expected.end());
  }
  index_t n;
  // Holds the start of the first row from the beginning, and the constructor adds the end of each
  // row.
  std::vector<index_t> rows{1}, columns;
  std::vector<T> values;
  std::vector<double> expected;
};

TYPED_TEST(EigenvalueCounts, NoneIsMissingInAnInterval) {
  using T = typename TestFixture::T;
  if (sizeof(typename TestFixture::I) == 4) return;  // the core layer has integers of one width
  const double tolerance = sizeof(T) == 8 ? 1e-10 : 2e-5;
  const grid<T> a(34);
  // The lower end, the middle with the 34 copies of 4, and a range without eigenvalues, since all
  // of them are below 8.
  for (const auto& [from, to] : {std::pair{-0.1, 1.03}, std::pair{3.91, 4.07}, std::pair{9.0, 10.0}}) {
    SCOPED_TRACE(from);
    const T lower = static_cast<T>(from), upper = static_cast<T>(to);
    // The first eigenvalue above `from`, by the same rule as count_of, so the `count` ones from
    // here on are those of the interval.
    const auto first = std::upper_bound(a.expected.begin(), a.expected.end(), from);
    const index_t count = count_of(a.expected, from, to);
    // Room for exactly the right number has to be enough, and one place less has to be reported.
    // In the empty interval one less would be -1, which is skipped.
    for (index_t room : {count, count - 1}) {
      if (room < 0) continue;
      // One more than the room, so that the arrays aren't empty when the room is 0.
      std::vector<T> values(room + 1), vectors(a.n * (room + 1)), residuals(room + 1);
      index_t words[core::feast_words], loops, m, info;
      nuq_feast_feastinit(words);
      // Set after feastinit, which fills `words` and would overwrite it.
      words[2] = sizeof(T) == 8 ? 12 : 5;
      T accuracy;
      core::scsrev("U", &a.n, a.values.data(), a.rows.data(), a.columns.data(), words, &accuracy, &loops, &lower, &upper, &room,
                   values.data(), vectors.data(), &m, residuals.data(), &info);
      ASSERT_EQ(info, room < count ? core::not_enough_room : 0);
      if (room < count) continue;
      ASSERT_EQ(m, count);
      // The values are expected in rising order with each copy listed, so they are compared one by
      // one. A missing copy would already show in m.
      for (index_t i = 0; i < m; ++i) {
        EXPECT_NEAR(values[i], *(first + i), tolerance);
        EXPECT_LT(residuals[i], 100 * tolerance);
      }
    }
  }
}

}  // namespace
}  // namespace nuq::test
