#pragma once

#include <nuq/export.h>

#include <cstdint>

// An order of a graph's nodes by approximate minimum degree: quickly found, and with as little fill as a dissection's where the
// factor is light. `start` and `neighbours` count from 1, each node has all its neighbours and not itself. node_at gets the
// node at each place, place_of the place of each node. False: a dissection would be worth its time, or there is no memory.
extern "C" {
NUQ_VISIBLE bool nuq_core_order_by_degree(std::int64_t count, const std::int64_t* start, const std::int64_t* neighbours,
                                          std::int64_t* node_at, std::int64_t* place_of, bool is_factored_once);
NUQ_VISIBLE bool nuq_core_order_by_degree_lp64(std::int32_t count, const std::int32_t* start, const std::int32_t* neighbours,
                                               std::int32_t* node_at, std::int32_t* place_of, bool is_factored_once);
}

namespace nuq::solver::ordering {

inline bool order_by_degree(std::int64_t count, const std::int64_t* start, const std::int64_t* neighbours,
                            std::int64_t* node_at, std::int64_t* place_of, bool is_factored_once = false) {
  return nuq_core_order_by_degree(count, start, neighbours, node_at, place_of, is_factored_once);
}
inline bool order_by_degree(std::int32_t count, const std::int32_t* start, const std::int32_t* neighbours,
                            std::int32_t* node_at, std::int32_t* place_of, bool is_factored_once = false) {
  return nuq_core_order_by_degree_lp64(count, start, neighbours, node_at, place_of, is_factored_once);
}

}  // namespace nuq::solver::ordering
