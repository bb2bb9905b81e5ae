/* Finds the frequencies of a signal: two waves, of 50 and of 120 periods. */
#include <math.h>
#include <nuq/fft.h>
#include <stdio.h>

enum { points = 1024 };

int main(void) {
  static double signal[points + 2]; /* the frequencies take its place: points / 2 + 1 complex numbers */
  for (int i = 0; i < points; ++i) {
    const double t = 2 * acos(-1.0) * i / points;
    signal[i] = cos(50 * t) + 0.5 * sin(120 * t);
  }

  nuq_dft_handle transform;
  if (DftCreateDescriptor_d_1d(&transform, NUQ_DFT_REAL, points) != NUQ_DFT_NO_ERROR) return 1;
  DftSetValue(transform, NUQ_DFT_FORWARD_SCALE, 2.0 / points);
  int64_t status = DftCommitDescriptor(transform);
  if (status == NUQ_DFT_NO_ERROR) status = DftComputeForward(transform, signal);
  DftFreeDescriptor(&transform);
  if (status != NUQ_DFT_NO_ERROR) return puts(DftErrorMessage(status)), 1;

  for (int k = 0; k <= points / 2; ++k) {
    const double height = hypot(signal[2 * k], signal[2 * k + 1]);
    if (height > 0.01) printf("%d periods, height %.2f\n", k, height);
  }
  return 0;
}
