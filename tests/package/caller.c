/* Built as C and, through caller.cpp, as C++. */
#include "all_headers.h"

int main(void) {
  const int64_t order = 2;
  const double alpha = 1, beta = 0, a[] = {1, 2, 3, 4}, b[] = {5, 6, 7, 8};
  double c[4];
  nuq_serv_set_num_threads(2);
  nuq_blas_dgemm("N", "N", &order, &order, &order, &alpha, a, &order, b, &order, &beta, c, &order);
  return c[0] == 23 && c[1] == 34 && c[2] == 31 && c[3] == 46 ? 0 : 1;
}
