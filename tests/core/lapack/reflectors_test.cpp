/*
 * Tests Householder reflectors and the orthogonal factors made of them, in the QR, QL, LQ and RQ
 * layouts. reflectors makes up vectors, their factors tau and the explicit product Q, against
 * which check_family holds the routines that generate or apply Q. Other tests rebuild a matrix
 * from its factorization, also with little work space, compare equal rows of great length, or
 * follow a single reflector as it is generated and applied.
 */
#include <gtest/gtest.h>

#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Reflectors : testing::Test {};
TYPED_TEST_SUITE(Reflectors, all_types);

const index_t n = 5, lwork = 64 * n;

template <class T>
matrix<T> reflector(const matrix<T>& v, T tau) {
  const matrix<T> change = v * adjoint(v);
  return filled<T>(n, n, [&](index_t i, index_t j) { return T(i == j) - tau * change(i, j); });
}

// Made-up reflectors as a factorization leaves them: vector i has a 1 at i, and zeros before it (QR, LQ) or behind it (QL, RQ).
// Q is their product.
template <class T>
struct reflectors {
  // The 9 survives on the diagonal only, where a 1 is implied: a routine that read it would get Q
  // wrong.
  matrix<T> stored = filled<T>(n, n, [](index_t, index_t) { return T(9); });
  std::vector<T> tau = std::vector<T>(n);
  matrix<T> q = identity<T>(n);

  reflectors(bool by_rows, bool zeros_first) {
    const std::vector<T> values = fractions<T>(n * n, 1);
    for (index_t i = 0; i < n; ++i) {
      const matrix<T> v = filled<T>(n, 1, [&](index_t j, index_t) {
        // For i = 2 with zeros first, v is 0, 0, 1 and two values; otherwise it is two values, 1,
        // 0, 0.
        return j == i ? T(1) : (j > i) == zeros_first ? values[i * n + j] : T{};
      });
      for (index_t j = 0; j < n; ++j) {
        // Rows hold the conjugated vectors, the layout of LQ and RQ.
        if (j != i) (by_rows ? stored(i, j) : stored(j, i)) = by_rows ? conjugate(v(j, 0)) : v(j, 0);
      }
      // This tau makes the reflector unitary and its own inverse: v = (1, 1) gives tau = 1 and a
      // reflector with rows 0, -1 and -1, 0. As it equals its adjoint, the product below needs no
      // conjugated factors.
      tau[i] = T(2) / (adjoint(v) * v)(0, 0);
      const matrix<T> h = reflector(v, tau[i]);
      // QL and LQ put later reflectors on the left of the product, QR and RQ on the right.
      q = by_rows == zeros_first ? h * q : q * h;
    }
  }
};

// The four routines of a family: Q generated and applied, in blocks and reflector by reflector.
template <class T>
void check_family(const char* name, bool by_rows, bool zeros_first, const auto& generate, const auto& generate_unblocked,
                  const auto& apply, const auto& apply_unblocked) {
  SCOPED_TRACE(name);
  const reflectors<T> r(by_rows, zeros_first);
  std::vector<T> work(lwork);
  index_t info = -1;
  matrix<T> q = r.stored;
  generate(&n, &n, &n, q.data(), q.ld(), r.tau.data(), work.data(), &lwork, &info);
  EXPECT_LT(error(q, r.q), sound);
  // Generating Q overwrites the vectors, so the second routine starts from the stored ones again.
  q = r.stored;
  generate_unblocked(&n, &n, &n, q.data(), q.ld(), r.tau.data(), work.data(), &info);
  EXPECT_LT(error(q, r.q), sound);

  const matrix<T> c(n, n, fractions<T>(n * n, 2));
  matrix<T> from_left = c, from_right = c;
  apply("L", "N", &n, &n, &n, r.stored.data(), r.stored.ld(), r.tau.data(), from_left.data(), c.ld(), work.data(), &lwork,
        &info);
  EXPECT_LT(error(from_left, r.q * c), sound);
  // The two ways of applying Q share the forms between them: Q from the left in blocks, its
  // adjoint from the right without.
  apply_unblocked("R", is_complex<T> ? "C" : "T", &n, &n, &n, r.stored.data(), r.stored.ld(), r.tau.data(), from_right.data(),
                  c.ld(), work.data(), &info);
  EXPECT_LT(error(from_right, c * adjoint(r.q)), sound);
  EXPECT_EQ(info, 0);
}

