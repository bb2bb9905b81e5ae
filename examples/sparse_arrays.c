/* Multiplies a sparse matrix with a vector, straight from the caller's arrays. */
#include <nuq/sparse_blas.h>
#include <stdio.h>

int main(void) {
  /* Row by row: 1 0 2,  0 3 0 */
  const int64_t rows = 2, columns = 3, starts[] = {0, 2, 3}, indices[] = {0, 2, 1};
  const double values[] = {1, 2, 3}, x[] = {1, 10, 100}, one = 1, zero = 0;
  double y[2];
  /* A general matrix (G) as it is (N), with indices from 0 (C). The letters between tell nothing here. */
  nuq_spblas_nuq_dcsrmv("N", &rows, &columns, &one, "GLNC", values, indices, starts, starts + 1, x, &zero, y);
  printf("%g %g\n", y[0], y[1]);
  return 0;
}
