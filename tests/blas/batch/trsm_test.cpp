#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "tests/blas/batch/groups.hpp"

namespace nuq::test {
namespace {

template <class T>
struct trsm_group {
  char side, uplo, transa, diag;
  index_t m, n, problems;
  T alpha;
  index_t lda = 0, ldb = 0;
};

// Solving with it adds and subtracts whole numbers only, in any order.
template <class T>
matrix<T> two_diagonals(index_t order, unsigned seed) {
  matrix<T> a(order, order, seed);
  for (index_t i = 0; i < order; ++i)
    for (index_t j = 0; j < order; ++j) a(i, j) = i == j ? T{-1} : std::abs(i - j) == 1 ? T{1} : T{0};
  return a;
}

// Solves a batch and compares it with single calls of the kernel.
template <class I, class T>
void check(std::vector<trsm_group<T>> groups) {
  using group = trsm_group<T>;
  std::vector<matrix<T>> a, b, wanted;
  for (group& g : groups) {
    for (index_t i = 0; i < g.problems; ++i) {
      a.push_back(two_diagonals<T>(upper(g.side) == 'L' ? g.m : g.n, 1));
      b.emplace_back(g.m, g.n, static_cast<unsigned>(b.size()));
      wanted.push_back(b.back());
      g.lda = *a.back().ld(), g.ldb = *b.back().ld();
      xtrsm(&g.side, &g.uplo, &g.transa, &g.diag, &g.m, &g.n, &g.alpha, a.back().data(), &g.lda, wanted.back().data(), &g.ldb);
    }
  }
  const I count = static_cast<I>(groups.size());
  in_every_team([&] {
    std::vector<matrix<T>> got = b;
    std::vector<matrix<T>> own_a = a;
    const std::vector<T*> a_array = addresses(own_a), b_array = addresses(got);
    driver::trsm_batch(
        column(groups, &group::side).data(), column(groups, &group::uplo).data(), column(groups, &group::transa).data(),
        column(groups, &group::diag).data(), column<I>(groups, &group::m).data(), column<I>(groups, &group::n).data(),
        column(groups, &group::alpha).data(), a_array.data(), column<I>(groups, &group::lda).data(), b_array.data(),
        column<I>(groups, &group::ldb).data(), &count, column<I>(groups, &group::problems).data(), sizeof(I) == 4);
    EXPECT_EQ(got, wanted);
  });
}

template <class T>
class TrsmBatch : public testing::Test {};
TYPED_TEST_SUITE(TrsmBatch, all_types);

TYPED_TEST(TrsmBatch, AgreesWithSingleCalls) {
  using T = TypeParam;
  for (unsigned seed = 0; seed < 24; ++seed) {
    SCOPED_TRACE(seed);
    random_choice choose(seed);
    std::vector<trsm_group<T>> groups(choose.number(1, 6));
    for (trsm_group<T>& g : groups) {
      g = {choose.letter("LlRr"), choose.letter("UuLl"), choose.letter("NnTtCc"), choose.letter("UuNn"),
           choose.size(20),       choose.size(20),       choose.size(20),         make_value<T>(2, 1)};
      (upper(g.side) == 'L' ? g.n : g.m) = choose.size(200);
    }
    check<std::int64_t>(groups);
    check<std::int32_t>(groups);
  }
}

}  // namespace
}  // namespace nuq::test
