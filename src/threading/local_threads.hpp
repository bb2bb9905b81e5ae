#pragma once

#include <nuq/service.h>

namespace nuq {

// Sets the calling thread's own thread count, as a rule around an inner call, and restores the earlier one on every way out.
class local_threads {
 public:
  explicit local_threads(int count) : before_(nuq_serv_set_num_threads_local(count)) {}
  ~local_threads() { nuq_serv_set_num_threads_local(before_); }
  local_threads(const local_threads&) = delete;
  local_threads& operator=(const local_threads&) = delete;

 private:
  int before_;
};

}  // namespace nuq
