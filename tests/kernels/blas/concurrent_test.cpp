// Many threads call the kernels at once, as the drivers' teams do. Whole numbers make every result exact.

#include <gtest/gtest.h>

#include <atomic>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

// Repeats one chain of products and solves on many threads and counts the runs that differ from a
// single one made beforehand. results leaves its shared inputs alone and writes to vectors of its
// own, so threads can disturb each other only inside the kernels. The counter is atomic because
// the team's members add to it together.
template <class T>
class ConcurrentKernels : public testing::Test {};
TYPED_TEST_SUITE(ConcurrentKernels, test::all_types);

TYPED_TEST(ConcurrentKernels, AgreeWithOneThread) {
  using T = TypeParam;
  const index_t n = 97;
  const T one = 1;
  const auto a = test::whole_numbers<T>(n * n, 1), b = test::whole_numbers<T>(n * n, 2);
  auto triangle = std::vector<T>(n * n);
  // The diagonal becomes 1, 2, -1, 2, -1 and so on, as the second assignment replaces the very
  // first element. Divisions by 1, -1 and 2 are exact.
  for (index_t i = 0; i < n; ++i) triangle[i + i * n] = i % 2 ? T{2} : T{-1}, triangle[i] = i ? T{3} : T{1};
  const auto results = [&] {
    std::vector<T> c = b, solution = b;
    xgemm("N", "T", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &one, c.data(), &n);
    xsyrk("L", "N", &n, &n, &one, a.data(), &n, &one, c.data(), &n);
    xtrmm("R", "U", "N", "N", &n, &n, &one, triangle.data(), &n, c.data(), &n);
    xtrsm("L", "L", "N", "N", &n, &n, &one, triangle.data(), &n, solution.data(), &n);
    xgemv("T", &n, &n, &one, a.data(), &n, b.data(), &n, &one, solution.data(), &n);
    c.insert(c.end(), solution.begin(), solution.end());
    return c;
  };
  const auto expected = results();
  std::atomic<int> wrong = 0;
  run_team(16, [&](int, int) {
    for (int round = 0; round < 50; ++round) wrong += results() != expected;
  });
  EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace nuq
