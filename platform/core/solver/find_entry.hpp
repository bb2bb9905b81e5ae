#pragma once

#include <nuq/export.h>

namespace nuq::solver {

// The solver's functions for callers, by the names under which they are exported; null for those that aren't there. The
// threading layer has them.
NUQ_VISIBLE void* find_entry(const char* name);

}  // namespace nuq::solver
