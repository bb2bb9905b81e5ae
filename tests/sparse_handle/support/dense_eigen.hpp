#pragma once

#include "platform/core/lapack/routines.hpp"
#include "sparse_handle/eigen/routines.hpp"
#include "sparse_handle/support/matrix_under_test.hpp"

// Dense symmetric problems, and what LAPACK says of them.
namespace nuq::test {

// About five entries a row, all eigenvalues distinct.
inline matrix<double> random_symmetric(index_t n, unsigned seed) {
  matrix<double> a(n, n);
  std::mt19937 engine(seed);
  std::uniform_real_distribution<double> value(-1, 1);
  for (index_t i = 0; i < n; ++i) {
    a(i, i) = 4 * value(engine);
    for (int entry = 0; entry < 2; ++entry) {
      const index_t j = static_cast<index_t>(engine() % static_cast<unsigned>(n));
      if (j != i) a(i, j) = a(j, i) = value(engine);
    }
  }
  return a;
}
// All rows are outweighed by their diagonals.
inline matrix<double> random_positive(index_t n, unsigned seed) {
  matrix<double> a = random_symmetric(n, seed);
  for (index_t i = 0; i < n; ++i) {
    double sum = 1;
    for (index_t j = 0; j < n; ++j) sum += j == i ? 0 : std::abs(a(i, j));
    a(i, i) = sum;
  }
  return a;
}
// Its rows and columns divided such that there are ones on the diagonal.
inline matrix<double> with_ones(matrix<double> a) {
  const matrix<double> given = a;
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < *a.rows(); ++j) a(i, j) = i == j ? 1 : a(i, j) / std::sqrt(std::abs(given(i, i) * given(j, j)));
  return a;
}
inline matrix<double> diagonal(index_t n, double first, double step) {
  matrix<double> a(n, n);
  for (index_t i = 0; i < n; ++i) a(i, i) = first + step * static_cast<double>(i * 7 % n);
  return a;
}

// All eigenvalues of A x = w B x, in increasing order.
inline std::vector<double> all_eigenvalues(matrix<double> a, matrix<double> b) {
  const index_t n = *a.rows(), one = 1, lwork = 40 * n;
  std::vector<double> values(n), work(lwork);
  std::vector<index_t> integers(5 * n), failed(n);
  const double zero = 0;
  index_t found, info;
  core::sygvx(&one, "N", "A", "U", &n, a.data(), a.ld(), b.data(), b.ld(), &zero, &zero, &one, &one, &zero, &found,
              values.data(), nullptr, &one, work.data(), &lwork, integers.data(), failed.data(), &info);
  EXPECT_EQ(info, 0);
  return values;
}
inline std::vector<double> all_eigenvalues(const matrix<double>& a) { return all_eigenvalues(a, diagonal(*a.rows(), 1, 0)); }

// The k largest or smallest ones.
inline std::vector<double> at_end(const std::vector<double>& values, char which, index_t k) {
  return which == 'S' ? std::vector(values.begin(), values.begin() + k) : std::vector(values.end() - k, values.end());
}

// What a caller stores of a symmetric matrix. Where one triangle is enough, the other one is wrong.
template <class T>
matrix<T> stored_as(const matrix<double>& a, const nuq_sparse_descriptor& of) {
  matrix<T> stored(*a.rows(), *a.columns());
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < *a.columns(); ++j) {
      const bool is_read =
          of.type == NUQ_SPARSE_GENERAL || (i == j ? of.diagonal != NUQ_SPARSE_UNIT : (of.fill == NUQ_SPARSE_UPPER) == (j > i));
      stored(i, j) = static_cast<T>(is_read ? a(i, j) : 5 * a(i, j));
    }
  return stored;
}

template <class Value, class Index>
struct real_pair {
  using T = Value;
  using I = Index;
};
using eigen_types = testing::Types<real_pair<float, std::int32_t>, real_pair<float, std::int64_t>,
                                   real_pair<double, std::int32_t>, real_pair<double, std::int64_t>>;

}  // namespace nuq::test
