/*
 * Tests the QR factorization of tall matrices, driver::getsqr, together with driver::gemtsqr,
 * which applies its Q. Q exists only inside a and t, in a form these two routines share, so the
 * tests never read it directly: they multiply it with the unit matrix, with R or with some C and
 * compare. tall_factors carries a pair from the factorization to the products and checks the
 * questions for both array lengths on the way. The last tests look at accuracy, memory needs and
 * failed allocations.
 */
#include "lapack/drivers.hpp"
#include "lapack/qr/factors.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/teams.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Tsqr : testing::Test {};
TYPED_TEST_SUITE(Tsqr, all_types);

template <class T>
index_t as_length(const T& answer) {
  return static_cast<index_t>(std::real(answer));
}

// A factorization with all that is needed to apply its Q: a and t belong together and must reach
// gemtsqr unchanged.
template <class T>
struct tall_factors {
  matrix<T> a;
  std::vector<T> t;

  // Five elements of t are enough for a question, which puts the length of t into t[0] and that of
  // the work array into answer. A t that is one element short must then be refused as argument 6
  // before a is touched; only the last call factors.
  explicit tall_factors(const matrix<T>& given) : a(given), t(5) {
    const index_t question = -1;
    index_t info = 7;
    T answer{};
    const auto factor = [&](index_t tsize, T* work, index_t lwork) {
      driver::getsqr(a.rows(), a.columns(), a.data(), a.ld(), t.data(), &tsize, work, &lwork, &info);
    };
    factor(question, &answer, question);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(a, given);
    std::vector<T> work(as_length(answer));
    t.resize(as_length(t[0]));
    factor(t.size() - 1, work.data(), work.size());
    EXPECT_EQ(info, -6);
    EXPECT_EQ(a, given);
    factor(t.size(), work.data(), work.size());
    EXPECT_EQ(info, 0);
  }

  // op(Q) C or C op(Q), in a work array as long as asked for or in none.
  matrix<T> times(char side, char trans, matrix<T> c, bool brings_work = true) const {
    const index_t question = -1, tsize = t.size();
    index_t info = 7;
    // One element receives the answer to the question. If the caller brings no work array, it
    // stays at that length and the routine has to find its own memory.
    std::vector<T> work(1);
    const auto multiply = [&](index_t lwork) {
      driver::gemtsqr(&side, &trans, c.rows(), c.columns(), a.columns(), a.data(), a.ld(), t.data(), &tsize, c.data(), c.ld(),
                      work.data(), &lwork, &info);
      EXPECT_EQ(info, 0);
    };
    multiply(question);
    if (brings_work) work.resize(as_length(work[0]));
    multiply(work.size());
    return c;
  }
};

struct shape {
  const char* name;
  // With height 2 and n = 20 a panel has 40 rows, so 2000 rows make many; height 100 means 2000
  // rows, more than the 600 there are.
  index_t m, n, height;  // the latter of a panel, in widths
};
constexpr shape shapes[] = {
    {"one column", 205, 1, 8},
    {"panels of one row each step", 205, 7, 1},
    {"many panels", 2000, 20, 2},
    {"blocks of a single panel", 600, 20, 100},
    {"hardly taller than wide", 25, 20, 8},
};

TYPED_TEST(Tsqr, MakesAnOrthogonalQ) {
  using T = TypeParam;
  for (const shape& s : shapes) {
    SCOPED_TRACE(s.name);
    const with_tuning tuning({{"GETSQR", query::by_number + 2, s.height}, {"GETSQR", query::by_number + 6, 100}});
    in_every_team([&] {
      const matrix<T> a(s.m, s.n, fractions<T>(s.m * s.n, 1));
      const tall_factors<T> factors(a);
      // How many threads may work now need not be how many made the factors.
      for (const int threads : {1, 2, 8}) {
        const with_threads count(threads);
        // Q times the first n columns of the unit matrix gives the first n columns of Q. Q times
        // R, the upper triangle of a with zeros below, must give the matrix back.
        const matrix<T> unit = filled<T>(s.m, s.n, [](index_t i, index_t j) { return T(i == j); });
        const matrix<T> r = filled<T>(s.m, s.n, [&](index_t i, index_t j) { return i <= j ? factors.a(i, j) : T{}; });
        EXPECT_LT(orthogonality_error(factors.times('L', 'N', unit)), sound);
        EXPECT_LT(error(factors.times('L', 'N', r), a), sound);
      }
    });
  }
}

