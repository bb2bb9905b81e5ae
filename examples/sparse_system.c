/* Solves a sparse system whose indices are 32-bit integers and count from 0. */
#include <nuq/direct_solver.h>
#include <stdio.h>

int main(void) {
  /* Row by row:  4x - y = 2,  -x + 4y - z = 4,  2y + 5z = 19 */
  const int n = 3, starts[] = {0, 2, 5, 7}, columns[] = {0, 1, 0, 1, 2, 1, 2};
  const double values[] = {4, -1, -1, 4, -1, 2, 5};
  double b[] = {2, 4, 19}, x[3];

  void* handle[64];
  const int one = 1, kind = NUQ_PDS_REAL_UNSYMMETRIC, silent = 0;
  int parameters[64], phase = NUQ_PDS_ALL, error;
  nuq_pds_lp64_zareloinit(handle, &kind, parameters); /* the defaults, then what differs from them */
  parameters[NUQ_PDS_ZERO_BASED] = 1;
  nuq_pds_lp64_zarelo(handle, &one, &one, &kind, &phase, &n, values, starts, columns, NULL, &one, parameters, &silent, b, x,
                      &error);
  if (error == NUQ_PDS_DONE) printf("x = %g, y = %g, z = %g\n", x[0], x[1], x[2]);

  int released;
  phase = NUQ_PDS_RELEASE;
  nuq_pds_lp64_zarelo(handle, NULL, NULL, NULL, &phase, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, &released);
  return error != NUQ_PDS_DONE;
}
