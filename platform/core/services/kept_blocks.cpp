#include "platform/core/services/kept_blocks.hpp"

#include <malloc.h>
#include <pthread.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "platform/core/services.h"
#include "platform/core/services/idle_memory.hpp"

namespace nuq {
namespace {

constexpr int most_blocks = 64;

struct kept_block {
  void* start;
  std::size_t bytes;
  int looks = 0;  // of the watcher, since it was released
};

// Blocks that a thread takes and releases several times in a short call: there is no time to wait for a lock, and they lie in
// its core's caches. std::free would often give their pages back to the system each time.
class own_blocks {
 public:
  void* take(std::size_t bytes) {
    for (kept_block& block : blocks_)
      if (block.start && block.bytes >= bytes && block.bytes / 2 <= bytes) return std::exchange(block.start, nullptr);
    return nullptr;
  }

  void keep(kept_block block) {
    thread_local const last_duty free_them_when_the_thread_ends{this};
    if (ended_) return std::free(block.start);
    for (kept_block& place : blocks_)
      if (!place.start) return void(place = block);
    std::free(std::exchange(blocks_[oldest_++ % most], block).start);
  }

  void release() {
    for (kept_block& block : blocks_) std::free(std::exchange(block.start, nullptr));
  }

 private:
  // Other ends of the thread may still call: the blocks' own record outlives all of them.
  struct last_duty {
    own_blocks* blocks;
    ~last_duty() {
      blocks->ended_ = true;
      blocks->release();
    }
  };

  static constexpr int most = 4;
  kept_block blocks_[most]{};
  unsigned oldest_ = 0;
  bool ended_ = false;
};
thread_local constinit own_blocks own;

// The oldest comes first. Set up by the loader, since other libraries allocate in their initialisers.
constinit std::array<kept_block, most_blocks> blocks{};
constinit int count = 0;
constinit std::size_t total = 0;
constinit std::int32_t lock_word = 0;

void lock() { nuq_serv_lock(&lock_word); }
void unlock() { nuq_serv_unlock(&lock_word); }

void* remove(int index) {
  void* start = blocks[index].start;
  total -= blocks[index].bytes;
  std::copy(blocks.begin() + index + 1, blocks.begin() + count, blocks.begin() + index);
  --count;
  return start;
}

// A child that is forked while another thread holds the lock would wait for ever.
__attribute__((constructor)) void prepare_for_fork_and_end() {
  pthread_atfork(lock, unlock, unlock);
  nuq_serv_core_register_cleanup([](void*) { release_idle_blocks(true); }, nullptr);
}

}  // namespace

void* take_kept_block(std::size_t bytes) {
  if (void* mine = own.take(bytes)) return mine;
  lock();
  int best = -1;
  for (int i = 0; i < count; ++i) {
    // A block of more than twice the size is left for a call that needs it.
    const bool fits = blocks[i].bytes >= bytes && blocks[i].bytes / 2 <= bytes;
    if (fits && (best < 0 || blocks[i].bytes < blocks[best].bytes)) best = i;
  }
  void* start = best < 0 ? nullptr : remove(best);
  unlock();
  return start;
}

void keep_block(void* block) {
  const std::size_t bytes = malloc_usable_size(block);
  if (bytes > most_kept_bytes) return std::free(block);
  if (bytes < smallest_shared_block) return own.keep({block, bytes});
  // Unmapping takes long: those that make room are freed outside the lock.
  std::array<void*, most_blocks> removed;
  int leaving = 0;
  lock();
  while (count == most_blocks || total + bytes > most_kept_bytes) removed[leaving++] = remove(0);
  blocks[count++] = {block, bytes};
  total += bytes;
  unlock();
  std::for_each_n(removed.begin(), leaving, [](void* old) { std::free(old); });
  watch_idle_memory();
}

// The oldest have had the most looks.
bool release_idle_blocks(bool all) {
  if (all) own.release();
  lock();
  std::for_each_n(blocks.begin(), count, [](kept_block& block) { ++block.looks; });
  while (count > 0 && (all || blocks[0].looks > looks_before_release)) {
    void* const oldest = remove(0);
    unlock();
    std::free(oldest);
    lock();
  }
  const bool some_are_left = count > 0;
  unlock();
  return some_are_left;
}

}  // namespace nuq
