/*
 * Checks that packing copies an operand, transposed if asked and multiplied by alpha, into a
 * buffer with its own leading dimension. One template serves five kernels, and a second test takes
 * a buffer through allocating, packing and freeing.
 */
#include <gtest/gtest.h>

#include <string>

#include "blas/drivers.hpp"
#include "blas/kernels.hpp"

namespace nuq {
namespace {

// Through untyped addresses the kernels of all element types look alike but for alpha's type.
template <class S, class Scalar, class Kernel>
void expect_packed_copies(Kernel* kernel, Scalar alpha) {
  const index_t m = 9, n = 4, k = 17, ld = 20, ldp = 19;
  std::vector<S> source(ld * ld);
  for (std::size_t i = 0; i < source.size(); ++i) source[i] = static_cast<S>(i % 50);
  for (const char identifier : {'A', 'b'})
    for (const char trans : {'N', 't'}) {
      SCOPED_TRACE(identifier + std::string(1, trans));
      // A is m x k and B is k x n after transposing, here 9 x 17 and 17 x 4, so both fit under ldp
      // = 19.
      const index_t rows = identifier == 'A' ? m : k, columns = identifier == 'A' ? k : n;
      // The 99s mark what the kernel must leave alone, such as rows 9 to 18 of each column of A.
      std::vector<S> packed(ldp * k, S{99}), expected = packed;
      for (index_t j = 0; j < columns; ++j)
        for (index_t i = 0; i < rows; ++i)
          expected[i + j * ldp] = static_cast<S>(alpha * source[trans == 'N' ? i + j * ld : j + i * ld]);
      kernel(&identifier, &trans, &m, &n, &k, &alpha, source.data(), &ld, packed.data(), &ldp, 1, 1);
      EXPECT_EQ(packed, expected);
    }
}

TEST(Packing, CopiesTheOperandInItsOwnElements) {
  expect_packed_copies<double>(nuq_blas_xdgemm_pack, 3.0);
  expect_packed_copies<float>(nuq_blas_xsgemm_pack, 3.0F);
  // The low precision kernels get alpha = 1, so elements keep their bits. That is why plain
  // integers can stand in for bfloat16 patterns.
  expect_packed_copies<std::int8_t>(nuq_blas_xgemm_s8u8s32_pack, 1.0F);
  expect_packed_copies<std::int16_t>(nuq_blas_xgemm_s16s16s32_pack, 1.0F);
  expect_packed_copies<std::uint16_t>(nuq_blas_xgemm_bf16bf16f32_pack, 1.0F);
}

TEST(Packing, BufferOfTheSizeThatItsOperandNeeds) {
  const index_t m = 70, n = 30, k = 50;
  const double alpha = 1;
  const std::vector<double> a(m * k, 2);
  // The same letter and sizes go to alloc and pack, so the buffer must hold the m x k = 3500
  // numbers of A.
  void* const buffer = reinterpret_cast<void*>(nuq_blas_dgemm_alloc("A", &m, &n, &k, 1));
  ASSERT_NE(buffer, nullptr);
  nuq_blas_dgemm_pack("A", "N", &m, &n, &k, &alpha, a.data(), &m, buffer);
  nuq_blas_dgemm_free(buffer);
}

}  // namespace
}  // namespace nuq
