#pragma once

#include "fft/descriptor.hpp"

namespace nuq {

// One long complex line on several threads, if its plan has squares.
template <class R>
int transform_in_squares(dfti_descriptor* descriptor, bool backward, R scale, void* input, void* output);

}  // namespace nuq
