// Callers' arrays may end, or begin, at memory that isn't mapped. Every operand here does.

#include <gtest/gtest.h>

#include <random>

#include "blas/kernels.hpp"
#include "support/guarded.hpp"
#include "support/numbers.hpp"

namespace nuq {
namespace {

using test::guarded;

// Runs the BLAS kernels on arrays of the exact length that a shape, its increments and its leading
// dimension call for. over_shapes draws the shapes and sets behind, vector and matrix allocate the
// operands with it, and the test bodies pass them to the kernels. Operands therefore have to be
// made inside the callback, once behind is set for the shape. No result is compared: what counts
// is where a kernel reads and writes, so operands are overwritten and used again.
constexpr detail::kernel_family<nuq_blas_chemv, nuq_blas_zhemv> hermitian;

template <class T>
class KernelBounds : public testing::Test {
 protected:
  // The fixed seed makes a run repeatable. GoogleTest builds a new fixture for each test, so the
  // tests start from the same sequence.
  std::mt19937 engine{1};
  bool behind = false;
  const T one = 1;
  const real_of<T> real_one = 1;

  index_t any(index_t least, index_t most) { return std::uniform_int_distribution<index_t>(least, most)(engine); }
  // No gap follows the last element: n = 5 with step 3 takes 4 * 3 + 1 = 13 elements, not 15, so a
  // kernel that loads past the last one leaves the array. n has to be at least 1.
  guarded<T> vector(index_t n, index_t step) const { return guarded<T>((n - 1) * step + 1, behind); }
  // The last column ends with its rows, without padding up to ld: 4 rows, 3 columns and an ld of 6
  // take 2 * 6 + 4 = 16 elements, not 18.
  guarded<T> matrix(index_t rows, index_t columns, index_t ld) const { return guarded<T>((columns - 1) * ld + rows, behind); }

  template <class Call>
  void over_shapes(Call&& call) {
    for (int shape = 0; shape < 400; ++shape) {
      behind = shape % 2;
      const index_t most = shape % 4 ? 21 : 140;
      // The order of the four draws is up to the compiler, so shapes may differ between compilers.
      call(any(1, most), any(1, most), any(1, 3), any(1, 3));
    }
  }
};
TYPED_TEST_SUITE(KernelBounds, test::all_types);

TYPED_TEST(KernelBounds, Vectors) {
  this->over_shapes([&](index_t n, index_t, index_t incx, index_t incy) {
    const auto x = this->vector(n, incx), y = this->vector(n, incy);
    xasum(&n, x.data(), &incx);
    xnrm2(&n, x.data(), &incx);
    xiamax(&n, x.data(), &incx);
    xscal(&n, &this->one, x.data(), &incx);
    xcopy(&n, x.data(), &incx, y.data(), &incy);
    xswap(&n, x.data(), &incx, y.data(), &incy);
    xaxpy(&n, &this->one, x.data(), &incx, y.data(), &incy);
    xaxpby(&n, &this->one, x.data(), &incx, &this->one, y.data(), &incy);
    xrot(&n, x.data(), &incx, y.data(), &incy, &this->real_one, &this->one);
    if constexpr (is_complex<TypeParam>) {
      TypeParam result;
      xdotu(&result, &n, x.data(), &incx, y.data(), &incy);
      xdotc(&result, &n, x.data(), &incx, y.data(), &incy);
    } else {
      xdot(&n, x.data(), &incx, y.data(), &incy);
    }
  });
}

TYPED_TEST(KernelBounds, MatricesAndVectors) {
  this->over_shapes([&](index_t m, index_t n, index_t incx, index_t incy) {
    // The increments, 1 to 3, serve as padding too: ld exceeds the rows by 0 to 2, so columns
    // occur both with and without a gap between them.
    const index_t ldm = m + incx - 1, ldn = n + incy - 1;
    const auto xm = this->vector(m, incx), ym = this->vector(m, incy), xn = this->vector(n, incx), yn = this->vector(n, incy);
    const auto a = this->matrix(m, n, ldm), square = this->matrix(n, n, ldn);
    const TypeParam* one = &this->one;
    xgeru(&m, &n, one, xm.data(), &incx, yn.data(), &incy, a.data(), &ldm);
    xgerc(&m, &n, one, xm.data(), &incx, yn.data(), &incy, a.data(), &ldm);
    xgemv("N", &m, &n, one, a.data(), &ldm, xn.data(), &incx, one, ym.data(), &incy);
    // op(A) is n by m now, so x has m elements and y has n.
    xgemv("T", &m, &n, one, a.data(), &ldm, xm.data(), &incx, one, yn.data(), &incy);
    xgemv("C", &m, &n, one, a.data(), &ldm, xm.data(), &incx, one, yn.data(), &incy);
    for (const char* uplo : {"U", "L"}) {
      if constexpr (is_complex<TypeParam>)
        hermitian(uplo, &n, one, square.data(), &ldn, xn.data(), &incx, one, yn.data(), &incy);
      for (const char* trans : {"N", "T", "C"}) {
        xtrmv(uplo, trans, "N", &n, square.data(), &ldn, xn.data(), &incx);
        xtrsv(uplo, trans, "N", &n, square.data(), &ldn, xn.data(), &incx);
      }
    }
  });
}

TYPED_TEST(KernelBounds, Matrices) {
  this->over_shapes([&](index_t m, index_t n, index_t k, index_t more) {
    const index_t ldc = m + more - 1;
    const auto c = this->matrix(m, n, ldc), mk = this->matrix(m, k, m), km = this->matrix(k, m, k);
    const auto kn = this->matrix(k, n, k), nk = this->matrix(n, k, n), left = this->matrix(m, m, m),
               right = this->matrix(n, n, n);
    const TypeParam* one = &this->one;
    for (const char* transa : {"N", "T"})
      for (const char* transb : {"N", "T"}) {
        const bool a_stored = *transa == 'N', b_stored = *transb == 'N';
        // The stored shape follows the letter: A is m by k with ld m, or k by m with ld k. A wrong
        // pairing here would lead outside the operand, whatever the kernel does.
        xgemm(transa, transb, &m, &n, &k, one, (a_stored ? mk : km).data(), a_stored ? &m : &k, (b_stored ? kn : nk).data(),
              b_stored ? &k : &n, one, c.data(), &ldc);
      }
    for (const char* uplo : {"U", "L"}) {
      xsyrk(uplo, "N", &m, &k, one, mk.data(), &m, one, left.data(), &m);
      xsyrk(uplo, "T", &n, &k, one, kn.data(), &k, one, right.data(), &n);
      xsyr2k(uplo, "N", &m, &k, one, mk.data(), &m, mk.data(), &m, one, left.data(), &m);
      for (const char* side : {"L", "R"}) {
        // A triangle on the left has the order of C's rows, one on the right that of its columns.
        const auto& triangle = *side == 'L' ? left : right;
        const index_t* order = *side == 'L' ? &m : &n;
        const auto b = this->matrix(m, n, m);
        xsymm(side, uplo, &m, &n, one, triangle.data(), order, b.data(), &m, one, c.data(), &ldc);
        for (const char* trans : {"N", "T", "C"}) {
          xtrmm(side, uplo, trans, "N", &m, &n, one, triangle.data(), order, c.data(), &ldc);
          xtrsm(side, uplo, trans, "N", &m, &n, one, triangle.data(), order, c.data(), &ldc);
        }
      }
    }
  });
}

}  // namespace
}  // namespace nuq
