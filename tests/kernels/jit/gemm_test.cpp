// Small products as a user has them generated: by a handle, and by a call that looks its kernel up.

#include <gtest/gtest.h>

#include "blas/jit/kernel_table.h"
#include "blas/jit/product.hpp"
#include "blas/kernels.hpp"
#include "platform/core/services.h"
#include "support/switches.hpp"
#include "threading/team.hpp"

namespace nuq::test {
namespace {

template <class T>
struct interface;
#define NUQ_INTERFACE(p, T)                                            \
  template <>                                                          \
  struct interface<T> {                                                \
    static constexpr auto create = nuq_blas_nuq_jit_create_##p##gemm;  \
    static constexpr auto kernel = nuq_blas_nuq_jit_get_##p##gemm_ptr; \
    static constexpr auto gemm = nuq_blas_nuq_##p##gemm_jit;           \
  };
NUQ_INTERFACE(s, float)
NUQ_INTERFACE(d, double)
NUQ_INTERFACE(c, cfloat)
NUQ_INTERFACE(z, cdouble)

template <class T>
index_t create(void** handle, product p, const product_data<T>& data) {
  return interface<T>::create(handle, &p.transa, &p.transb, &p.m, &p.n, &p.k, &data.alpha, &data.a.ld, &data.b.ld, &data.beta,
                              &data.c.ld, 1, 1);
}

template <class T>
class GeneratedGemm : public ::testing::Test {};
TYPED_TEST_SUITE(GeneratedGemm, all_types);

// Processors without a vector target have the ordinary product behind the handle, as have large ones and long sums.
TYPED_TEST(GeneratedGemm, IsTheSameByHandleOnEveryProcessor) {
  const product small{"small", 'T', 'C', 7, 5, 9, 2, 4}, large{"large", 'C', 'N', 130, 129, 128, 2, 4};
  const product deep{"deep", 'T', 'N', 1, 2, 40000, 2, 4};
  const int present = nuq_serv_cpu_detect();
  for (const int cpu_class : {3, 4, 5, 7}) {
    if (cpu_class > present) continue;
    const with_cpu_class as_if(cpu_class);
    for (const product& p : {small, large, deep}) {
      SCOPED_TRACE(::testing::Message() << p << " on class " << cpu_class);
      product_data<TypeParam> data(p);
      void* handle = nullptr;
      EXPECT_EQ(create(&handle, p, data), p.m != small.m || cpu_class == 3);
      EXPECT_TRUE(data.is_exact(reinterpret_cast<std::uint64_t>(interface<TypeParam>::kernel(handle)), handle));
      EXPECT_EQ(nuq_blas_nuq_jit_destroy(handle), 0);
    }
  }
}

TYPED_TEST(GeneratedGemm, RefusesWrongArguments) {
  const product valid{"valid", 'N', 'N', 4, 4, 4, 1, 1};
  const product_data<TypeParam> data(valid);
  for (const auto& [m, k] : {std::pair<index_t, index_t>{-1, 4}, {100, 4}, {4, 100}}) {
    product wrong = valid;
    wrong.m = m, wrong.k = k;
    void* handle = &handle;
    EXPECT_LT(create(&handle, wrong, data), 0);
    EXPECT_EQ(handle, nullptr);
  }
  EXPECT_EQ(nuq_blas_nuq_jit_destroy(nullptr), 0);
}

// Letters that mean nothing stand for a plain operand: the smoother of the sparse solvers passes them.
TYPED_TEST(GeneratedGemm, TakesOtherLettersAsNotTransposed) {
  const product plain{"plain", 'N', 'N', 1, 9, 9, 2, 4};
  product odd = plain;
  odd.transa = odd.transb = 'O';
  product_data<TypeParam> data(plain);
  void* handle;
  create(&handle, odd, data);
  EXPECT_TRUE(data.is_exact(reinterpret_cast<std::uint64_t>(interface<TypeParam>::kernel(handle)), handle));
  nuq_blas_nuq_jit_destroy(handle);
}

// Every thread asks for the same few products; each has one kernel in the end. A full table is no error.
TYPED_TEST(GeneratedGemm, FindsItsKernelAgain) {
  nuq__blas_clean_jit_hashtable();
  const auto call = [](const product& p) {
    product_data<TypeParam> data(p);
    for (index_t i = 0; i < data.c.size; ++i) data.c.data()[i] = TypeParam(1);
    interface<TypeParam>::gemm(&p.transa, &p.transb, &p.m, &p.n, &p.k, &data.alpha, data.a.data(), &data.a.ld, data.b.data(),
                               &data.b.ld, &data.beta, data.c.data(), &data.c.ld, 1, 1);
    return data.c(0, 0);
  };
  const auto nth = [](int i) { return product{"nth", 'N', 'N', 1 + i % 40, 1 + i / 40, 1, 0, 4}; };
  run_team(8, [&](int, int) {
    for (int i = 0; i < 20; ++i) EXPECT_EQ(call(nth(i)), TypeParam(4));
  });
  EXPECT_EQ(nuq__blas_get_total_jits(), 20);
  for (int i = 0; i < 1100; ++i) EXPECT_EQ(call(nth(i)), TypeParam(4));
  EXPECT_EQ(nuq__blas_get_total_jits(), 1024);
  nuq__blas_clean_jit_hashtable();
}

}  // namespace
}  // namespace nuq::test
