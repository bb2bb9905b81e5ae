#include "threading/service_locks.hpp"

#include <pthread.h>

namespace nuq {

lock_words service_locks;

namespace {

__attribute__((constructor)) void free_locks_in_forked_children() {
  pthread_atfork(nullptr, nullptr, [] { service_locks = {}; });
}

}  // namespace
}  // namespace nuq
