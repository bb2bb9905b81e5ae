// What the threading layer must release when it is unloaded: registered where it is made, run last first.

#include <nuq/service.h>

#include "platform/core/services.h"
#include "threading/service_locks.hpp"

namespace nuq {
namespace {

struct cleanup {
  void (*function)(void*);
  void* argument;
};

constexpr int cleanup_capacity = 8;
cleanup cleanup_list[cleanup_capacity];
int cleanup_list_items = 0;

bool add(cleanup entry) {
  const lock_scope lock(service_locks.cleanup_registration);
  if (cleanup_list_items == cleanup_capacity) return false;
  cleanup_list[cleanup_list_items++] = entry;
  return true;
}

// An entry leaves the list before its function is called, so that none runs twice; one that a clean-up registers runs next.
bool take_last(cleanup& entry) {
  const lock_scope lock(service_locks.cleanup_registration);
  if (cleanup_list_items == 0) return false;
  entry = cleanup_list[--cleanup_list_items];
  return true;
}

// The loader calls it when the library is unloaded, at the latest at the end of the process.
__attribute__((destructor)) void nuq_thr_fini() { nuq_serv_thr_cleanup(); }

}  // namespace
}  // namespace nuq

extern "C" {

int nuq_serv_thr_register_cleanup(void (*function)(void*), void* argument) {
  if (!nuq::add({function, argument})) nuq_serv_exit(3);
  return 0;
}

void nuq_serv_thr_cleanup() {
  const nuq::lock_scope lock(nuq::service_locks.cleanup_run);
  for (nuq::cleanup entry; nuq::take_last(entry);) entry.function(entry.argument);
  nuq_core_release_memory();
}

}  // extern "C"
