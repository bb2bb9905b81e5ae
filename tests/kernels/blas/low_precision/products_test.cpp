/*
 * Checks low precision matrix products of three element types against one plain triple loop. The
 * fixture holds the operands, C with its offsets, and the settings. A test changes the settings,
 * lets expected() compute the result from them, and passes the same members to the kernel by name,
 * to the engine's packing and multiplying steps, or to its scaling step. Settings must be final
 * before expected() and the views are made, as these read the members when called.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <random>
#include <string>

#include "blas/gemm/engine/records.hpp"
#include "blas/kernels.hpp"
#include "support/switches.hpp"

namespace nuq {
namespace {

constexpr index_t ld = 300;

double value_of(std::int8_t x) { return x; }
double value_of(std::uint8_t x) { return x; }
double value_of(std::int16_t x) { return x; }
double value_of(std::uint16_t x) { return std::bit_cast<float>(std::uint32_t{x} << 16); }

template <class S>
std::vector<S> numbers(unsigned seed) {
  std::mt19937 engine(seed);
  std::vector<S> values(ld * ld);
  for (S& value : values) {
    if constexpr (std::is_same_v<S, std::uint16_t>) {  // bfloat16 of a small whole number
      const float number = static_cast<int>(engine() % 17) - 8;
      value = std::bit_cast<std::uint32_t>(number) >> 16;
    } else {  // 16-bit numbers whose products' sums still fit into C
      // The largest sum is 290 * 2500 * 2500 = 1,812,500,000, below 2^31. A remainder under 2500
      // may wrap in the unsigned subtraction, and the cast to 16 bits brings the negative number
      // back. Single bytes use their full range.
      value = static_cast<S>(sizeof(S) == 1 ? engine() : engine() % 5001 - 2500);
    }
  }
  return values;
}

template <class C>
C stored(double value) {
  if constexpr (std::is_same_v<C, float>) return static_cast<float>(value);
  // Halves go away from zero, so 2.5 becomes 3 and -2.5 becomes -3. The limits then keep the cast
  // defined: 3e9 becomes 2147483647.
  const double limited = std::min(std::max(std::round(value), -2147483648.0), 2147483647.0);
  return static_cast<C>(limited);
}

template <class T>
class LowPrecision : public testing::Test {
 protected:
  using A = typename elements<T>::a;
  using B = typename elements<T>::b;
  using C = typename elements<T>::c;
  static constexpr bool integer = std::is_integral_v<C>;

  const std::vector<A> a = numbers<A>(1);
  const std::vector<B> b = numbers<B>(2);
  std::vector<C> c = std::vector<C>(ld * ld);
  std::vector<C> co = std::vector<C>(ld);
  char transa = 'N', transb = 'N', offsetc = 'F';
  index_t m = 7, n = 5, k = 9;
  float alpha = 1, beta = 0;
  // Both have A's type, so B's offset is signed even where B's elements aren't. expected() ignores
  // both for bfloat16.
  A ao = 0, bo = 0;

  LowPrecision() {
    for (index_t i = 0; i < ld * ld; ++i) c[i] = static_cast<C>(i % 2001 - 1000);
    if (integer)
      for (index_t i = 0; i < ld; ++i) co[i] = static_cast<C>(3 * i - 7);
  }

  std::vector<C> expected() const {
    auto result = c;
    for (index_t j = 0; j < n; ++j)
      for (index_t i = 0; i < m; ++i) {
        double sum = 0;
        for (index_t p = 0; p < k; ++p)
          sum += (value_of(transa == 'N' ? a[i + p * ld] : a[p + i * ld]) + (integer ? ao : 0)) *
                 (value_of(transb == 'N' ? b[p + j * ld] : b[j + p * ld]) + (integer ? bo : 0));
        C& target = result[i + j * ld];
        // target still holds the old C here. For row 2 and column 4 of an integer product the
        // added offset is co[0] = -7 with 'F', co[4] = 5 with 'R' and co[2] = -1 with 'C'. For
        // bfloat16 co is all zeros.
        target = stored<C>(alpha * sum + (beta == 0 ? 0 : beta * target) + co[offsetc == 'F' ? 0 : offsetc == 'R' ? j : i]);
      }
    return result;
  }

  // The record points to the fixture's letters and offsets and so follows later changes of them,
  // but alpha, beta and the offset code are copies.
  gemm_params<T> params() const {
    gemm_params<T> record{};
    record.transa = &transa;
    record.transb = &transb;
    record.alpha = alpha;
    record.beta = beta;
    record.offset_code = offsetc == 'F' ? offset_fixed : offsetc == 'R' ? offset_by_row : offset_by_column;
    record.ao = &ao;
    record.bo = &bo;
    return record;
  }
  blas_matrix view_of_a() const { return with_offset(make_matrix(&transa, m, k, a.data(), ld), &ao); }
  blas_matrix view_of_b() const { return with_offset(make_matrix(&transb, k, n, b.data(), ld), &bo); }
  blas_matrix view_of_c(std::vector<C>& values) const {
    return with_offset(make_matrix(nullptr, m, n, values.data(), ld), co.data());
  }

  // The address function ignores both indices and gives the start of the offsets for any position.
  static blas_matrix with_offset(blas_matrix view, const void* offset) {
    view.offsets = static_cast<char*>(const_cast<void*>(offset));
    view.offset_address = [](index_t, index_t, const blas_matrix* v) { return v->offsets; };
    return view;
  }
};
using products = testing::Types<s8u8s32, s16s16s32, bf16bf16f32>;
TYPED_TEST_SUITE(LowPrecision, products);

// The primary template is itself the 8-bit case. A type added to the list without a specialization
// would get that kernel too.
template <class T>
constexpr auto* by_name = nuq_blas_xgemm_s8u8s32;
template <>
constexpr auto* by_name<s16s16s32> = nuq_blas_xgemm_s16s16s32;
template <>
constexpr auto* by_name<bf16bf16f32> = nuq_blas_xgemm_bf16bf16f32;

TYPED_TEST(LowPrecision, WholeProducts) {
  struct product_case {
    const char* name;
    char transa, transb, offsetc;
    index_t m, n, k;
    float alpha, beta;
    int ao, bo;
  };
  for (const product_case& p : {product_case{"several blocks of every size", 'N', 'N', 'F', 140, 131, 290, 1, 0, 0, 0},
                                {"transposed, offset by column", 'T', 'N', 'R', 9, 7, 290, 1, 1, 0, 0},
                                {"transposed, offset by row", 'N', 'T', 'C', 9, 7, 3, 1, 1, 0, 0},
                                {"largest offsets", 'T', 'T', 'F', 9, 7, 290, 1, 0, -128, 127},
                                {"halves are rounded away from zero", 'N', 'N', 'F', 20, 20, 3, 0.5F, 0.5F, 1, 2},
                                {"results at the end of the range", 'N', 'N', 'F', 9, 7, 290, 3e5F, 2, 0, 0},
                                {"no depth", 'N', 'N', 'C', 9, 7, 0, 1, 2, 5, 5}}) {
    // Only the case at the end of the range is left out: 3e5 * 290 * 64 is about 5.6e9, far above
    // 2^24, up to which float holds every whole number. The halves with k = 3 and the case without
    // depth still run.
    if (!this->integer && (p.beta == 2 || p.alpha != 1) && p.k > 3) continue;  // float sums would be rounded
    SCOPED_TRACE(p.name);
    this->transa = p.transa, this->transb = p.transb, this->offsetc = p.offsetc;
    this->m = p.m, this->n = p.n, this->k = p.k;
    this->alpha = p.alpha, this->beta = p.beta;
    this->ao = static_cast<decltype(this->ao)>(p.ao), this->bo = static_cast<decltype(this->bo)>(p.bo);
    const auto expected = this->expected();
    test::with_each_allocation_failing([&] {
      auto c = this->c;
      by_name<TypeParam>(&p.transa, &p.transb, &p.offsetc, &p.m, &p.n, &p.k, &p.alpha, this->a.data(), &ld, &this->ao,
                         this->b.data(), &ld, &this->bo, &p.beta, c.data(), &ld, this->co.data(), 1, 1, 1);
      EXPECT_EQ(c, expected);
    });
  }
}

// The sum is -128 * 255 * 70,000 = -2,284,800,000, too low for 32 bits, but alpha brings it back
// to -1,142,400,000. Limiting the sum before alpha is applied would give -1,073,741,824.
TEST(LowPrecisionSums, AreExactBeyond32Bits) {
  const index_t one = 1, k = 70'000;
  const std::vector<std::int8_t> a(k, -128);
  const std::vector<std::uint8_t> b(k, 255);
  const std::int8_t no_offset = 0;
  const std::int32_t co = 0;
  const float alpha = 0.5F, beta = 0;
  std::int32_t c = 0;
  nuq_blas_xgemm_s8u8s32("N", "N", "F", &one, &one, &k, &alpha, a.data(), &one, &no_offset, b.data(), &k, &no_offset, &beta, &c,
                         &one, &co, 1, 1, 1);
  EXPECT_EQ(c, -128 * 255 * (k / 2));
}

// Depth is cut in two, as the engine does: C's offsets and the caller's beta enter once.
TYPED_TEST(LowPrecision, PackedPanels) {
  using T = TypeParam;
  for (const char trans : {'N', 'T'})
    for (const bool only_a : {false, true}) {
      SCOPED_TRACE(trans + std::string(only_a ? ", entry with a packed A" : ", tile product"));
      this->transa = this->transb = trans;
      this->offsetc = 'R';
      this->m = 130, this->n = 19, this->k = 280;
      // The parts add up in C because beta is 1: it is passed along with each of them.
      this->beta = 1;
      this->ao = 3, this->bo = 5;
      const auto expected = this->expected();
      auto c = this->c;
      const blas_matrix a = this->view_of_a(), b = this->view_of_b(), view_c = this->view_of_c(c);
      gemm_params<T> params = this->params();
      const thread_info thread{};
      kernel_info<T> info{};
      engine_stubs<T>::map_thread(&thread, &info.map);
      engine_stubs<T>::initialize_kernel_info(&params, &a, &b, &view_c, &info.map, &info);
      buffer_info panel_a, panel_b;
      engine_stubs<T>::initialize_buffers(&a, &b, &info.map, &panel_a);
      // Copied before anything is allocated, so both panels have the same sizes but allocate their
      // own memory. Their kinds are set before allocate gets them.
      panel_b = panel_a;
      panel_a.kind = buffer_panel_a, panel_b.kind = buffer_panel_b;
      panel_a.allocate(&panel_a), panel_b.allocate(&panel_b);
      const float one = 1;
      const index_t zero = 0;
      for (index_t p = 0; p < this->k; p += panel_a.kb) {
        const index_t depth = std::min(panel_a.kb, this->k - p);
        // A later part must not add C's offsets again, or they would count once for each part.
        params.offset_code = p == 0 ? offset_by_row : offset_none;
        const blas_matrix from_a = block_of(a, 0, p, this->m, depth), from_b = block_of(b, p, 0, depth, this->n);
        // Packed operands have the depth as their first dimension, so the view is cut to depth x
        // m, and the last part may be shallower.
        panel_a.packed_a = block_of(panel_a.packed_a, 0, 0, depth, this->m);
        // Each operand is packed with the other's offset, because (a + ao) * (b + bo) contains a *
        // bo and ao * b. alpha goes in here, so multiply below gets one in its place.
        info.pack_a(&from_a, &panel_a.packed_a, &params.alpha, &zero, &this->bo);
        if (only_a) {
          info.entry(&params, &from_a, &from_b, &view_c, &panel_a, &info);
        } else {
          panel_b.packed_b = block_of(panel_b.packed_b, 0, 0, depth, this->n);
          info.pack_b(&from_b, &panel_b.packed_b, &one, &zero, &this->ao);
          info.multiply(&one, &panel_a.packed_a, &panel_b.packed_b, &params.beta, &view_c, view_c.offsets, &params.offset_code);
        }
      }
      EXPECT_EQ(c, expected);
      panel_a.release(&panel_a), panel_b.release(&panel_b);
    }
}

TYPED_TEST(LowPrecision, ScalingAddsTheOffsetsOfC) {
  // Without a product, C becomes beta * C + co[i]. The second integer element is 0.5 * -999 - 4 =
  // -503.5, stored as -504.
  this->k = 0;
  this->alpha = 0, this->beta = 0.5F;
  this->offsetc = 'C';
  const auto expected = this->expected();
  auto c = this->c;
  const blas_matrix a = this->view_of_a(), b = this->view_of_b(), view_c = this->view_of_c(c);
  const auto params = this->params();
  kernel_info<TypeParam> info{};
  engine_stubs<TypeParam>::initialize_kernel_info(&params, &a, &b, &view_c, &info.map, &info);
  info.scale(&view_c, &params.beta, params.offset_code);
  EXPECT_EQ(c, expected);
}

}  // namespace
}  // namespace nuq
