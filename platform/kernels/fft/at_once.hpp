#pragma once

#include "fft/descriptor.hpp"

namespace nuq::fft {

// Short transforms take no longer than it takes to find out how they are made. Puts functions that make all of them into the
// transform's record, if there are any for its length; whoever has the record calls them at once.
template <class R>
void choose_function(dfti_descriptor* descriptor, bool has_reals);

// In place the second address may be anything.
inline void* target(void* input, void* output, const dfti_descriptor* d) {
  return d->placement == dft::in_place ? input : output;
}

// The shortest ones, called straight from the record: one complex line, and lines of reals.
extern const dft_functions<dft_whole_fn> one_short_line, direct_lines;

}  // namespace nuq::fft
