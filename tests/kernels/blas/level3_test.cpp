// The level-3 kernels against plain loops. Whole numbers make both exact.

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>

#include "blas/kernels.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

// An operand as a function of row and column. Transposed, mirrored and triangular matrices all
// take this form, so one reference loop serves every test.
template <class T>
using entries = std::function<T(index_t i, index_t j)>;

// Holds the operands and the reference product. The matrices are const, so a test hands copies to
// kernels that write, and every combination of letters starts from the same numbers.
template <class T>
class Level3Kernels : public testing::Test {
 protected:
  // Larger than the greatest size, 105, so that each column has rows which no kernel may touch.
  static constexpr index_t ld = 110;
  const std::vector<T> a = test::whole_numbers<T>(ld * ld, 1), b = test::whole_numbers<T>(ld * ld, 2);
  const std::vector<T> c = test::whole_numbers<T>(ld * ld, 3);
  const T alpha = test::make_value<T>(2, 1), beta = 3;
  const real_of<T> real_alpha = 2, real_beta = 3;

  // The returned function keeps a reference to x, so x must outlive it; a temporary would leave it
  // dangling.
  entries<T> op(const std::vector<T>& x, char trans) const {
    return [&x, trans](index_t i, index_t j) {
      return trans == 'N' ? x[i + j * ld] : trans == 'T' ? x[j + i * ld] : conjugate(x[j + i * ld]);
    };
  }
  // C := alpha * X * Y + beta * C where `wanted`.
  std::vector<T> expected(
      index_t m, index_t n, index_t k, const entries<T>& x, const entries<T>& y, T alpha, T beta, const std::vector<T>& before,
      bool (*wanted)(index_t, index_t) = [](index_t, index_t) { return true; }) {
    auto result = before;
    for (index_t j = 0; j < n; ++j)
      for (index_t i = 0; i < m; ++i) {
        // Unwanted elements keep their value from `before`, which lets the comparison catch writes
        // outside a triangle.
        if (!wanted(i, j)) continue;
        T sum{};
        for (index_t p = 0; p < k; ++p) sum += x(i, p) * y(p, j);
        result[i + j * ld] = alpha * sum + beta * before[i + j * ld];
      }
    return result;
  }
  // Both triangles include the diagonal. The lambdas capture nothing and so turn into one type of
  // function pointer, the type that `wanted` takes.
  static auto triangle(char uplo) {
    return uplo == 'U' ? [](index_t i, index_t j) { return i <= j; } : [](index_t i, index_t j) { return i >= j; };
  }
  // Clears the imaginary parts of the first n diagonal elements, and does nothing for real types.
  static void make_diagonal_real(std::vector<T>& x, index_t n) {
    if constexpr (is_complex<T>)
      for (index_t i = 0; i < n; ++i) x[i + i * ld].imag(0);
  }
};
TYPED_TEST_SUITE(Level3Kernels, test::all_types);

constexpr index_t sizes[] = {1, 9, 33, 105};  // the last is large enough for kernels of our own

TYPED_TEST(Level3Kernels, GeneralProducts) {
  for (const index_t n : sizes)
    for (const char transa : {'N', 'T', 'C'})
      for (const char transb : {'N', 'T', 'C'}) {
        SCOPED_TRACE(transa + std::string(1, transb) + std::to_string(n));
        // Unequal sizes expose swapped dimensions: 105 gives m = 53 and k = 35. For n = 1, k is 0,
        // and C must merely be scaled by beta.
        const index_t m = n / 2 + 1, k = n / 3;
        const auto expected =
            this->expected(m, n, k, this->op(this->a, transa), this->op(this->b, transb), this->alpha, this->beta, this->c);
        auto c = this->c;
        xgemm(&transa, &transb, &m, &n, &k, &this->alpha, this->a.data(), &this->ld, this->b.data(), &this->ld, &this->beta,
              c.data(), &this->ld);
        EXPECT_EQ(c, expected);
        if constexpr (is_complex<TypeParam>) {
          // Starts from the old C again, because beta reads it and the first call has overwritten
          // it.
          c = this->c;
          xgemm3m(&transa, &transb, &m, &n, &k, &this->alpha, this->a.data(), &this->ld, this->b.data(), &this->ld, &this->beta,
                  c.data(), &this->ld);
          EXPECT_EQ(c, expected) << "three real products";
        }
      }
}

