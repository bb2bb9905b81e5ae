#pragma once

#include "fft/descriptor.hpp"
#include "platform/kernels/fft/lines.hpp"

// Lines along one dimension of a transform, found through its nodes.
namespace nuq::fft {

// The arrays' strides stand in every node.
enum class side { input, output };
inline index_t stride(const dfti_descriptor* node, side which) {
  return which == side::input ? node->input_stride : node->output_stride;
}

template <class R>
const line_plan<R>& complex_plan(const dfti_descriptor* node) {
  return *static_cast<const line_plan<R>*>(node->complex_plan);
}
template <class R>
const line_plan<R>& real_plan(const dfti_descriptor* node) {
  return *static_cast<const line_plan<R>*>(node->real_plan);
}

// What kernels are handed as compute functions: one line whose elements follow each other, with the node's scale.
template <class R, bool backward>
int complex_line(void* input, void* output, dfti_descriptor* node, void* work);
// Reals and their frequencies: complex ones, or reals in the node's packed format.
template <class R, bool backward>
int real_line(void* input, void* output, dfti_descriptor* node, void* work);

template <class R>
bool is_backward(dft_compute_fn* compute) {
  return compute == static_cast<dft_compute_fn*>(complex_line<R, true>);
}

// Where the frequencies of real lines stand. Strides count complex elements when the format is complex_storage, else reals.
template <class R>
half_spectrum<R> frequencies(int format, void* data, index_t length, index_t step, index_t line);

// A transform's data, or a share of them: `count` positions in place of the length of dimension `shared`.
struct share {
  index_t dimension = -1;
  index_t count = 0;
};
// Complex transforms along the node's dimension, of all lines in the share.
template <class R>
void transform_dimension(const dfti_descriptor* head, const dfti_descriptor* node, share part, void* from, side from_strides,
                         void* to, side to_strides, bool backward, void* work);
// Real lines along the first dimension and their frequencies, both ways.
template <class R>
void reals_to_frequencies(const dfti_descriptor* head, share part, void* reals, void* frequencies, void* work);
template <class R>
void frequencies_to_reals(const dfti_descriptor* head, share part, void* frequencies, void* reals, void* work);

}  // namespace nuq::fft
