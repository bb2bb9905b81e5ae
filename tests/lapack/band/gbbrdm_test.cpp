/*
 * Tests gbbrdm, which reduces a band matrix A to a bidiagonal B with orthogonal or unitary Q and
 * PT. The reduction struct asks for the work size, runs the driver and keeps its outputs;
 * expect_reduced then checks that Q * B * PT gives A again and compares the other values of vect
 * and layout with that run. Where the driver leaves reflectors in the matrix, multiply_out has to
 * form Q and PT first. Further tests cover teams, repeatability and error codes.
 */
#include "lapack/drivers.hpp"
#include "lapack/reflectors.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct BandToBidiagonal : testing::Test {};
TYPED_TEST_SUITE(BandToBidiagonal, all_types);

struct shape {
  index_t m, n, kl, ku;
  friend std::ostream& operator<<(std::ostream& out, const shape& s) {
    return out << s.m << " x " << s.n << ", kl = " << s.kl << ", ku = " << s.ku;
  }
};

template <class T>
matrix<T> band_matrix(const shape& s) {
  // Stored in full, column by column, with zeros outside the band. expect_reduced builds the
  // matrix a second time to compare with, so the same shape must give the same values.
  const std::vector<T> values = fractions<T>(s.m * s.n, 1);
  return filled<T>(s.m, s.n, [&](index_t i, index_t j) { return i - j <= s.kl && j - i <= s.ku ? values[i + j * s.m] : T{}; });
}

template <class T>
struct reduction {
  // With matrices of the right order q and pt start as the identity.
  reduction(const shape& given, const char* vect, index_t layout, bool has_short_work)
      : s(given), a(band_matrix<T>(s)), q(identity<T>(s.m)), pt(identity<T>(s.n)) {
    // The first call, with lwork = -1, only asks for the work size. The lambda captures lwork by
    // reference, so the second call sees the real size. info starts as 7 so that a driver that
    // never sets it fails the check.
    index_t lwork = -1, info = 7;
    T length;
    const auto call = [&](T* work) {
      driver::gbbrdm(vect, &layout, &s.m, &s.n, &s.m, &s.kl, &s.ku, a.data(), a.ld(), q.data(), q.ld(), pt.data(), pt.ld(),
                     static_cast<T*>(nullptr), &s.m, work, &lwork, &info);
    };
    call(&length);
    // The short size is the least that the driver accepts: for 37 x 37 with kl = 3 and ku = 2 it
    // is 2 * (5 + 37) = 84.
    lwork = has_short_work ? 2 * (s.kl + s.ku + std::max(s.m, s.n)) : static_cast<index_t>(std::real(length));
    work.resize(lwork);
    call(work.data());
    EXPECT_EQ(info, 0);
  }

  matrix<T> bidiagonal() const {
    // The diagonal starts at work[0] and the superdiagonal at work[n]: with n = 5, the element in
    // row 0 and column 1 is work[5].
    return filled<T>(s.m, s.n, [&](index_t i, index_t j) { return i == j ? work[i] : i + 1 == j ? work[s.n + i] : T{}; });
  }

  // From the reflectors that are left in the matrix.
  void multiply_out() {
    const index_t longer = std::max(s.m, s.n), step = s.kl + s.ku;
    // The first factors of the lines fill the last 2 * longer elements of work, the left ones
    // before the right ones.
    const T *const left = work.data() + work.size() - 2 * longer, *const right = left + longer;
    // Vectors stand behind their factors, in a column or as conjugates in a row.
    const auto times_line = [&](matrix<T> x, index_t start, index_t first_length, T tau, const auto& factor,
                                const auto& element) {
      const index_t end = *x.columns();
      // Follows the chain of reflectors of one column or row. With kl = 3 and ku = 4, column 0 has
      // one of length 4 at 0, then ones of length 7 at 4, 11, 18 and so on. Only the first takes
      // its factor from work; the later ones find it in the matrix at head, where the vector's
      // leading 1 is implied.
      for (index_t head = start, length = first_length; head < end; head += length, length = step) {
        if (head > start) tau = factor(head);
        x = times_reflector(x, tau, [&](index_t i) {
          if (i == head) return T{1};
          return i > head && i < head + length ? element(i) : T{};
        });
        // With step 0 the head would stop moving after the first round and the loop would never
        // end.
        if (step <= 1) break;
      }
      return x;
    };
    matrix<T> p = identity<T>(s.n);
    for (index_t j = 0; j < std::min(s.m, s.n); ++j) {
      const auto in_column = [&](index_t i) { return a(i, j); };
      const auto in_row = [&](index_t i) { return a(j, i); };
      q = times_line(q, j, s.kl + 1, left[j], in_column, in_column);
      // Without a band beside the diagonal, or in the last column, there is nothing to the right
      // to reduce.
      if (step == 0 || j + 1 == s.n) continue;
      p = times_line(p, j + 1, step, right[j + 1], in_row, [&](index_t i) { return conjugate(a(j, i)); });
    }
    pt = adjoint(p);
  }

  shape s;
  matrix<T> a, q, pt;
  std::vector<T> work;
};

