#pragma once

// Memory that a call has released stays for the next one. What nobody used for some seconds goes back to the system: a thread
// of our own looks once a second, and sleeps while there is nothing to look after.
namespace nuq {

inline constexpr int looks_before_release = 3;  // more of them release it

void watch_idle_memory();  // called by whoever keeps memory

// Each call is a look. True when some memory is still kept.
bool release_idle_blocks(bool all);
bool release_idle_buffers(bool all);

}  // namespace nuq
