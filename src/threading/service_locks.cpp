/*
 * Keeps a fork from leaving the child with env_read or loader held, by taking both locks before it
 * and freeing them on either side afterwards.
 */
#include "threading/service_locks.hpp"

#include <pthread.h>

#include <atomic>

#include "threading/barrier.hpp"

namespace nuq {

lock_words service_locks;

namespace {

constinit std::atomic<int> forks{0};  // that wait or are under way

void before_fork() {
  // Counted before the locks are taken, so let_waiting_forks_pass also waits for forks still
  // blocked on them.
  ++forks;
  nuq_serv_lock(&service_locks.env_read);
  nuq_serv_lock(&service_locks.loader);
}

void after_fork_in_parent() {
  nuq_serv_unlock(&service_locks.loader);
  nuq_serv_unlock(&service_locks.env_read);
  --forks;
}

void after_fork_in_child() {
  service_locks = {};
  forks = 0;
}

__attribute__((constructor)) void prepare_for_forks() {
  pthread_atfork(before_fork, after_fork_in_parent, after_fork_in_child);
}

}  // namespace

void let_waiting_forks_pass() {
  spin_until([] { return forks == 0; });
}

}  // namespace nuq
