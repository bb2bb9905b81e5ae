#pragma once

#include <nuq/export.h>

#include "direct_solver/analysis/dissection.hpp"
#include "threading/barrier.hpp"

// Nested dissection of one graph for callers that keep the whole order and its tree themselves.
namespace nuq::solver::ordering {

struct pds_metis_control {
  int cuts = 1;  // tried for each separator, in units of the usual number
};

// What the threads of a group order together. The caller fills it, and every thread of the group passes it on.
template <class I>
struct pds_nd_team_task {
  const pds_metis_control* control;
  graph<I>* vertices;                       // used up
  float imbalance;                          // the heavier side of a cut has up to half of this share of the weight
  I end;                                    // one past the last place of the graph's range
  I leaf_base, leaf_count, separator_base;  // see tree_place
  I group_size;

  void* shared = nullptr;  // belongs to the group while it works
};

}  // namespace nuq::solver::ordering

// order[label] gets each vertex's place, `tree` the ranges. error: 0, or what went wrong first.
extern "C" {
#define NUQ_DISSECTIONS(prefix, I)                                                                                     \
  /* With up to thread_budget / branch_count threads of its own. */                                                    \
  NUQ_VISIBLE void prefix##metis_mlevelnesteddissection_zarelo(                                                        \
      nuq::solver::ordering::pds_metis_control* control, nuq::solver::ordering::graph<I>* vertices, I* order, I end,   \
      nuq::solver::ordering::pds_separator_tree<I>* tree, I leaf_base, float imbalance, I leaf_count, I branch_count,  \
      I thread_budget, I separator_base, I* error);                                                                    \
  /* By the group_size threads that call it, numbered from 0, with a barrier of their own. Each has an error word. */  \
  NUQ_VISIBLE void prefix##metis_mlevelnesteddissection_zarelo_hcx(                                                    \
      const char* tag, nuq_barrier* slot, I side, I index, nuq::solver::ordering::pds_nd_team_task<I>* task, I* order, \
      nuq::solver::ordering::pds_separator_tree<I>* tree, I* error);
NUQ_DISSECTIONS(nuq_pds_, std::int64_t)
NUQ_DISSECTIONS(nuq_pds_lp64_, std::int32_t)
#undef NUQ_DISSECTIONS
}
