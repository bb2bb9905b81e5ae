#include "platform/core/poisson/whole_periods.hpp"

#include <nuq/poisson.h>

#include "platform/kernels/blas/processor_clones.hpp"
#include "threading/near_work.hpp"

namespace nuq::poisson {

template <class R>
NUQ_INLINE_IN_CLONES void multiply_parts(index_t count, const double* factors, R* parts) {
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

bool whole_periods::suits(const problem& s) {
  constexpr index_t most_points = 1 << 15;
  index_t points = 1;
  for (int a = 0; a < s.dimensions; ++a) {
    if (s.axes[a].pair != ends::pp || s.axes[a].intervals > most_points / points) return false;
    points *= s.axes[a].intervals;
  }
  return true;
}

whole_periods::~whole_periods() {
  if (single_) DftFreeDescriptor(&single_);
  if (double_) DftFreeDescriptor(&double_);
}

bool whole_periods::plan(const problem& s) {
  dimensions_ = s.dimensions;
  for (int a = 0; a < dimensions_; ++a) intervals_[a] = s.axes[a].intervals;
  const auto& n = intervals_;
  const index_t half = n[0] / 2 + 1, points[] = {1, n[0] + 1, (n[0] + 1) * (n[1] + 1)}, frequencies[] = {1, half, half * n[1]};
  const auto is_made = [&](int64_t created, nuq_dft_handle transform) {
    return created == 0 && DftSetValue(transform, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE) == 0 &&
           DftSetValue(transform, NUQ_DFT_INPUT_STRIDES, points) == 0 &&
           DftSetValue(transform, NUQ_DFT_OUTPUT_STRIDES, frequencies) == 0 && DftCommitDescriptor(transform) == 0;
  };
  if (!is_made(DftCreateDescriptor_s_md(&single_, NUQ_DFT_REAL, dimensions_, n.data()), single_) ||
      !is_made(DftCreateDescriptor_d_md(&double_, NUQ_DFT_REAL, dimensions_, n.data()), double_)) {
    return false;
  }
  const index_t layers = dimensions_ == 3 ? n[2] : 1;
  const double points_in_all = static_cast<double>(n[0] * n[1] * layers);
  const auto eigenvalue = [&](int a, index_t i) { return mode(turn_of_mode(ends::pp, i, n[a])) / (s.axes[a].h * s.axes[a].h); };
  reciprocals_.reserve(half * n[1] * layers);
  for (index_t k = 0; k < layers; ++k) {
    for (index_t j = 0; j < n[1]; ++j) {
      const double others = s.q + eigenvalue(1, j) + (layers > 1 ? eigenvalue(2, k) : 0);
      for (index_t i = 0; i < half; ++i) {
        const double sum = others + eigenvalue(0, i);
        reciprocals_.push_back(sum == 0 ? 0 : 1 / (sum * points_in_all));  // 0: the solution has a free constant
      }
    }
  }
  return true;
}

template <class R>
int whole_periods::solve_with(nuq_dft_handle transform, R* grid) const {
  const index_t count = static_cast<index_t>(reciprocals_.size());
  const near_work<R> frequencies(2 * count);
  if (!frequencies.get() || DftComputeForward(transform, grid, frequencies.get()) != 0) return NUQ_POISSON_NO_MEMORY;
  multiply(count, reciprocals_.data(), frequencies.get());
  if (DftComputeBackward(transform, frequencies.get(), grid) != 0) return NUQ_POISSON_NO_MEMORY;

  const index_t row = intervals_[0] + 1, plane = row * (intervals_[1] + 1), layers = dimensions_ == 3 ? intervals_[2] : 1;
  for (index_t k = 0; k < layers; ++k) {
    R* const first = grid + k * plane;
    for (index_t j = 0; j < intervals_[1]; ++j) first[(j + 1) * row - 1] = first[j * row];
    std::copy_n(first, row, first + plane - row);
  }
  if (dimensions_ == 3) std::copy_n(grid, plane, grid + layers * plane);
  return NUQ_POISSON_DONE;
}
int whole_periods::solve(float* grid) const { return solve_with(single_, grid); }
int whole_periods::solve(double* grid) const { return solve_with(double_, grid); }

}  // namespace nuq::poisson
