/*
 * Routines for real symmetric matrices, of which one triangle is stored, are compared with plain
 * loops that visit just that triangle. Products run on a matrix whose other half is filled with
 * NaN, and are repeated for several classes of processor, in every team and with failing
 * allocations. Updates run on a full matrix and compare all of it. One more test gives a product
 * nearly as many threads as columns.
 */
#include <functional>
#include <limits>

#include "blas/drivers.hpp"
#include "support/matrix.hpp"
#include "support/strided.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
class Symmetric : public testing::Test {};
TYPED_TEST_SUITE(Symmetric, real_types);

// The triangle that isn't stored holds NaN, which may be neither read nor changed.
template <class T>
matrix<T> triangle(index_t n, const char* uplo) {
  matrix<T> a(n, n, 1);
  // With U the elements above the diagonal keep their numbers, so a(0, 1) stays and a(1, 0)
  // becomes NaN. Any other letter turns this round. The diagonal belongs to both triangles and is
  // never replaced.
  for (index_t j = 0; j < n; ++j)
    for (index_t i = 0; i < n; ++i)
      if (i != j && (i < j) != (*uplo == 'U')) a(i, j) = std::numeric_limits<T>::quiet_NaN();
  return a;
}

// visit(i, j) for the stored elements.
void in_triangle(index_t n, const char* uplo, const std::function<void(index_t, index_t)>& visit) {
  // For n = 3, column 1 visits rows 0 and 1 with U, and rows 1 and 2 with any other letter.
  for (index_t j = 0; j < n; ++j)
    for (index_t i = *uplo == 'U' ? 0 : j; i <= (*uplo == 'U' ? j : n - 1); ++i) visit(i, j);
}

TYPED_TEST(Symmetric, ProductsAgreeWithPlainLoops) {
  using T = TypeParam;
  struct row {
    const char *name, *uplo;
    index_t n, incx, incy;
    T alpha, beta;
  };
  for (const row& r : {
           row{"one kernel call", "U", 60, 1, 1, 2, 3},
           {"upper", "U", 300, 1, 1, 2, 3},
           {"upper, with steps", "U", 1001, -2, 3, 2, 1},
           {"lower", "L", 300, 2, 1, 2, 1},
           {"lower, with steps", "L", 1001, 1, -1, 2, -1},
           {"old values ignored", "L", 300, 1, 1, 2, 0},
           {"only scaled", "U", 300, 1, -1, 0, 3},
           {"every letter but U means lower", "X", 300, 1, 1, 2, 3},
       }) {
    SCOPED_TRACE(r.name);
    matrix<T> a = triangle<T>(r.n, r.uplo);
    strided<T> x(r.n, r.incx, 2), y(r.n, r.incy, 3);
    strided<T> wanted = y;
    for (index_t i = 0; i < r.n; ++i) wanted[i] *= r.beta;
    if (r.alpha != 0) {
      in_triangle(r.n, r.uplo, [&](index_t i, index_t j) {
        // A stored element off the diagonal stands for two elements of the matrix, so it also
        // contributes to row j. A diagonal element stands for itself alone and would be counted
        // twice without the condition.
        wanted[i] += r.alpha * a(i, j) * x[j];
        if (i != j) wanted[j] += r.alpha * a(i, j) * x[i];
      });
    }
    // This must come after y has been copied to wanted: NaN times 0 is NaN, so the expected values
    // would be spoiled too.
    for (index_t i = 0; r.beta == 0 && i < r.n; ++i) y[i] = std::numeric_limits<T>::quiet_NaN();
    const auto check = [&] {
      strided<T> got = y;
      driver::symv(r.uplo, &r.n, &r.alpha, a.data(), a.ld(), x.data(), x.inc(), &r.beta, got.data(), got.inc());
      EXPECT_EQ(got, wanted);
    };
    for (int cpu_class : {4, 5, 7}) {  // each cuts at other columns
      SCOPED_TRACE(cpu_class);
      const with_cpu_class chosen(cpu_class);
      in_every_team(check);
    }
    const with_threads count(8);
    with_each_allocation_failing(check);
  }
}

TYPED_TEST(Symmetric, MoreThreadsThanBlocksOfColumnsDoNoHarm) {
  using T = TypeParam;
  // The number of threads goes straight into the call, thirty for forty columns, which leaves
  // little more than one column for each. The run with one thread supplies the expected result.
  const index_t n = 40, one = 1;
  const T alpha = 1, beta = 0;
  matrix<T> a = triangle<T>(n, "L");
  const std::vector<T> x(n, T(1));
  std::vector<T> wanted(n), got(n);
  const auto symv = [&](index_t threads, std::vector<T>& y) {
    if constexpr (std::is_same_v<T, float>) {
      nuq_blas_ssymv_omp(threads, "L", &n, &alpha, a.data(), a.ld(), x.data(), &one, &beta, y.data(), &one);
    } else {
      nuq_blas_dsymv_omp(threads, "L", &n, &alpha, a.data(), a.ld(), x.data(), &one, &beta, y.data(), &one);
    }
  };
  symv(1, wanted);
  symv(30, got);
  EXPECT_EQ(got, wanted);
}

TYPED_TEST(Symmetric, UpdatesAgreeWithPlainLoops) {
  using T = TypeParam;
  const index_t n = 1501;
  const T alpha = 2;
  for (const char* uplo : {"U", "L"}) {
    for (index_t inc : {1, -2}) {
      SCOPED_TRACE(testing::Message() << uplo << ", step " << inc);
      // The step of y is 2 when that of x is 1, and 5 when it is -2, so a mix-up of the two steps
      // in syr2 would show.
      strided<T> x(n, inc, 2), y(n, 3 - inc, 3);
      // Both halves hold numbers here, unlike in the products, so comparing whole matrices also
      // shows that the half outside the triangle hasn't changed.
      const matrix<T> a(n, n, 1);
      matrix<T> rank1 = a, rank2 = a;
      // With alpha = 2, x = (1, 2) and y = (3, 4), element (0, 1) gains 2 * 1 * 2 = 4 in rank1 and
      // 2 * (1 * 4 + 3 * 2) = 20 in rank2.
      in_triangle(n, uplo, [&](index_t i, index_t j) {
        rank1(i, j) += alpha * x[i] * x[j];
        rank2(i, j) += alpha * (x[i] * y[j] + y[i] * x[j]);
      });
      in_every_team([&] {
        matrix<T> got = a;
        driver::syr(uplo, &n, &alpha, x.data(), x.inc(), got.data(), got.ld());
        EXPECT_EQ(got, rank1);
        // rank2 was built from the original matrix, so the result of syr must be discarded first.
        got = a;
        driver::syr2(uplo, &n, &alpha, x.data(), x.inc(), y.data(), y.inc(), got.data(), got.ld());
        EXPECT_EQ(got, rank2);
      });
    }
  }
}

}  // namespace
}  // namespace nuq::test
