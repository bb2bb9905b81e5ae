/* Functions of libnuq_core.so alone. */
#include "all_headers.h"

int main(void) {
  double sum[4] = {1, 2, 3, 4}; /* two reals and room for their frequencies */
  nuq_dft_handle transform;
  int64_t status = DftCreateDescriptor_d_1d(&transform, NUQ_DFT_REAL, 2);
  if (!status) status = DftSetValue(transform, NUQ_DFT_FORWARD_SCALE, 2); /* as good as 2.0 */
  if (!status) status = DftCommitDescriptor(transform);
  if (!status) status = DftComputeForward(transform, sum);
  DftFreeDescriptor(&transform);
  return !(status == 0 && sum[0] == 6 && sum[2] == -2);
}
