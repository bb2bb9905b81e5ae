// The lines of one step of a solve on several threads.

#include "poisson/loop.hpp"

#include "blas/split.hpp"

void nuq_pdepl_pl_get_max_thread(std::int64_t* threads, std::int64_t* status) {
  *threads = nuq_serv_get_max_threads();
  *status = 0;
}

std::int64_t nuq_pdepl_pl_parallel_for(nuq::pdepl_worker_fn* worker, nuq::pdepl_parallel_block block) {
  using namespace nuq;
  if (block.status < 0) return 0;
  if (block.count < 0) return -1;
  constexpr index_t lines_in_part = 6;  // at least, when there are so many
  const index_t parts = std::max<index_t>(block.count / lines_in_part, 1);
  const auto status = poisson::run_parts(block, parts, 1, [&](index_t part, const pdepl_parallel_block& own) {
    const range lines = split::balanced(block.count, parts, part);
    return worker(lines.start, lines.end() - 1, own) == 0;
  });
  return status == poisson::loop_status::done ? 0 : -1;
}
