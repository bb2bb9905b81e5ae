// The lines of one step of a solve on several threads, each with buffers of its own.

#include <nuq/service.h>

#include <atomic>

#include "blas/split.hpp"
#include "platform/core/services.h"
#include "poisson/block.hpp"
#include "threading/paying_threads.hpp"
#include "threading/shared_pieces.hpp"
#include "threading/team.hpp"

namespace nuq {
namespace {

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

constexpr index_t lines_in_part = 6;  // at least, when there are so many

}  // namespace
}  // namespace nuq

void nuq_pdepl_pl_get_max_thread(std::int64_t* threads, std::int64_t* status) {
  *threads = nuq_serv_get_max_threads();
  *status = 0;
}

std::int64_t nuq_pdepl_pl_parallel_for(nuq::pdepl_worker_fn* worker, nuq::pdepl_parallel_block block) {
  using namespace nuq;
  if (block.status < 0) return 0;
  if (block.count < 0) return -1;
  const index_t parts = std::max<index_t>(block.count / lines_in_part, 1);
  const double points = static_cast<double>(block.nx + 1) * static_cast<double>(block.ny + 1) *
                        (block.transform_x || block.x_modes || block.x_modes_32 ? static_cast<double>(block.nz + 1) : 1);
  constexpr double bytes_per_point = 200;  // a transform or a sweep takes more than two nanoseconds for each
  const int threads =
      paying_threads(static_cast<int>(std::min<index_t>(nuq_serv_get_max_threads(), parts)), 0, bytes_per_point * points);

  // Whoever has buffers takes the next part.
  shared_pieces pieces;
  pieces.offer(static_cast<int>(parts));
  std::atomic<int> done{0};
  std::atomic<bool> has_failed{false};
  run_team(threads, [&](int, int) {
    const thread_block own(block);
    if (!own.is_complete()) return;
    for (int part; (part = pieces.take()) >= 0;) {
      const range lines = split::balanced(block.count, parts, part);
      if (worker(lines.start, lines.end() - 1, own.get()) != 0) has_failed.store(true, std::memory_order_relaxed);
      done.fetch_add(1, std::memory_order_relaxed);
    }
  });
  return has_failed.load(std::memory_order_relaxed) || done.load(std::memory_order_relaxed) < parts ? -1 : 0;
}
