#pragma once

#include <nuq/fft.h>

#include <atomic>
#include <cstdint>

namespace nuq::fft {

// The transform of some lines in place. Those who call it through the drivers can't answer with a status, so a failure stays
// in `status` until the whole call ends.
class lines {
 public:
  explicit lines(std::atomic<std::int64_t>& status) : status_(status) {}
  ~lines() { DftFreeDescriptor(&handle_); }
  lines(const lines&) = delete;
  lines& operator=(const lines&) = delete;

  // Elements of a line lie `stride` apart, lines `distance`. With a thread limit of 0 the library chooses.
  template <class R>
  std::int64_t make(std::uint64_t length, std::uint64_t count, std::int64_t stride, std::int64_t distance, int thread_limit) {
    const auto create = sizeof(R) == sizeof(float) ? DftCreateDescriptor_s_1d : DftCreateDescriptor_d_1d;
    if (const std::int64_t error = create(&handle_, NUQ_DFT_COMPLEX, static_cast<std::int64_t>(length))) return error;
    DftSetValue(handle_, NUQ_DFT_TRANSFORMS, static_cast<std::int64_t>(count));
    DftSetValue(handle_, NUQ_DFT_INPUT_STRIDES, &stride);
    DftSetValue(handle_, NUQ_DFT_INPUT_DISTANCE, distance);
    if (thread_limit > 0) DftSetValue(handle_, NUQ_DFT_THREAD_LIMIT, thread_limit);
    return DftCommitDescriptor(handle_);
  }

  template <bool backward>
  static std::int64_t transform(void* these, void* data) {
    const auto& own = *static_cast<const lines*>(these);
    const std::int64_t status = backward ? DftComputeBackward(own.handle_, data) : DftComputeForward(own.handle_, data);
    if (status != 0) own.status_.store(status, std::memory_order_relaxed);
    return status;
  }

 private:
  nuq_dft_handle handle_ = nullptr;
  std::atomic<std::int64_t>& status_;
};

}  // namespace nuq::fft
