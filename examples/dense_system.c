/* Solves A x = b: A is factored into two triangles, then each of them is solved with. */
#include <nuq/lapack.h>
#include <stdio.h>

int main(void) {
  /* Column after column:  2x + y + z = 7,  4x + y = 6,  -2x + 2y + z = 5 */
  double a[] = {2, 4, -2, 1, 1, 2, 1, 0, 1}, b[] = {7, 6, 5};
  const int64_t n = 3, columns_of_b = 1, one = 1;
  const double factor = 1;
  int64_t pivots[3], info;

  nuq_lapack_dgetrf(&n, &n, a, &n, pivots, &info);
  if (info != 0) return 1; /* no solution, or many */
  nuq_lapack_dlaswp(&columns_of_b, b, &n, &one, &n, pivots, &one);
  nuq_blas_dtrsm("L", "L", "N", "U", &n, &columns_of_b, &factor, a, &n, b, &n);
  nuq_blas_dtrsm("L", "U", "N", "N", &n, &columns_of_b, &factor, a, &n, b, &n);
  printf("x = %g, y = %g, z = %g\n", b[0], b[1], b[2]);
  return 0;
}
