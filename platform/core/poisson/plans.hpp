/*
 * Holds the library handles that transform a problem's grid, made in the constructor and freed in
 * the destructor. If the problem has axes to transform together, one descriptor takes whole layers
 * or the whole grid at once; otherwise each axis but the last gets a trigonometric transform of
 * its own. Planning may fail, so are_made() has to be asked before the handles are used.
 */
#pragma once

#include <nuq/fft.h>

#include <array>

#include "platform/core/poisson/problem.hpp"
#include "poisson/kernels/stubs.hpp"

// What transforms a problem's grids of one precision.
namespace nuq::poisson {

template <class R>
class plans {
 public:
  explicit plans(const problem& s) : are_made_(s.together > 0 ? plan_together(s) : plan_axes(s)) {}
  // Runs after failed planning too, since the constructor completes either way.
  ~plans() {
    if (together) DftFreeDescriptor(&together);
    for (void*& plan : by_axis)
      (is_single ? nuq_pdett__free_trig_transform : nuq_pdett_free_trig_transform)(&plan, nullptr, nullptr);
  }
  plans(const plans&) = delete;
  plans& operator=(const plans&) = delete;
  bool are_made() const { return are_made_; }

  std::array<void*, 2> by_axis{};
  nuq_dft_handle together = nullptr;  // from points to complex frequencies, both without what repeats a period

 private:
  bool plan_together(const problem& s) {
    std::array<index_t, 4> lengths{}, points{1}, frequencies{1};
    index_t transformed = 1;
    // With 8, 8 and 10 intervals and two axes together, points begin with 1, 9, 81 and frequencies
    // with 1, 5, 40: a layer takes 81 places as points and 40 as complex frequencies.
    for (int a = 0; a < s.dimensions; ++a) {
      lengths[a] = s.axes[a].intervals;
      points[a + 1] = points[a] * (lengths[a] + 1);
      frequencies[a + 1] = frequencies[a] * (a == 0 ? s.half_row() : lengths[a]);
      if (a < s.together) transformed *= lengths[a];
    }
    // Layers are swept in units of the last axis' step. Frequencies of the whole grid are scaled where they are divided.
    const double scale = s.transforms_layers() ? s.last().h * s.last().h / static_cast<double>(transformed) : 1;
    const auto create = is_single ? DftCreateDescriptor_s_md : DftCreateDescriptor_d_md;
    return create(&together, NUQ_DFT_REAL, s.together, lengths.data()) == 0 &&
           DftSetValue(together, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE) == 0 &&
           DftSetValue(together, NUQ_DFT_FORWARD_SCALE, scale) == 0 &&
           DftSetValue(together, NUQ_DFT_TRANSFORMS, s.transforms_layers() ? s.swept_layers() : 1) == 0 &&
           DftSetValue(together, NUQ_DFT_INPUT_STRIDES, points.data()) == 0 &&
           DftSetValue(together, NUQ_DFT_OUTPUT_STRIDES, frequencies.data()) == 0 &&
           DftSetValue(together, NUQ_DFT_INPUT_DISTANCE, points[s.together]) == 0 &&
           DftSetValue(together, NUQ_DFT_OUTPUT_DISTANCE, frequencies[s.together]) == 0 && DftCommitDescriptor(together) == 0;
  }

  bool plan_axes(const problem& s) {
    const auto commit = [] {
      if constexpr (is_single)
        return nuq_pdett_s_commit_trig_transform;
      else
        return nuq_pdett_d_commit_trig_transform;
    }();
    index_t status = 0;
    for (int a = 0; a + 1 < s.dimensions && status == 0; ++a)
      commit(nullptr, &by_axis[a], &s.integers[s.section_of(a)], nullptr, &status);
    return status == 0;
  }

  static constexpr bool is_single = sizeof(R) == sizeof(float);
  // Stays below the handles: its initializer does the planning, which writes into them, so their
  // own initializers must have run before.
  const bool are_made_;
};

}  // namespace nuq::poisson
