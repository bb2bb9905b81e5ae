#pragma once

#include <algorithm>
#include <atomic>
#include <limits>
#include <mutex>

#include "blas/scalar.hpp"
#include "threading/barrier.hpp"
#include "threading/work_array.hpp"

// Which piece of a factorization by column panels may run next. Panel after panel is factored, and each is then applied to
// every column panel on its right. These updates wait for nothing but their source, so the next panels are factored while older
// ones are still being applied.
//
//   panel_graph graph(columns, factored);                        // panel 0 has been factored by now
//   run_region(threads, [&](int, int) {
//     panel_task task;
//     while ((task = graph.next(task.target)).kind != panel_task::finished) {
//       apply(task.source, task.target);
//       if (task.kind == panel_task::update_and_factor) factor(task.target);
//       graph.commit(task);
//     }
//   });
//
// A target receives its sources from the left to the right, one at a time. What a task wrote is visible to all that depend on
// it.
namespace nuq {

struct panel_task {
  enum kind_t { finished = -1, nothing_ready = 0, update = 1, update_and_factor = 2 };
  kind_t kind = nothing_ready;
  index_t source = 0, target = 0;
};

// For a few instructions at a time: tasks of 5 us take half as long as with a mutex, for which threads sleep.
class spinning_lock {
 public:
  void lock() {
    spin_until(
        [&] { return !is_taken_.load(std::memory_order_relaxed) && !is_taken_.exchange(true, std::memory_order_acquire); });
  }
  void unlock() { is_taken_.store(false, std::memory_order_release); }

 private:
  std::atomic<bool> is_taken_{false};
};

class panel_graph {
 public:
  static constexpr index_t all_copies = std::numeric_limits<index_t>::max();

  // Of `columns` panels the first `factored` are factored, at least one; the others are only updated. Who keeps copies of the
  // factored panels in `copies` places, panel k in place k % copies, names their number: a panel is then factored only when
  // nobody needs the copy that it replaces.
  panel_graph(index_t columns, index_t factored, index_t copies = all_copies)
      : columns_(columns),
        factored_(factored),
        copies_(std::max<index_t>(copies, 1)),
        untaken_(factored * (factored - 1) / 2 + (columns - factored) * factored),
        panels_(make_work<panel>(columns)) {
    if (!panels_) return;
    for (index_t k = 0; k < columns; ++k) panels_[k] = {0, columns - 1 - k, false};
  }

  // False when memory ran out.
  explicit operator bool() const { return panels_ != nullptr; }

  // The next panel to be factored comes first, since all others wait for it; then the caller's last target, whose elements are
  // still in its cache; then the leftmost. `nothing_ready` if others must be committed first.
  panel_task take(index_t last_target) {
    const std::lock_guard guard(lock_);
    if (is_stopped() || untaken_ == 0) return {panel_task::finished};
    for (const index_t k : {ready_, last_target}) {
      if (is_ready(k)) return taken(k);
    }
    for (index_t k = ready_; k < columns_; ++k) {
      if (is_ready(k)) return taken(k);
    }
    return {panel_task::nothing_ready};
  }

  // The same, but waits for a task while nothing is ready.
  panel_task next(index_t last_target) {
    for (;;) {
      const std::uint64_t seen = changes_.load(std::memory_order_acquire);
      const panel_task task = take(last_target);
      if (task.kind != panel_task::nothing_ready) return task;
      spin_until([&] { return changes_.load(std::memory_order_acquire) != seen; });
    }
  }

  void commit(const panel_task& task) {
    const std::lock_guard guard(lock_);
    panel& target = panels_[task.target];
    target.is_taken = false;
    ++target.received;
    --panels_[task.source].readers;
    if (task.kind == panel_task::update_and_factor) ++ready_;
    changes_.fetch_add(1, std::memory_order_release);
  }

  // Nobody gets a task any more. Those that are running may still be committed.
  void stop() {
    is_stopped_.store(true, std::memory_order_release);
    changes_.fetch_add(1, std::memory_order_release);
  }
  bool is_stopped() const { return is_stopped_.load(std::memory_order_acquire); }

 private:
  struct panel {
    index_t received;  // sources that have been applied to it
    index_t readers;   // targets that it hasn't been applied to
    bool is_taken;
  };

  bool yields_a_panel(index_t k) const { return k < factored_ && panels_[k].received == k - 1; }

  bool is_ready(index_t k) const {
    if (k < ready_ || k >= columns_) return false;
    const panel& target = panels_[k];
    if (target.is_taken || target.received >= ready_) return false;
    return !yields_a_panel(k) || copy_is_free(k);
  }

  // The target itself reads the copy that it replaces when there is only one place.
  bool copy_is_free(index_t k) const {
    const index_t replaced = k - copies_;
    return replaced < 0 || panels_[replaced].readers == (panels_[k].received <= replaced ? 1 : 0);
  }

  panel_task taken(index_t k) {
    const panel_task task{yields_a_panel(k) ? panel_task::update_and_factor : panel_task::update, panels_[k].received, k};
    panels_[k].is_taken = true;
    --untaken_;
    return task;
  }

  const index_t columns_, factored_, copies_;
  spinning_lock lock_;
  index_t untaken_;
  index_t ready_ = 1;  // panels that are factored
  const work_array<panel> panels_;
  std::atomic<bool> is_stopped_{false};
  alignas(64) std::atomic<std::uint64_t> changes_{0};  // those that wait watch this word, not the lock
};

}  // namespace nuq
