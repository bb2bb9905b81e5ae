/* Functions of libnuq_thread.so alone. */
#include "all_headers.h"

/* Changes a sparse matrix and copies it, then multiplies two dense matrices, and exits with 0 if
   both come out right. The new value must reach the caller's own array, while the copy must have
   its own and survive the original. */
static int change_a_sparse_matrix(void) {
  int starts[] = {0, 1, 2}, columns[] = {1, 0}, rows, base, *from, *to, *indices;
  double values[] = {3, 4}, *found;
  const nuq_sparse_descriptor general = {NUQ_SPARSE_GENERAL, 0, 0};
  nuq_sparse_matrix_i4 *matrix, *copy;
  if (nuq_sparse_d_create_csr_i4(&matrix, 0, 2, 2, starts, starts + 1, columns, values)) return 0;
  if (nuq_sparse_d_set_value_i4(matrix, 1, 0, 5) || nuq_sparse_copy_i4(matrix, general, &copy)) return 0;
  nuq_sparse_destroy_i4(matrix);
  if (nuq_sparse_d_export_csr_i4(copy, &base, &rows, &rows, &from, &to, &indices, &found)) return 0;
  rows = found != values && found[0] == 3 && found[1] == 5 && values[1] == 5;
  nuq_sparse_destroy_i4(copy);
  return rows;
}

int main(void) {
  const int64_t order = 2;
  const double alpha = 1, beta = 0, a[] = {1, 2, 3, 4}, b[] = {5, 6, 7, 8};
  double c[4];
  nuq_serv_set_num_threads(2);
  /* Matrices are stored by columns, so c[0] is 1 * 5 + 3 * 6 = 23. */
  nuq_blas_dgemm("N", "N", &order, &order, &order, &alpha, a, &order, b, &order, &beta, c, &order);
  return change_a_sparse_matrix() && c[0] == 23 && c[1] == 34 && c[2] == 31 && c[3] == 46 ? 0 : 1;
}
