#include "platform/core/services/kept_blocks.hpp"

#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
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

// std::free alone may keep the pages for the next block that somebody asks for.
void give_back(void* block) {
  if (block) advise_pages(block, malloc_usable_size(block), MADV_DONTNEED);
  std::free(block);
}

// Blocks that a thread takes and releases several times in a short call: there is no time to wait for a lock, and they lie in
// its core's caches. std::free would often give their pages back to the system each time. Only the thread itself puts blocks
// here, but others may take out what it doesn't use.
class own_blocks {
 public:
  // The smallest that is large enough: others are for whoever asks next, as in the call before.
  void* take(std::size_t bytes) {
    place* best = nullptr;
    for (place& one : places_) {
      if (!one.start.load(std::memory_order_relaxed) || one.bytes < bytes || one.bytes / 2 > bytes) continue;
      if (!best || one.bytes < best->bytes) best = &one;
    }
    return best ? best->start.exchange(nullptr) : nullptr;
  }
  void keep(void* start, std::size_t bytes);

  // Each call is a look. True when some blocks are left.
  bool release(bool all) {
    bool some_are_left = false;
    for (place& one : places_) {
      if (!one.start.load(std::memory_order_relaxed)) continue;
      const bool is_idle = one.looks.fetch_add(1, std::memory_order_relaxed) >= looks_before_release;
      if (all || is_idle)
        give_back(one.start.exchange(nullptr));
      else
        some_are_left = true;
    }
    return some_are_left;
  }

 private:
  friend class keeping_threads;
  struct place {
    std::atomic<void*> start = nullptr;
    std::size_t bytes = 0;  // the thread's own knowledge
    std::atomic<int> looks = 0;
  };

  static constexpr int most = 16;
  place places_[most];
  unsigned oldest_ = 0;
  bool is_listed_ = false, has_ended_ = false;
  own_blocks* next_ = nullptr;
};
thread_local constinit own_blocks own;

// The threads that keep blocks, for those who look after idle ones. It has a lock of its own: freeing many blocks takes long.
class keeping_threads {
 public:
  void add(own_blocks& thread) {
    lock();
    thread.next_ = std::exchange(first_, &thread);
    thread.is_listed_ = true;
    unlock();
  }
  void remove(own_blocks& thread) {
    lock();
    own_blocks** link = &first_;
    while (*link != &thread) link = &(*link)->next_;
    *link = thread.next_;
    thread.is_listed_ = false;
    unlock();
  }
  bool release(bool all) {
    bool some_are_left = false;
    lock();
    for (own_blocks* thread = first_; thread; thread = thread->next_) some_are_left |= thread->release(all);
    unlock();
    return some_are_left;
  }

  void lock() { nuq_serv_lock(&lock_word_); }
  void unlock() { nuq_serv_unlock(&lock_word_); }
  // In a forked child, which has one thread: new ones get the memory in which the others had their blocks' record.
  void forget_others() {
    first_ = own.is_listed_ ? &own : nullptr;
    own.next_ = nullptr;
  }

 private:
  own_blocks* first_ = nullptr;
  std::int32_t lock_word_ = 0;
};
constinit keeping_threads threads;

// Other ends of the thread may still call when its last duty is done: the blocks' own record outlives all of them.
void own_blocks::keep(void* start, std::size_t bytes) {
  struct last_duty {
    own_blocks& blocks;
    explicit last_duty(own_blocks& blocks) : blocks(blocks) { threads.add(blocks); }
    ~last_duty() {
      threads.remove(blocks);
      blocks.has_ended_ = true;
      blocks.release(true);
    }
  };
  thread_local const last_duty free_them_when_the_thread_ends(*this);
  if (has_ended_) return std::free(start);
  place* to =
      std::find_if(places_, places_ + most, [](const place& one) { return !one.start.load(std::memory_order_relaxed); });
  if (to == places_ + most) to = &places_[oldest_++ % most];
  to->bytes = bytes;
  to->looks.store(0, std::memory_order_relaxed);
  std::free(to->start.exchange(start));
}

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
  pthread_atfork([] { threads.lock(); }, [] { threads.unlock(); },
                 [] {
                   threads.forget_others();
                   threads.unlock();
                 });
  nuq_serv_core_register_cleanup([](void*) { release_idle_blocks(true); }, nullptr);
}

}  // namespace

void advise_pages(void* block, std::size_t bytes, int advice) {
  const std::uintptr_t page = getpagesize(), first = reinterpret_cast<std::uintptr_t>(block);
  const std::uintptr_t begin = (first + page - 1) / page * page, end = (first + bytes) / page * page;
  madvise(reinterpret_cast<void*>(begin), end - begin, advice);
}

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
  if (bytes < smallest_shared_block) {
    own.keep(block, bytes);
    return watch_idle_memory();
  }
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
  const bool threads_keep_some = threads.release(all);
  lock();
  std::for_each_n(blocks.begin(), count, [](kept_block& block) { ++block.looks; });
  while (count > 0 && (all || blocks[0].looks > looks_before_release)) {
    void* const oldest = remove(0);
    unlock();
    give_back(oldest);
    lock();
  }
  const bool some_are_left = threads_keep_some || count > 0;
  unlock();
  return some_are_left;
}

}  // namespace nuq
