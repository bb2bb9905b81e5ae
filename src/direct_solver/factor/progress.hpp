#pragma once

#include <nuq/service.h>

#include <atomic>
#include <mutex>
#include <string_view>

#include "platform/core/solver/exports/kernels.hpp"
#include "platform/core/solver/records.hpp"
#include "threading/barrier.hpp"

namespace nuq::solver {

// Which panels are factored, and where a failure ends the work. Only panels behind a failing one are given up: so the first
// failure in the factor's order is always found, the one that a single thread meets.
template <class I>
class panel_states {
 public:
  explicit panel_states(I* done) : done_(done) {}
  // For threads that have only the caller's arrays in common: whatever fails stands in `error` and ends them all. Panels before
  // `first` are factored.
  panel_states(I* done, I first, I* error) : done_(done), first_(first), error_(error) {}

  void finish(I panel) { std::atomic_ref(done_[panel - 1]).store(1, std::memory_order_release); }
  // False: one of the panels before `end` failed, and this one may never come.
  bool wait_for(I panel, I end) const {
    if (panel < first_) return true;
    std::atomic_ref done(done_[panel - 1]);
    bool is_done = false;
    spin_until([&] { return (is_done = done.load(std::memory_order_acquire) != 0) || gives_up(end); });
    return is_done;
  }
  bool gives_up(I end) const {
    return failed_.load(std::memory_order_relaxed) < end ||
           (error_ != nullptr && std::atomic_ref(*error_).load(std::memory_order_relaxed) != 0);
  }

  void fail(I panel, std::int64_t status) {
    const std::lock_guard lock(failing_);
    if (panel >= failed_.load(std::memory_order_relaxed)) return;
    if (panel != everything || status_ == status::done) status_ = status;
    failed_.store(panel, std::memory_order_relaxed);
    if (error_ == nullptr) return;
    // The smallest row, else the first other failure.
    const std::atomic_ref error(*error_);
    const I own = static_cast<I>(status);
    I before = 0;
    while ((before == 0 || (own > 0 && (before < 0 || own < before))) &&
           !error.compare_exchange_weak(before, own, std::memory_order_relaxed)) {
    }
  }
  void stop() { fail(everything, status::stopped); }
  std::int64_t status() const { return status_; }

 private:
  static constexpr I everything = 0;

  I* done_;
  I first_ = 1;
  I* error_ = nullptr;
  std::atomic<I> failed_{std::numeric_limits<I>::max()};
  std::mutex failing_;
  std::int64_t status_ = status::done;
};

// Tells the caller's handler and the screen how far the factorisation is. Only one thread reports, all count.
class factor_progress {
 public:
  // `done` and `percent`, 0 at first, are what all threads share.
  factor_progress(std::int64_t total, bool prints, std::int64_t& done, std::int32_t& percent,
                  std::string_view stage = "Zarelo: factorization phase")
      : total_(total), prints_(prints), done_(done), percent_(percent), stage_(stage) {}

  void open() const {
    if (prints_) print(-1);
  }
  // False: the handler, which hears of the beginning too, wants none.
  bool open_with_handler() {
    open();
    return tell(0);
  }
  void add(std::int64_t work) { std::atomic_ref(done_).fetch_add(work, std::memory_order_relaxed); }
  // False: the handler wants to stop. It hears of no more than `most` per cent.
  bool report(std::int32_t most = 100) {
    const std::int64_t done = std::atomic_ref(done_).load(std::memory_order_relaxed);
    return tell(total_ > 0 ? std::min(static_cast<std::int32_t>(static_cast<__int128>(done) * 100 / total_), most) : 0);
  }
  // The reporting thread may have had no panel for long, or none at all: the handler hears of the end in any case.
  bool complete() { return total_ <= 0 || percent_ >= 100 || tell(100); }

 private:
  bool tell(std::int32_t percent) {
    const bool has_grown = percent > percent_;
    percent_ = percent;
    if (has_grown && prints_) print(1);
    const std::int32_t thread = 0;
    return nuq_serv_progress(&thread, &percent, stage_.data(), static_cast<int>(stage_.size()) + 1) == 0;
  }
  void print(std::int32_t mode) const { nuq_pds_prints_per_cent(&mode, &percent_); }

  std::int64_t total_;
  bool prints_;
  std::int64_t& done_;
  std::int32_t& percent_;
  std::string_view stage_;  // of a literal, which ends with a zero
};

}  // namespace nuq::solver
