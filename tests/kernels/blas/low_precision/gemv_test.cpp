/*
 * Compares two matrix-vector kernels with plain loops, one on 8-bit integers with offsets and one
 * on bfloat16. Both tests fill their operands from the index and work out the expected y before
 * the kernel runs. The integer test sums in double and compares y together with its gaps. The
 * bfloat16 test uses small whole numbers, so its float sums are exact in whatever order they are
 * added.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <string>

#include "blas/kernels.hpp"
#include "support/switches.hpp"

namespace nuq {
namespace {

constexpr index_t m = 5, n = 20000, lda = n + 3;  // more terms than 32 bits hold sums of

TEST(LowPrecisionGemv, IntegersWithTheirOffsets) {
  std::vector<std::uint8_t> matrix(m * lda), vector(3 * n);
  for (std::size_t i = 0; i < matrix.size(); ++i) matrix[i] = static_cast<std::uint8_t>(i * 7 % 251);
  for (std::size_t i = 0; i < vector.size(); ++i) vector[i] = static_cast<std::uint8_t>(i % 7 ? 255 - i % 13 : 0);
  const std::int32_t co[m] = {100, -200, 300, -400, 500};
  for (const index_t swapped : {0, 1})
    for (const char offsetc : {'F', 'R', 'C'})
      for (const index_t incx : {1, 3})
        for (const float alpha : {1.0F, 0.25F}) {
          SCOPED_TRACE((swapped ? "swapped " : "") + std::string(1, offsetc) + std::to_string(incx));
          const std::int8_t ao = -2, bo = 5;
          const index_t incy = 2;
          const float beta = 3;
          // Five results with step 2 take the indices 0, 2, 4, 6 and 8. The numbers between them
          // must come back unchanged.
          std::vector<std::int32_t> y = {1, 2, 3, 4, 5, 6, 7, 8, 9}, expected = y;
          for (index_t i = 0; i < m; ++i) {
            double sum = 0;
            for (index_t l = 0; l < n; ++l) {
              // The bytes are the same in both modes, but a byte of 200 counts as -56 on the
              // signed side.
              const std::uint8_t a = matrix[i * lda + l], x = vector[l * incx];
              // One factor is signed: the matrix, or with exchanged operands the vector.
              sum += ((swapped ? a : static_cast<std::int8_t>(a)) + ao) * ((swapped ? static_cast<std::int8_t>(x) : x) + bo);
            }
            // 'C' takes co[i] for element i of y, but with exchanged operands 'R' does. Otherwise
            // co[0], here 100, is added to all.
            const bool one_for_each = offsetc == (swapped ? 'R' : 'C');
            expected[i * incy] =
                static_cast<std::int32_t>(std::round(alpha * sum + beta * y[i * incy] + co[one_for_each ? i : 0]));
          }
          nuq_blas_xgemv_s8u8s32("T", &offsetc, &m, &n, &alpha, matrix.data(), &lda, &ao, vector.data(), &incx, &bo, &beta,
                                 y.data(), &incy, co, swapped, 1, 1);
          EXPECT_EQ(y, expected);
        }
}

TEST(LowPrecisionGemv, Bfloat16) {
  // Cutting off the lower 16 bits loses nothing here: 1.0F is 0x3F800000 and becomes 0x3F80.
  const auto bfloat16 = [](float value) { return static_cast<std::uint16_t>(std::bit_cast<std::uint32_t>(value) >> 16); };
  const index_t ld = 140, incx = 2, incy = 3;
  std::vector<std::uint16_t> a(ld * ld), x(2 * ld);
  for (index_t i = 0; i < ld * ld; ++i) a[i] = bfloat16(static_cast<float>(i % 13) - 6);
  for (index_t i = 0; i < 2 * ld; ++i) x[i] = bfloat16(static_cast<float>(i % 5) - 2);
  const auto number = [](std::uint16_t value) { return std::bit_cast<float>(std::uint32_t{value} << 16); };
  struct shape {
    const char* name;
    index_t length, terms;
    float beta;
  };
  for (const char trans : {'N', 'T'})
    for (const shape& s :
         {shape{"several blocks", 137, 131, 3}, {"no terms: y is scaled", 7, 0, 3}, {"beta 0 clears NaN", 9, 8, 0}}) {
      SCOPED_TRACE(trans + std::string(s.name));
      // A kernel that multiplied the old y by beta = 0 instead of ignoring it would keep the NaN.
      const float alpha = 2, old = s.beta == 0 ? NAN : 1;
      std::vector<float> y(incy * ld, old), expected = y;
      for (index_t i = 0; i < s.length; ++i) {
        float sum = 0;
        for (index_t l = 0; l < s.terms; ++l) sum += number(a[trans == 'N' ? i + l * ld : l + i * ld]) * number(x[l * incx]);
        expected[i * incy] = alpha * sum + (s.beta == 0 ? 0 : s.beta * old);
      }
      const index_t rows = trans == 'N' ? s.length : s.terms, columns = trans == 'N' ? s.terms : s.length;
      test::with_each_allocation_failing([&] {
        auto result = y;
        nuq_blas_xgemv_bf16bf16f32(&trans, &rows, &columns, &alpha, a.data(), &ld, x.data(), &incx, &s.beta, result.data(),
                                   &incy, 1);
        // The gaps are left out of the comparison: with beta 0 they hold NaN, which equals
        // nothing.
        for (index_t i = 0; i < s.length; ++i) EXPECT_EQ(result[i * incy], expected[i * incy]) << i;
      });
    }
}

}  // namespace
}  // namespace nuq
