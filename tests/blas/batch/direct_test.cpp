#include "blas/drivers.hpp"
#include "tests/blas/gemm/problem.hpp"
#include "tests/support/kernels.hpp"
#include "tests/support/matrix.hpp"

namespace nuq::test {
namespace {

constexpr driver::family<nuq_blas_sgemm_direct, nuq_blas_dgemm_direct, nuq_blas_cgemm_direct, nuq_blas_zgemm_direct>
    gemm_direct;
constexpr driver::family<nuq_blas_cgemm3m_direct, nuq_blas_zgemm3m_direct> gemm3m_direct;
constexpr driver::family<nuq_blas_strsm_direct, nuq_blas_dtrsm_direct, nuq_blas_ctrsm_direct, nuq_blas_ztrsm_direct>
    trsm_direct;
constexpr driver::family<nuq_blas_nuq_sgemm_direct_jit, nuq_blas_nuq_dgemm_direct_jit, nuq_blas_nuq_cgemm_direct_jit,
                         nuq_blas_nuq_zgemm_direct_jit>
    gemm_direct_jit;

template <class T>
class Direct : public testing::Test {};
TYPED_TEST_SUITE(Direct, all_types);

TYPED_TEST(Direct, ComputesWhatTheThreadedRoutineDoes) {
  using T = TypeParam;
  const gemm_problem<T> product('T', 'N', 20, 30, 10, make_value<T>(2, 1), T{3});
  const auto wrong_elements = [&](const auto& entry) {
    return product.wrong_elements([&](auto... arguments) { entry(arguments..., 1, 1); });
  };
  EXPECT_EQ(wrong_elements(gemm_direct), 0);
  if constexpr (is_complex<T>) EXPECT_EQ(wrong_elements(gemm3m_direct), 0);

  const index_t order = 2, columns = 3;
  const T one{1}, a[] = {T{2}, T{1}, T{0}, T{1}};
  T b[] = {T{2}, T{3}, T{4}, T{4}, T{6}, T{1}};
  trsm_direct("L", "L", "N", "N", &order, &columns, &one, a, &order, b, &order, 1, 1, 1, 1);
  EXPECT_EQ(std::vector<T>(b, b + 6), (std::vector<T>{T{1}, T{2}, T{2}, T{2}, T{3}, T{-2}}));
}

int generated_calls;

template <class T>
void count_call(const char*, const char*, const index_t*, const index_t*, const index_t*, const T*, const T*, const index_t*,
                const T*, const index_t*, const T*, T*, const index_t*, int, int) {
  ++generated_calls;
}

TYPED_TEST(Direct, GeneratedCodeIsForSmallProducts) {
  using T = TypeParam;
  set_kernel((std::string("nuq_") + type_letter<T> + "gemm_jit").c_str(), count_call<T>);
  struct shape {
    index_t m, n, k;
    const char* types;  // that have generated code for it
  };
  for (const shape& s : {shape{64, 64, 32, "sdc"}, shape{64, 64, 33, "s"}, shape{64, 32, 32, "sdcz"}, shape{1, 8192, 1, "s"},
                         shape{1, 8193, 1, ""}, shape{1, 33, 1, "sd"}, shape{1, 32, 32, "sdcz"}, shape{2, 1, 33, "sd"},
                         shape{1, 1, 33, "sd"}, shape{0, 9, 9, "sdcz"}}) {
    SCOPED_TRACE(testing::Message() << s.m << " " << s.n << " " << s.k);
    const std::vector<T> factor(10'000);
    std::vector<T> c(10'000);
    const T one{1};
    generated_calls = 0;
    gemm_direct_jit("N", "N", &s.m, &s.n, &s.k, &one, factor.data(), &s.m, factor.data(), &s.k, &one, c.data(), &s.m, 1, 1);
    EXPECT_EQ(generated_calls, std::string(s.types).find(type_letter<T>) != std::string::npos);
  }
}

}  // namespace
}  // namespace nuq::test
