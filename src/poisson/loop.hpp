#pragma once

#include <nuq/service.h>

#include <atomic>

#include "platform/core/services.h"
#include "poisson/block.hpp"
#include "threading/paying_threads.hpp"
#include "threading/shared_pieces.hpp"
#include "threading/team.hpp"

// Parts of a step on several threads, each with buffers of its own.
namespace nuq::poisson {

// A copy of the block with a thread's buffers.
class thread_block {
 public:
  explicit thread_block(const pdepl_parallel_block& block) : block_(block) {
    for (auto& each : block_.scratch) {
      if (each.bytes == 0) continue;
      each.at = nuq_serv_malloc(each.bytes, 64);
      if (!each.at) is_complete_ = false;
    }
  }
  ~thread_block() {
    for (auto& each : block_.scratch) {
      if (each.bytes != 0) nuq_serv_free(each.at);
    }
  }
  thread_block(const thread_block&) = delete;
  thread_block& operator=(const thread_block&) = delete;
  bool is_complete() const { return is_complete_; }
  const pdepl_parallel_block& get() const { return block_; }

 private:
  pdepl_parallel_block block_;
  bool is_complete_ = true;
};

enum class loop_status { done, failed, no_memory };

// make(part, block) makes a part and returns whether that went well. Whoever has buffers takes the next one. `passes`: how
// often the whole grid is transformed or swept.
template <class Make>
loop_status run_parts(const pdepl_parallel_block& block, index_t parts, int passes, const Make& make) {
  const bool is_box = block.transform_x || block.x_modes || block.x_modes_32;
  const double points =
      static_cast<double>(block.nx + 1) * static_cast<double>(block.ny + 1) * (is_box ? static_cast<double>(block.nz + 1) : 1);
  constexpr double bytes_per_point = 200;  // a transform or a sweep takes more than two nanoseconds for each
  const int threads = paying_threads(static_cast<int>(std::min<index_t>(nuq_serv_get_max_threads(), parts)), 0,
                                     bytes_per_point * points * passes);
  shared_pieces pieces;
  pieces.offer(static_cast<int>(parts));
  std::atomic<int> done{0};
  std::atomic<bool> has_failed{false};
  run_team(threads, [&](int, int) {
    const thread_block own(block);
    if (!own.is_complete()) return;
    for (int part; (part = pieces.take()) >= 0;) {
      if (!make(part, own.get())) has_failed.store(true, std::memory_order_relaxed);
      done.fetch_add(1, std::memory_order_relaxed);
    }
  });
  if (done.load(std::memory_order_relaxed) < parts) return loop_status::no_memory;
  return has_failed.load(std::memory_order_relaxed) ? loop_status::failed : loop_status::done;
}

}  // namespace nuq::poisson
