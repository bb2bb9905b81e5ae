#pragma once

#include "fft/descriptor.hpp"

namespace nuq::fft {

// Short transforms take no longer than it takes to find out how they are made. Puts functions that make all of them into the
// transform's record, if there are any for its length; whoever has the record calls them at once.
template <class R>
void choose_function(dfti_descriptor* descriptor, bool has_reals);

// Rows of reals in a block that has such functions, and their frequencies, which follow each other. Threads that share a block
// call it as well: so they get the same bits. In place each row stands where its frequencies do.
template <class R>
void transform_block_rows(const dfti_descriptor* descriptor, const R* from, index_t from_line, R* to, index_t to_line,
                          index_t rows, bool backward);
template <class R>
bool has_block_rows(const dfti_descriptor* descriptor) {
  return descriptor->rank > 2 && descriptor->compute.of<R>(false);
}

// In place the second address may be anything.
inline void* target(void* input, void* output, const dfti_descriptor* d) {
  return d->placement == dft::in_place ? input : output;
}

// The shortest ones, called straight from the record: one complex line, and lines of reals.
extern const dft_functions<dft_whole_fn> one_short_line, direct_lines;

}  // namespace nuq::fft
