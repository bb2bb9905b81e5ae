#pragma once

namespace nuq {

// Fills every setting that is still not set from the environment. The first query calls it, under the lock env_read.
void nuq_read_threads_env();

}  // namespace nuq
