// Generated kernels against plain loops, with operands that end at unreadable pages.

#include <gtest/gtest.h>
#include <pthread.h>

#include <memory>
#include <random>

#include "blas/jit/entry.h"
#include "blas/jit/generator.h"
#include "product.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// Handed to the generator as the entry to fall back on. It is not the address of any code, so
// where a fallback is possible kernel_entry is compared with it before the kernel is run.
constexpr std::uint64_t stand_in = 1;

// AVX2 kernels also need FMA, and AVX-512 ones the DQ and VL extensions. A target that is neither
// of the first two is taken for AVX-512.
bool can_run(vecisa target) {
  if (target == vecisa_avx) return __builtin_cpu_supports("avx");
  if (target == vecisa_avx2) return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
  return __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
}

// Makes it visible in the report that the other tests only generate for some target. The skip
// leaves the test at once, so only the first such target is named.
TEST(GeneratorTargets, RunHere) {
  for (const vecisa target : {vecisa_avx, vecisa_avx2, vecisa_avx512}) {
    if (!can_run(target)) GTEST_SKIP() << "kernels for target " << target << " are generated, but can't be run here";
  }
}

// The generator comes back as a void pointer that the caller has to delete; this type does so at
// the end of the scope.
template <class T>
using owned = std::unique_ptr<nuq_blas_jit_gemm_t<T>>;

template <class T>
owned<T> generate(const product& p, const product_data<T>& data, vecisa target, int wanted_result) {
  // Null at first, so that the result is an empty pointer if the call stores nothing. The check is
  // an EXPECT because an ASSERT can't be used in a function that returns a value.
  void* handle = nullptr;
  EXPECT_EQ(jit::generate_kernel<T>(&handle, p.layout, p.transa, p.transb, p.m, p.n, p.k, &data.alpha, data.a.ld, data.b.ld,
                                    &data.beta, data.c.ld, target, stand_in),
            wanted_result);
  return owned<T>(static_cast<nuq_blas_jit_gemm_t<T>*>(handle));
}

template <class T>
class Generator : public ::testing::Test {
 protected:
  // Code for a target is generated on any processor, but only run on one that has it.
  void expect_exact(const product& p) {
    // One set of operands serves all three targets: is_exact fills C anew before it runs a kernel,
    // and A and B are only read.
    product_data<T> data(p);
    for (const vecisa target : {vecisa_avx, vecisa_avx2, vecisa_avx512}) {
      SCOPED_TRACE(::testing::Message() << p << ", target " << target);
      const owned<T> generator = generate(p, data, target, 0);
      if (generator->kernel_entry != stand_in && can_run(target)) {
        EXPECT_TRUE(data.is_exact(generator->kernel_entry, generator.get()));
      }
    }
  }
};
TYPED_TEST_SUITE(Generator, all_types);

TYPED_TEST(Generator, MakesExactKernels) {
  // After the sizes come alpha and beta, then optionally extra_ldc, layout and extra_ld. The
  // second row has m = 23 and extra_ldc = 9, so its ldc is 32 and nine elements below each column
  // of C must survive. The row with extra_ld = 0 and m = 1 gets an ld of 1, which puts the
  // elements of A next to each other along k.
  for (const product& p : {
           product{"A packed in a loop, tail of k, masked tail", 'T', 'C', 23, 17, 11, 2, 4},
           product{"A packed, C preloaded", 'T', 'N', 23, 60, 35, 2, 4, 9},
           product{"transposed form, beta first", 'C', 'T', 1, 9, 65, 2, {1, -1}},
           product{"transposed form, loop over k, look-ahead", 'N', 'T', 1, 9, 65, 2, 4},
           product{"dot form with copies of C", 'T', 'N', 50, 1, 65, 1, 4, 9},
           product{"A preloaded", 'N', 'N', 3, 9, 9, 2, 4},
           product{"alpha -1", 'N', 'N', 13, 17, 1, -1, 4},
           product{"alpha multiplied in on load, both conjugated", 'C', 'C', 2, 60, 5, 2, 4},
           product{"one conjugated", 'T', 'C', 5, 17, 11, 2, 4},
           product{"gathers", 'T', 'N', 13, 17, 3, 2, 4},
           product{"masked gathers", 'C', 'C', 5, 17, 3, {2, 1}, {1, -1}},
           product{"C preloaded as it is", 'N', 'N', 3, 1, 17, -1, 4},
           product{"C preloaded and scaled", 'N', 'N', 3, 3, 17, 2, 4},
           product{"complex alpha with a masked tail", 'N', 'N', 7, 20, 20, {2, 1}, 4},
           product{"pieces of two floats", 'N', 'N', 2, 30, 9, 2, 4},
           product{"a single element is negated", 'N', 'N', 1, 1, 1, 0, -1},
           product{"C is negated", 'N', 'N', 7, 5, 3, 0, -1},
           product{"C is cleared", 'N', 'N', 7, 5, 3, 0, 0},
           product{"C is scaled by a complex number", 'N', 'N', 7, 5, 3, 0, {2, 1}, 1},
           product{"C stays as it is", 'N', 'N', 7, 5, 3, 0, 1},
           product{"no depth", 'N', 'T', 7, 5, 0, 2, 4},
           product{"no rows", 'N', 'N', 0, 5, 3, 2, 4},
           product{"no columns", 'T', 'N', 5, 0, 3, 2, 4},
           product{"row-major", 'N', 'N', 13, 17, 9, 2, 4, 0, 'R'},
           product{"row-major, transposed form", 'N', 'T', 1, 9, 65, 2, 4, 0, 'R'},
           product{"a row that is contiguous along k", 'N', 'N', 1, 30, 30, 2, 4, 0, 'C', 0},
           product{"the largest with a kernel", 'N', 'N', 127, 127, 127, 2, 4},
       }) {
    this->expect_exact(p);
  }
}

