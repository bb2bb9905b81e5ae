#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "tests/blas/batch/groups.hpp"

namespace nuq::test {
namespace {

template <class T>
struct gemm_group {
  char transa, transb;
  index_t m, n, k, problems;
  T alpha, beta;
  index_t lda = 0, ldb = 0, ldc = 0;
};

// A batch and the results that single calls of the kernel give.
template <class T>
struct gemm_groups {
  std::vector<gemm_group<T>> groups;
  std::vector<matrix<T>> a, b, c, wanted;

  explicit gemm_groups(std::vector<gemm_group<T>> wanted_groups) : groups(std::move(wanted_groups)) {
    for (gemm_group<T>& g : groups) {
      const bool a_stored = upper(g.transa) == 'N', b_stored = upper(g.transb) == 'N';
      for (index_t i = 0; i < g.problems; ++i) {
        const unsigned seed = 3 * static_cast<unsigned>(c.size());
        a.emplace_back(a_stored ? g.m : g.k, a_stored ? g.k : g.m, seed);
        b.emplace_back(b_stored ? g.k : g.n, b_stored ? g.n : g.k, seed + 1);
        c.emplace_back(g.m, g.n, seed + 2);
        g.lda = *a.back().ld(), g.ldb = *b.back().ld(), g.ldc = *c.back().ld();
        wanted.push_back(c.back());
        xgemm(&g.transa, &g.transb, &g.m, &g.n, &g.k, &g.alpha, a.back().data(), &g.lda, b.back().data(), &g.ldb, &g.beta,
              wanted.back().data(), &g.ldc);
      }
    }
  }

  template <class I, class Entry>
  void check(const Entry& entry) {
    using group = gemm_group<T>;
    std::vector<matrix<T>> got = c;
    const std::vector<T*> a_array = addresses(a), b_array = addresses(b), c_array = addresses(got);
    const I count = static_cast<I>(groups.size());
    entry(column(groups, &group::transa).data(), column(groups, &group::transb).data(), column<I>(groups, &group::m).data(),
          column<I>(groups, &group::n).data(), column<I>(groups, &group::k).data(), column(groups, &group::alpha).data(),
          a_array.data(), column<I>(groups, &group::lda).data(), b_array.data(), column<I>(groups, &group::ldb).data(),
          column(groups, &group::beta).data(), c_array.data(), column<I>(groups, &group::ldc).data(), &count,
          column<I>(groups, &group::problems).data(), sizeof(I) == 4);
    EXPECT_EQ(got, wanted);
  }
  template <class Entry>
  void check_in_every_team(const Entry& entry) {
    in_every_team([&] {
      check<std::int64_t>(entry);
      check<std::int32_t>(entry);
    });
  }
};

template <class T>
gemm_groups<T> random_groups(unsigned seed) {
  random_choice choose(seed);
  const bool vectors = seed % 4 == 0;
  std::vector<gemm_group<T>> groups(choose.number(1, 6));
  for (gemm_group<T>& g : groups) {
    g = {choose.letter("NnTtCc"),
         choose.letter(vectors ? "Nn" : "NnTtCc"),
         choose.size(70),
         vectors ? 1 : choose.size(70),
         vectors ? 5 : choose.size(20),
         choose.size(20),
         make_value<T>(2, 1),
         make_value<T>(choose.number(0, 2), 0)};
  }
  return gemm_groups<T>(std::move(groups));
}

template <class T>
class GemmBatch : public testing::Test {};
TYPED_TEST_SUITE(GemmBatch, all_types);

TYPED_TEST(GemmBatch, AgreesWithSingleCalls) {
  for (unsigned seed = 0; seed < 24; ++seed) {
    SCOPED_TRACE(seed);
    auto batch = random_groups<TypeParam>(seed);
    batch.check_in_every_team(driver::gemm_batch);
    if constexpr (is_complex<TypeParam>) batch.check_in_every_team(driver::gemm3m_batch);
  }
}

// Fewer problems than threads: pieces of each, or one after the other on all threads.
TYPED_TEST(GemmBatch, AgreesWithSingleCallsForFewLargeProducts) {
  using T = TypeParam;
  for (const gemm_group<T>& group :
       {gemm_group<T>{'N', 'T', 200, 200, 200, 2, T{1}, T{2}}, gemm_group<T>{'T', 'N', 1000, 30, 10, 2, T{1}, T{0}},
        gemm_group<T>{'N', 'N', 100, 100, 100, 1, T{1}, T{1}}, gemm_group<T>{'T', 'N', 249, 249, 249, 2, T{1}, T{1}}}) {
    SCOPED_TRACE(group.m);
    gemm_groups<T> batch({group});
    batch.check_in_every_team(driver::gemm_batch);
    if constexpr (is_complex<T>) batch.check_in_every_team(driver::gemm3m_batch);
  }
}

TYPED_TEST(GemmBatch, FindsStridedMatrices) {
  using T = TypeParam;
  const index_t m = 9, n = 7, k = 5, lda = 11, ldb = 8, ldc = 10, count = 30, stridea = 0, strideb = 60, stridec = -75,
                none = 0;
  const T alpha = make_value<T>(2, 1), beta = T{3};
  const auto a = whole_numbers<T>(lda * k, 1), b = whole_numbers<T>(strideb * count, 2), c = whole_numbers<T>(75 * count, 3);
  const index_t last = 75 * (count - 1);  // the first matrix stands at the end
  auto wanted = c;
  for (index_t i = 0; i < count; ++i)
    xgemm("N", "T", &m, &n, &k, &alpha, a.data(), &lda, &b[i * strideb], &ldb, &beta, &wanted[last + i * stridec], &ldc);
  in_every_team([&] {
    auto got = c;
    const auto multiply = [&](const index_t* problems) {
      driver::gemm_batch_strided("N", "T", &m, &n, &k, &alpha, a.data(), &lda, &stridea, b.data(), &ldb, &strideb, &beta,
                                 &got[last], &ldc, &stridec, problems);
    };
    multiply(&none);
    EXPECT_EQ(got, c);
    multiply(&count);
    EXPECT_EQ(got, wanted);
  });
}

}  // namespace
}  // namespace nuq::test
