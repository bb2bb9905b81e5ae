// A sparse matrix behind a handle: made over the caller's arrays, told what will come, used many times.

#include <nuq/sparse.h>

#include <chrono>
#include <cstdio>
#include <vector>

// The milliseconds of one product, from a hundred.
static double time_product(const nuq_sparse_matrix_i4* a, const std::vector<double>& x, std::vector<double>& y) {
  const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 100; ++i) nuq_sparse_d_mv_i4(NUQ_SPARSE_AS_IS, 1.0, a, general, x.data(), 0.0, y.data());
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count() / 100;
}

int main() {
  // A square of points, each with an entry for itself and its four neighbours.
  const int side = 1000, n = side * side;
  std::vector<int> starts{0}, columns;
  std::vector<double> values;
  for (int i = 0; i < n; ++i) {
    for (const int j : {i - side, i - 1, i, i + 1, i + side})
      if (j >= 0 && j < n) columns.push_back(j), values.push_back(i == j ? 4 : -1);
    starts.push_back(static_cast<int>(columns.size()));
  }

  nuq_sparse_matrix_i4* a;
  if (nuq_sparse_d_create_csr_i4(&a, 0, n, n, starts.data(), starts.data() + 1, columns.data(), values.data())) return 1;
  const std::vector<double> x(n, 1);
  std::vector<double> y(n);
  std::printf("product as it comes: %.3f ms\n", time_product(a, x, y));

  nuq_sparse_set_mv_hint_i4(a, NUQ_SPARSE_AS_IS, {NUQ_SPARSE_GENERAL, 0, 0}, 1000);
  nuq_sparse_optimize_i4(a);
  std::printf("product prepared:    %.3f ms\n", time_product(a, x, y));
  nuq_sparse_destroy_i4(a);
}
