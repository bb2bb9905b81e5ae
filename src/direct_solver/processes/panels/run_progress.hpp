#pragma once

#include <atomic>

#include "platform/core/solver/analysis/process_shares.hpp"

namespace nuq::solver {

// How far a process is with its run of a shared node's panels. Each of them needs the node's earlier ones in their order, and a
// thread brings it forward as far as those are there: so the threads never meet, and the result doesn't depend on who does
// what. `done` has 1 for a panel that is factored, or more where that failed. Until then it has minus twice the number of earlier
// ones that the panel has been through, and one less while a thread works on it.
template <class I>
class run_progress {
 public:
  // `arrived`: the last one that came from another process.
  run_progress(I* done, I first, supernode_range<I> own, std::int64_t* arrived)
      : done_(done), first_(first), own_(own), arrived_(arrived) {}

  I first() const { return first_; }  // of the node
  supernode_range<I> own() const { return own_; }

  bool is_there(I s) const {
    if (own_.has(s)) return state(s).load(std::memory_order_acquire) > 0;
    return s <= std::atomic_ref(*arrived_).load(std::memory_order_acquire);
  }
  void arrive(I s) { std::atomic_ref(*arrived_).store(s, std::memory_order_release); }

  // For one of the own panels: false, or the calling thread has it, and `next` is the first one that it still needs, or itself.
  bool take(I s, I& next) {
    const std::atomic_ref<I> own = state(s);
    I seen = own.load(std::memory_order_acquire);
    if (seen > 0 || seen % 2 != 0) return false;
    next = first_ - seen / 2;
    if (next < s && !is_there(next)) return false;
    return own.compare_exchange_strong(seen, seen - 1, std::memory_order_acquire);
  }
  void give_back(I s, I next) {
    const I found = state(s).load(std::memory_order_relaxed);
    state(s).store(next <= s ? 2 * (first_ - next) : std::max<I>(found, 1), std::memory_order_release);
  }

  // Whether an own panel hasn't been through it yet.
  bool is_needed(I before) const {
    for (I s = own_.first; s <= own_.last; ++s) {
      const I seen = state(s).load(std::memory_order_acquire);
      if (seen <= 0 && first_ - seen / 2 <= before) return true;
    }
    return false;
  }

 private:
  std::atomic_ref<I> state(I s) const { return std::atomic_ref<I>(done_[s - 1]); }

  I* done_;
  I first_;
  supernode_range<I> own_;
  std::int64_t* arrived_;
};

}  // namespace nuq::solver
