/* A sparse matrix behind a handle: made over arrays, multiplied with a vector, changed, multiplied again. */
#include <nuq/sparse.h>
#include <stdio.h>

int main(void) {
  /* Row by row: 1 0 2,  0 3 0,  4 0 5 */
  int starts[] = {0, 2, 3, 5}, columns[] = {0, 2, 1, 0, 2};
  double values[] = {1, 2, 3, 4, 5};
  const double x[] = {1, 1, 1};
  double y[3];
  const nuq_sparse_descriptor general = {NUQ_SPARSE_GENERAL, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT};

  nuq_sparse_matrix_i4* a; /* i4: sizes and indices are 32-bit integers */
  if (nuq_sparse_d_create_csr_i4(&a, 0, 3, 3, starts, starts + 1, columns, values) != NUQ_SPARSE_SUCCESS) return 1;
  nuq_sparse_d_mv_i4(NUQ_SPARSE_AS_IS, 1, a, general, x, 0, y);
  printf("sums of the rows: %g %g %g\n", y[0], y[1], y[2]);

  nuq_sparse_d_set_value_i4(a, 1, 1, 30);
  nuq_sparse_d_mv_i4(NUQ_SPARSE_AS_IS, 1, a, general, x, 0, y);
  printf("after a change:   %g %g %g\n", y[0], y[1], y[2]);
  return nuq_sparse_destroy_i4(a);
}
