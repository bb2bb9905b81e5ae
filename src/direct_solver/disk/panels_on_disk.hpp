#pragma once

#include <mutex>
#include <utility>

#include "direct_solver/disk/nameless_file.hpp"
#include "platform/core/solver/array.hpp"
#include "threading/barrier.hpp"

namespace nuq::solver {

// Panels that memory has no room for. They stand in a file, in blocks of neighbours, and a few blocks at a time are also in
// memory, each in one of the slots. Whoever uses a panel holds it meanwhile. At first all of them are zeros.
class panels_on_disk {
 public:
  // What a panel takes of a block.
  static constexpr std::int64_t room_for(std::int64_t bytes) { return (bytes + 63) / 64 * 64; }

  panels_on_disk() = default;
  panels_on_disk(const panels_on_disk&) = delete;

  // Before anything else; then each panel gets its place, and open() the rest. A block has room for the largest panel. False:
  // no memory.
  [[nodiscard]] bool begin(std::int64_t panels, std::int64_t block_bytes, memory_use& use) {
    block_bytes_ = std::max<std::int64_t>(block_bytes, 1);
    return places_.allocate(panels, use, -1) && blocks_.allocate(panels + 1, use, block());
  }
  // Panels that are used together should follow each other.
  void place(std::int64_t panel, std::int64_t bytes) {
    if (end_ % block_bytes_ + room_for(bytes) > block_bytes_) end_ = (end_ / block_bytes_ + 1) * block_bytes_;
    places_[panel - 1] = end_;
    end_ += room_for(bytes);
  }
  // `slots`: at least as many as panels are held at a time.
  [[nodiscard]] bool open(const char* folder, std::int64_t slots, memory_use& use) {
    const std::int64_t blocks = (end_ + block_bytes_ - 1) / block_bytes_;
    most_held_ = slots < blocks ? slots : std::numeric_limits<std::int64_t>::max();
    slots = std::min(slots, blocks);
    if (!slots_.allocate(slots, use, slot()) || !memory_.allocate(slots * block_bytes_, use)) return false;
    static_cast<void>(file_.reserve(folder, blocks * block_bytes_));  // the error stays
    return true;
  }

  std::int64_t most_held() const { return most_held_; }
  std::int64_t block_of(std::int64_t panel) const { return places_[panel - 1] / block_bytes_; }
  // What the file's transfers came to. After a failure panels have wrong values, but can be used.
  int error() const { return file_.error(); }

  // Many threads may hold panels, also the same one. Answers where it is.
  void* hold(std::int64_t panel) {
    const std::int64_t place = places_[panel - 1], number = block_of(panel);
    std::int64_t found = -1;
    spin_until([&] { return (found = take_slot(number)) >= 0; });
    return memory_.data() + found * block_bytes_ + place % block_bytes_;
  }
  void let_go(std::int64_t panel, bool is_changed) {
    const std::lock_guard lock(mutex_);
    slot& from = slots_[blocks_[block_of(panel)].slot];
    --from.holders;
    from.is_changed |= is_changed;
  }

  // The rest is for one thread, while nobody holds anything.
  // Writes what only memory has: later on, panels that nobody changes are only read.
  int write_changes() {
    for (slot& from : slots_) write(from);
    return error();
  }
  // Another attempt after a failure: the file has the right values, if write_changes() did its work.
  void forget_error() {
    if (error() == transfer::done) return;
    for (slot& each : slots_) {
      if (each.block >= 0) blocks_[each.block].slot = -1;
      each = {};
    }
    file_.forget_error();
  }

 private:
  struct block {
    std::int64_t slot = -1;   // -1: it is only in the file
    bool is_in_file = false;  // else it has zeros
  };
  struct slot {
    std::int64_t block = -1;
    std::int64_t holders = 0;
    bool is_moving = false;
    bool is_changed = false;
    bool was_used = false;  // lately
  };

  // -1: the block is moving, or all slots are held; others will change that.
  std::int64_t take_slot(std::int64_t number) {
    std::unique_lock lock(mutex_);
    std::int64_t found = blocks_[number].slot;
    if (found < 0) {
      found = free_slot();
      if (found >= 0) fetch(number, found, lock);
    } else if (slots_[found].is_moving) {
      found = -1;
    }
    if (found < 0) return -1;
    ++slots_[found].holders;
    slots_[found].was_used = true;
    return found;
  }

  // One that nobody has used since the last time round.
  std::int64_t free_slot() {
    for (std::int64_t looked_at = 0; looked_at < 2 * slots_.size(); ++looked_at) {
      next_ = (next_ + 1) % slots_.size();
      slot& found = slots_[next_];
      if (!found.is_moving && found.holders == 0 && !std::exchange(found.was_used, false)) return next_;
    }
    return -1;
  }

  // Other threads go on while blocks move. Whoever wants the old one waits until the file has it.
  void fetch(std::int64_t number, std::int64_t to, std::unique_lock<std::mutex>& lock) {
    slot& place = slots_[to];
    blocks_[number].slot = to;
    place.is_moving = true;
    lock.unlock();
    write(place);
    std::byte* const values = memory_.data() + to * block_bytes_;
    if (blocks_[number].is_in_file) {
      static_cast<void>(file_.read(values, block_bytes_, number * block_bytes_));
    } else {
      std::fill_n(values, block_bytes_, std::byte(0));
    }
    lock.lock();
    if (place.block >= 0) blocks_[place.block].slot = -1;
    place.block = number;
    place.is_moving = false;
  }
  void write(slot& from) {
    if (!std::exchange(from.is_changed, false)) return;
    const std::int64_t values = (&from - slots_.data()) * block_bytes_;
    static_cast<void>(file_.write(memory_.data() + values, block_bytes_, from.block * block_bytes_));
    blocks_[from.block].is_in_file = true;
  }

  nameless_file file_;
  std::int64_t block_bytes_ = 1, end_ = 0, most_held_ = 0;
  array<std::int64_t> places_;  // of each panel in the file; -1: it isn't one of these
  array<block> blocks_;
  array<std::byte> memory_;
  std::mutex mutex_;
  array<slot> slots_;
  std::int64_t next_ = 0;
};

}  // namespace nuq::solver
