/*
 * Solves a grid that repeats along every axis with one transform over all axes, a product and one
 * transform back. `plan` works out a reciprocal for each frequency and must run before `solve`,
 * which only reads what it stored. The reciprocals already hold the squared step and the division
 * by the number of points, so nothing is scaled afterwards. At the end the points that close each
 * period are copied from the first ones.
 */
#include "platform/core/poisson/whole_periods.hpp"

#include <nuq/fft.h>
#include <nuq/poisson.h>

#include "platform/kernels/blas/processor_clones.hpp"
#include "threading/near_work.hpp"

namespace nuq::poisson {

template <class R>
NUQ_INLINE_IN_CLONES void multiply_parts(index_t count, const double* factors, R* parts) {
  // Each frequency is a real and an imaginary part side by side, and both take the same real
  // factor.
  for (index_t i = 0; i < count; ++i) {
    const R factor = static_cast<R>(factors[i]);
    parts[2 * i] *= factor;
    parts[2 * i + 1] *= factor;
  }
}
#define NUQ_MULTIPLY(R) \
  NUQ_PROCESSOR_CLONES void multiply(index_t count, const double* factors, R* parts) { multiply_parts(count, factors, parts); }
NUQ_MULTIPLY(float)
NUQ_MULTIPLY(double)

void whole_periods::plan(const problem& s) {
  dimensions_ = s.dimensions;
  index_t points = 1;
  for (int a = 0; a < dimensions_; ++a) points *= intervals_[a] = s.axes[a].intervals;
  const index_t half = s.half_row(), layers = dimensions_ == 3 ? intervals_[2] : 1;
  // Going there and back multiplies the values by the number of points, so it is divided out here:
  // 8 by 8 intervals give h2 / 64.
  const double h2 = s.last().h * s.last().h, scale = h2 / static_cast<double>(points);
  reciprocals_.resize(half * intervals_[1] * layers);
  double* row = reciprocals_.data();
  for (index_t k = 0; k < layers; ++k) {
    for (index_t j = 0; j < intervals_[1]; ++j, row += half) {
      const double others = s.q * h2 + s.modes[1][j] + (layers > 1 ? s.modes[2][k] : 0);
      for (index_t i = 0; i < half; ++i) {
        const double sum = others + s.modes[0][i];
        row[i] = sum == 0 ? 0 : scale / sum;  // 0: the solution has a free constant
      }
    }
  }
}

template <class R>
int whole_periods::solve_with(nuq_dft_handle transform, R* grid) const {
  const index_t count = static_cast<index_t>(reciprocals_.size());
  const near_work<R> frequencies(2 * count);
  if (!frequencies.get() || DftComputeForward(transform, grid, frequencies.get()) != 0) return NUQ_POISSON_NO_MEMORY;
  multiply(count, reciprocals_.data(), frequencies.get());
  if (DftComputeBackward(transform, frequencies.get(), grid) != 0) return NUQ_POISSON_NO_MEMORY;

  // Rows have one point more than intervals: with 4 of them, index 4 gets the value of index 0.
  const index_t row = intervals_[0] + 1, plane = row * (intervals_[1] + 1), layers = dimensions_ == 3 ? intervals_[2] : 1;
  for (index_t k = 0; k < layers; ++k) {
    R* const first = grid + k * plane;
    for (index_t j = 0; j < intervals_[1]; ++j) first[(j + 1) * row - 1] = first[j * row];
    // The first row is closed by now, so the copy brings the right corner along. The same order
    // holds for the planes below.
    std::copy_n(first, row, first + plane - row);
  }
  if (dimensions_ == 3) std::copy_n(grid, plane, grid + layers * plane);
  return NUQ_POISSON_DONE;
}
int whole_periods::solve(nuq_dft_handle transform, float* grid) const { return solve_with(transform, grid); }
int whole_periods::solve(nuq_dft_handle transform, double* grid) const { return solve_with(transform, grid); }

}  // namespace nuq::poisson
