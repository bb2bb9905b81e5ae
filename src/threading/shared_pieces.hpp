#pragma once

#include <atomic>

#include "threading/barrier.hpp"

// Work in pieces that any thread of a team may take. Cores of one machine differ in speed: another program runs on some of them,
// or two share one core's units. Equal shares then make the fast ones wait for the slow ones.
namespace nuq {

class alignas(64) shared_pieces {
 public:
  // Whatever describes the pieces is written before; it may change again once all have been finished.
  void offer(int count) {
    offered_ = count;
    finished_.store(0, std::memory_order_relaxed);
    left_.store(count, std::memory_order_release);
  }

  // A piece's number, from 0 on, or -1 when none is left.
  int take() {
    int left = left_.load(std::memory_order_relaxed);
    while (left > 0 && !left_.compare_exchange_weak(left, left - 1, std::memory_order_acq_rel, std::memory_order_relaxed)) {
    }
    return left > 0 ? offered_ - left : -1;
  }
  void finish() { finished_.fetch_add(1, std::memory_order_release); }

  // For the thread that offered them.
  void wait_for_all() const {
    spin_until([&] { return finished_.load(std::memory_order_acquire) == offered_; });
  }

 private:
  int offered_ = 0;
  std::atomic<int> left_{0};
  std::atomic<int> finished_{0};
};

}  // namespace nuq
