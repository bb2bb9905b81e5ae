/*
 * Finds the lines along one dimension of a transform and hands them to the line kernels in sets of
 * neighbours. The descriptor's nodes give lengths and strides; a loop over the other dimensions
 * makes an offset for each set, and a callback turns offsets into pointers and calls the kernel.
 * Real transforms run along the head's dimension and see their half spectra through one view,
 * whatever the storage. The sets of one call share a work area, so they run one after another.
 */
#include "platform/kernels/fft/transforms.hpp"

#include <array>

#include "platform/kernels/fft/at_once.hpp"

namespace nuq::fft {
namespace {

// A chain may have at most this many dimensions besides the transformed one: for_line_sets keeps
// them in arrays of this size.
constexpr int most_dimensions = 8;

// The share is looked at before any halving, so a share of a halved first dimension must count
// complex positions already.
index_t positions(const dfti_descriptor* head, const dfti_descriptor* node, share part) {
  if (node->dimension == part.dimension) return part.count;
  const bool is_halved = node == head && head->domain == dft::real_domain && head->storage == dft::complex_storage;
  return is_halved ? node->complex_length : node->length;
}

// The lines along a dimension, in sets of neighbours: run(from, to, lines, from_line, to_line) gets offsets of the first one
// and distances between them.
template <class Run>
void for_line_sets(const dfti_descriptor* head, const dfti_descriptor* along, share part, side from, side to, const Run& run) {
  struct loop {
    index_t count, from, to;
  };
  std::array<loop, most_dimensions> loops;
  int depth = 0;
  // Neighbours differ in the first of the other dimensions: their elements mostly follow each other.
  for (const dfti_descriptor* node = head; node; node = node->child) {
    // The node to leave out is known by its address, so along must belong to this very chain, not
    // to a copied descriptor.
    if (node != along) loops[depth++] = {positions(head, node, part), stride(node, from), stride(node, to)};
  }
  // With one dimension no loops are left: that is a single line at offset 0, which has no
  // neighbour to be distant from.
  if (depth == 0) loops[depth++] = {1, 0, 0};
  // The first loop is given away whole, as one set. Its count is not tested here, so run can be
  // called with 0 lines.
  const loop lines = loops[0];
  std::array<index_t, most_dimensions> at{};
  for (;;) {
    index_t from_offset = 0, to_offset = 0;
    for (int i = 1; i < depth; ++i) {
      // An empty dimension means no lines at all, and this returns before the first run.
      if (loops[i].count <= 0) return;
      from_offset += at[i] * loops[i].from;
      to_offset += at[i] * loops[i].to;
    }
    run(from_offset, to_offset, lines.count, lines.from, lines.to);
    // Counts up like an odometer, the lowest loop fastest. With counts 3 and 2 in loops 1 and 2,
    // at goes through (0,0), (1,0), (2,0), (0,1), (1,1), (2,1); then both wrap to 0 and i reaches
    // depth, after six sets. With one loop only, i starts at depth and a single set is run.
    int i = 1;
    while (i < depth && ++at[i] == loops[i].count) at[i++] = 0;
    if (i >= depth) return;
  }
}

// Offsets count complex elements, each of them two numbers of type R.
template <class R>
R* complex_at(void* data, index_t offset) {
  return static_cast<R*>(data) + 2 * offset;
}

}  // namespace

// The view has the first frequency, the highest one, the distance from their real to their
// imaginary parts, and the place of the pairs between. A distance of 0 stands for ends without
// imaginary parts. In packed formats an odd length has no real highest frequency, and its pointer
// is that of the first.
template <class R>
half_spectrum<R> frequencies(int format, void* data, index_t length, index_t step, index_t line) {
  R* const at = static_cast<R*>(data);
  const bool even = length % 2 == 0;
  const auto packed = [=](index_t highest, index_t first, index_t end_im) {
    return half_spectrum<R>{at, at + (even ? highest * step : 0), end_im, {at + first * step, 2 * step, step, line}};
  };
  // Length 6 is laid out as R0 0 R1 I1 R2 I2 R3 0 with zeros, as R0 R1 I1 R2 I2 R3 when dense, and
  // by default as R0 R3 R1 I1 R2 I2. An odd length has no R3 to put second, so there the default
  // pairs begin at 1 instead of 2.
  switch (format) {
    case dft::complex_storage: return {at, at + length / 2 * 2 * step, 1, complex_place<R>(at + 2 * step, step, line)};
    case dft::packed_with_zeros: return packed(length, 2, step);
    case dft::packed_dense: return packed(length - 1, 1, 0);
    default: return packed(1, even ? 2 : 1, 0);
  }
}

template <class R, bool backward>
int complex_line(void* input, void* output, dfti_descriptor* node, void* work) {
  transform_lines(complex_plan<R>(node), complex_place<R>(input, 1, 0), complex_place<R>(output, 1, 0), 1, backward,
                  node->scale<R>(backward), work);
  return 0;
}

template <class R, bool backward>
int real_line(void* input, void* output, dfti_descriptor* node, void* work) {
  // The packed format counts only where the node does not store complex elements.
  const int format = node->storage == dft::complex_storage ? dft::complex_storage : node->packed_format;
  const R scale = node->scale<R>(backward);
  if constexpr (backward) {
    real_backward(real_plan<R>(node), node->length, frequencies<R>(format, input, node->length, 1, 0),
                  {static_cast<R*>(output), 1, 0}, 1, scale, work);
  } else {
    real_forward(real_plan<R>(node), node->length, {static_cast<R*>(input), 1, 0},
                 frequencies<R>(format, output, node->length, 1, 0), 1, scale, work);
  }
  return 0;
}

// The head comes along beside the node because the other dimensions, and whether the first is
// halved, are found from it.
template <class R>
void transform_dimension(const dfti_descriptor* head, const dfti_descriptor* node, share part, void* from, side from_strides,
                         void* to, side to_strides, bool backward, void* work) {
  const index_t from_step = stride(node, from_strides), to_step = stride(node, to_strides);
  for_line_sets(head, node, part, from_strides, to_strides,
                [&](index_t from_offset, index_t to_offset, index_t lines, index_t from_line, index_t to_line) {
                  transform_lines(complex_plan<R>(node),
                                  complex_place<R>(complex_at<R>(from, from_offset), from_step, from_line),
                                  complex_place<R>(complex_at<R>(to, to_offset), to_step, to_line), lines, backward,
                                  node->scale<R>(backward), work);
                });
}

// Offsets and distances are in each array's own elements: reals on one side, complex ones on the
// other. As the head's dimension is the one left out, a share works here only if it divides
// another dimension.
template <class R>
void reals_to_frequencies(const dfti_descriptor* head, share part, void* reals, void* data, void* work) {
  for_line_sets(head, head, part, side::input, side::output,
                [&](index_t from, index_t to, index_t lines, index_t from_line, index_t to_line) {
                  // Block rows take both distances in reals, so the complex side's is doubled.
                  // They get neither scale nor work area from here.
                  if (has_block_rows<R>(head))
                    return transform_block_rows<R>(head, static_cast<const R*>(reals) + from, from_line,
                                                   complex_at<R>(data, to), 2 * to_line, lines, false);
                  real_forward(
                      real_plan<R>(head), head->length, {static_cast<R*>(reals) + from, head->input_stride, from_line},
                      frequencies<R>(dft::complex_storage, complex_at<R>(data, to), head->length, head->output_stride, to_line),
                      lines, head->scale<R>(false), work);
                });
}

// The mirror image of reals_to_frequencies: here the input strides belong to the complex elements
// and the output strides to the reals.
template <class R>
void frequencies_to_reals(const dfti_descriptor* head, share part, void* data, void* reals, void* work) {
  for_line_sets(head, head, part, side::input, side::output,
                [&](index_t from, index_t to, index_t lines, index_t from_line, index_t to_line) {
                  if (has_block_rows<R>(head))
                    return transform_block_rows<R>(head, complex_at<R>(data, from), 2 * from_line, static_cast<R*>(reals) + to,
                                                   to_line, lines, true);
                  real_backward(real_plan<R>(head), head->length,
                                frequencies<R>(dft::complex_storage, complex_at<R>(data, from), head->length,
                                               head->input_stride, from_line),
                                {static_cast<R*>(reals) + to, head->output_stride, to_line}, lines, head->scale<R>(true), work);
                });
}

// The header only declares these templates, so other sources can link just the types instantiated
// here.
#define NUQ_TRANSFORMS(R)                                                                                                     \
  template int complex_line<R, false>(void*, void*, dfti_descriptor*, void*);                                                 \
  template int complex_line<R, true>(void*, void*, dfti_descriptor*, void*);                                                  \
  template int real_line<R, false>(void*, void*, dfti_descriptor*, void*);                                                    \
  template int real_line<R, true>(void*, void*, dfti_descriptor*, void*);                                                     \
  template half_spectrum<R> frequencies(int, void*, index_t, index_t, index_t);                                               \
  template void transform_dimension<R>(const dfti_descriptor*, const dfti_descriptor*, share, void*, side, void*, side, bool, \
                                       void*);                                                                                \
  template void reals_to_frequencies<R>(const dfti_descriptor*, share, void*, void*, void*);                                  \
  template void frequencies_to_reals<R>(const dfti_descriptor*, share, void*, void*, void*);
NUQ_TRANSFORMS(float)
NUQ_TRANSFORMS(double)

}  // namespace nuq::fft
