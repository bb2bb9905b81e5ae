#pragma once

#include "fft/descriptor.hpp"

namespace nuq::fft {

// Short transforms take no longer than it takes to find out how they are made. Puts functions that make all of them into the
// transform's record, if there are any for its length; whoever has the record calls them at once.
template <class R>
void choose_function(dfti_descriptor* descriptor, bool has_reals);

}  // namespace nuq::fft
