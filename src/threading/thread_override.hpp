#pragma once

namespace nuq {

// The calling thread's own thread count; 0 or less when it has none.
int thread_override();

}  // namespace nuq
