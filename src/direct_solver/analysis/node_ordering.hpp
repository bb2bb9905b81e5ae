#pragma once

#include "platform/core/processes/group.hpp"
#include "platform/core/solver/analysis/pattern_rows.hpp"

namespace nuq::solver::ordering {

// Nested dissection of a graph that all processes have, by all of them together: everyone gets the order that each would find
// alone. False: one had no memory. The tree is that of nuq_pds_metis_nodend_zarelo_hcx.
template <class I>
bool order_together(const distributed::group& processes, const pattern_rows<I>& graph, I threads, I* node_at, I* place_of,
                    I* tree, I& leaves);

}  // namespace nuq::solver::ordering