TYPED_TEST(Reflectors, MakeUpTheOrthogonalFactor) {
  using T = TypeParam;
  check_family<T>("QR", false, true, core::xungqr, core::ung2r, core::xunmqr, core::unm2r);
  check_family<T>("QL", false, false, core::xungql, core::ung2l, core::xunmql, core::unm2l);
  check_family<T>("LQ", true, true, core::xunglq, core::ungl2, core::xunmlq, core::unml2);
  check_family<T>("RQ", true, false, core::xungrq, core::ungr2, core::xunmrq, core::unmr2);
}

TYPED_TEST(Reflectors, OfAFactorizationRebuildTheMatrix) {
  using T = TypeParam;
  const matrix<T> a(n, n, fractions<T>(n * n, 3));
  std::vector<T> tau(n), work(lwork);
  index_t info = -1;
  for (const bool blocked : {true, false}) {
    matrix<T> qr = a;
    if (blocked) {
      core::xgeqrf(&n, &n, qr.data(), qr.ld(), tau.data(), work.data(), &lwork, &info);
    } else {
      core::geqr2(&n, &n, qr.data(), qr.ld(), tau.data(), work.data(), &info);
    }
    matrix<T> rebuilt = upper_part(qr);
    core::xunmqr("L", "N", &n, &n, &n, qr.data(), qr.ld(), tau.data(), rebuilt.data(), a.ld(), work.data(), &lwork, &info);
    EXPECT_LT(error(rebuilt, a), sound);
  }
  matrix<T> lq = a;
  driver::gelqf(&n, &n, lq.data(), lq.ld(), tau.data(), work.data(), &lwork, &info);
  matrix<T> rebuilt = lower_part(lq);
  core::xunmlq("R", "N", &n, &n, &n, lq.data(), lq.ld(), tau.data(), rebuilt.data(), a.ld(), work.data(), &lwork, &info);
  EXPECT_LT(error(rebuilt, a), sound);
  EXPECT_EQ(info, 0);
}

TYPED_TEST(Reflectors, OfLongerRowsRebuildTheMatrixWhateverTheWorkSpace) {
  using T = TypeParam;
  struct shape {
    index_t m, n;
  };
  const with_threads count(3);
  for (const auto [m, n] : {shape{70, 90}, {90, 70}, {3, 90}, {90, 1}}) {
    SCOPED_TRACE(testing::Message() << m << " x " << n);
    const index_t order = std::min(m, n), enough = 64 * std::max(m, n);
    const matrix<T> a(m, n, fractions<T>(m * n, 6));
    std::vector<T> tau(order), work(enough);
    with_each_allocation_failing([&, m = m, n = n] {
      matrix<T> lq = a;
      // Starts nonzero, so that the 0 must have been written by gelqf.
      index_t info = 7;
      // m is the least work length that gelqf accepts for m rows; unmlq below gets enough for
      // blocks.
      driver::gelqf(&m, &n, lq.data(), lq.ld(), tau.data(), work.data(), &m, &info);
      EXPECT_EQ(info, 0);
      matrix<T> rebuilt = lower_part(lq);
      core::xunmlq("R", "N", &m, &n, &order, lq.data(), lq.ld(), tau.data(), rebuilt.data(), a.ld(), work.data(), &enough,
                   &info);
      EXPECT_LT(error(rebuilt, a), sound);
    });
  }
}

