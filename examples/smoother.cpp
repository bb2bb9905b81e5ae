// Solves a system by conjugate gradients, first alone, then with a Gauss-Seidel step as preconditioner: fewer iterations, and
// less time, since `optimize` lets all threads take part in the step.

#include <nuq/blas.h>
#include <nuq/sparse.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <vector>

using vector = std::vector<double>;

static double dot(const vector& x, const vector& y) {
  const std::int64_t n = static_cast<std::int64_t>(x.size()), one = 1;
  return nuq_blas_ddot(&n, x.data(), &one, y.data(), &one);
}
// y := y + factor * x
static void add(double factor, const vector& x, vector& y) {
  const std::int64_t n = static_cast<std::int64_t>(x.size()), one = 1;
  nuq_blas_daxpy(&n, &factor, x.data(), &one, y.data(), &one);
}

// The number of iterations until the residual is a billionth of b.
static int solve(const nuq_sparse_matrix_i4* a, bool with_steps, const vector& b, vector& x) {
  const nuq_sparse_descriptor symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT};
  vector rest = b, better(b.size()), direction, product(b.size());
  double length = 0;
  int iterations = 0;
  for (; dot(rest, rest) > 1e-18 * dot(b, b); ++iterations) {
    // With factor 0, the step starts from 0: what it finds depends on `rest` alone.
    if (with_steps)
      nuq_sparse_d_symgs_i4(NUQ_SPARSE_AS_IS, a, symmetric, 0, rest.data(), better.data());
    else
      better = rest;
    const double last = length;
    length = dot(rest, better);
    if (iterations > 0) add(length / last, direction, better);
    direction.swap(better);
    better.resize(b.size());
    nuq_sparse_d_mv_i4(NUQ_SPARSE_AS_IS, 1, a, {NUQ_SPARSE_GENERAL, 0, 0}, direction.data(), 0, product.data());
    const double factor = length / dot(direction, product);
    add(factor, direction, x);
    add(-factor, product, rest);
  }
  return iterations;
}

int main() {
  // A square of points, each with an entry for itself and its four neighbours.
  const int side = 500, n = side * side;
  std::vector<int> starts{0}, columns;
  vector values;
  for (int i = 0; i < n; ++i) {
    const auto join = [&](int j, double value) { columns.push_back(j), values.push_back(value); };
    if (i >= side) join(i - side, -1);
    if (i % side > 0) join(i - 1, -1);
    join(i, 4);
    if (i % side + 1 < side) join(i + 1, -1);
    if (i + side < n) join(i + side, -1);
    starts.push_back(static_cast<int>(columns.size()));
  }
  nuq_sparse_matrix_i4* a;
  if (nuq_sparse_d_create_csr_i4(&a, 0, n, n, starts.data(), starts.data() + 1, columns.data(), values.data())) return 1;
  nuq_sparse_set_mv_hint_i4(a, NUQ_SPARSE_AS_IS, {NUQ_SPARSE_GENERAL, 0, 0}, 1000);
  nuq_sparse_set_symgs_hint_i4(a, NUQ_SPARSE_AS_IS, {NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT}, 1000);
  nuq_sparse_optimize_i4(a);

  const vector b(n, 1);
  for (const bool with_steps : {false, true}) {
    vector x(n);
    const auto start = std::chrono::steady_clock::now();
    const int iterations = solve(a, with_steps, b, x);
    const double taken = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    std::printf("%-20s %4d iterations, %.2f s\n", with_steps ? "Gauss-Seidel steps:" : "gradients alone:", iterations, taken);
  }
  nuq_sparse_destroy_i4(a);
}
