// A sparse system, solved with a factor of its matrix: analysed once, factored once, solved for two right-hand sides.
//
// The factor takes 170 MB. With a number as argument, only so many of them are in memory at a time, and the factor is on disk:
// try 42.

#include <nuq/direct_solver.h>

#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

int main(int argc, char** argv) {
  // The upper triangle of a grid's matrix: each point has an entry for itself and for its neighbours to the right, below,
  // behind.
  const int side = 40, n = side * side * side, columns_of_b = 2;
  std::vector<int> starts{1}, columns;
  std::vector<double> values;
  for (int i = 0; i < n; ++i) {
    const auto join = [&](int j, double value) { columns.push_back(j + 1), values.push_back(value); };
    join(i, 6.5);
    if (i % side + 1 < side) join(i + 1, -1);
    if (i / side % side + 1 < side) join(i + side, -1);
    if (i + side * side < n) join(i + side * side, -1);
    starts.push_back(static_cast<int>(columns.size()) + 1);
  }
  std::vector<double> b(n * columns_of_b, 1), x(b.size());

  void* handle[64];
  const int one = 1, kind = NUQ_PDS_REAL_POSITIVE, silent = 0;
  int parameters[64];
  nuq_pds_lp64_zareloinit(handle, &kind, parameters);  // the defaults
  if (argc > 1) {
    setenv("NUQ_SOLVER_MEMORY", argv[1], 1);
    parameters[NUQ_PDS_OUT_OF_CORE] = 1;
  }

  const auto run = [&](const char* name, int phase) {
    int error;
    const auto start = std::chrono::steady_clock::now();
    nuq_pds_lp64_zarelo(handle, &one, &one, &kind, &phase, &n, values.data(), starts.data(), columns.data(), nullptr,
                        &columns_of_b, parameters, &silent, b.data(), x.data(), &error);
    const double ms = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    std::printf("%-14s %8.2f ms, error %d\n", name, ms, error);
    return error == NUQ_PDS_DONE;
  };
  const bool solved =
      run("analysis", NUQ_PDS_ANALYSE) && run("factorisation", NUQ_PDS_FACTOR) && run("solution", NUQ_PDS_SOLVE);
  run("release", NUQ_PDS_RELEASE);
  if (!solved) return 1;

  std::vector<double> residual = b;
  for (int c = 0; c < columns_of_b; ++c) {
    for (int i = 0; i < n; ++i) {
      for (int e = starts[i] - 1; e < starts[i + 1] - 1; ++e) {
        const int j = columns[e] - 1;
        residual[c * n + i] -= values[e] * x[c * n + j];
        if (i != j) residual[c * n + j] -= values[e] * x[c * n + i];
      }
    }
  }
  double largest = 0;
  for (double r : residual) largest = std::max(largest, std::abs(r));
  rusage use;
  getrusage(RUSAGE_SELF, &use);
  std::printf("largest residual %.1e, most memory used %ld MB\n", largest, use.ru_maxrss / 1024);
  return largest < 1e-12 ? 0 : 1;
}
