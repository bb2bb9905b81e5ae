#pragma once

#include <nuq/service.h>

#include <algorithm>
#include <atomic>

#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "fft/descriptor.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

// What all threaded transforms share: a pass gives each thread of a team a run of items, lines or whole transforms, and one
// call of a kernel for them.
namespace nuq {

inline int fft_threads(const dfti_descriptor* descriptor) {
  return std::min(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_FFT), descriptor->thread_limit);
}

// Items next to each other in memory go together in grains of a cache line.
template <class T>
constexpr index_t grain_of(index_t distance) {
  return distance == 1 ? 64 / static_cast<index_t>(sizeof(T)) : 1;
}

// Everybody gets the same number of whole grains, the last ones less.
constexpr range run_of_items(index_t items, index_t grain, int threads, int thread) {
  const index_t each = quotient_up(quotient_up(items, grain), threads) * grain;
  const index_t start = std::min(items, thread * each);
  return {start, std::min(each, items - start)};
}

// A kernel's work area on one thread: the caller's own on the calling thread, on the others a part of the stack if it suffices.
class work_area {
 public:
  work_area(const dfti_descriptor* descriptor, void* callers, int thread) : area_(callers) {
    const index_t size = descriptor->work_size;
    if (thread == 0) return;
    area_ = on_stack_;
    if (size == 0) area_ = nullptr;
    if (size < on_stack) return;
    on_heap_ = make_work<char>(size);
    area_ = on_heap_.get();
    is_missing_ = !area_;
  }
  bool is_missing() const { return is_missing_; }
  void* get() { return area_; }

 private:
  static constexpr index_t on_stack = 16384;
  alignas(64) char on_stack_[on_stack];
  work_array<char> on_heap_;
  void* area_;
  bool is_missing_ = false;
};

inline constexpr int no_memory = 1;

// call(run, work) makes a run and returns a status. A failure leaves that run undone; the answer is 0 or one of the failures.
// Lines that go side by side are rounded otherwise than single ones. So there are as many runs as threads asked for, and the
// load only decides who makes them: the same call gives the same bits.
template <class Call>
int share_pass(const dfti_descriptor* descriptor, index_t items, index_t grain, int threads, void* work, const Call& call) {
  const int runs = static_cast<int>(std::clamp<index_t>(items / grain, 1, threads));
  std::atomic<int> status{0};
  constexpr double competes_from = long_work / 4;  // a transform takes that many times the least that it could
  const double time = time_for(descriptor->operations, descriptor->bytes);
  run_team(threads_that_pay_for(time, runs, competes_from), [&](int thread, int size) {
    work_area area(descriptor, work, thread);
    for (int i = thread; i < runs; i += size) {
      const range run = run_of_items(items, grain, runs, i);
      if (run.length <= 0) return;
      const int own = area.is_missing() ? no_memory : call(run, area.get());
      if (own != 0) status.store(own, std::memory_order_relaxed);
    }
  });
  return status.load(std::memory_order_relaxed);
}

// For kernels that tell their status through an address.
template <class Kernel, class... Arguments>
int status_of(const Kernel& kernel, Arguments... arguments) {
  int status = 0;
  kernel(arguments..., &status);
  return status;
}

template <class T>
T* moved(void* data, index_t elements) {
  return static_cast<T*>(data) + elements;
}

}  // namespace nuq