template <class T>
void expect_reduced(const shape& s, bool has_short_work) {
  SCOPED_TRACE(testing::Message() << s << (has_short_work ? ", short work array" : ""));
  const matrix<T> a = band_matrix<T>(s);
  reduction<T> plain(s, "B", 1, has_short_work);
  // In this case q and pt aren't formed by the driver, so they are multiplied out here, and the
  // comparisons after the return below are skipped.
  const bool leaves_reflectors = is_complex<T> && !has_short_work && nuq_serv_get_max_threads() > 1;
  if (leaves_reflectors) plain.multiply_out();
  const matrix<T> b = plain.bidiagonal();
  EXPECT_LT(orthogonality_error(plain.q), sound);
  EXPECT_LT(orthogonality_error(plain.pt), sound);
  EXPECT_LT(error(plain.q * b * plain.pt, a), sound);
  for (const T& x : std::vector<T>(plain.work.begin(), plain.work.begin() + 2 * s.n - 1)) EXPECT_EQ(std::imag(x), 0);

  // Leaving out the vectors must not change a single bit of B.
  EXPECT_EQ(reduction<T>(s, "N", 1, has_short_work).bidiagonal(), b);
  if (leaves_reflectors) return;
  // Layout 0 must give the adjoints of q and pt, and "Q" or "P" alone must leave the other matrix
  // as the identity.
  const reduction<T> turned(s, "B", 0, has_short_work), q_alone(s, "Q", 1, has_short_work), p_alone(s, "P", 1, has_short_work);
  EXPECT_LT(error(turned.q, adjoint(plain.q)), sound);
  EXPECT_LT(error(turned.pt, adjoint(plain.pt)), sound);
  EXPECT_LT(error(q_alone.q, plain.q), sound);
  EXPECT_EQ(q_alone.pt, identity<T>(s.n));
  EXPECT_LT(error(p_alone.pt, plain.pt), sound);
  EXPECT_EQ(p_alone.q, identity<T>(s.m));
}

TYPED_TEST(BandToBidiagonal, IsTheSameMatrixInOtherBases) {
  for (const int threads : {1, 3}) {
    SCOPED_TRACE(testing::Message() << threads << " threads");
    const with_threads count(threads);
    for (const auto& [kl, ku] : {std::pair{0, 0}, {0, 1}, {1, 0}, {1, 1}, {3, 2}, {7, 0}, {0, 6}}) {
      for (const auto& [m, n] : {std::pair{1, 1}, {2, 2}, {1, 5}, {5, 1}, {37, 37}, {45, 31}, {31, 45}}) {
        for (const bool has_short_work : {false, true}) expect_reduced<TypeParam>({m, n, kl, ku}, has_short_work);
      }
    }
  }
}

TYPED_TEST(BandToBidiagonal, InEveryTeam) {
  in_every_team([] { expect_reduced<TypeParam>({70, 70, 3, 4}, false); });
}

TEST(BandToBidiagonal, ResultsDontDependOnTiming) {
  const shape s{60, 60, 2, 3};
  // Computed before the thread count is set to 8, and compared exactly, so neither the count nor
  // the timing may change a bit.
  const matrix<double> first = reduction<double>(s, "N", 1, false).bidiagonal();
  const with_threads count(8);
  for (int repeat = 0; repeat < 20; ++repeat) ASSERT_EQ(reduction<double>(s, "N", 1, false).bidiagonal(), first);
}

TEST(BandToBidiagonal, ReportsWhatIsMissing) {
  const with_reports reports;
  const with_threads count(2);
  const index_t m = 6, n = 5, kl = 1, ku = 2, lwork = 100, small = 4, layout = 1;
  matrix<double> a(m, n), q(m, m), pt(n, n);
  std::vector<double> work(lwork);
  index_t info;
  // A negative info gives the position of the bad argument, with layout not counted: lda is 8, ldq
  // 10 and lwork 16.
  const auto result = [&](const char* vect, const index_t& lda, const index_t& ldq, const index_t& length) {
    driver::gbbrdm(vect, &layout, &m, &n, &m, &kl, &ku, a.data(), &lda, q.data(), &ldq, pt.data(), pt.ld(), q.data(), &m,
                   work.data(), &length, &info);
    return info;
  };
  EXPECT_EQ(result("X", m, m, lwork), -1);
  EXPECT_EQ(result("B", small, m, lwork), -8);
  EXPECT_EQ(result("B", m, small, lwork), -10);
  // A small ldq is accepted here because "N" asks for no q; the call adds no report either.
  EXPECT_EQ(result("N", m, small, lwork), 0);
  // One less than the minimum of 2 * (3 + 6) = 18.
  EXPECT_EQ(result("B", m, m, 2 * (3 + 6) - 1), -16);
  EXPECT_EQ(reports.take(), "DGBBRDM 1;DGBBRDM 8;DGBBRDM 10;DGBBRDM 16;");
  // Makes a different allocation fail in each round; each must end in -100.
  for (int failing = 1; failing <= 4; ++failing) {
    controls().fail_allocation = failing;
    EXPECT_EQ(result("B", m, m, lwork), -100);
    controls().fail_allocation = 0;
  }
}

}  // namespace
}  // namespace nuq::test
