/*
 * Checks reductions to tridiagonal, bidiagonal and Hessenberg-triangular form, and the solvers for
 * tridiagonal matrices. Reductions are judged by multiplying the factors back, solvers by the
 * residual and orthogonality of their vectors, so the signs of vectors do not matter.
 * tridiagonal_problem holds a matrix and that second judgement. halves cuts the same matrix in two
 * and solves each part; two tests then merge the parts through different chains of routines, where
 * each step relies on what the one before left in shared arrays.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "lapack/check.hpp"
#include "platform/core/lapack/routines.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Reductions : testing::Test {};
TYPED_TEST_SUITE(Reductions, all_types);
template <class T>
struct Eigenvectors : testing::Test {};
TYPED_TEST_SUITE(Eigenvectors, all_types);
template <class T>
struct EigenvectorPieces : testing::Test {};
TYPED_TEST_SUITE(EigenvectorPieces, real_types);

const index_t n = 5, plenty = 10000;

// T may be complex while d and e are real. Mirrored elements share one number: (2, 3) and (3, 2)
// both take e[2].
template <class T, class R>
matrix<T> tridiagonal(const std::vector<R>& d, const std::vector<R>& e) {
  const index_t order = static_cast<index_t>(d.size());
  return filled<T>(order, order, [&](index_t i, index_t j) {
    return i == j ? d[i] : std::abs(i - j) == 1 ? e[std::min(i, j)] : R{};
  });
}

template <class T>
matrix<T> hermitian(unsigned seed) {
  const matrix<T> a(n, n, fractions<T>(n * n, seed));
  return filled<T>(n, n, [&](index_t i, index_t j) {
    return i == j ? T(std::real(a(i, i))) : i > j ? a(i, j) : conjugate(a(j, i));
  });
}

// A = Q T Q^H, with Q's reflectors below T's lower diagonal.
TYPED_TEST(Reductions, ToTridiagonalForm) {
  using T = TypeParam;
  using R = real_of<T>;
  const matrix<T> a = hermitian<T>(1);
  const index_t one = 1, rest = n - 1;
  std::vector<R> d(n), e(n - 1);
  std::vector<T> tau(n - 1), work(plenty);
  index_t info = -1;
  // Reads d, e and tau as the latest routine left them, so it must run before the next reduction.
  // Reflector i starts at row i + 1, hence Q acts on the last n - 1 rows and its first row stays
  // that of the identity.
  const auto check = [&](const char* name, const matrix<T>& reduced) {
    matrix<T> q = identity<T>(n);
    core::xunmqr("L", "N", &rest, &n, &rest, &reduced(1, 0), reduced.ld(), tau.data(), &q(1, 0), q.ld(), work.data(), &plenty,
                 &info);
    EXPECT_LT(error(q * tridiagonal<T>(d, e) * adjoint(q), a), sound) << name;
    EXPECT_EQ(info, 0) << name;
  };
  matrix<T> full = a;
  core::xhetrd("L", &n, full.data(), full.ld(), d.data(), e.data(), tau.data(), work.data(), &plenty, &info);
  check("hetrd", full);
  full = a;
  core::hetd2("L", &n, full.data(), full.ld(), d.data(), e.data(), tau.data(), &info);
  check("hetd2", full);

  const index_t columns = 2;
  std::vector<R> panel_e(n - 1);
  std::vector<T> panel_tau(n - 1), w(n * columns);
  full = a;
  // latrd reduces the first two columns only, so its numbers are held against the leading ones of
  // hetd2, still in e and tau. Arrays of its own keep it from overwriting those.
  core::xlatrd("L", &n, &columns, full.data(), full.ld(), panel_e.data(), panel_tau.data(), w.data(), &n);
  for (index_t i = 0; i < columns; ++i) {
    EXPECT_NEAR(panel_e[i], e[i], 1e-5) << "latrd";
    EXPECT_NEAR(std::abs(panel_tau[i] - tau[i]), 0, 1e-5) << "latrd";
  }

  std::vector<T> packed(n * (n + 1) / 2);
  // Packs a's lower triangle, reduces it in place and unpacks it again, which puts the reflectors
  // where check looks for them.
  const auto reduce_packed = [&](const char* name, const auto& routine) {
    core::pppack("L", packed.data(), &n, &one, &one, &n, &n, a.data(), a.ld());
    routine("L", &n, packed.data(), d.data(), e.data(), tau.data(), &info);
    core::ppunpack("L", packed.data(), &n, &one, &one, &n, &n, full.data(), full.ld());
    check(name, full);
  };
  reduce_packed("hptrd", core::xhptrd);
  reduce_packed("hptd2", core::hptd2);
}

// A = Q B P^H, reduced as one panel.
TYPED_TEST(Reductions, ToBidiagonalForm) {
  using T = TypeParam;
  const matrix<T> a(n, n, fractions<T>(n * n, 2));
  matrix<T> reduced = a;
  const index_t rest = n - 1;
  std::vector<real_of<T>> d(n), e(n);
  std::vector<T> tauq(n), taup(n), x(n * n), y(n * n), work(plenty);
  index_t info = -1;
  // A panel as wide as the matrix makes labrd reduce all of it.
  core::xlabrd(&n, &n, &n, reduced.data(), reduced.ld(), d.data(), e.data(), tauq.data(), taup.data(), x.data(), &n, y.data(),
               &n);
  matrix<T> b = filled<T>(n, n, [&](index_t i, index_t j) { return T(i == j ? d[i] : i + 1 == j ? e[i] : 0); });
  core::xunmqr("L", "N", &n, &n, &n, reduced.data(), reduced.ld(), tauq.data(), b.data(), b.ld(), work.data(), &plenty, &info);
  // The row reflectors begin one column right of the diagonal, so P^H acts on the last n - 1
  // columns. The product that unmlq calls Q is P^H here, hence "N".
  core::xunmlq("R", "N", &n, &rest, &rest, &reduced(0, 1), reduced.ld(), taup.data(), &b(0, 1), b.ld(), work.data(), &plenty,
               &info);
  EXPECT_LT(error(b, a), sound);
}

// Q H Z^H = A and Q T Z^H = B, after the reduction and after the iteration.
TEST(Reductions, OfAPairOfMatrices) {
  using T = cdouble;
  const index_t one = 1;
  const matrix<T> a(n, n, fractions<T>(n * n, 3)), b = upper_part(matrix<T>(n, n, fractions<T>(n * n, 4)));
  const auto check = [&](const auto& reduce, const auto& iterate) {
    matrix<T> h = a, t = b, q(n, n), z(n, n);
    std::vector<T> alpha(n), beta(n), work(plenty);
    std::vector<double> rwork(n);
    index_t info = -1;
    // "I" starts q and z from the identity. The "V" of the iteration then multiplies onto them, so
    // in the end they cover both steps.
    reduce("I", "I", &n, &one, &n, h.data(), h.ld(), t.data(), t.ld(), q.data(), q.ld(), z.data(), z.ld(), &info);
    // Zeros from the second subdiagonal down mean Hessenberg form; after the iteration the first
    // must vanish too.
    EXPECT_EQ(lower_part(h, 2), matrix<T>(n, n));
    EXPECT_LT(error(q * h * adjoint(z), a), sound);
    iterate("S", "V", "V", &n, &one, &n, h.data(), h.ld(), t.data(), t.ld(), alpha.data(), beta.data(), q.data(), q.ld(),
            z.data(), z.ld(), work.data(), &plenty, rwork.data(), &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(lower_part(h, 1), matrix<T>(n, n));
    EXPECT_LT(error(q * h * adjoint(z), a), sound);
    EXPECT_LT(error(q * t * adjoint(z), b), sound);
    EXPECT_LT(std::abs(alpha[0] - h(0, 0)), 1e-12);
  };
  check(core::xgghrd, core::xhgeqz);
  check(core::gghrd2, core::hgeqz2);
}

// A tridiagonal matrix as the routines take it. The order makes divide and conquer divide.
template <class R>
struct tridiagonal_problem {
  static constexpr index_t order = 60;
  std::vector<R> d = fractions<R>(order, 5), e = fractions<R>(order - 1, 6);

  // Compares T V with V after scaling column j by eigenvalue j. Orthogonality is tested apart,
  // because zero or repeated vectors would pass the first comparison.
  template <class T>
  void expect_solved(const char* name, const std::vector<R>& eigenvalues, const matrix<T>& vectors) const {
    const matrix<T> scaled = filled<T>(order, order, [&](index_t i, index_t j) { return vectors(i, j) * eigenvalues[j]; });
    EXPECT_LT(error(tridiagonal<T>(d, e) * vectors, scaled), sound) << name;
    EXPECT_LT(orthogonality_error(vectors), sound) << name;
  }
};

TYPED_TEST(Eigenvectors, FromAllRoutines) {
  using T = TypeParam;
  using R = real_of<T>;
  const tridiagonal_problem<R> p;
  // Complex laed0 needs more than three squares of the order, 3 * 60 * 60 = 10800, which plenty
  // alone does not cover.
  std::vector<R> work(4 * plenty);
  std::vector<index_t> iwork(plenty);
  const index_t lwork = 4 * plenty;
  index_t info = -1;
  const auto check = [&](const char* name, const auto& solve) {
    std::vector<R> d = p.d, e = p.e;
    // laed0 takes z as input as well; given the identity, it returns the vectors of the
    // tridiagonal matrix itself.
    matrix<T> z = identity<T>(p.order);
    solve(d.data(), e.data(), z);
    EXPECT_EQ(info, 0) << name;
    p.expect_solved(name, d, z);
  };
  if constexpr (is_complex<T>) {
    check("laed0", [&](R* d, R* e, matrix<T>& z) {
      matrix<T> store(p.order, p.order);
      core::xlaed0(&p.order, &p.order, d, e, z.data(), z.ld(), store.data(), store.ld(), work.data(), iwork.data(), &info);
    });
  } else {
    check("steqr", [&](R* d, R* e, matrix<T>& z) { core::steqr("I", &p.order, d, e, z.data(), z.ld(), work.data(), &info); });
    check("stedc", [&](R* d, R* e, matrix<T>& z) {
      core::stedc("I", &p.order, d, e, z.data(), z.ld(), work.data(), &lwork, iwork.data(), &plenty, &info);
    });
    check("laed0", [&](R* d, R* e, matrix<T>& z) {
      const index_t with_vectors = 2;
      matrix<T> store(p.order, p.order);
      core::xlaed0(&with_vectors, &p.order, &p.order, d, e, z.data(), z.ld(), store.data(), store.ld(), work.data(),
                   iwork.data(), &info);
    });
  }
}

// Two solved halves of a tridiagonal matrix, whose link of strength rho is still missing.
template <class T>
struct halves {
  using R = real_of<T>;
  static constexpr index_t order = tridiagonal_problem<R>::order, cut = order / 2, rest = order - cut;
  // d and rho are initialized from problem, so it has to stay declared before them.
  const tridiagonal_problem<R> problem;
  std::vector<R> d = problem.d;
  matrix<R> q = matrix<R>(order, order);
  R rho = problem.e[cut - 1];
  std::vector<index_t> sorted = std::vector<index_t>(order);

  // Takes the link out as a rank-one term, for which both diagonal elements beside the cut lose
  // |rho|. With 3 and 4 there and a link of 1, this leaves 2 and 3, and adding 1 to all four
  // elements restores 3, 1, 1, 4. Without it the merged eigenvalues would belong to another
  // matrix.
  halves() {
    std::vector<R> e = problem.e, work(plenty);
    index_t info;
    d[cut - 1] -= std::abs(rho);
    d[cut] -= std::abs(rho);
    core::steqr("I", &cut, d.data(), e.data(), q.data(), q.ld(), work.data(), &info);
    // The link e[cut - 1] is skipped, and the blocks of q between the halves stay zero.
    core::steqr("I", &rest, &d[cut], &e[cut], &q(cut, cut), q.ld(), work.data(), &info);
    // steqr returns eigenvalues in ascending order, so the permutation that sorts a half is 1, 2,
    // 3 and so on, starting from 1 again in the second.
    std::iota(sorted.begin(), sorted.begin() + cut, 1);
    std::iota(sorted.begin() + cut, sorted.end(), 1);
  }
};

TYPED_TEST(EigenvectorPieces, JoinTwoSolvedHalves) {
  using T = TypeParam;
  halves<T> h;
  const index_t order = h.order, cut = h.cut, forwards = 1, backwards = -1;
  std::vector<T> z(order), dlamda(order), w(order), q2(order * order), s(order * order);
  // The rank-one vector in the basis of the halves: the last row of the first half's vectors, then
  // the first row of the second's.
  for (index_t i = 0; i < order; ++i) z[i] = h.q(i < cut ? cut - 1 : cut, i);
  std::vector<index_t> indx(order), indxc(order), indxp(order), coltyp(order);
  index_t k, info = -1;
  // Sets aside the eigenvalues that the link leaves as they are; k others remain. It also rewrites
  // rho, and laed3 needs that and the index arrays just as they are left here.
  core::xlaed2(&k, &order, &cut, h.d.data(), h.q.data(), h.q.ld(), h.sorted.data(), &h.rho, z.data(), dlamda.data(), w.data(),
               q2.data(), indx.data(), indxc.data(), indxp.data(), coltyp.data(), &info);
  ASSERT_GT(k, 1);
  core::xlaed3(&k, &order, &cut, h.d.data(), h.q.data(), h.q.ld(), &h.rho, dlamda.data(), q2.data(), indxc.data(),
               coltyp.data(), w.data(), s.data(), &info);
  EXPECT_EQ(info, 0);
  h.problem.expect_solved("merged", h.d, h.q);

  const index_t deflated = order - k;
  // d now holds k ascending values and behind them the deflated ones in descending order, so the
  // second run is merged backwards. indx counts from 1.
  core::lamrg(&k, &deflated, h.d.data(), &forwards, &backwards, indx.data());
  for (index_t i = 1; i < order; ++i) EXPECT_LE(h.d[indx[i - 1] - 1], h.d[indx[i] - 1]);
}

// The same for a matrix that was reduced to tridiagonal form: here to itself.
TYPED_TEST(Eigenvectors, JoinedForTheOriginalMatrix) {
  using T = TypeParam;
  using R = real_of<T>;
  halves<T> h;
  const index_t order = h.order, cut = h.cut, one = 1, problem = 0;
  std::vector<R> stored(order * order), z(order), dlamda(order), w(order), s(order * order), rwork(2 * order * order);
  // laeda takes the two square blocks one behind the other, 30 * 30 elements each, so they start
  // at 1 and 901, and 1801 marks the end.
  for (index_t j = 0; j < cut; ++j) std::copy_n(&h.q(0, j), cut, &stored[j * cut]);
  for (index_t j = 0; j < h.rest; ++j) std::copy_n(&h.q(cut, cut + j), h.rest, &stored[cut * cut + j * h.rest]);
  // With a single level of merging there are no earlier permutations or rotations to apply; equal
  // pointers describe empty lists.
  const std::vector<index_t> starts = {1, cut * cut + 1, cut * cut + h.rest * h.rest + 1}, none(plenty, 1);
  std::vector<index_t> perm(order), givcol(2 * order), indxp(order), indx(order);
  std::vector<R> givnum(2 * order);
  index_t k, rotations, info = -1;
  core::laeda(&order, &one, &one, &problem, none.data(), none.data(), none.data(), none.data(), rwork.data(), stored.data(),
              starts.data(), z.data(), rwork.data(), &info);
  for (index_t i = 0; i < order; ++i) ASSERT_EQ(z[i], h.q(i < cut ? cut - 1 : cut, i));

  matrix<T> q = filled<T>(order, order, [&](index_t i, index_t j) { return T(h.q(i, j)); }), q2(order, order);
  if constexpr (is_complex<T>) {
    core::laed8(&k, &order, &order, q.data(), q.ld(), h.d.data(), &h.rho, &cut, z.data(), dlamda.data(), q2.data(), q2.ld(),
                w.data(), indxp.data(), indx.data(), h.sorted.data(), perm.data(), &rotations, givcol.data(), givnum.data(),
                &info);
  } else {
    core::laed8(&one, &k, &order, &order, h.d.data(), q.data(), q.ld(), h.sorted.data(), &h.rho, &cut, z.data(), dlamda.data(),
                q2.data(), q2.ld(), w.data(), perm.data(), &rotations, givcol.data(), givnum.data(), indxp.data(), indx.data(),
                &info);
  }
  ASSERT_GT(k, 1);
  core::laed9(&k, &one, &k, &order, h.d.data(), rwork.data(), &k, &h.rho, dlamda.data(), w.data(), s.data(), &k, &info);
  EXPECT_EQ(info, 0);
  // The merged vectors are those of laed8 times s, which is real even for complex T. Only k
  // columns are written, as laed8 has already put the deflated vectors behind them.
  if constexpr (is_complex<T>) {
    core::lacrm(&order, &k, q2.data(), q2.ld(), s.data(), &k, q.data(), q.ld(), rwork.data());
  } else {
    const T alpha = 1, beta = 0;
    xgemm("N", "N", &order, &k, &k, &alpha, q2.data(), q2.ld(), s.data(), &k, &beta, q.data(), q.ld());
  }
  h.problem.expect_solved("merged", h.d, q);
}

TYPED_TEST(EigenvectorPieces, FindRootsOfTheSecularEquation) {
  using T = TypeParam;
  // laed4 wants d ascending and z of length 1: here four squares of .25.
  const std::vector<T> d = {-1, 0, 2, 3}, z = {T(.5), T(-.5), T(.5), T(.5)};
  const index_t order = 4;
  const T rho = 2;
  for (index_t i = 1; i <= order; ++i) {
    std::vector<T> distances(order);
    T root, sum = 0;
    index_t info = -1;
    core::laed4(&order, &i, d.data(), z.data(), distances.data(), &rho, &root, &info);
    EXPECT_EQ(info, 0);
    for (index_t j = 0; j < order; ++j) {
      EXPECT_NEAR(distances[j], d[j] - root, 1e-6);
      // At a root 1 + rho * sum is zero, so rho = 2 asks for a sum of -.5. Dividing by the
      // returned distances puts these to the test as well.
      sum += z[j] * z[j] / distances[j];
    }
    EXPECT_NEAR(sum, -1 / rho, 1e-5);
  }
}

// (T - lambda I) x = y by an LU factorization.
TYPED_TEST(EigenvectorPieces, SolveTheSystemsOfInverseIteration) {
  using T = TypeParam;
  const std::vector<T> d = fractions<T>(n, 7), e = fractions<T>(n - 1, 8), y = fractions<T>(n, 9);
  const T lambda = T(.3), tolerance = 0;
  const index_t solve = 1;
  // lagtf overwrites the three diagonals with its factors and lagts the right side with the
  // solution, so all of them are copies.
  std::vector<T> a = d, b = e, c = e, second(n), x = y;
  std::vector<index_t> in(n);
  T perturbation = 0;
  index_t info = -1;
  core::lagtf(&n, a.data(), &lambda, b.data(), c.data(), &tolerance, second.data(), in.data(), &info);
  core::lagts(&solve, &n, a.data(), b.data(), c.data(), second.data(), in.data(), x.data(), &perturbation, &info);
  EXPECT_EQ(info, 0);
  for (index_t i = 0; i < n; ++i) {
    const T before = i > 0 ? e[i - 1] * x[i - 1] : 0, after = i < n - 1 ? e[i] * x[i + 1] : 0;
    EXPECT_NEAR(before + (d[i] - lambda) * x[i] + after, y[i], 1e-5);
  }
}

}  // namespace
}  // namespace nuq::test
