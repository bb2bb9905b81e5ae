#include <gtest/gtest.h>

#include "blas/kernels/stubs.hpp"

namespace nuq {
namespace {

TEST(Dispatch, FirstCallReachesTheKernelWithItsStackArguments) {
  const index_t one = 1;
  const double alpha = 3, beta = 2, a = 5, b = 7;
  double c = 11;
  nuq_blas_xdgemm("N", "N", &one, &one, &one, &alpha, &a, &one, &b, &one, &beta, &c, &one, 1, 1);
  EXPECT_EQ(c, 3 * 5 * 7 + 2 * 11);
}

}  // namespace
}  // namespace nuq
