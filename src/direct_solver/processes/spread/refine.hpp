#pragma once

#include "direct_solver/processes/record.hpp"
#include "direct_solver/refinement/refine.hpp"

namespace nuq::solver {

// Corrects the solutions that the record's vectors lead to, with the record's factor and its own rows. `wanted` says how far;
// it gets its vectors here. All processes get the same status and the same end.
template <class T, class I>
int refine_spread(distributed_record<I>& record, refinement<T> wanted, typename refinement<T>::outcome& end);

}  // namespace nuq::solver
