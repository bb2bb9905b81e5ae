/*
 * Computes eigenvectors of tridiagonal matrices by inverse iteration, from eigenvalues found
 * beforehand. The constructor of a problem cuts the matrix into blocks, finds the eigenvalues of
 * each and notes which block they belong to; solve passes all this on, and expect_solved checks
 * orthogonality and residuals. Other tests spoil a finished problem first, with a NaN, other block
 * numbers or a wrong order, and then look at info, ifail and the vectors.
 */
#include <cmath>
#include <numeric>

#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct InverseIteration : testing::Test {};
TYPED_TEST_SUITE(InverseIteration, real_types);

// A tridiagonal matrix in blocks, with all of its eigenvalues.
template <class T>
struct problem {
  // d must be declared before w, which the constructor starts as a copy of it. w is grouped by
  // block and ascends within each one; iblock and isplit count from 1.
  std::vector<T> d, e, w;
  std::vector<index_t> iblock, isplit;

  problem(std::vector<T> diagonal, std::vector<T> off_diagonal, std::vector<index_t> ends)
      : d(std::move(diagonal)), e(std::move(off_diagonal)), w(d), isplit(std::move(ends)) {
    // sterf destroys the off-diagonal it gets and turns the diagonal into eigenvalues, so it works
    // on scratch and w while d and e keep the matrix.
    std::vector<T> scratch = e;
    index_t start = 0, info;
    for (std::size_t block = 0; block < isplit.size(); ++block) {
      // The last row of a block counted from 1 is the first row of the next counted from 0. With
      // the ends 10 and 30 the sizes are 10 and 20, and e[9] is set to 0.
      const index_t size = isplit[block] - start;
      core::sterf(&size, w.data() + start, scratch.data() + start, &info);
      iblock.insert(iblock.end(), size, static_cast<index_t>(block) + 1);
      start = isplit[block];
      // The coupling to the next block is cut, so that residuals are taken for the matrix whose
      // eigenvalues w holds. The last block has no next one, and for a single row e may be empty.
      if (start < static_cast<index_t>(d.size())) e[start - 1] = 0;
    }
  }
  index_t order() const { return static_cast<index_t>(d.size()); }

  index_t solve(matrix<T>& z, std::vector<index_t>& ifail) const {
    // The number of columns of z says how many vectors are wanted.
    const index_t n = order(), m = *z.columns();
    std::vector<T> work(5 * n);
    std::vector<index_t> iwork(n);
    index_t info = -99;
    driver::stein(&n, d.data(), e.data(), &m, w.data(), iblock.data(), isplit.data(), z.data(), z.ld(), work.data(),
                  iwork.data(), ifail.data(), &info);
    return info;
  }

  void expect_solved(const char* name) const {
    SCOPED_TRACE(name);
    const index_t n = order();
    // Neither the 3s here nor the 7s in ifail may survive the call.
    matrix<T> z(n, n, 3);
    std::vector<index_t> ifail(n, 7);
    ASSERT_EQ(solve(z, ifail), 0);
    EXPECT_EQ(ifail, std::vector<index_t>(n));
    EXPECT_LT(orthogonality_error(z), sound);
    const matrix<T> product = filled<T>(n, n, [&](index_t i, index_t j) {
      return d[i] * z(i, j) + (i > 0 ? e[i - 1] * z(i - 1, j) : 0) + (i + 1 < n ? e[i] * z(i + 1, j) : 0);
    });
    EXPECT_LT(error(product, filled<T>(n, n, [&](index_t i, index_t j) { return z(i, j) * w[j]; })), sound);
  }
};

// Copies of a small matrix that hang together by little: clusters of as many equal eigenvalues.
template <class T>
problem<T> clustered(index_t n, std::vector<index_t> ends) {
  std::vector<T> d(n), e(n, 1);
  for (index_t i = 0; i < n; ++i) {
    // A thousand rows make 50 copies of 20 rows, so there are 20 clusters of 50 eigenvalues.
    d[i] = static_cast<T>(i % 20);
    if (i % 20 == 19) e[i] = 4 * std::numeric_limits<T>::epsilon();
  }
  return {d, e, std::move(ends)};
}

