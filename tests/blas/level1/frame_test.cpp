/*
 * The division of a vector among threads is observed by having the library load a kernel that
 * notes the start and length of its part and computes nothing. Calls can come from several threads
 * in any order, so they are collected under a lock and sorted by start before they are compared
 * with the ranges in a table.
 */
#include "blas/level1/frame.hpp"

#include <cstring>
#include <mutex>

#include "blas/drivers.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

// How vectors are cut shows in the kernel calls alone, so this program has a kernel of its own that writes them down.
namespace nuq::test {
namespace {

std::mutex lock;
std::vector<range> calls;
const double* vector_start;

void record(const index_t* n, const double*, const double* x, const index_t*, double*, const index_t*) {
  const std::lock_guard guard(lock);
  // The start is the distance from the beginning of x in elements, so it refers to memory and not
  // to the order in which a backwards vector is read.
  calls.push_back({x - vector_start, *n});
}

int load(const char* name, void** kernel) {
  if (!std::strstr(name, "daxpy")) return 0;
  *kernel = reinterpret_cast<void*>(record);
  return 1;
}

TEST(Level1Frame, SplitsLongVectorsOnly) {
  controls().load_kernel = load;
  struct row {
    const char* name;
    index_t n, inc;
    double alpha;
    int threads;
    std::vector<range> calls;
  };
  std::vector<double> x(30000), y(30000);
  vector_start = x.data();
  // Ten thousand doubles on three threads are cut at multiples of eight, which makes 3328, 3328
  // and a remainder of 3344. With step -1 the last part has the lowest addresses, so after sorting
  // the 3344 comes first.
  for (const row& r : std::vector<row>{
           {"short", 4095, 1, 1, 8, {{0, 4095}}},
           {"just long enough", 4096, 1, 1, 8, {{0, 2048}, {2048, 2048}}},
           {"whole lines of the cache", 10000, 1, 1, 3, {{0, 3328}, {3328, 3328}, {6656, 3344}}},
           {"backwards", 10000, -1, 1, 3, {{0, 3344}, {3344, 3328}, {6672, 3328}}},
           {"one thread", 10000, 1, 1, 1, {{0, 10000}}},
           {"all elements in one place", 10000, 0, 1, 8, {{0, 10000}}},
           {"nothing to add", 10000, 1, -0.0, 8, {}},
           {"no elements", -1, 1, 1, 8, {}},
       }) {
    calls.clear();
    const with_threads count(r.threads);
    nuq_blas_daxpy(&r.n, &r.alpha, x.data(), &r.inc, y.data(), &r.inc);
    std::sort(calls.begin(), calls.end(), [](const range& a, const range& b) { return a.start < b.start; });
    EXPECT_EQ(calls, r.calls) << r.name;
  }
}

}  // namespace
}  // namespace nuq::test
