// The callbacks that a caller can replace: argument errors, progress of a factorization, small pivots. And the tests of
// freshly allocated buffers, one of which reports like an argument error.

#include <nuq/service.h>

#include <algorithm>
#include <atomic>

#include "platform/core/services.h"

namespace nuq {
namespace {

// Holds a caller's handler, null for the built-in behaviour.
template <class Handler>
class handler_slot {
 public:
  constexpr explicit handler_slot(Handler built_in) : built_in_(built_in) {}
  Handler current() const {
    const Handler installed = installed_.load(std::memory_order_acquire);
    return installed ? installed : built_in_;
  }
  Handler replace(Handler handler) {
    const Handler before = installed_.exchange(handler, std::memory_order_acq_rel);
    return before ? before : built_in_;
  }
  // For layers that bring a handler of their own but never override the user's.
  void fill(Handler handler) {
    Handler empty = nullptr;
    installed_.compare_exchange_strong(empty, handler, std::memory_order_acq_rel);
  }

 private:
  std::atomic<Handler> installed_{nullptr};
  const Handler built_in_;
};

constinit handler_slot<nuq_xerbla_handler> nuq_xerbla_address(nuq_serv_default_xerbla);
constinit handler_slot<nuq_progress_handler> nuq_progress_address(nuq_serv_default_progress);
constinit handler_slot<nuq_zarelo_pivot_handler> nuq_zarelo_pivot_address(nuq_serv_default_zarelo_pivot);

constexpr std::int64_t out_of_memory = 1089;

// Codes that have a message of their own; all others are the number of an argument.
int message_of(std::int64_t code) {
  switch (code) {
    case 1000: return 8;
    case 1001: return 9;
    case 1212: return 1212;
    case out_of_memory: return 1089;
    default: return 0;
  }
}

}  // namespace
}  // namespace nuq

extern "C" {

void nuq_serv_default_xerbla(const char* name, const int64_t* code, int name_length) {
  if (!name || !code || name_length < 0) return;
  constexpr int longest_name = 20;
  char shown[longest_name + 1];

  nuq_serv_strncpy_s(shown, sizeof shown, name, std::min(name_length, longest_name));

  nuq_serv_print(0, 0, 0);
  if (const int message = nuq::message_of(*code)) {
    nuq_serv_print(0, message, 1, shown);
  } else if (*code > 0) {
    nuq_serv_print(0, 6, 2, *code, shown);
  } else {
    nuq_serv_print(0, 7, 2, -*code, shown);
  }
}

void nuq_serv_xerbla(const char* name, const int64_t* code, int name_length) {
  if (name && code) nuq::nuq_xerbla_address.current()(name, code, name_length);
}

nuq_xerbla_handler nuq_serv_set_xerbla(nuq_xerbla_handler handler) { return nuq::nuq_xerbla_address.replace(handler); }
void nuq_serv_set_xerbla_interface(nuq_xerbla_handler handler) { nuq::nuq_xerbla_address.fill(handler); }

int nuq_serv_check_ptr(const void* pointer, const char* name) {
  if (pointer) return 0;
  if (name) nuq_serv_xerbla(name, &nuq::out_of_memory, static_cast<int>(nuq_serv_strnlen_s(name, 4096)));
  return 1;
}

// Silent: the driver goes on without the buffer.
int nuq_serv_check_ptr_and_warn(const void* pointer, const char*) { return !pointer; }

int nuq_serv_default_progress(const void*, const void*, const char*, int) { return 0; }

int nuq_serv_progress(const void* first, const void* second, const char* stage, int stage_length) {
  return nuq::nuq_progress_address.current()(first, second, stage, stage_length);
}

nuq_progress_handler nuq_serv_set_progress(nuq_progress_handler handler) { return nuq::nuq_progress_address.replace(handler); }
void nuq_serv_set_progress_interface(nuq_progress_handler handler) { nuq::nuq_progress_address.fill(handler); }

// Pushes a pivot of small magnitude out to the threshold, with its sign; zero and what isn't a number go to -eps.
int nuq_serv_default_zarelo_pivot(const void*, double* pivot, const double* eps) {
  if (*pivot > *eps || -*eps > *pivot) return 0;
  *pivot = *pivot > 0 ? *eps : -*eps;
  return 1;
}

int nuq_serv_zarelo_pivot(const void* first, double* pivot, const double* eps) {
  return nuq::nuq_zarelo_pivot_address.current()(first, pivot, eps);
}

nuq_zarelo_pivot_handler nuq_serv_set_zarelo_pivot(nuq_zarelo_pivot_handler handler) {
  return nuq::nuq_zarelo_pivot_address.replace(handler);
}
void nuq_serv_set_zarelo_pivot_interface(nuq_zarelo_pivot_handler handler) { nuq::nuq_zarelo_pivot_address.fill(handler); }

}  // extern "C"
