#pragma once

// A function with this mark is compiled for several kinds of processor, and the loader picks one. It can't be a template, but
// may call inlined ones; it calls no constructors, since clang loses those that only such functions use.
// The loader picks before a thread sanitizer is ready: with that there is one version.
#if defined(__has_feature)
#if __has_feature(thread_sanitizer)
#define NUQ_PROCESSOR_CLONES
#endif
#endif
#ifndef NUQ_PROCESSOR_CLONES
#define NUQ_PROCESSOR_CLONES __attribute__((target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default")))
#endif
#define NUQ_INLINE_IN_CLONES [[gnu::always_inline]] inline