// Draws one of the choices, converted to their common type. Naming a choice twice doubles its
// weight: of 1, 1, 2, 4 the 1 comes up about half the time.
template <class... Choices>
auto pick(std::mt19937& engine, Choices... choices) {
  const std::common_type_t<Choices...> all[] = {choices...};
  return all[engine() % sizeof...(choices)];
}

product any_product(std::mt19937& engine) {
  // The upper bound is drawn as well as the size, so small sizes are favoured: 1 to 4 can come
  // from any of the four bounds, 25 to 70 only from the last.
  const auto size = [&] { return static_cast<index_t>(1 + engine() % pick(engine, 4, 10, 24, 70)); };
  return {.reason = "random",
          .transa = pick(engine, 'N', 'T', 'C'),
          .transb = pick(engine, 'N', 'T', 'C'),
          .m = size(),
          .n = size(),
          .k = size(),
          .alpha = pick(engine, cdouble(0), cdouble(1), cdouble(-1), cdouble(2), cdouble(2, 1)),
          .beta = pick(engine, cdouble(0), cdouble(1), cdouble(-1), cdouble(4), cdouble(1, -1)),
          .extra_ldc = pick(engine, 0, 9),
          .layout = pick(engine, 'C', 'R'),
          .extra_ld = pick(engine, 0, 3)};
}

TYPED_TEST(Generator, MakesExactKernelsForRandomProducts) {
  std::mt19937 engine(1);
  // The seed is fixed, and the loop ends with the first failing product, so the report isn't
  // flooded by the ones after it.
  for (int i = 0; i < 1000 && !this->HasFailure(); ++i) this->expect_exact(any_product(engine));
}

nuq_blas_jit_gemm_strategy any_strategy(std::mt19937& engine, long long element_bytes) {
  nuq_blas_jit_gemm_strategy s;
  s.vecisa = pick(engine, vecisa_avx, vecisa_avx2, vecisa_avx512);
  // Elements in a vector, of full, half or quarter width. Doubles with AVX-512 give 64 / 8 = 8, 4
  // or 2. For 16-byte elements in 32 bytes a quarter would be 2 / 4 = 0, which the maximum raises
  // to 1.
  s.vl = std::max((s.vecisa == vecisa_avx512 ? 64 : 32) / element_bytes / pick(engine, 1, 1, 2, 4), 1LL);
  s.vbytes = s.vl * element_bytes;
  // A whole number of vectors, or 0.
  s.m_block = pick(engine, 0, 1, 2, 3, 4) * s.vl;
  s.n_block = pick(engine, 0, 0, 1, 2, 5);
  s.k_block = pick(engine, 0, 1, 2, 4, 7);
  if (engine() % 2) std::swap(s.loop_order[0], s.loop_order[1]);
  s.a_access = pick(engine, 0, 2, 3, 4), s.c_access = pick(engine, 0, 2, 3, 4);
  s.c_shuffle = pick(engine, 2, 4), s.a_shuffle = pick(engine, 1, 2, 4, 8, 16);
  s.C_copies = pick(engine, 0, 1, 2, 3, 5);
  // The flags are drawn independently, so they can contradict each other or the sizes above. The
  // caller passes the strategy through sanity_check before generating from it.
  for (bool* flag : {&s.transposed_form, &s.broadcast_operand, &s.preload_c, &s.preload_a, &s.preload_b, &s.preload_alpha,
                     &s.preload_beta, &s.preload_mask, &s.lookahead_a, &s.alpha_on_load, &s.bias_pointers, &s.use_offset_reg,
                     &s.mask_m_tail, &s.align_loops, &s.use_mask_work, &s.dot_form, &s.pack_a, &s.beta_first}) {
    *flag = engine() % 2;
  }
  return s;
}