TYPED_TEST(InverseIteration, GivesOrthogonalVectorsInEveryTeam) {
  using T = TypeParam;
  // The second problem is cut into blocks of 1, 499, 1 and 499 rows.
  const problem<T> clusters = clustered<T>(1000, {1000}), blocks = clustered<T>(1000, {1, 500, 501, 1000});
  for (const int granted : {1, 3, 8}) {
    const with_threads count(8);
    const with_granted cap(granted);
    clusters.expect_solved("clusters");
    blocks.expect_solved("blocks");
  }
  problem<T>({3}, {}, {1}).expect_solved("one row");
  problem<T>(fractions<T>(30, 1), fractions<T>(30, 2), {10, 30}).expect_solved("small");
}

// One row needs no blocks.
TEST(InverseIteration, OfOneRowReadsNothingButTheOrder) {
  const index_t one = 1;
  double z = 0;
  index_t ifail = 7, info = 7;
  driver::stein(&one, static_cast<double*>(nullptr), nullptr, &one, nullptr, nullptr, nullptr, &z, &one, nullptr, nullptr,
                &ifail, &info);
  EXPECT_EQ(z, 1);
  EXPECT_EQ(ifail, 0);
  EXPECT_EQ(info, 0);
}

TEST(InverseIteration, ListsVectorsThatFailed) {
  problem<double> p(fractions<double>(1000, 1), fractions<double>(1000, 2), {990, 1000});
  // Set after the constructor has run, so the eigenvalues are still finite. It spoils the block of
  // rows 991 to 1000: its ten vectors fail, and ifail lists their numbers first and then zeros.
  p.d[995] = std::numeric_limits<double>::quiet_NaN();
  std::vector<index_t> expected(1000);
  std::iota(expected.begin(), expected.begin() + 10, 991);
  for (const int threads : {1, 4}) {
    const with_threads count(threads);
    matrix<double> z(1000, 1000);
    std::vector<index_t> ifail(1000);
    EXPECT_EQ(p.solve(z, ifail), 10);
    EXPECT_EQ(ifail, expected);
  }
}

TYPED_TEST(InverseIteration, EigenvaluesThatHaventConvergedGetNoVector) {
  using T = TypeParam;
  const index_t n = 1000, unconverged = 3;
  problem<T> p(fractions<T>(n, 1), fractions<T>(n, 2), {10, n});
  std::fill_n(p.iblock.begin(), unconverged, -1);
  for (const int threads : {1, 4}) {
    const with_threads count(threads);
    matrix<T> z(n, n, 3);
    std::vector<index_t> ifail(n, 7);
    EXPECT_EQ(p.solve(z, ifail), 0);
    for (index_t j = 0; j < n; ++j) {
      const index_t rows = n, unit = 1;
      // A column left at its 3s would have a norm of about 95. Unconverged ones must be set to 0,
      // and the others have unit length.
      EXPECT_NEAR(xnrm2(&rows, &z(0, j), &unit), j < unconverged ? 0 : 1, 1e-3) << j;
    }
  }
  std::fill(p.iblock.begin(), p.iblock.end(), 0);
  // With the same block number for all, the values must ascend across the borders of the blocks
  // too, or argument 5 would be refused.
  std::sort(p.w.begin(), p.w.end());
  matrix<T> z(n, n, 3);
  std::vector<index_t> ifail(n, 7);
  EXPECT_EQ(p.solve(z, ifail), 0);
  EXPECT_EQ(z, matrix<T>(n, n));
}

TEST(InverseIteration, RefusesWhatIsOutOfOrder) {
  const with_reports reports;
  problem<double> p({1, 2, 3, 4}, {0, 0, 0, 0}, {2, 4});
  matrix<double> z(4, 4);
  std::vector<index_t> ifail(4);
  // w becomes 1, 2, 4, 3, which descends within block 2.
  std::swap(p.w[2], p.w[3]);
  EXPECT_EQ(p.solve(z, ifail), -5);
  // The block numbers become 2, 1, 2, 1. Neighbours no longer share a block, so the order of w
  // isn't what is refused now.
  std::swap(p.iblock[0], p.iblock[3]);
  EXPECT_EQ(p.solve(z, ifail), -6);
  EXPECT_EQ(reports.take(), "DSTEIN 5;DSTEIN 6;");
}

}  // namespace
}  // namespace nuq::test
