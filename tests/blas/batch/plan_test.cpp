#include <omp.h>

#include <map>
#include <mutex>
#include <set>

#include "blas/drivers.hpp"
#include "tests/support/kernels.hpp"
#include "tests/support/numbers.hpp"

// Which pieces of which products the threads get. The kernels only take notes here.
namespace nuq::test {
namespace {

std::mutex lock;
std::map<std::string, int> calls;
std::set<int> threads_at_large_products;

void note(const std::string& call) {
  const std::lock_guard guard(lock);
  ++calls[call];
}

void note_gemm(const char*, const char*, const index_t* m, const index_t* n, const index_t*, const double*, const double*,
               const index_t*, const double*, const index_t*, const double*, double*, const index_t*, int, int) {
  note(std::to_string(*m) + "x" + std::to_string(*n));
  const std::lock_guard guard(lock);
  if (*m == 200) threads_at_large_products.insert(omp_get_thread_num());
}
void note_gemv(const char*, const index_t* m, const index_t*, const double*, const double*, const index_t*, const double*,
               const index_t*, const double*, double*, const index_t*, int) {
  note("vector of " + std::to_string(*m));
}

void note_trsm(const char*, const char*, const char*, const char*, const index_t* m, const index_t* n, const double*,
               const double*, const index_t*, double*, const index_t*, int, int, int, int) {
  note(std::to_string(*m) + "x" + std::to_string(*n));
}

struct plan_case {
  const char* name;
  int threads;
  std::vector<index_t> problems, m, n, k;
  std::map<std::string, int> kernel_calls;
};

// The kernel calls of a batch whose matrices all lie in the same place.
std::map<std::string, int> kernel_calls(const plan_case& batch) {
  static std::vector<double> elements(1'100'000);
  const std::vector<double*> matrices(301, elements.data());
  const with_threads asked(batch.threads);
  const std::vector<char> letters(batch.m.size(), 'n');
  const std::vector<double> ones(batch.m.size(), 1);
  const index_t groups = batch.m.size();
  set_kernel("xdgemm", note_gemm);
  set_kernel("xdgemv", note_gemv);
  calls.clear();
  driver::gemm_batch(letters.data(), letters.data(), batch.m.data(), batch.n.data(), batch.k.data(), ones.data(),
                     matrices.data(), batch.m.data(), matrices.data(), batch.k.data(), ones.data(), matrices.data(),
                     batch.m.data(), &groups, batch.problems.data(), 0);
  return calls;
}

TEST(GemmBatchPlan, FollowsTheShapes) {
  const plan_case cases[] = {
      {"few products are cut by columns", 8, {2}, {200}, {200}, {200}, {{"200x56", 6}, {"200x32", 2}}},
      {"the largest square that is cut", 8, {2}, {248}, {248}, {248}, {{"248x64", 6}, {"248x56", 2}}},
      {"larger squares spread over all threads by themselves", 8, {2}, {249}, {249}, {249}, {}},
      {"long products are cut by rows", 8, {3}, {3000}, {100}, {50}, {{"1000x100", 9}}},
      {"blocks of columns stay below 256", 4, {3}, {1000}, {1000}, {50}, {{"1000x168", 15}, {"1000x160", 3}}},
      {"as many products as threads stay whole", 8, {8}, {300}, {300}, {300}, {{"300x300", 8}}},
      {"one thread gets whole products", 1, {2, 3}, {200, 300}, {9, 9}, {9, 9}, {{"200x9", 2}, {"300x9", 3}}},
      {"chunks of 432 rows",
       2,
       {3, 0, 2},
       {100, 0, 300},
       {5, 5, 5},
       {5, 5, 5},
       {{"100x5", 3}, {"132x5", 1}, {"168x5", 1}, {"264x5", 1}, {"36x5", 1}}},
      {"an empty group lengthens the chunks",
       2,
       {3, 0, 2},
       {100, 1000, 300},
       {5, 5, 5},
       {5, 5, 5},
       {{"100x5", 3}, {"300x5", 2}}},
      {"of equal groups the first decides: it can't be dealt out",
       8,
       {3, 8},
       {64, 64},
       {64, 64},
       {64, 64},
       {{"64x32", 6}, {"64x64", 8}}},
      {"of equal groups the first decides: it can", 8, {8, 3}, {64, 64}, {64, 64}, {64, 64}, {{"64x64", 11}}},
      {"vectors", 8, {3}, {100}, {1}, {20}, {{"vector of 100", 3}}},
      {"vectors in chunks of 144 rows",
       8,
       {2, 1},
       {100, 50},
       {1, 1},
       {9, 9},
       {{"vector of 100", 1}, {"vector of 44", 1}, {"vector of 56", 1}, {"vector of 50", 1}}},
      {"one empty sum makes products of vectors", 1, {2, 1}, {100, 50}, {1, 1}, {20, 0}, {{"100x1", 2}, {"50x1", 1}}},
      {"no groups", 8, {}, {}, {}, {}, {}},
  };
  for (const plan_case& each : cases) EXPECT_EQ(kernel_calls(each), each.kernel_calls) << each.name;
}

TEST(GemmBatchPlan, SharesALargeProductAmongSmallOnes) {
  threads_at_large_products.clear();
  const std::map<std::string, int> pieces{{"200x104", 1}, {"200x96", 1}, {"8x8", 300}};
  EXPECT_EQ(kernel_calls({"", 2, {1, 300}, {200, 8}, {200, 8}, {200, 8}, {}}), pieces);
  EXPECT_EQ(threads_at_large_products.size(), 2);
}

TEST(TrsmBatchPlan, CutsBetweenRightSidesWhenThereAreManyOfThem) {
  set_kernel("xdtrsm", note_trsm);
  const index_t groups = 2, problems[] = {3, 2}, m[] = {10, 300}, n[] = {100, 20}, ld[] = {300, 300};
  const double one[] = {1, 1};
  std::vector<double> elements(300 * 300);
  const std::vector<double*> matrices(5, elements.data());
  const auto calls_of_team = [&](int threads) {
    const with_threads asked(threads);
    calls.clear();
    driver::trsm_batch("lr", "LL", "NN", "NN", m, n, one, matrices.data(), ld, matrices.data(), ld, &groups, problems, 0);
    return calls;
  };
  using call_counts = std::map<std::string, int>;
  EXPECT_EQ(calls_of_team(2), (call_counts{{"10x100", 3}, {"132x20", 1}, {"168x20", 1}, {"264x20", 1}, {"36x20", 1}}));
  EXPECT_EQ(calls_of_team(4), (call_counts{{"10x100", 3}, {"300x20", 2}}));
}

}  // namespace
}  // namespace nuq::test
