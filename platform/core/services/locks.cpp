// Spin locks on words of the caller, and giving up the processor.

#include <immintrin.h>
#include <sched.h>

#include "platform/core/services.h"

extern "C" {

void nuq_serv_thread_yield() { sched_yield(); }

void nuq_serv_lock(int32_t* word) {
  constexpr int spins_before_yield = 5000;
  for (int spins = 0; __atomic_exchange_n(word, 1, __ATOMIC_ACQUIRE); ++spins) {
    while (__atomic_load_n(word, __ATOMIC_RELAXED)) {
      if (++spins < spins_before_yield) {
        _mm_pause();
      } else {
        nuq_serv_thread_yield();
      }
    }
  }
}

void nuq_serv_unlock(int32_t* word) { __atomic_store_n(word, 0, __ATOMIC_RELEASE); }

}  // extern "C"
