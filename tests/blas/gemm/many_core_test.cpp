/*
 * Runs the strategies of the many-core classes with kernels found for an ordinary processor. The
 * suite's setup first calls the driver under class 7 until the stubs have their kernels, and the
 * test then switches the class, which changes the engine's plan but not the kernels. This order is
 * essential: a stub first reached under classes 2 or 6 would look for kernels that don't exist.
 */
#include <gtest/gtest.h>

#include "blas/drivers.hpp"
#include "blas/gemm/engine/records.hpp"
#include "blas/kernels.hpp"
#include "tests/blas/gemm/problem.hpp"
#include "tests/support/switches.hpp"
#include "tests/support/teams.hpp"

// No kernels come with these processors' class. Once a stub has found its kernel it doesn't ask for the class again.
namespace nuq::test {
namespace {

struct product {
  const char* name;
  int cpu_class;
  int kernel_interface;
  char transa, transb;
  index_t m, n, k;
};
const product products[] = {
    {"few rows, aligned columns", 6, 2, 'N', 'N', 5, 70, 256},  {"three dimensions", 6, 2, 'N', 'N', 100, 300, 200},
    {"grid with shared copies", 6, 2, 'N', 'T', 600, 700, 300}, {"split of k", 6, 2, 'T', 'N', 60, 50, 4000},
    {"look-ahead", 6, 2, 'N', 'N', 600, 1000, 680},           {"older kernels, shared B", 2, 1, 'N', 'N', 600, 500, 300},
};

template <class T>
class ManyCores : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    const with_cpu_class ordinary(7);
    // Small and large m, one and four threads, and both kernel interfaces lead through different
    // stubs.
    for (const int interface : {1, 2}) {
      const with_kernel_interface version(interface);
      for (const index_t m : {1, 5, 300}) {
        const gemm_problem<T> problem('N', 'N', m, 200, 300, T{2}, T{0});
        for (const int count : {1, 4}) {
          const with_threads threads(count);
          ASSERT_EQ(problem.wrong_elements(driver::gemm), 0);
        }
      }
    }
    // These two stubs are called directly to resolve them as well; the matrix has sizes but no
    // elements.
    const blas_matrix square = make_matrix<T>("N", 8, 8, nullptr, 8);
    const thread_info ti{};
    kernel_map map{};
    buffer_info buffer{};
    engine_stubs<T>::map_thread(&ti, &map);
    engine_stubs<T>::initialize_buffers(&square, &square, &map, &buffer);
  }
};
using types = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(ManyCores, types);

TYPED_TEST(ManyCores, FormTheProduct) {
  using T = TypeParam;
  for (const product& p : products) {
    // With beta 1 the product is added to C, so a block added twice or left out shows.
    const gemm_problem<T> problem(p.transa, p.transb, p.m, p.n, p.k, T{2}, T{1});
    SCOPED_TRACE(p.name);
    const with_cpu_class cpu(p.cpu_class);
    const with_kernel_interface version(p.kernel_interface);
    in_every_team([&] { EXPECT_EQ(problem.wrong_elements(driver::gemm), 0); });
  }
}

}  // namespace
}  // namespace nuq::test