// Much of what a strategy can say is never chosen, or only for few sizes.
TYPED_TEST(Generator, MakesExactKernelsWithRandomStrategies) {
  std::mt19937 engine(2);
  for (int i = 0; i < 3000 && !this->HasFailure(); ++i) {
    const product p = any_product(engine);
    product_data<TypeParam> data(p);
    nuq_blas_jit_gemm_t<TypeParam> generator(p.m, p.n, p.k, data.a.ld, data.b.ld, data.c.ld, data.alpha, data.beta, p.transa,
                                             p.transb, p.layout, 100000);
    nuq_blas_jit_gemm_strategy strategy = any_strategy(engine, sizeof(TypeParam));
    // Has to come before generate, since the strategy was drawn without regard to the product. The
    // trace below is built afterwards and so names the target that is really used.
    strategy.sanity_check(generator);
    SCOPED_TRACE(::testing::Message() << p << ", number " << i << ", target " << strategy.vecisa);
    EXPECT_TRUE(generator.generate(strategy));
    EXPECT_EQ(generator.getErrorState(), 0u);
    EXPECT_EQ(generator.get_m(), p.m);
    if (can_run(strategy.vecisa)) EXPECT_TRUE(data.is_exact(generator.kernel_entry, &generator));
  }
}

// A quotient of beta and alpha that leaves the range of the type isn't formed on the way.
TEST(GeneratorScalars, ExtremeQuotientsKeepC) {
  // Beta / alpha is 2e30, which a float holds, but times the 1e9 in C it is 2e39, above the
  // largest float of about 3.4e38. Scaling C by the quotient first and by alpha at the end would
  // give infinity. The product itself adds 17 * 1e-30, which is lost in rounding, so exactly 2e9
  // must remain.
  const float alpha = 1e-30f, beta = 2;
  void* handle;
  const vecisa target = can_run(vecisa_avx512) ? vecisa_avx512 : vecisa_avx;
  // The handle has no value before this call, so the test can't go on if it fails.
  ASSERT_EQ(nuq_blas_jit_sgemm_generate_internal(&handle, 'C', 'N', 'N', 3, 3, 17, &alpha, 3, 17, &beta, 3, target, stand_in),
            0);
  const owned<float> generator(static_cast<nuq_blas_jit_gemm_t<float>*>(handle));
  if (!can_run(target)) GTEST_SKIP();
  std::vector<float> a(3 * 17, 1), b(17 * 3, 1), c(9, 1e9f);
  jit::run_kernel(generator->kernel_entry, handle, a.data(), b.data(), c.data());
  EXPECT_EQ(c, std::vector<float>(9, 2e9f));
}

TYPED_TEST(Generator, AnswersWithTheStandInWhereThereIsNoKernel) {
  // No operands are allocated, so a step of 2^33 costs nothing. The size 128 is one more than the
  // largest in the table of exact kernels above.
  for (const product& p : {
           product{"negative size", 'N', 'N', -1, 2, 2, 1, 1},
           product{"too large", 'N', 'N', 128, 128, 128, 1, 1},
           product{"steps beyond 32 bits", 'N', 'N', 100, 100, 100, 1, 1, index_t(1) << 33},
       }) {
    const TypeParam one = 1;
    void* handle;
    const index_t ldc = p.m + p.extra_ldc;
    EXPECT_EQ(jit::generate_kernel<TypeParam>(&handle, 'C', 'N', 'N', p.m, p.n, p.k, &one, p.m, p.k, &one, ldc, vecisa_avx2,
                                              stand_in),
              1);
    // A result of 1 must still come with a generator object, which is dereferenced here and
    // deleted afterwards.
    const owned<TypeParam> generator(static_cast<nuq_blas_jit_gemm_t<TypeParam>*>(handle));
    EXPECT_EQ(generator->kernel_entry, stand_in) << p;
    // The full width has to be kept: 2^33 + 100 cut to 32 bits would read 100.
    EXPECT_EQ(generator->get_ldc(), ldc);
  }
}

TEST(GeneratorMemory, RunsOut) {
  const double one = 1;
  // Not null at the start, so a null seen below was written by a call.
  void* handle = &handle;
  with_each_allocation_failing([&] {
    const int result =
        nuq_blas_jit_dgemm_generate_internal(&handle, 'C', 'N', 'N', 2, 2, 2, &one, 2, 2, &one, 2, vecisa_avx, stand_in);
    const owned<double> generator(static_cast<nuq_blas_jit_gemm_t<double>*>(handle));
    EXPECT_EQ(result, !generator || generator->kernel_entry == stand_in);
  });
}

// A deep product doesn't copy all of A to the stack.
TEST(GeneratorMemory, FitsASmallStack) {
  pthread_attr_t small;
  pthread_attr_init(&small);
  pthread_attr_setstacksize(&small, 256 * 1024);
  pthread_t thread;
  const auto run = [](void*) -> void* {
    // A has 24 * 5000 elements of 8 bytes, 960000 bytes in all, more than three times the stack of
    // 262144 bytes. A kernel that packed the whole of it there would crash the thread.
    const product p{"deep", 'T', 'N', 24, 24, 5000, 1, 0};
    product_data<cfloat> data(p);
    const vecisa target = can_run(vecisa_avx512) ? vecisa_avx512 : vecisa_avx;
    const owned<cfloat> generator = generate(p, data, target, 0);
    if (can_run(target)) EXPECT_TRUE(data.is_exact(generator->kernel_entry, generator.get()));
    return nullptr;
  };
  ASSERT_EQ(pthread_create(&thread, &small, run, nullptr), 0);
  pthread_join(thread, nullptr);
}

}  // namespace
}  // namespace nuq::test
