#pragma once

#include <atomic>

namespace nuq {

// What is looked up at its first use and never changes. Threads that come together all look it up: a static variable would make
// them wait for the first one, and in a child that is forked meanwhile they would wait for ever.
template <class T>
class found_once {
 public:
  template <class Find>
  T get(Find&& find) {
    if (!is_known_.load(std::memory_order_acquire)) {
      value_.store(find(), std::memory_order_relaxed);
      is_known_.store(true, std::memory_order_release);
    }
    return value_.load(std::memory_order_relaxed);
  }

 private:
  std::atomic<T> value_{};
  std::atomic<bool> is_known_{false};
};

}  // namespace nuq
