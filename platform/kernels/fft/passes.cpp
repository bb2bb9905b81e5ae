// The kernels by which threads share one transform: lines along one dimension, of which each gets some.

#include "fft/kernels/stubs.hpp"
#include "platform/kernels/fft/transforms.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::fft {
namespace {

using ints = const index_t*;

// Shares of a transform of more than two dimensions hold positions of the last one; where this is transformed itself, of the
// one before.
share last_of(const dfti_descriptor* descriptor, ints count) { return {descriptor->rank - 1, *count}; }
share for_dimension(const dfti_descriptor* descriptor, index_t dimension, ints count) {
  // A line has to be whole to be transformed, so the dimension being transformed can't be the one
  // that is shared out. With rank 3, dimension 2 itself is shared along 3 - 2 = 1, dimensions 0
  // and 1 along 3 - 1 = 2.
  return {descriptor->rank - (dimension == descriptor->rank - 1 ? 2 : 1), *count};
}

// Two dimensions in place, the descriptor's own and then its child's. Both passes use the same
// share of the last dimension, which is neither of the two when there are more than two, so a
// thread finishes its planes without results from others.
template <class R>
int plane(void* data, ints count, dft_compute_fn* first, dft_compute_fn*, dfti_descriptor* descriptor, void* work, int) {
  // The direction isn't passed as such; it follows from which compute function the caller hands
  // over.
  const bool backward = is_backward<R>(first);
  for (const dfti_descriptor* node : {descriptor, descriptor->child}) {
    transform_dimension<R>(descriptor, node, last_of(descriptor, count), data, side::input, data, side::input, backward, work);
  }
  return 0;
}

// As `plane`, from one place to another. Only the first pass reads the input; the second finds its
// elements in the output already and so uses the output's strides on both sides.
template <class R>
int plane_out(void* input, void* output, ints count, dft_compute_fn* first, dft_compute_fn*, dfti_descriptor* descriptor,
              void* work, int) {
  const bool backward = is_backward<R>(first);
  const share part = last_of(descriptor, count);
  transform_dimension<R>(descriptor, descriptor, part, input, side::input, output, side::output, backward, work);
  transform_dimension<R>(descriptor, descriptor->child, part, output, side::output, output, side::output, backward, work);
  return 0;
}

// The reals' own dimension has to come first: only after it are there complex frequencies for the
// child's dimension to work on. The direction is always forward, so the compute functions aren't
// looked at.
template <class R>
int plane_from_reals(void* input, void* output, ints count, dft_compute_fn*, dft_compute_fn*, dfti_descriptor* descriptor,
                     void* work, int) {
  const share part = last_of(descriptor, count);
  reals_to_frequencies<R>(descriptor, part, input, output, work);
  transform_dimension<R>(descriptor, descriptor->child, part, output, side::output, output, side::output, false, work);
  return 0;
}

// The reverse order of `plane_from_reals`: the complex dimension goes first, and the lines that
// end as reals come last.
template <class R>
int plane_to_reals(void* input, void* output, ints count, dfti_descriptor* descriptor, dfti_descriptor*, void* work, int) {
  const share part = last_of(descriptor, count);
  // Source and destination are both `input`, so this pass overwrites the caller's input before the
  // reals are written to `output`.
  transform_dimension<R>(descriptor, descriptor->child, part, input, side::input, input, side::input, true, work);
  frequencies_to_reals<R>(descriptor, part, input, output, work);
  return 0;
}

// One dimension in place, whose lines are shared along another one. `strides` only says by which
// of the descriptor's strides `data` is laid out: the kernels for separate output take
// side::output, as they work on what already stands there.
template <class R, side strides>
int dimension(void* data, ints count, ints number, dfti_descriptor* descriptor, dft_compute_fn* compute, dfti_descriptor* node,
              void* work, int) {
  transform_dimension<R>(descriptor, node, for_dimension(descriptor, *number, count), data, strides, data, strides,
                         is_backward<R>(compute), work);
  return 0;
}

// On the way to reals the frequencies are read with the descriptor's input strides and written with its output strides, or stay
// where they are.
template <class R>
int dimension_to_reals(void* source, void* destination, ints count, ints number, dft_compute_fn*, dfti_descriptor* descriptor,
                       dfti_descriptor* node, void* work, int) {
  // Equal pointers mean that the frequencies stay where they are. They must then be written with
  // the strides they were read with, or they would land on elements of other lines.
  transform_dimension<R>(descriptor, node, for_dimension(descriptor, *number, count), source, side::input, destination,
                         source == destination ? side::input : side::output, true, work);
  return 0;
}

// Two dimensions: lines along the first ("c") and along the second ("r").
template <class R>
void along_first(void* first, ints stride1, ints stride2, ints lines, dft_compute_fn* compute, dfti_descriptor* descriptor,
                 int*, void* work, int) {
  const bool backward = is_backward<R>(compute);
  // The first stride leads from element to element of a line, the second from one line to the
  // next.
  const place<R> at = complex_place<R>(first, *stride1, *stride2);
  transform_lines(complex_plan<R>(descriptor), at, at, *lines, backward, descriptor->scale<R>(backward), work);
}
template <class R>
void along_second(void* first, ints stride1, ints stride2, ints lines, dft_compute_fn* compute, dfti_descriptor* descriptor,
                  int*, void* work, int) {
  const bool backward = is_backward<R>(compute);
  const dfti_descriptor* const node = descriptor->child;
  // The strides change places compared with `along_first`: elements now follow each other by
  // stride2 and lines by stride1. Plan and scale come from the child, which describes the second
  // dimension.
  const place<R> at = complex_place<R>(first, *stride2, *stride1);
  transform_lines(complex_plan<R>(node), at, at, *lines, backward, node->scale<R>(backward), work);
}
template <class R>
void along_first_out(void* input, void* output, ints in_stride1, ints in_stride2, ints out_stride1, ints out_stride2,
                     ints lines, dft_compute_fn* compute, dfti_descriptor* descriptor, int*, void* work, int) {
  const bool backward = is_backward<R>(compute);
  transform_lines(complex_plan<R>(descriptor), complex_place<R>(input, *in_stride1, *in_stride2),
                  complex_place<R>(output, *out_stride1, *out_stride2), *lines, backward, descriptor->scale<R>(backward), work);
}

template <class R>
void reals_along_first(void* input, void* output, ints in_stride1, ints in_stride2, ints out_stride1, ints out_stride2,
                       ints lines, dft_compute_fn*, dfti_descriptor* descriptor, int*, void* work, int) {
  // Real elements go in and complex frequencies come out, so each side has strides of its own. The
  // direction is fixed, and the scale is the forward one.
  real_forward(real_plan<R>(descriptor), descriptor->length, {static_cast<R*>(input), *in_stride1, *in_stride2},
               frequencies<R>(dft::complex_storage, output, descriptor->length, *out_stride1, *out_stride2), *lines,
               descriptor->scale<R>(false), work);
}

// Frequencies as reals: real and imaginary parts are neighbours along the first dimension, whatever its stride.
template <class R>
place<R> pairs(void* first, index_t stride1, index_t stride2) {
  return {static_cast<R*>(first), stride2, stride1, 2 * stride1};
}
// The direction is a template argument here, as the compute function is ignored. `lines` counts
// pairs, each of which takes two neighbouring positions along the first dimension.
template <class R, bool backward>
void pairs_along_second(void* first, ints stride1, ints stride2, ints lines, dft_compute_fn*, dfti_descriptor* descriptor, int*,
                        void* work, int) {
  const dfti_descriptor* const node = descriptor->child;
  const place<R> at = pairs<R>(first, *stride1, *stride2);
  transform_lines(complex_plan<R>(node), at, at, *lines, backward, node->scale<R>(backward), work);
}
// From complex elements, or from such pairs.
template <class R, bool from_pairs>
void columns_to_pairs(void* input, void* output, ints columns, dft_compute_fn*, dfti_descriptor* descriptor, int*, void* work,
                      int) {
  const dfti_descriptor* const node = descriptor->child;
  // For complex elements the child's stride leads along a line and the descriptor's to the next
  // one. The strides are taken from the descriptors, since this kernel gets none as arguments.
  const place<R> from = from_pairs ? pairs<R>(input, descriptor->input_stride, node->input_stride)
                                   : complex_place<R>(input, node->input_stride, descriptor->input_stride);
  // Whatever the input looks like, the output holds pairs of reals. Only the child's scale is
  // applied here; the descriptor's own belongs to the pass along the first dimension, and applying
  // it in both would count it twice.
  transform_lines(complex_plan<R>(node), from, pairs<R>(output, descriptor->output_stride, node->output_stride), *columns, true,
                  node->scale<R>(true), work);
}

// Reals and their frequencies in the same place; `format` says how the latter stand there.
template <class R>
void packed_along_first(void* first, ints stride1, ints stride2, ints lines, dft_compute_fn*, dfti_descriptor* descriptor, int*,
                        void* work, int format) {
  // Both sides begin at `first` with the same strides; only `format` makes the frequencies' places
  // differ from those of the reals.
  real_forward(real_plan<R>(descriptor), descriptor->length, {static_cast<R*>(first), *stride1, *stride2},
               frequencies<R>(format, first, descriptor->length, *stride1, *stride2), *lines, descriptor->scale<R>(false),
               work);
}
// The way back from `packed_along_first`, with the two sides exchanged and the backward scale. The
// same function serves two kernel names, since `format` tells it how the frequencies stand.
template <class R>
void reals_from_packed(void* first, ints stride1, ints stride2, ints lines, dft_compute_fn*, dfti_descriptor* descriptor, int*,
                       void* work, int format) {
  real_backward(real_plan<R>(descriptor), descriptor->length,
                frequencies<R>(format, first, descriptor->length, *stride1, *stride2),
                {static_cast<R*>(first), *stride1, *stride2}, *lines, descriptor->scale<R>(true), work, true);
}

// The first five arguments are pieces of kernel names and the last is the type: with c and float,
// the first entry binds nuq_dft_c2_nd_par to plane<float>. `dimension` with output strides appears
// under two names because, once reals have become frequencies, their other dimensions are
// transformed like those of complex elements.
#define NUQ_PASSES(c, to_c, to_r, from_r, back_r, R)                                                                     \
  NUQ_KERNEL(nuq_dft_##c##2_nd_par, plane<R>), NUQ_KERNEL(nuq_dft_##c##2_nd_out_par, plane_out<R>),                      \
      NUQ_KERNEL(nuq_dft_##to_c##2_nd_out_par, plane_from_reals<R>),                                                     \
      NUQ_KERNEL(nuq_dft_##to_r##2_nd_out_par, plane_to_reals<R>),                                                       \
      NUQ_KERNEL(nuq_dft_##c##1_nd_par, dimension<R, side::input>),                                                      \
      NUQ_KERNEL(nuq_dft_##c##1_nd_out_par, dimension<R, side::output>),                                                 \
      NUQ_KERNEL(nuq_dft_##to_c##1_nd_out_par, dimension<R, side::output>),                                              \
      NUQ_KERNEL(nuq_dft_##to_r##1_nd_out_par, dimension_to_reals<R>), NUQ_KERNEL(nuq_dft_##c##2_c_dft, along_first<R>), \
      NUQ_KERNEL(nuq_dft_##c##2_r_dft, along_second<R>), NUQ_KERNEL(nuq_dft_##c##2_c_out_dft, along_first_out<R>),       \
      NUQ_KERNEL(nuq_dft_##to_c##2_c_out_dft, reals_along_first<R>),                                                     \
      NUQ_KERNEL(nuq_dft_##to_r##2_c_dft, reals_from_packed<R>),                                                         \
      NUQ_KERNEL(nuq_dft_##to_r##2_r_out_dft, columns_to_pairs<R, false>),                                               \
      NUQ_KERNEL(nuq_dft_##from_r##2_c_dft, packed_along_first<R>),                                                      \
      NUQ_KERNEL(nuq_dft_##from_r##2_r_dft, pairs_along_second<R, false>),                                               \
      NUQ_KERNEL(nuq_dft_##back_r##2_c_dft, reals_from_packed<R>),                                                       \
      NUQ_KERNEL(nuq_dft_##back_r##2_r_dft, pairs_along_second<R, true>),                                                \
      NUQ_KERNEL(nuq_dft_##back_r##2_r_out_dft, columns_to_pairs<R, true>)

// One row for each precision. A kernel added to the macro gets both at once, so its name has to
// exist with either set of letters.
const kernel_rows rows = {
    NUQ_PASSES(c, ssc, ccs, sc, cs, float),
    NUQ_PASSES(z, ddz, zzd, dz, zd, double),
};

}  // namespace
}  // namespace nuq::fft
