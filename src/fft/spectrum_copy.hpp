#pragma once

#include <array>

#include "fft/descriptor.hpp"

// The way from frequencies to reals when the input must stay as it is and the output has no room for them: through a copy
// without gaps. Its nodes say how to get there, from the input's strides to the copy's, and on from there to the output's.
namespace nuq {

class spectrum_copy {
 public:
  explicit spectrum_copy(const dfti_descriptor* descriptor) {
    const dfti_descriptor* node = descriptor;
    for (int i = 0; node; node = node->child, ++i) {
      into_[i] = out_of_[i] = *node;
      into_[i].output_stride = out_of_[i].input_stride = elements_;
      elements_ *= node->complex_length;
      if (i == 0) continue;
      link(into_, i);
      link(out_of_, i);
    }
  }
  spectrum_copy(const spectrum_copy&) = delete;
  spectrum_copy& operator=(const spectrum_copy&) = delete;

  dfti_descriptor* into() { return into_.data(); }
  dfti_descriptor* out_of() { return out_of_.data(); }
  index_t elements() const { return elements_; }  // complex ones

 private:
  using chain = std::array<dfti_descriptor, 8>;
  static void link(chain& nodes, int i) {
    nodes[i - 1].child = &nodes[i];
    nodes[i].parent = &nodes[i - 1];
  }
  chain into_, out_of_;
  index_t elements_ = 1;
};

}  // namespace nuq
