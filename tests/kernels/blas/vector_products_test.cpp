/*
 * Compares kernels that multiply a matrix by vectors with a plain double loop. One family makes
 * two products in a single call, with A and with its conjugate transpose; the other applies a real
 * matrix to complex vectors. The expected values come from product(), which follows the textbook
 * definition, and the comparison is for equality.
 */
#include <gtest/gtest.h>

#include <string>

#include "blas/kernels/stubs.hpp"
#include "blas/split.hpp"
#include "blas/typed_calls.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

constexpr detail::kernel_family<nuq_blas_sgem2vu, nuq_blas_dgem2vu, nuq_blas_cgem2vc, nuq_blas_zgem2vc> gem2v;
constexpr detail::kernel_family<nuq_blas_scgemv, nuq_blas_dzgemv> mixed_gemv;

// alpha * op(A) * x + beta * y of small whole numbers: exact in any order.
template <class A, class T>
std::vector<T> product(char trans, index_t m, index_t n, T alpha, const std::vector<A>& a, const std::vector<T>& x,
                       index_t incx, T beta, std::vector<T> y, index_t incy) {
  const index_t rows = trans == 'N' ? m : n, columns = trans == 'N' ? n : m;
  for (index_t i = 0; i < rows; ++i) {
    T sum{};
    for (index_t j = 0; j < columns; ++j)
      sum += (trans == 'N' ? a[i + j * m] : conjugate(a[j + i * m])) * *part_of(x.data(), columns, {j, 1}, incx);
    T& target = *part_of(y.data(), rows, {i, 1}, incy);
    target = alpha * sum + beta * target;
  }
  return y;
}

template <class T>
class VectorProducts : public testing::Test {};
TYPED_TEST_SUITE(VectorProducts, test::all_types);

TYPED_TEST(VectorProducts, AgreeWithTheirDefinition) {
  using T = TypeParam;
  using R = real_of<T>;
  const T alpha = test::make_value<T>(2, 1);
  for (const auto& [m, n] : {std::pair<index_t, index_t>{5, 3}, {1100, 40}, {40, 600}})
    for (const T beta : {T{0}, T{1}, T{3}})
      for (const index_t step : {1, -2}) {
        SCOPED_TRACE(std::to_string(m) + " x " + std::to_string(n) + ", step " + std::to_string(step));
        const auto a = test::whole_numbers<T>(m * n, 1, 2);
        // Twice the length makes room for steps of two: m elements then span 2 * m - 1 places.
        const auto of_m = test::whole_numbers<T>(2 * m, 2, 2), of_n = test::whole_numbers<T>(2 * n, 3, 2);
        auto y1 = of_m, y2 = of_n;
        // Each vector serves twice: of_n is the factor for y1 and the start of y2, and of_m the
        // other way round. The kernel writes only to the copies, so both originals remain for
        // product().
        gem2v(&m, &n, &alpha, a.data(), &m, of_n.data(), &step, of_m.data(), &step, &beta, y1.data(), &step, y2.data(), &step);
        EXPECT_EQ(y1, product('N', m, n, alpha, a, of_n, step, beta, of_m, step));
        EXPECT_EQ(y2, product('C', m, n, alpha, a, of_m, step, beta, of_n, step));
        if constexpr (is_complex<T>) {
          // The matrix is real while alpha, beta and the vectors are complex, so real types have
          // nothing to check here.
          const auto real = test::whole_numbers<R>(m * n, 4, 2);
          for (const char trans : {'N', 'C'}) {
            const auto &x = trans == 'N' ? of_n : of_m, &before = trans == 'N' ? of_m : of_n;
            auto y = before;
            mixed_gemv(&trans, &m, &n, &alpha, real.data(), &m, x.data(), &step, &beta, y.data(), &step);
            EXPECT_EQ(y, product(trans, m, n, alpha, real, x, step, beta, before, step)) << trans;
          }
        }
      }
}

}  // namespace
}  // namespace nuq
