/*
 * Tests the ordinary product from its driver down. One table of shapes serves two purposes:
 * GemmStrategy reads the kernel log to prove which strategy each shape takes, and Gemm repeats the
 * shapes for four element types with various teams, failing allocations and several callers.
 * Further tests cover the paths that avoid the engine, the handling of infinity, and strict
 * reproducibility. Processor class, thread count and the log are shared state, so settings are
 * made in scoped objects and the log is cleared before a call is judged.
 */
#include <gtest/gtest.h>
#include <omp.h>

#include <thread>

#include "blas/drivers.hpp"
#include "tests/blas/gemm/kernel_log.hpp"
#include "tests/blas/gemm/problem.hpp"
#include "tests/support/switches.hpp"

namespace nuq::test {
namespace {

// Each row is the smallest product that takes its strategy with double elements and four threads. Large blocks of C come in
// three or more pieces, the largest half as wide as the block; so do tiles that a group multiplies.
struct gemm_case {
  // The label of the case in failure messages; what decides the test is kernel_calls, which must
  // equal kernel_log::text().
  const char* strategy;
  int cpu_class;
  char transa, transb;
  index_t m, n, k;
  double beta;
  const char* kernel_calls;
};
// The block sizes follow from the split among four threads. For the grid, 385 x 129 is halved both
// ways, giving 193 x 65 at most; for k in four layers, 3100 / 4 = 775. For rows, each of the four
// blocks of 75 rows comes in three pieces, hence 12, and the widest has 64 of the 129 columns.
const gemm_case cases[] = {
    {"three dimensions", 7, 'N', 'N', 5, 100, 129, 0, "3d 4 blocks 5x25x129"},
    {"columns", 7, 'N', 'T', 100, 129, 300, 0.5, "4 blocks 100x33x300"},
    {"rows", 7, 'N', 'N', 300, 129, 600, 1, "12 blocks 75x64x600"},
    {"grid", 7, 'T', 'N', 385, 129, 300, 0, "4 blocks 193x65x300"},
    {"k in four layers", 7, 'N', 'N', 5, 5, 3100, 0.5, "4 blocks 5x5x775"},
    {"shared panels of A", 7, 'T', 'N', 1001, 200, 700, 0, "shared panels for 50 columns"},
    {"columns of a deep product", 7, 'N', 'T', 201, 203, 1600, 0.5, "4 blocks 201x51x1600"},
    {"look-ahead, groups of 1", 7, 'N', 'N', 769, 1456, 481, 0, "shared tiles of 408 rows"},
    {"three dimensions, two slices", 5, 'N', 'N', 40, 40, 1500, 0.5, "3d 4 blocks 24x40x752"},
    {"grid, AVX2", 5, 'N', 'T', 385, 100, 300, 1, "4 blocks 193x50x300"},
    {"shared panels of A, many columns", 5, 'N', 'N', 1000, 4001, 300, 0.5, "shared panels for 504 columns"},
    {"k, AVX2", 5, 'T', 'T', 129, 9, 385, 0, "4 blocks 129x9x97"},
    {"look-ahead, groups of 2", 5, 'N', 'N', 2001, 769, 1537, 0.5, "shared tiles of 504 rows"},
    {"look-ahead, one group, AVX2", 5, 'N', 'N', 2001, 193, 1537, 1, "shared tiles of 264 rows"},
};

template <class T>
gemm_problem<T> problem_of(const gemm_case& g) {
  return {g.transa, g.transb, g.m, g.n, g.k, make_value<T>(2, 1), T(static_cast<real_of<T>>(g.beta))};
}

TEST(GemmStrategy, FollowsTheShape) {
  if (omp_get_thread_limit() < 4) GTEST_SKIP() << "needs four threads";
  // Has to come before the first double product, so that the engine picks up the logging kernels.
  logged_kernels<double>::install();
  const with_threads four(4);
  for (const gemm_case& g : cases) {
    const with_cpu_class cpu(g.cpu_class);
    const auto problem = problem_of<double>(g);
    // The log adds up counts and keeps the largest sizes, so leftovers from the previous case
    // would spoil the text.
    log = {};
    EXPECT_EQ(problem.wrong_elements(driver::gemm), 0) << g.strategy;
    EXPECT_EQ(log.text(), g.kernel_calls) << g.strategy;
  }
}

template <class T>
class Gemm : public testing::Test {
 protected:
  // body(product) for each case; product() counts the wrong elements of a call. The large cases are for one type.
  template <class Body>
  static void for_each_case(const Body& body) {
    for (const gemm_case& g : cases) {
      // Four rows exceed the limit; 769 x 1456 x 481, for one, is about 539 million
      // multiplications.
      if (g.m * g.n * g.k > 300'000'000 && !std::is_same_v<T, double>) continue;
      SCOPED_TRACE(g.strategy);
      const with_cpu_class cpu(g.cpu_class);
      const auto problem = problem_of<T>(g);
      // The problem is built once per case, and body may run the product as often as it likes.
      body([&] { return problem.wrong_elements(driver::gemm); });
    }
  }
};
using types = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Gemm, types);

TYPED_TEST(Gemm, RightOnAnyTeam) {
  this->for_each_case([](const auto& wrong_elements) {
    for (int threads : {1, 4, 6, 16}) {
      const with_threads asked(threads);
      EXPECT_EQ(wrong_elements(), 0) << threads << " threads";
    }
    // The caller asks for eight threads but the region gets fewer, so a plan made for eight must
    // not leave work undone.
    for (int granted : {1, 2, 3, 5}) {
      const with_threads asked(8);
      const with_granted fewer(granted);
      EXPECT_EQ(wrong_elements(), 0) << "8 threads asked, granted " << granted;
    }
  });
}

TYPED_TEST(Gemm, RightWithoutMemory) {
  const with_threads four(4);
  this->for_each_case([](const auto& wrong_elements) {
    // Taken before the failures start; a path that gives up halfway must still release what it had
    // obtained.
    const std::int64_t blocks = controls().allocations;
    with_each_allocation_failing([&] { EXPECT_EQ(wrong_elements(), 0); });
    EXPECT_EQ(controls().allocations, blocks) << "leak";
  });
}

TYPED_TEST(Gemm, RightForSeveralCallers) {
  this->for_each_case([](const auto& wrong_elements) {
    std::vector<std::thread> callers;
    for (int i = 0; i < 4; ++i) {
      callers.emplace_back([&] {
        // Set inside each caller's own thread rather than once outside, so every caller asks for a
        // team of four.
        const with_threads four(4);
        EXPECT_EQ(wrong_elements(), 0);
      });
    }
    // All callers must be joined before the vector goes, since destroying a joinable std::thread
    // ends the program.
    for (std::thread& caller : callers) caller.join();
  });
}

// Ways beside the engine: vectors, stripes, the small-n kernels, strict reproducibility.
TYPED_TEST(Gemm, RightOnTheShortcuts) {
  using T = TypeParam;
  struct shape {
    const char* name;
    char transa, transb;
    index_t m, n, k;
    // Rows that give no alpha use 2, and the scaling row sets 0. The value fills both the real and
    // the imaginary part for complex types.
    double alpha = 2;
  };
  const shape shapes[] = {
      {"one row", 'N', 'N', 1, 40, 30},
      {"one row, both transposed", 'T', 'T', 1, 40, 30},
      {"one row, conjugated", 'C', 'N', 1, 40, 30},
      {"one column", 'N', 'N', 40, 1, 30},
      {"one column, both transposed", 'T', 'T', 40, 1, 30},
      {"one column, conjugated", 'N', 'C', 40, 1, 30},
      {"one element", 'T', 'N', 1, 1, 30},
      {"rank 1", 'N', 'T', 40, 30, 1},
      {"rank 1, scattered column", 'T', 'N', 65, 30, 1},
      {"rank 1, conjugated", 'C', 'C', 65, 30, 1},
      {"k = 0 scales C", 'N', 'N', 300, 200, 0},
      {"alpha = 0 scales C", 'N', 'N', 300, 200, 100, 0},
      {"three columns of A' * B", 'T', 'N', 1000, 3, 100},
      {"eight rows for a float of one thread", 'N', 'T', 7, 64, 250},
  };
  for (const shape& s : shapes) {
    for (const double beta : {0.0, 0.5}) {
      SCOPED_TRACE(testing::Message() << s.name << ", beta " << beta);
      const gemm_problem<T> problem(s.transa, s.transb, s.m, s.n, s.k, make_value<T>(s.alpha, s.alpha), make_value<T>(beta, 0));
      const auto expect_right = [&] { EXPECT_EQ(problem.wrong_elements(driver::gemm), 0); };
      for (const int cpu_class : {4, 7}) {
        const with_cpu_class cpu(cpu_class);
        for (const int threads : {1, 4}) {
          const with_threads asked(threads);
          with_each_allocation_failing(expect_right);
        }
      }
      const with_threads four(4);
      {
        // The braces end strict mode before the stripes are tried.
        const with strict(controls().cbwr_mode, 0x10001);
        expect_right();
      }
      nuq_serv_set_num_stripes(3);
      expect_right();
      // The stripe count is not a scoped setting and has to be put back by hand; EXPECT_EQ doesn't
      // leave the test early, so this line is reached.
      nuq_serv_set_num_stripes(0);
    }
  }
}

// 0 times infinity is NaN, on every way through the product.
TYPED_TEST(Gemm, ZerosDontHideInfinity) {
  using T = TypeParam;
  struct shape {
    const char* name;
    index_t m, n, k;
  };
  for (const shape& s : {shape{"rank 1", 600, 5, 1}, {"one column", 70, 1, 9}, {"one row", 1, 70, 9}, {"matrices", 70, 5, 9}}) {
    for (const char transa : {'N', 'T', 'C'})
      for (const char transb : {'N', 'T', 'C'})
        for (const T beta : {0, 1, 2}) {
          SCOPED_TRACE(testing::Message() << s.name << ' ' << transa << transb << ", beta " << beta);
          // Both operands are stored without padding, so the last stored element is the last row
          // and last column of op(A), whichever way A is transposed.
          const index_t lda = transa == 'N' ? s.m : s.k, ldb = transb == 'N' ? s.k : s.n;
          const T alpha = 1;
          std::vector<T> a(s.m * s.k, T{1}), c(s.m * s.n, T{1});
          const std::vector<T> b(s.k * s.n);
          a.back() = std::numeric_limits<real_of<T>>::infinity();  // in the last row
          driver::gemm(&transa, &transb, &s.m, &s.n, &s.k, &alpha, a.data(), &lda, b.data(), &ldb, &beta, c.data(), &s.m);
          index_t wrong = 0;
          // In the last row infinity meets the zeros of B, and only NaN, which differs from
          // itself, is right. Elsewhere the sum is zero and C, filled with ones, must equal beta.
          // With one row, every element must be NaN.
          for (index_t i = 0; i < s.m * s.n; ++i) wrong += i % s.m == s.m - 1 ? c[i] == c[i] : c[i] != beta;
          EXPECT_EQ(wrong, 0);
        }
  }
}

// Multiplied by a complex one, the parts beside it would be NaN.
TYPED_TEST(Gemm, InfinityStaysInfinite) {
  using T = TypeParam;
  if (!__builtin_cpu_supports("avx2")) GTEST_SKIP() << "the library's own products do multiply";
  const with_threads alone(1);
  const T one = 1, zero = 0;
  for (const index_t n : {8, 48}) {  // dot products of columns, and strips
    const index_t k = 300;
    std::vector<T> a(k * n), c(n * n);
    // The square of the largest number overflows, so c[0] must be infinity with a zero imaginary
    // part. Multiplying it by a complex 1 would form infinity times 0 there.
    a[0] = std::numeric_limits<real_of<T>>::max();
    driver::gemm("C", "N", &n, &n, &k, &one, a.data(), &k, a.data(), &k, &zero, c.data(), &n);
    EXPECT_EQ(c[0], T(std::numeric_limits<real_of<T>>::infinity())) << n << " columns";
  }
}

TEST(GemmStrategy, StrictReproducibilityTakesNoShortcut) {
  if (omp_get_thread_limit() < 4) GTEST_SKIP() << "needs four threads";
  logged_kernels<double>::install();
  const with_threads four(4);
  const gemm_problem<double> row('N', 'N', 1, 1000, 2000, 1, 0);
  log = {};
  EXPECT_EQ(row.wrong_elements(driver::gemm), 0);
  // The single row bypassed the engine's kernels, so the log is still empty and needs no clearing
  // before the strict call.
  EXPECT_EQ(log.text(), "");
  const with strict(controls().cbwr_mode, 0x10001);
  EXPECT_EQ(row.wrong_elements(driver::gemm), 0);
  // Strict mode sends the same row through the engine, where 1000 columns among four threads make
  // 250 each.
  EXPECT_EQ(log.text(), "4 blocks 1x250x2000");
}

}  // namespace
}  // namespace nuq::test
