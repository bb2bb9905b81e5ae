// The potential of two opposite charges in a box with grounded walls, and the spectrum of the line through both.

#include <nuq/fft.h>
#include <nuq/poisson.h>

#include <chrono>
#include <cmath>
#include <complex>
#include <cstdint>
#include <cstdio>
#include <vector>

int main() {
  constexpr std::int64_t intervals = 128, points = intervals + 1;
  constexpr double length = 1, step = length / intervals;
  const auto place = [](std::int64_t x, std::int64_t y, std::int64_t z) { return x + points * (y + points * z); };
  constexpr std::int64_t middle = intervals / 2, left = intervals / 4, right = 3 * intervals / 4;

  std::vector<double> grid(points * points * points);  // the charges, then the potential
  const double charge = 1 / (step * step * step);
  grid[place(left, middle, middle)] = charge;
  grid[place(right, middle, middle)] = -charge;

  const std::int64_t all_intervals[] = {intervals, intervals, intervals};
  const double lengths[] = {length, length, length};
  nuq_poisson_handle solver;
  if (nuq_poisson_create(&solver, 3, all_intervals, lengths, "DDDDDD", 0) != NUQ_POISSON_DONE) return 1;
  const auto start = std::chrono::steady_clock::now();
  const int status = nuq_poisson_d_solve(solver, grid.data(), nullptr);
  const double ms = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
  nuq_poisson_free(&solver);
  if (status != NUQ_POISSON_DONE) return 1;
  std::printf("%lld unknowns in %.1f ms\n", static_cast<long long>((points - 2) * (points - 2) * (points - 2)), ms);

  // The line's values are real: half of the frequencies tell all.
  double* const line = &grid[place(0, middle, middle)];
  std::vector<std::complex<double>> frequencies(intervals / 2 + 1);
  nuq_dft_handle transform;
  if (DftCreateDescriptor_d_1d(&transform, NUQ_DFT_REAL, intervals) != NUQ_DFT_NO_ERROR) return 1;
  DftSetValue(transform, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE);
  DftSetValue(transform, NUQ_DFT_FORWARD_SCALE, 1.0 / intervals);
  const bool transformed = DftCommitDescriptor(transform) == NUQ_DFT_NO_ERROR &&
                           DftComputeForward(transform, line, frequencies.data()) == NUQ_DFT_NO_ERROR;
  DftFreeDescriptor(&transform);
  if (!transformed) return 1;
  for (int k = 0; k < 4; ++k) std::printf("frequency %d: %.4f\n", k, std::abs(frequencies[k]));

  // Opposite charges: the potential is odd about the middle, and its mean is 0.
  const double difference = std::abs(line[left] + line[right]) / line[left];
  return difference < 1e-9 && std::abs(frequencies[0]) < 1e-9 * line[left] ? 0 : 1;
}
