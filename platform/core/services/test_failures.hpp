#pragma once

#include <cstddef>

namespace nuq {

// Whether a test wants this allocation to fail. Counts it.
bool test_wants_failure(std::size_t bytes);

}  // namespace nuq
