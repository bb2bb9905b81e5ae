/*
 * Drives the descriptor routines for each element type, from clearing and filling a descriptor to
 * packing and multiplying through it. One test packs A and B with the descriptor's copy functions
 * and compares products for several pack codes with plain loops. The other splits complex matrices
 * into real parts and rebuilds the complex product from three real ones. The fixture prepares a
 * new descriptor for each test, and all calls within that test share it.
 */
#include <gtest/gtest.h>

#include <string>

#include "blas/kernels.hpp"
#include "blas/legacy/gemm/descriptor.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

// Maps an element type to its set of routines, so that the typed tests can call them without
// naming a type's letter. The macro below supplies the specializations.
template <class T>
struct descriptor_stubs;
#define K(name, T, family)                                                         \
  template <>                                                                      \
  struct descriptor_stubs<T> {                                                     \
    static constexpr auto* clear = nuq_blas_##name##gemm_zero_desc;                \
    static constexpr auto* fill = nuq_blas_##name##gemm_get_optimal_kernel;        \
    static constexpr auto* set_block_sizes = nuq_blas_##name##gemm_set_blks_size;  \
    static constexpr auto* get_buffer_sizes = nuq_blas_##name##gemm_get_bufs_size; \
    static constexpr auto* multiply = nuq_blas_x##name##gemm_par;                  \
  };
NUQ_SDCZ(, , )
#undef K

constexpr index_t ld = 20;

template <class T>
class LegacyDescriptor : public testing::Test {
 protected:
  gemm_kernel_desc<T> desc;
  // Clearing comes first, since it would wipe what fill has stored.
  LegacyDescriptor() {
    descriptor_stubs<T>::clear(&desc);
    descriptor_stubs<T>::fill(&desc);
  }
};
TYPED_TEST_SUITE(LegacyDescriptor, test::all_types);

// Element (i, j) of op(x), where x is stored by columns with leading dimension ld; 'T' and 'C'
// swap the indices.
template <class T>
T element(const std::vector<T>& x, char trans, index_t i, index_t j) {
  return trans == 'N' ? x[i + j * ld] : trans == 'T' ? x[j + i * ld] : conjugate(x[j + i * ld]);
}

TYPED_TEST(LegacyDescriptor, PackedBlocksMultiplyLikeTheirSources) {
  using T = TypeParam;
  const index_t m = 7, n = 5, k = 9, first_rows = 4, other_rows = m - first_rows;
  const T alpha = test::make_value<T>(2, 1), beta = 3, zero = 0;
  const auto a = test::whole_numbers<T>(ld * ld, 1), b = test::whole_numbers<T>(ld * ld, 2),
             before = test::whole_numbers<T>(ld * ld, 3);
  // Block sizes go into the descriptor before the buffer sizes are asked for, and the packed
  // vectors below get their lengths from that answer.
  descriptor_stubs<T>::set_block_sizes(m, n, k, &this->desc);
  index_t sizes[] = {m, n, k};
  descriptor_stubs<T>::get_buffer_sizes(102, 107, sizes, sizes + 1, sizes + 2, &this->desc);
  for (const char trans : {'N', 'T', 'C'}) {
    auto expected = before;
    for (index_t j = 0; j < n; ++j)
      for (index_t i = 0; i < m; ++i) {
        T sum{};
        for (index_t p = 0; p < k; ++p) sum += element(a, trans, i, p) * element(b, trans, p, j);
        expected[i + j * ld] = alpha * sum + beta * before[i + j * ld];
      }
    const auto& d = this->desc;
    auto* const copy_a = trans == 'N' ? d.copy_a_n : trans == 'T' ? d.copy_a_t : d.copy_a_c;
    auto* const copy_b = trans == 'N' ? d.copy_b_n : trans == 'T' ? d.copy_b_t : d.copy_b_c;
    // The descriptor gives sizes in bytes, the vectors count elements.
    std::vector<T> packed_a(d.a_buf_size / sizeof(T)), packed_b(d.b_buf_size / sizeof(T));
    // Two threads share the work on A.
    copy_a(&first_rows, &k, a.data(), &ld, packed_a.data(), &k, &alpha);
    // The second part begins at row 4 of op(A): 4 elements further on for 'N', but 4 whole
    // columns, 80 elements, when A is transposed. Its packed rows follow the first 4 * 9 = 36
    // elements.
    copy_a(&other_rows, &k, a.data() + first_rows * (trans == 'N' ? 1 : ld), &ld, packed_a.data() + first_rows * k, &k, &alpha);
    copy_b(&k, &n, b.data(), &ld, packed_b.data(), &k, &zero);
    // The code decides for A and B separately whether multiply gets the packed buffer with leading
    // dimension k or the source with ld. Alpha goes to both copy_a and multiply, yet the result
    // must contain it once.
    for (const int pack_code : {0, 8, 16, 32, 64, 128}) {
      SCOPED_TRACE(trans + std::to_string(pack_code));
      const bool a_packed = a_is_packed(pack_code), b_packed = b_is_packed(pack_code);
      auto c = before;
      descriptor_stubs<T>::multiply(&trans, &trans, &m, &n, &k, &alpha, a_packed ? packed_a.data() : a.data(),
                                    a_packed ? &k : &ld, b_packed ? packed_b.data() : b.data(), b_packed ? &k : &ld, &beta,
                                    c.data(), &ld, pack_code, &this->desc, 1, 1);
      EXPECT_EQ(c, expected);
    }
  }
}

