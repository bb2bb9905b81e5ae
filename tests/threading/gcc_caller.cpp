// A caller built by g++, with the OpenMP runtime of that compiler: as a program that links our library, and as a plug-in
// that a program loads after our library has been used.

#include <nuq/blas.h>
#include <nuq/service.h>
#include <omp.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <vector>

using query = int (*)();

// The most that any of eight threads, which all ask at the same time, may use for itself.
extern "C" int threads_inside_a_region(query max_threads) {
  int most = 0;
#pragma omp parallel num_threads(8) reduction(max : most)
  most = std::max(most, max_threads());
  return most;
}

extern "C" int threads_after_asking_for_two(query max_threads) {
  omp_set_num_threads(2);
  return max_threads();
}

#ifdef NUQ_PROGRAM
// Our teams work with our runtime, though the other one's functions have the same names and were loaded first.
bool threaded_product_is_right() {
  const std::int64_t order = 300;
  const double one = 1, zero = 0;
  const std::vector<double> ones(order * order, 1);
  std::vector<double> c(order * order);
  nuq_blas_dgemm("N", "N", &order, &order, &order, &one, ones.data(), &order, ones.data(), &order, &zero, c.data(), &order);
  return c == std::vector<double>(order * order, order);
}

int main(int arguments, char**) {
  if (arguments > 1) {
    std::printf("%d\n", nuq_serv_get_max_threads());
    return 0;
  }
  const int inside = threads_inside_a_region(nuq_serv_get_max_threads);
  const bool product = threaded_product_is_right();
  nuq_serv_set_dynamic(0);
  const int after = threads_after_asking_for_two(nuq_serv_get_max_threads);
  std::printf("inside a region %d, after omp_set_num_threads(2) %d, product %s\n", inside, after, product ? "right" : "wrong");
  return inside == 1 && after == 2 && product ? 0 : 1;
}
#endif