// Equal rows stay equal, though in single precision all of their elements but one vanish beside a running sum. Only the slice
// that holds the large one may lose its others: an eighth of them.
TYPED_TEST(Reflectors, ReachTheEndOfLongRows) {
  using T = TypeParam;
  const index_t rows = 2, length = 1 << 18;
  // The large element's square is 2^28, where neighbouring floats are 32 apart, so adding 1
  // changes nothing. All the ones together make up 2^18 / 2^28 of the sum, about 1e-3. An eighth
  // of that, about 1.2e-4, stays within the bound of 2e-4.
  matrix<T> a = filled<T>(rows, length, [](index_t, index_t j) { return T(j == 0 ? 0x1p14F : 1.0F); });
  std::vector<T> tau(rows), work(lwork);
  index_t info = -1;
  driver::gelqf(&rows, &length, a.data(), a.ld(), tau.data(), work.data(), &lwork, &info);
  EXPECT_NEAR(std::abs(a(1, 0) / a(0, 0)), 1, 2e-4);
}

TYPED_TEST(Reflectors, AreGeneratedAppliedAndJoined) {
  using T = TypeParam;
  const index_t one = 1;
  const matrix<T> x(n, 1, fractions<T>(n, 4));
  matrix<T> v = x, reflected = x;
  T tau;
  core::larfg(&n, &v(0, 0), &v(1, 0), &one, &tau);
  // larfg leaves the new first element where v has its implied 1, so it is taken out and the 1 put
  // in before v is applied.
  const T length = std::exchange(v(0, 0), T(1));
  EXPECT_NEAR(std::abs(length), std::sqrt(std::real((adjoint(x) * x)(0, 0))), 1e-5);
  // It is the adjoint of larfg's reflector that maps x onto the first axis, hence the conjugated
  // tau.
  const T adjoint_tau = conjugate(tau);
  std::vector<T> work(n);
  core::larfx("L", &n, &one, v.data(), &adjoint_tau, reflected.data(), reflected.ld(), work.data());
  EXPECT_LT(error(reflected, filled<T>(n, 1, [&](index_t i, index_t) { return i == 0 ? length : T{}; })), sound);

  const reflectors<T> r(false, true);
  matrix<T> t(n, n);
  core::larft("F", "C", &n, &n, r.stored.data(), r.stored.ld(), r.tau.data(), t.data(), t.ld());
  // Puts the implied 1 in place of the 9 on the diagonal.
  const matrix<T> vectors = filled<T>(n, n, [&](index_t i, index_t j) { return i > j ? r.stored(i, j) : T(i == j); });
  EXPECT_LT(error(identity<T>(n) - vectors * upper_part(t) * adjoint(vectors), r.q), sound);
}

// The norm that the caller hands in is no use where its square leaves the type's range.
TYPED_TEST(Reflectors, MadeFromAGivenNormEqualThoseMadeFromTheVector) {
  using T = TypeParam;
  const index_t one = 1;
  // In single precision the square of 1e-25 becomes 0 and that of 1e25 infinite. The last size
  // leaves the first element alone nonzero.
  for (const real_of<T> size : {1.0F, 1e-25F, 1e25F, 0.0F}) {
    SCOPED_TRACE(size);
    matrix<T> expected(n, 1, fractions<T>(n, 5)), v = expected;
    // The first element is kept from vanishing: with expected(0, 0) = 0 the strict relative bound
    // below could not hold.
    for (index_t i = 0; i < n; ++i) v(i, 0) = expected(i, 0) *= i == 0 ? std::max(size, real_of<T>(1e-25F)) : size;
    T norm2{}, tau, expected_tau;
    for (index_t i = 1; i < n; ++i) norm2 += conjugate(v(i, 0)) * v(i, 0);
    index_t flag = 0;
    core::larfgn(&n, &v(0, 0), &v(1, 0), &one, &norm2, &tau, &flag);
    // larfgn hands the scale back in norm2 and leaves the vector unscaled, whereas larfg scales
    // it.
    for (index_t i = 1; i < n; ++i) v(i, 0) *= norm2;
    core::larfg(&n, &expected(0, 0), &expected(1, 0), &one, &expected_tau);
    EXPECT_LT(std::abs(tau - expected_tau), 1e-6);
    EXPECT_LT(std::abs(v(0, 0) - expected(0, 0)), 1e-6 * std::abs(expected(0, 0)));
    for (index_t i = 1; i < n; ++i) EXPECT_LT(std::abs(v(i, 0) - expected(i, 0)), 1e-5);
  }
}

}  // namespace
}  // namespace nuq::test