// (P + iQ)(R + iS) from PR, QS and (P + Q)(R + S).
TYPED_TEST(LegacyDescriptor, SplitCopiesGiveAComplexProduct) {
  using T = TypeParam;
  // Only real types run this: their descriptor handles the parts of std::complex<T> matrices.
  if constexpr (!is_complex<T>) {
    using Z = std::complex<T>;
    // A complex column seen as real numbers is twice as long, so the leading dimension is 40
    // instead of 20.
    const index_t m = 7, n = 5, k = 9, real_ld = 2 * ld;
    const T one = 1, zero = 0;
    const auto a = test::whole_numbers<Z>(ld * ld, 1), b = test::whole_numbers<Z>(ld * ld, 2);
    // An assertion rather than an expectation, because the test must stop before it calls split
    // copies that the descriptor doesn't have.
    ASSERT_EQ(this->desc.flags & desc_has_split_copies, desc_has_split_copies);
    for (const char trans : {'N', 'T', 'C'}) {
      std::vector<T> room_a(3 * m * k), room_b(3 * k * n), products[3];
      T* const parts_a[] = {&room_a[0], &room_a[m * k], &room_a[2 * m * k]};
      T* const parts_b[] = {&room_b[0], &room_b[k * n], &room_b[2 * k * n]};
      // The split copies fill these in, and multiply then needs them to read the parts.
      index_t lda, ldb;
      this->desc.split_copy_a(256, &trans, 0, 0, 0, &m, &k, reinterpret_cast<const T*>(a.data()), &real_ld, parts_a, &lda, 0);
      this->desc.split_copy_b(256, &trans, 0, 0, 0, &k, &n, reinterpret_cast<const T*>(b.data()), &real_ld, parts_b, &ldb, 0);
      for (int part = 0; part < 3; ++part) {
        products[part].resize(m * n);
        descriptor_stubs<T>::multiply(&trans, &trans, &m, &n, &k, &one, parts_a[part], &lda, parts_b[part], &ldb, &zero,
                                      products[part].data(), &m, 64, &this->desc, 1, 1);
      }
      for (index_t i = 0; i < m; ++i)
        for (index_t j = 0; j < n; ++j) {
          Z sum{};
          for (index_t p = 0; p < k; ++p) sum += element(a, trans, i, p) * element(b, trans, p, j);
          const index_t at = i + j * m;
          // With P + iQ = 1 + 2i and R + iS = 3 + 4i the products are 3, 8 and 3 * 7 = 21, which
          // give 3 - 8 = -5 and 21 - 3 - 8 = 10. For 'C' the signs of Q and S have to come from
          // the copies, as a real product can't conjugate.
          const T real = products[0][at] - products[1][at];
          EXPECT_EQ(Z(real, products[2][at] - products[0][at] - products[1][at]), sum) << trans << i << " " << j;
        }
    }
  }
}

}  // namespace
}  // namespace nuq
