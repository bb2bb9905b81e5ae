/*
 * Checks products of a real A and a complex B, with complex alpha and beta, against plain loops.
 * Each combination of shape and letters computes its expected C once and compares it with a fresh
 * copy that the kernel has updated, including the elements outside the m x n result.
 */
#include <gtest/gtest.h>

#include <string>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"
#include "support/switches.hpp"

namespace nuq {
namespace {

template <class T>
class MixedGemm : public testing::Test {};
using complex_types = testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(MixedGemm, complex_types);

TYPED_TEST(MixedGemm, RealTimesComplex) {
  using T = TypeParam;
  const index_t ld = 300;
  const T alpha(2, 1), beta(0, 3);
  const auto a = test::whole_numbers<real_of<T>>(ld * ld, 1);
  const auto b = test::whole_numbers<T>(ld * ld, 2), before = test::whole_numbers<T>(ld * 7, 3);
  struct shape {
    const char* name;
    index_t m, n, k;
  };
  for (const shape& s : {shape{"several blocks", 270, 3, 261}, shape{"one element", 1, 1, 1}, shape{"k = 0 scales C", 5, 7, 0}})
    for (const char transa : {'N', 'T'})
      for (const char transb : {'N', 'T', 'C'}) {
        SCOPED_TRACE(s.name + std::string(1, transa) + transb);
        auto expected = before;
        for (index_t j = 0; j < s.n; ++j)
          for (index_t i = 0; i < s.m; ++i) {
            T sum{};
            for (index_t p = 0; p < s.k; ++p) {
              const T from_b = transb == 'N' ? b[p + j * ld] : b[j + p * ld];
              sum += (transa == 'N' ? a[i + p * ld] : a[p + i * ld]) * (transb == 'C' ? std::conj(from_b) : from_b);
            }
            // With k = 0 the sum is empty and beta alone acts: an old 1+2i becomes 3i * (1+2i) =
            // -6+3i.
            expected[i + j * ld] = alpha * sum + beta * before[i + j * ld];
          }
        test::with_each_allocation_failing([&] {
          auto c = before;
          xmixed_gemm(&transa, &transb, &s.m, &s.n, &s.k, &alpha, a.data(), &ld, b.data(), &ld, &beta, c.data(), &ld);
          EXPECT_EQ(c, expected);
        });
      }
}

}  // namespace
}  // namespace nuq
