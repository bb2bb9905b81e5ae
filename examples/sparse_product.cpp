// Multiplies a sparse matrix in the caller's own arrays with a vector, on one thread and on all that the library would use.

#include <nuq/service.h>
#include <nuq/sparse_blas.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <vector>

int main() {
  // A cube of points, each coupled with the 26 around it: row i of A has an entry for each neighbour.
  const std::int64_t side = 64, n = side * side * side;
  std::vector<std::int64_t> starts{0}, columns;
  std::vector<double> values;
  const auto near = [&](std::int64_t at) { return std::pair(std::max<std::int64_t>(at - 1, 0), std::min(at + 1, side - 1)); };
  for (std::int64_t z = 0; z < side; ++z)
    for (std::int64_t y = 0; y < side; ++y)
      for (std::int64_t x = 0; x < side; ++x) {
        for (std::int64_t c = near(z).first; c <= near(z).second; ++c)
          for (std::int64_t b = near(y).first; b <= near(y).second; ++b)
            for (std::int64_t a = near(x).first; a <= near(x).second; ++a) {
              columns.push_back((c * side + b) * side + a);
              values.push_back(a == x && b == y && c == z ? 26 : -1);
            }
        starts.push_back(static_cast<std::int64_t>(columns.size()));
      }

  const std::vector<double> ones(n, 1);
  std::vector<double> product(n);
  const double one = 1, zero = 0;
  const auto milliseconds = [&](int threads) {
    nuq_serv_set_num_threads(threads);
    double best = 1e30;
    for (int run = 0; run < 50; ++run) {
      const auto start = std::chrono::steady_clock::now();
      // A general matrix (G) as it is (N), with indices from 0 (C). The letters between tell nothing here.
      nuq_spblas_nuq_dcsrmv("N", &n, &n, &one, "GLNC", values.data(), columns.data(), starts.data(), &starts[1], ones.data(),
                            &zero, product.data());
      best = std::min(best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
  };
  const int threads = nuq_serv_get_max_threads();
  const double alone = milliseconds(1), together = milliseconds(threads);
  std::printf("%.1f million entries times a vector: %.2f ms on one thread, %.2f ms on %d\n",
              1e-6 * static_cast<double>(values.size()), alone, together, threads);
  return product[(side + 1) * side + 1 + side * side] == 0 ? 0 : 1;  // a point inside: 26 - 26
}
