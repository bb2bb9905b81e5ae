#pragma once

namespace nuq::solver {

// The solver's functions for callers, by the names under which the threading layer exports them; null for those that aren't
// there.
void* find_entry(const char* name);

}  // namespace nuq::solver
