#pragma once

#include "fft/distributed/records.hpp"
#include "platform/core/fft/distributed/method.hpp"
#include "platform/core/processes/group.hpp"

// The messages and kernels of the windowed way. What goes wrong in a kernel is stored in `status`.
extern "C" NUQ_VISIBLE void nuq_core_set_dsoi_services(nuq::cfft_dsoi_services* services, std::atomic<std::int64_t>* status);

namespace nuq::fft {

// A line in b segments for each process. Each has m1/m2 times as many samples as outputs, from windows of g rows of elements.
struct window_shape {
  std::uint64_t length, b;
  std::uint64_t m1 = 5, m2 = 4, g = 36;
};

// b is 0 for lengths that can't be cut so.
window_shape choose_windows(std::uint64_t length, std::uint64_t processes);

class windowed final : public spread_method {
 public:
  windowed(const distributed::group& processes, const window_shape& shape) : shape_(shape) {
    line_.rank = processes.rank();
    line_.processes = processes.size();
    line_.communicator = reinterpret_cast<void*>(processes.communicator());
    nuq_core_set_dsoi_services(&line_.services, &status_);
  }
  ~windowed() override { nuq_cfft_dsoi_free_par(&line_); }
  windowed(const windowed&) = delete;
  windowed& operator=(const windowed&) = delete;

  std::int64_t make() {
    return nuq_cfft_dsoi_create_par(&line_, shape_.length, shape_.b, shape_.m1, shape_.m2, nullptr, nullptr, shape_.g);
  }
  std::int64_t compute(void* data, bool /*backward: nobody asks*/) override {
    status_ = 0;
    const std::int64_t status = nuq_cfft_dsoi_compute_par(line_.dsoi, data);
    return status != 0 ? status : status_.load();
  }

 private:
  const window_shape shape_;
  std::atomic<std::int64_t> status_{0};
  cfft_descriptor line_{};
};

}  // namespace nuq::fft