TYPED_TEST(Tsqr, AppliesQFromBothSides) {
  using T = TypeParam;
  // Real types know the adjoint as T, complex ones as C; the other letter is tried further down.
  const char adjoint_letter = is_complex<T> ? 'C' : 'T';
  const index_t m = 300, others = 9;
  const matrix<T> c(m, others, fractions<T>(m * others, 2));
  for (const shape& s : {shape{"many panels", m, 20, 2}, {"blocks of a single panel", m, 20, 100}}) {
    SCOPED_TRACE(s.name);
    const with_tuning tuning({{"GETSQR", query::by_number + 2, s.height}});
    const with_threads count(5);
    const tall_factors<T> factors(matrix<T>(s.m, s.n, fractions<T>(s.m * s.n, 1)));
    const matrix<T> product = factors.times('L', 'N', c), adjoint_product = factors.times('l', adjoint_letter, c);
    // Q^H (Q C) is C again. From the right, C^H Q^H must be the adjoint of Q C, and C^H Q that of
    // Q^H C, so each side is checked by the other.
    EXPECT_LT(error(factors.times('L', adjoint_letter, product), c), sound);
    EXPECT_LT(error(factors.times('R', adjoint_letter, adjoint(c)), adjoint(product)), sound);
    EXPECT_LT(error(factors.times('r', 'N', adjoint(c)), adjoint(adjoint_product)), sound);
    EXPECT_LT(error(factors.times('L', 'N', c, false), product), sound);
    // With the type's other letter, or a side that does not exist, c comes back as it was and info
    // is 0.
    EXPECT_EQ(factors.times('L', is_complex<T> ? 'T' : 'C', c), c);
    EXPECT_EQ(factors.times('X', 'N', c), c);
  }
}

// Each panel adds to the rounding errors of those before: there may not be too many.
TYPED_TEST(Tsqr, LongColumnsHaveTheirLength) {
  using T = TypeParam;
  // A column of 2^20 ones has the length 1024, which must appear, up to its sign, as the only
  // element of R.
  const index_t m = 1 << 20;
  const with_threads count(1);
  const tall_factors<T> factors(filled<T>(m, 1, [](index_t, index_t) { return T(1); }));
  EXPECT_NEAR(std::abs(factors.a(0, 0)) / 1024, 1, 20 * std::numeric_limits<real_of<T>>::epsilon());
}

// One right side of a matrix of this shape took as much memory as the matrix itself.
TYPED_TEST(Tsqr, WorkIsAFractionOfTheMatrix) {
  using T = TypeParam;
  const with_threads count(8);
  const index_t m = 200'000, n = 300, one = 1, question = -1;
  T header[5], answer{};
  index_t info;
  // The first question fills the header that the second one reads, so their order matters. The
  // second also overwrites answer, and its length is the one compared: it must stay below
  // 60,000,000 / 6 = 10,000,000 elements.
  driver::getsqr(&m, &n, static_cast<T*>(nullptr), &m, header, &question, &answer, &question, &info);
  driver::gemtsqr("L", "N", &m, &one, &n, static_cast<const T*>(nullptr), &m, header, &question, static_cast<T*>(nullptr), &m,
                  &answer, &question, &info);
  EXPECT_LT(as_length(answer), m * n / 6);
}

TYPED_TEST(Tsqr, SaysWhenMemoryIsMissing) {
  using T = TypeParam;
  const with_threads count(4);
  const index_t m = 200, n = 10, others = 4, least = 1;
  const matrix<T> a(m, n, fractions<T>(m * n, 1)), c(m, others, fractions<T>(m * others, 2));
  const tall_factors<T> factors(a);
  const index_t tsize = factors.t.size();
  // Set only now, since the factors above need their memory. With a work array of one element the
  // routine must allocate, and the failure is reported as its length being wrong: argument 8 here,
  // 13 for gemtsqr. The matrix must be left as it was in both cases.
  controls().fail_allocation = 1;
  matrix<T> left = a;
  std::vector<T> t(tsize);
  T work{};
  index_t info = 7;
  driver::getsqr(&m, &n, left.data(), left.ld(), t.data(), &tsize, &work, &least, &info);
  EXPECT_EQ(info, -8);
  EXPECT_EQ(left, a);
  controls().fail_allocation = 1;
  left = c;
  driver::gemtsqr("L", "N", &m, &others, &n, factors.a.data(), factors.a.ld(), factors.t.data(), &tsize, left.data(), left.ld(),
                  &work, &least, &info);
  EXPECT_EQ(info, -13);
  EXPECT_EQ(left, c);
  controls().fail_allocation = 0;
}

}  // namespace
}  // namespace nuq::test