TYPED_TEST(Level3Kernels, SymmetricProducts) {
  using T = TypeParam;
  for (const index_t n : sizes)
    for (const char side : {'L', 'R'})
      for (const char uplo : {'U', 'L'})
        for (const bool hermitian : {false, true}) {
          if (hermitian && !is_complex<T>) continue;
          SCOPED_TRACE(side + std::string(1, uplo) + std::to_string(n) + (hermitian ? " hermitian" : ""));
          // The symmetric matrix has as many rows as B when it stands on the left, and as many as
          // B has columns on the right.
          const index_t m = n / 2 + 1, order = side == 'L' ? m : n;
          // A copy, since the Hermitian case changes the diagonal. An imaginary part there would
          // enter the expected product, though a Hermitian matrix has none.
          auto a = this->a;
          if (hermitian) this->make_diagonal_real(a, order);
          // Fills the half that isn't stored from its mirror image, conjugated if Hermitian. With
          // 'U', element (2, 0) comes from (0, 2).
          const entries<T> whole = [&, stored = this->triangle(uplo)](index_t i, index_t j) {
            const T mirrored = a[j + i * this->ld];
            return stored(i, j) ? a[i + j * this->ld] : hermitian ? conjugate(mirrored) : mirrored;
          };
          const auto other = this->op(this->b, 'N');
          // The inner dimension is the order of the symmetric matrix, so it is m on the left and n
          // on the right.
          const auto expected = side == 'L' ? this->expected(m, n, m, whole, other, this->alpha, this->beta, this->c)
                                            : this->expected(m, n, n, other, whole, this->alpha, this->beta, this->c);
          auto c = this->c;
          const auto call = [&](const auto& kernel) {
            kernel(&side, &uplo, &m, &n, &this->alpha, a.data(), &this->ld, this->b.data(), &this->ld, &this->beta, c.data(),
                   &this->ld);
          };
          // Decided at compile time, so that xhemm is named for complex types only.
          if constexpr (is_complex<T>)
            hermitian ? call(xhemm) : call(xsymm);
          else
            call(xsymm);
          EXPECT_EQ(c, expected);
        }
}

TYPED_TEST(Level3Kernels, RankUpdates) {
  using T = TypeParam;
  for (const index_t n : sizes)
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T'}) {
        SCOPED_TRACE(uplo + std::string(1, trans) + std::to_string(n));
        // For n = 1 this is 0 as well, which leaves only the scaling by beta.
        const index_t k = n / 2;
        // The second factor is transposed the opposite way: 'N' gives A times A transposed, 'T'
        // gives A transposed times A, both n by n.
        const char other = trans == 'N' ? 'T' : 'N';
        const auto wanted = this->triangle(uplo);
        auto expected = this->expected(n, n, k, this->op(this->a, trans), this->op(this->a, other), this->alpha, this->beta,
                                       this->c, wanted);
        auto c = this->c;
        xsyrk(&uplo, &trans, &n, &k, &this->alpha, this->a.data(), &this->ld, &this->beta, c.data(), &this->ld);
        EXPECT_EQ(c, expected);

        expected = this->expected(n, n, k, this->op(this->a, trans), this->op(this->b, other), this->alpha, this->beta, this->c,
                                  wanted);
        // The second product is added to the first with a factor of 1. Using beta again would
        // count the old C 9 times instead of 3.
        expected =
            this->expected(n, n, k, this->op(this->b, trans), this->op(this->a, other), this->alpha, T{1}, expected, wanted);
        c = this->c;
        xsyr2k(&uplo, &trans, &n, &k, &this->alpha, this->a.data(), &this->ld, this->b.data(), &this->ld, &this->beta, c.data(),
               &this->ld);
        EXPECT_EQ(c, expected);
      }
}

