#pragma once

#include <nuq/service.h>

#include "blas/split.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq::graph {

// body(share) for equal shares of a simple loop over `count` elements, on as many threads as pay for it.
template <class Body>
void for_shares(std::int64_t count, double bytes_per_element, const Body& body) {
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes_per_element * static_cast<double>(count));
  run_parts(threads, threads, [&](long part) { body(split::balanced(count, threads, part)); });
}

}  // namespace nuq::graph
