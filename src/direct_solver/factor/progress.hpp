#pragma once

#include <nuq/service.h>

#include <atomic>
#include <mutex>
#include <string_view>

#include "platform/core/solver/exports/kernels.hpp"
#include "platform/core/solver/records.hpp"
#include "threading/barrier.hpp"

namespace nuq::solver {

// Several failures come to one: the smallest row, else the first other one.
template <class I>
void keep_failure(I& to, std::int64_t status) {
  const std::atomic_ref word(to);
  const I own = static_cast<I>(status);
  I before = 0;
  while ((before == 0 || (own > 0 && (before < 0 || own < before))) && !word.compare_exchange_weak(before, own)) {
  }
}

// What `done` has for a panel: 0 until it is factored, then 1. Threads that have nothing but the caller's arrays in common find
// more there where it will never be: `left_out`, or as much less as the row at which it failed. Such numbers are large, since
// callers may leave small ones where they don't work yet.
namespace panel_state {
inline constexpr int factored = 1;
template <class I>
constexpr I left_out = std::numeric_limits<I>::max();
template <class I>
constexpr I failed(std::int64_t status) {
  return status > 0 ? static_cast<I>(left_out<I> - status) : left_out<I>;
}
}  // namespace panel_state

// Which panels are factored, and where a failure ends the work. Only panels behind a failing one are given up: so the first
// failure in the factor's order is always found, the one that a single thread meets.
template <class I>
class panel_states {
 public:
  explicit panel_states(I* done) : done_(done) {}
  // One thread's own, where they share nothing else. Panels before `first` are factored.
  panel_states(I* done, I first) : done_(done), first_(first), tells_others_(true) {}

  void finish(I panel) { state(panel).store(panel_state::factored, std::memory_order_release); }
  // Nobody may wait for it.
  void leave_out(I panel) {
    if (tells_others_ && state(panel).load(std::memory_order_relaxed) == 0) state(panel).store(panel_state::left_out<I>);
  }
  // False: the panel failed, or another one before `end` did and this panel may never come.
  bool wait_for(I panel, I end) const {
    if (panel < first_) return true;
    I found = 0;
    spin_until([&] { return (found = state(panel).load(std::memory_order_acquire)) != 0 || gives_up(end); });
    return found == panel_state::factored;
  }
  bool gives_up(I end) const { return failed_.load(std::memory_order_relaxed) < end; }

  void fail(I panel, std::int64_t status) {
    const std::lock_guard lock(failing_);
    if (tells_others_ && panel != everything) state(panel).store(panel_state::failed<I>(status));
    if (panel >= failed_.load(std::memory_order_relaxed)) return;
    if (panel != everything || status_ == status::done) status_ = status;
    failed_.store(panel, std::memory_order_relaxed);
  }
  void stop(I after = everything) {
    if (tells_others_ && after != everything) state(after).store(panel_state::left_out<I>);
    fail(everything, status::stopped);
  }
  std::int64_t status() const { return status_; }

 private:
  static constexpr I everything = 0;

  std::atomic_ref<I> state(I panel) const { return std::atomic_ref<I>(done_[panel - 1]); }

  I* done_;
  I first_ = 1;
  bool tells_others_ = false;
  std::atomic<I> failed_{std::numeric_limits<I>::max()};
  std::mutex failing_;
  std::int64_t status_ = status::done;
};

// Tells the caller's handler and the screen how far the factorisation is. Only one thread reports, all count.
class factor_progress {
 public:
  // `done` and `percent`, 0 at first, are what all threads share. `is_alone`: there is only one.
  factor_progress(std::int64_t total, bool prints, std::int64_t& done, std::int32_t& percent,
                  std::string_view stage = "Zarelo: factorization phase", bool is_alone = false)
      : total_(total), prints_(prints), done_(done), percent_(percent), stage_(stage), is_alone_(is_alone) {}

  void open() const {
    if (prints_) print(-1, 0);
  }
  // For factors on disk. The handler hears of the beginning too; false: it wants none.
  bool open_with_handler() {
    open();
    const bool goes_on = tell(0);
    percent_ = -1;
    return goes_on;
  }
  void add(std::int64_t work) {
    if (is_alone_) {
      done_ += work;
    } else {
      std::atomic_ref(done_).fetch_add(work, std::memory_order_relaxed);
    }
  }
  // False: the handler wants to stop. Small panels are done in less time than it takes to find a percentage.
  bool report() {
    const std::int64_t now = done();
    if (now < next_growth_) return tell(percent_);
    const std::int32_t percent = percent_of(now, 100);
    next_growth_ = static_cast<std::int64_t>(static_cast<__int128>(total_) * (percent + 1) / 100);
    return tell(percent);
  }
  // For factors on disk, whose last panel isn't the end: the handler's answer counts only where the percentage has grown.
  bool report_growth() {
    const std::int32_t before = percent_, percent = percent_of(done() - 1, 99);
    return tell(percent) || percent <= before;
  }
  // The reporting thread may have had no panel for long, or none at all: the handler hears of the end in any case, unless there
  // was nothing to do.
  bool complete() {
    if (total_ <= 0 && prints_) print(1, 100);
    return total_ <= 0 || percent_ >= 100 || tell(100);
  }

 private:
  std::int64_t done() const { return std::atomic_ref(done_).load(std::memory_order_relaxed); }
  std::int32_t percent_of(std::int64_t done, std::int32_t most) const {
    return total_ <= 0 ? 0 : static_cast<std::int32_t>(std::min<__int128>(static_cast<__int128>(done) * 100 / total_, most));
  }
  bool tell(std::int32_t percent) {
    const bool has_grown = percent > percent_;
    percent_ = percent;
    if (has_grown && prints_) print(1, percent);
    const std::int32_t thread = 0;
    return nuq_serv_progress(&thread, &percent, stage_.data(), static_cast<int>(stage_.size()) + 1) == 0;
  }
  static void print(std::int32_t mode, std::int32_t percent) { nuq_pds_prints_per_cent(&mode, &percent); }

  std::int64_t total_;
  bool prints_;
  std::int64_t& done_;
  std::int32_t& percent_;
  std::string_view stage_;  // of a literal, which ends with a zero
  bool is_alone_;
  std::int64_t next_growth_ = 0;  // of the percentage: not before so much work is done
};

}  // namespace nuq::solver
