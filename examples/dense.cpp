// Fits a polynomial to measured points, and finds how a chain of springs swings: the steps of least squares and of a symmetric
// eigenproblem, one after the other.

#include <nuq/lapack.h>

#include <cmath>
#include <cstdint>
#include <cstdio>
#include <vector>

using std::int64_t;
using numbers = std::vector<double>;

// Work space: a call with lwork = -1 tells how much is wanted.
template <class Call>
int64_t with_work(const Call& call) {
  double wanted;
  int64_t info, length = -1;
  call(&wanted, &length, &info);
  length = static_cast<int64_t>(wanted);
  numbers work(length);
  call(work.data(), &length, &info);
  return info;
}

// x, in the first n elements of b, makes |A x - b| smallest. A has m rows.
static bool fit(int64_t m, int64_t n, numbers& a, numbers& b) {
  const int64_t one = 1;
  const double factor = 1;
  numbers tau(n);
  const bool done = with_work([&](double* work, int64_t* length, int64_t* info) {
                      nuq_lapack_dgeqrf(&m, &n, a.data(), &m, tau.data(), work, length, info);
                    }) == 0 &&
                    with_work([&](double* work, int64_t* length, int64_t* info) {
                      nuq_lapack_dormqr("L", "T", &m, &one, &n, a.data(), &m, tau.data(), b.data(), &m, work, length, info);
                    }) == 0;
  if (done) nuq_blas_dtrsm("L", "U", "N", "N", &n, &one, &factor, a.data(), &m, b.data(), &m);
  return done;
}

// All eigenvalues of the symmetric matrix whose lower triangle stands in A, in increasing order, and a column of q for each.
static bool eigen(int64_t n, numbers& a, numbers& values, numbers& q) {
  numbers beside(n), tau(n), store(n * n), work(4 * n + n * n);
  std::vector<int64_t> places(3 + 5 * n);
  const int64_t values_and_vectors = 2, rest = n - 1;
  int64_t info = with_work([&](double* work, int64_t* length, int64_t* info) {
    nuq_lapack_dsytrd("L", &n, a.data(), &n, values.data(), beside.data(), tau.data(), work, length, info);
  });
  if (info != 0) return false;
  nuq_lapack_dlaed0(&values_and_vectors, &n, &n, values.data(), beside.data(), q.data(), &n, store.data(), &n, work.data(),
                    places.data(), &info);
  if (info != 0) return false;
  // The reflectors leave the first row as it is, and stand below the diagonal.
  return with_work([&](double* work, int64_t* length, int64_t* info) {
           nuq_lapack_dormqr("L", "N", &rest, &n, &rest, &a[1], &n, tau.data(), &q[1], &n, work, length, info);
         }) == 0;
}

int main() {
  const int64_t points = 100000, terms = 4;
  numbers a(points * terms), b(points);
  for (int64_t i = 0; i < points; ++i) {
    const double t = static_cast<double>(i) / points;
    for (int64_t j = 0; j < terms; ++j) a[i + j * points] = std::pow(t, j);
    b[i] = 1 - 2 * t + 3 * t * t + (i % 2 ? 0.01 : -0.01);  // with an error of measurement
  }
  if (!fit(points, terms, a, b)) return 1;
  std::printf("fitted: %.3f %+.3f t %+.3f t^2 %+.3f t^3\n", b[0], b[1], b[2], b[3]);

  const int64_t n = 500;
  numbers springs(n * n), values(n), vectors(n * n);
  for (int64_t i = 0; i < n; ++i) springs[i + i * n] = 2;
  for (int64_t i = 1; i < n; ++i) springs[i + (i - 1) * n] = -1;
  if (!eigen(n, springs, values, vectors)) return 1;
  const double expected = 2 - 2 * std::cos(std::acos(-1.0) / (n + 1));
  std::printf("slowest swing: %.9f, as it should: %.9f\n", std::sqrt(values[0]), std::sqrt(expected));
  return std::abs(b[2] - 3) < 1e-2 && std::abs(values[0] - expected) < 1e-12 ? 0 : 1;
}
