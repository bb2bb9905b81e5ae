#pragma once

// The OpenMP runtimes of the process. A caller built with another compiler may bring a runtime of its own, whose regions
// and settings ours doesn't see: both are asked, or each thread of the caller would start a whole team of ours.
namespace nuq {

bool in_parallel_region();
int runtime_max_threads();    // the smaller of the runtimes' answers
int runtime_thread_number();  // in the innermost region of either runtime

}  // namespace nuq
