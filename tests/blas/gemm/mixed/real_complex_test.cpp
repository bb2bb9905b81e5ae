/*
 * Tests how the products of a real A and a complex B are divided among threads. A plain triple
 * loop replaces the library's kernel and records the size of every part it is given. Each case
 * computes the wanted result with one direct call of that loop, then calls the public routine, and
 * compares both the numbers and the recorded parts. The list of parts is global and written by
 * several threads, so it is locked while they run.
 */
#include <gtest/gtest.h>
#include <nuq/blas.h>
#include <omp.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "blas/kernels/stubs.hpp"
#include "tests/support/kernels.hpp"
#include "tests/support/numbers.hpp"

namespace nuq::test {
namespace {

struct part {
  index_t m, n;
  friend bool operator==(const part&, const part&) = default;
};
std::vector<part> parts;  // of C, one for each call of the kernel
std::mutex parts_lock;

template <class T>
void product(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
             const real_of<T>* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc,
             int, int) {
  for (index_t j = 0; j < *n; ++j) {
    for (index_t i = 0; i < *m; ++i) {
      T sum{};
      for (index_t p = 0; p < *k; ++p) {
        sum += a[*transa == 'N' ? i + p * *lda : p + i * *lda] * b[*transb == 'N' ? p + j * *ldb : j + p * *ldb];
      }
      // Reads C whatever beta is, which suits the test's beta of i.
      c[i + j * *ldc] = *alpha * sum + *beta * c[i + j * *ldc];
    }
  }
  // Taken after the arithmetic, so that the parts are still multiplied in parallel.
  const std::lock_guard guard(parts_lock);
  parts.push_back({*m, *n});
}

// Ties each complex type to its public routine and to the name under which its kernel is replaced.
template <class T>
struct routine;
template <>
struct routine<cfloat> {
  static constexpr auto* call = nuq_blas_scgemm;
  static void use_own_kernel() { set_kernel("xscgemm", &product<cfloat>); }
};
template <>
struct routine<cdouble> {
  static constexpr auto* call = nuq_blas_dzgemm;
  static void use_own_kernel() { set_kernel("xdzgemm", &product<cdouble>); }
};

template <class T>
class RealTimesComplex : public testing::Test {};
using types = testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(RealTimesComplex, types);

TYPED_TEST(RealTimesComplex, BandsGiveTheProductOfOneCall) {
  using T = TypeParam;
  using R = real_of<T>;
  constexpr bool single = std::is_same_v<R, float>;
  routine<T>::use_own_kernel();
  const struct {
    const char* name;
    index_t m, n, k;
    int threads;
    // The last part takes the remainder: 30 rows among four threads give 7, 7, 7 and 9. The lists
    // must be in ascending order, since the recorded parts are sorted before the comparison.
    std::vector<part> expected;
  } cases[] = {
      {"no columns", 5, 0, 3, 4, {}},
      {"tiny", 16, 16, 16, 4, {{16, 16}}},
      {"too little work", 17, 1, 1, 4, {{17, 1}}},
      {"two threads always pay", 50, 20, 0, 2, {{25, 20}, {25, 20}}},
      {"just enough work in double precision", 30, 3, 20, 4,
       single ? std::vector<part>{{30, 3}} : std::vector<part>{{7, 3}, {7, 3}, {7, 3}, {9, 3}}},
      {"small and not tall enough for rows", 80, 30, 50, 4, {{80, 7}, {80, 7}, {80, 7}, {80, 9}}},
      {"large", 101, 2, 2, 4, {{25, 2}, {25, 2}, {25, 2}, {26, 2}}},
  };
  for (const auto& c : cases) {
    for (const char* letters : {"NN", "TN", "NT"}) {
      SCOPED_TRACE(std::string(c.name) + " " + letters);
      // Squares of this size fit each operand, transposed or not. The spare row and column are
      // compared too, so a write outside the block shows.
      const index_t ld = std::max({c.m, c.n, c.k}) + 1;
      // Whole numbers keep the sums free of rounding, so results can be compared exactly.
      const std::vector<R> a = whole_numbers<R>(ld * ld, 1);
      const std::vector<T> b = whole_numbers<T>(ld * ld, 2), before = whole_numbers<T>(ld * ld, 3);
      const T alpha(2, -1), beta(0, 1);
      std::vector<T> wanted = before, result = before;
      product<T>(letters, letters + 1, &c.m, &c.n, &c.k, &alpha, a.data(), &ld, b.data(), &ld, &beta, wanted.data(), &ld, 1, 1);

      // The direct call above has recorded a part as well, which must not be counted.
      parts.clear();
      const with_threads threads(c.threads);
      routine<T>::call(letters, letters + 1, &c.m, &c.n, &c.k, &alpha, a.data(), &ld, b.data(), &ld, &beta, result.data(), &ld);
      EXPECT_EQ(result, wanted);
      // With too few threads available the split differs from the table, so only the numbers are
      // checked.
      if (omp_get_thread_limit() < c.threads) continue;
      std::sort(parts.begin(), parts.end(), [](part x, part y) { return std::pair(x.m, x.n) < std::pair(y.m, y.n); });
      EXPECT_TRUE(parts == c.expected) << parts.size() << " parts";
    }
  }
}

}  // namespace
}  // namespace nuq::test
