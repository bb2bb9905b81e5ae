#pragma once

#include <atomic>
#include <cstdint>

namespace nuq::fft {

// One way to transform a line that is spread over processes. All of them call it together.
class spread_method {
 public:
  virtual ~spread_method() = default;
  // In place. What went wrong here: the others may know nothing of it.
  virtual std::int64_t compute(void* data, bool backward) = 0;
};

}  // namespace nuq::fft