TYPED_TEST(Level3Kernels, HermitianRankUpdates) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    for (const index_t n : sizes)
      for (const char uplo : {'U', 'L'})
        for (const char trans : {'N', 'C'}) {
          SCOPED_TRACE(uplo + std::string(1, trans) + std::to_string(n));
          const index_t k = n / 2;
          auto before = this->c;
          // NaN never equals itself, so the kernel also has to store a real diagonal, even for n =
          // 1, where k is 0.
          for (index_t i = 0; i < n; ++i) before[i + i * this->ld].imag(NAN);  // nobody may read these
          const char other = trans == 'N' ? 'C' : 'N';
          const auto wanted = this->triangle(uplo);
          auto expected = this->expected(n, n, k, this->op(this->a, trans), this->op(this->a, other), this->real_alpha,
                                         this->beta, this->c, wanted);
          // The reference loop started from this->c, whose diagonal may have imaginary parts; they
          // are dropped here, as the kernel must ignore them.
          this->make_diagonal_real(expected, n);
          auto c = before;
          xherk(&uplo, &trans, &n, &k, &this->real_alpha, this->a.data(), &this->ld, &this->real_beta, c.data(), &this->ld);
          EXPECT_EQ(c, expected);

          expected = this->expected(n, n, k, this->op(this->a, trans), this->op(this->b, other), this->alpha, this->beta,
                                    this->c, wanted);
          // The second product takes the conjugate of alpha, which makes it the conjugate
          // transpose of the first, so their sum is Hermitian.
          expected = this->expected(n, n, k, this->op(this->b, trans), this->op(this->a, other), conjugate(this->alpha), T{1},
                                    expected, wanted);
          this->make_diagonal_real(expected, n);
          // The NaNs are needed again, and the first kernel has replaced them.
          c = before;
          xher2k(&uplo, &trans, &n, &k, &this->alpha, this->a.data(), &this->ld, this->b.data(), &this->ld, &this->real_beta,
                 c.data(), &this->ld);
          EXPECT_EQ(c, expected);
        }
  }
}

TYPED_TEST(Level3Kernels, TriangularProducts) {
  using T = TypeParam;
  for (const index_t n : sizes)
    for (const char side : {'L', 'R'})
      for (const char uplo : {'U', 'L'})
        for (const char trans : {'N', 'T', 'C'})
          for (const char diag : {'N', 'U'}) {
            SCOPED_TRACE(side + std::string(1, uplo) + trans + diag + std::to_string(n));
            const index_t m = n / 2 + 1;
            const entries<T> triangular = [&, stored = this->triangle(uplo), element = this->op(this->a, trans)](index_t i,
                                                                                                                 index_t j) {
              // Transposing swaps the triangles, so the stored place (j, i) is tested: with 'U'
              // and 'T', element (2, 0) counts because A holds it at (0, 2).
              if (!(trans == 'N' ? stored(i, j) : stored(j, i))) return T{0};
              // With diag 'U' the stored diagonal is left out of the expected product, so a kernel
              // that reads it gives a different result.
              return i == j && diag == 'U' ? T{1} : element(i, j);
            };
            const auto other = this->op(this->b, 'N');
            // Beta is 0 because the product replaces B. Passing B as the old matrix as well keeps
            // its elements outside m by n in the expected result.
            const auto expected = side == 'L' ? this->expected(m, n, m, triangular, other, this->alpha, T{0}, this->b)
                                              : this->expected(m, n, n, other, triangular, this->alpha, T{0}, this->b);
            // xtrmm overwrites its operand, so it gets a copy.
            auto b = this->b;
            xtrmm(&side, &uplo, &trans, &diag, &m, &n, &this->alpha, this->a.data(), &this->ld, b.data(), &this->ld);
            EXPECT_EQ(b, expected);
          }
}

}  // namespace
}  // namespace nuq
