#pragma once

#include <cstdint>

#include "platform/core/services.h"

// The lock words of the threading services, and of others whose work is as short. They stand together because a forked child
// has to free them all: the threads that held them in the parent don't exist there. So whatever one of them guards must bear to
// be done again from the start. A fork waits for the first two, under which threads are in the system's loader or start the
// OpenMP runtime: both have locks of their own that nobody would free in the child.
namespace nuq {

struct lock_words {
  std::int32_t env_read, loader, override_key, verbose_banner, verbose_line, cleanup_registration, cleanup_run, fft_memory;
};

extern lock_words service_locks;

void let_waiting_forks_pass();

class lock_scope {
 public:
  explicit lock_scope(std::int32_t& word) : word_(word) { nuq_serv_lock(&word_); }
  ~lock_scope() { nuq_serv_unlock(&word_); }
  lock_scope(const lock_scope&) = delete;
  lock_scope& operator=(const lock_scope&) = delete;

 private:
  std::int32_t& word_;
};

}  // namespace nuq
