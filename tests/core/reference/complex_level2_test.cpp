#include <gtest/gtest.h>

#include <limits>
#include <string>

#include "blas/kernels/stubs.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "support/numbers.hpp"
#include "support/reports.hpp"

namespace nuq {
namespace {

constexpr detail::kernel_family<nuq_blas_chemv, nuq_blas_zhemv> hermitian;
constexpr detail::kernel_family<nuq_blas_ctpmv, nuq_blas_ztpmv> tpmv;
constexpr detail::kernel_family<nuq_blas_ctpsv, nuq_blas_ztpsv> tpsv;
constexpr detail::kernel_family<nuq_blas_ctbmv, nuq_blas_ztbmv> tbmv;
constexpr detail::kernel_family<nuq_blas_ctbsv, nuq_blas_ztbsv> tbsv;

template <class T>
class ComplexLevel2 : public testing::Test {
 protected:
  static constexpr index_t m = 6, n = 9, ld = 11;
  const std::vector<T> a = test::whole_numbers<T>(ld * ld, 1), x = test::whole_numbers<T>(3 * ld, 2),
                       y = test::whole_numbers<T>(3 * ld, 3);
  const T alpha = T(2, 1), beta = T(0, 3);

  template <class Vector>
  static auto& at(Vector& vector, index_t length, index_t i, index_t step) {
    return *part_of(vector.data(), length, {i, 1}, step);
  }
};
using element_types = testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(ComplexLevel2, element_types);

TYPED_TEST(ComplexLevel2, MatrixTimesVector) {
  using T = TypeParam;
  for (const char trans : {'N', 'T', 'C'})
    for (const index_t columns : {index_t{1}, this->n})
      for (const index_t incx : {1, -2})
        for (const T alpha : {this->alpha, T{0}}) {
          SCOPED_TRACE(trans + std::to_string(columns) + " " + std::to_string(incx));
          const index_t incy = -3, length = trans == 'N' ? this->m : columns, terms = trans == 'N' ? columns : this->m;
          auto y = this->y, expected = this->y;
          for (index_t i = 0; i < length; ++i) {
            T sum{};
            for (index_t p = 0; p < terms; ++p) {
              const T stored = trans == 'N' ? this->a[i + p * this->ld] : this->a[p + i * this->ld];
              sum += (trans == 'C' ? std::conj(stored) : stored) * this->at(this->x, terms, p, incx);
            }
            T& target = this->at(expected, length, i, incy);
            target = alpha * sum + this->beta * target;
          }
          xgemv(&trans, &this->m, &columns, &alpha, this->a.data(), &this->ld, this->x.data(), &incx, &this->beta, y.data(),
                &incy);
          EXPECT_EQ(y, expected);
        }
}

TYPED_TEST(ComplexLevel2, HermitianMatrixTimesVector) {
  using T = TypeParam;
  const index_t n = this->n, incx = -2, incy = 3;
  for (const char uplo : {'U', 'L'}) {
    auto y = this->y, expected = this->y;
    for (index_t i = 0; i < n; ++i) {
      T sum{};
      for (index_t j = 0; j < n; ++j) {
        const bool stored = uplo == 'U' ? i < j : i > j;
        const T element = stored ? this->a[i + j * this->ld] : std::conj(this->a[j + i * this->ld]);
        sum += (i == j ? T(element.real(), 0) : element) * this->at(this->x, n, j, incx);
      }
      T& target = this->at(expected, n, i, incy);
      target = this->alpha * sum + this->beta * target;
    }
    hermitian(&uplo, &n, &this->alpha, this->a.data(), &this->ld, this->x.data(), &incx, &this->beta, y.data(), &incy);
    EXPECT_EQ(y, expected) << uplo;
  }
}

// The reciprocals of the smallest elements are infinite.
TYPED_TEST(ComplexLevel2, TriangularSolvesUndoTheProducts) {
  using T = TypeParam;
  using R = real_of<T>;
  const index_t n = this->n, ld = this->ld, k = 4;
  for (const R size : {R{1}, 16 * std::numeric_limits<R>::denorm_min()})
    for (const char uplo : {'U', 'L'}) {
      auto a = this->a;
      for (index_t i = 0; i < n; ++i) a[i * (ld + 1)] = i % 2 ? T(0, 2) : T(-1, 0);  // keeps every step exact
      for (T& element : a) element *= size;
      std::vector<T> packed, band(n * (k + 1));
      for (index_t j = 0; j < n; ++j)
        for (index_t i = uplo == 'U' ? 0 : j; i <= (uplo == 'U' ? j : n - 1); ++i) {
          packed.push_back(a[i + j * ld]);
          if (std::abs(i - j) <= k) band[(uplo == 'U' ? k : 0) + i - j + j * (k + 1)] = packed.back();
        }
      for (const char trans : {'N', 'T', 'C'})
        for (const char diag : {'U', 'N'})
          for (const index_t incx : {1, -2}) {
            SCOPED_TRACE(uplo + std::string(1, trans) + diag + std::to_string(incx) + " " + std::to_string(size));
            const index_t width = k + 1;
            auto x = this->x;
            xtrmv(&uplo, &trans, &diag, &n, a.data(), &ld, x.data(), &incx);
            xtrsv(&uplo, &trans, &diag, &n, a.data(), &ld, x.data(), &incx);
            EXPECT_EQ(x, this->x);
            tpmv(&uplo, &trans, &diag, &n, packed.data(), x.data(), &incx);
            tpsv(&uplo, &trans, &diag, &n, packed.data(), x.data(), &incx);
            EXPECT_EQ(x, this->x);
            tbmv(&uplo, &trans, &diag, &n, &k, band.data(), &width, x.data(), &incx);
            tbsv(&uplo, &trans, &diag, &n, &k, band.data(), &width, x.data(), &incx);
            EXPECT_EQ(x, this->x);
          }
    }
}

TYPED_TEST(ComplexLevel2, RefusedCallsChangeNothing) {
  using T = TypeParam;
  const test::with_reports reports;
  const index_t n = this->n, short_ld = n - 1, unit = 1, none = 0;
  auto y = this->y;
  const auto call_all = [&](const index_t& ld, const index_t& incx) {
    xgemv("N", &n, &n, &this->alpha, this->a.data(), &ld, this->x.data(), &incx, &this->beta, y.data(), &unit);
    hermitian("U", &n, &this->alpha, this->a.data(), &ld, this->x.data(), &incx, &this->beta, y.data(), &unit);
    xtrsv("U", "N", "N", &n, this->a.data(), &ld, y.data(), &incx);
  };
  call_all(short_ld, unit);
  call_all(this->ld, none);
  EXPECT_EQ(y, this->y);
  const std::string letter(1, upper(type_letter<T>));
  EXPECT_EQ(reports.take(), letter + "GEMV 6;" + letter + "HEMV 5;" + letter + "TRSV 6;" + letter + "GEMV 8;" + letter +
                                "HEMV 7;" + letter + "TRSV 8;");
}

TYPED_TEST(ComplexLevel2, DotProducts) {
  using T = TypeParam;
  for (const index_t incx : {1, -2})
    for (const index_t incy : {1, 3}) {
      T plain{}, conjugated{}, result;
      for (index_t i = 0; i < this->n; ++i) {
        const T from_x = this->at(this->x, this->n, i, incx), from_y = this->at(this->y, this->n, i, incy);
        plain += from_x * from_y;
        conjugated += std::conj(from_x) * from_y;
      }
      xdotu(&result, &this->n, this->x.data(), &incx, this->y.data(), &incy);
      EXPECT_EQ(result, plain);
      xdotc(&result, &this->n, this->x.data(), &incx, this->y.data(), &incy);
      EXPECT_EQ(result, conjugated);
    }
}

}  // namespace
}  // namespace nuq
