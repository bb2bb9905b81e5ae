/* Each header in C, and a function that calls for every library of the folder. */
#include <nuq/blas.h>
#include <nuq/direct_solver.h>
#include <nuq/extended_blas.h>
#include <nuq/fft.h>
#include <nuq/graph.h>
#include <nuq/lapack.h>
#include <nuq/poisson.h>
#include <nuq/service.h>
#include <nuq/sparse.h>
#include <nuq/sparse_blas.h>
#include <nuq/unthreaded_blas.h>
#include <nuq/vector_math.h>

int main(void) {
  double sum[4] = {1, 2, 3, 4}; /* two reals and room for their frequencies */
  nuq_dft_handle transform;
  int64_t status = DftCreateDescriptor_d_1d(&transform, NUQ_DFT_REAL, 2);
  if (!status) status = DftCommitDescriptor(transform);
  if (!status) status = DftComputeForward(transform, sum);
  DftFreeDescriptor(&transform);
  return !(status == 0 && sum[0] == 3 && sum[2] == -1);
}
