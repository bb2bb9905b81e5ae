// The kernels that make whole transforms on the calling thread, any number of them.

#include <algorithm>

#include "fft/kernels/stubs.hpp"
#include "fft/real_edges.hpp"
#include "fft/spectrum_copy.hpp"
#include "platform/core/services.h"
#include "platform/kernels/fft/steps.hpp"
#include "platform/kernels/fft/sums.hpp"
#include "platform/kernels/fft/transforms.hpp"
#include "platform/kernels/registry.hpp"
#include "threading/near_work.hpp"
#include "threading/work_array.hpp"

namespace nuq::fft {
namespace {

// Distances count elements of the array: two numbers each for complex ones, one for reals.
template <class R>
void* moved(void* data, index_t elements, index_t reals_each) {
  return static_cast<R*>(data) + elements * reals_each;
}

// The first dimension carries the data from input to output, and the others then work within the
// output, by its strides. So out of place the input is only read. With the same array and side
// twice, all of it is in place.
template <class R>
void all_dimensions(dfti_descriptor* descriptor, void* input, side in, void* output, side out, bool backward, void* work) {
  transform_dimension<R>(descriptor, descriptor, {}, input, in, output, out, backward, work);
  for (const dfti_descriptor* node = descriptor->child; node; node = node->child) {
    transform_dimension<R>(descriptor, node, {}, output, out, output, out, backward, work);
  }
}

// Small arrays have functions that make all of them.
template <class R, bool backward>
bool transform_if_small(const dfti_descriptor* d, void* input, void* output, index_t transforms) {
  // A copy, because the number of transforms changes for this call and the caller's descriptor
  // must keep its own.
  dfti_descriptor some = *d;
  dft_whole_fn* const compute = some.compute.of<R>(backward);
  if (!compute) return false;
  some.transforms = transforms;
  // A status other than 0 counts as not done, like a missing function: the caller then goes on
  // dimension by dimension with the same arrays.
  return compute(input, output, &some) == 0;
}

// Output strides and distances are not looked at: the input's hold for both sides.
template <class R, bool backward>
int in_place(dfti_descriptor* d, void* data, index_t transforms, void* work) {
  // In one dimension separate transforms are simply neighbouring lines, so one call takes them
  // all, with the distance between transforms as the distance between lines.
  if (d->rank == 1) {
    const place<R> at = complex_place<R>(data, d->input_stride, d->input_distance);
    transform_lines(complex_plan<R>(d), at, at, transforms, backward, d->scale<R>(backward), work);
    return 0;
  }
  if (transform_if_small<R, backward>(d, data, data, transforms)) return 0;
  for (index_t i = 0; i < transforms; ++i) {
    void* const one = moved<R>(data, i * d->input_distance, 2);
    all_dimensions<R>(d, one, side::input, one, side::input, backward, work);
  }
  return 0;
}

// Differs from in_place in that each side has its own strides and distance, and the input is left
// to be read only.
template <class R, bool backward>
int out_of_place(dfti_descriptor* d, void* input, void* output, index_t transforms, void* work) {
  if (d->rank == 1) {
    transform_lines(complex_plan<R>(d), complex_place<R>(input, d->input_stride, d->input_distance),
                    complex_place<R>(output, d->output_stride, d->output_distance), transforms, backward, d->scale<R>(backward),
                    work);
    return 0;
  }
  if (transform_if_small<R, backward>(d, input, output, transforms)) return 0;
  for (index_t i = 0; i < transforms; ++i) {
    all_dimensions<R>(d, moved<R>(input, i * d->input_distance, 2), side::input, moved<R>(output, i * d->output_distance, 2),
                      side::output, backward, work);
  }
  return 0;
}

// Serves in place and out of place alike. The reals go first, since they make the complex elements
// that the other dimensions then transform within the output.
template <class R>
int to_frequencies(dfti_descriptor* d, void* input, void* output, index_t transforms, void* work) {
  if (d->rank == 1) {
    real_forward(real_plan<R>(d), d->length, {static_cast<R*>(input), d->input_stride, d->input_distance},
                 frequencies<R>(dft::complex_storage, output, d->length, d->output_stride, d->output_distance), transforms,
                 d->scale<R>(false), work);
    return 0;
  }
  if (transform_if_small<R, false>(d, input, output, transforms)) return 0;
  for (index_t i = 0; i < transforms; ++i) {
    void* const to = moved<R>(output, i * d->output_distance, 2);
    reals_to_frequencies<R>(d, {}, moved<R>(input, i * d->input_distance, 1), to, work);
    // These work on the halved first dimension: with length 8 and complex storage each has the
    // columns of 5 frequencies to do, not of 8.
    for (const dfti_descriptor* node = d->child; node; node = node->child) {
      transform_dimension<R>(d, node, {}, to, side::output, to, side::output, false, work);
    }
  }
  return 0;
}

// Whether rows of reals begin in the same few sets of the cache, so that their columns push each other out.
template <class R>
bool rows_share_sets(const dfti_descriptor* d) {
  constexpr index_t same_sets = 2048;  // bytes
  // The stride between rows of the output counts reals: 512 floats are 2048 bytes and share sets,
  // 513 do not.
  return d->child->output_stride * static_cast<index_t>(sizeof(R)) % same_sets == 0;
}

// Backward, from columns of complex elements to those of another array: in long runs from rows to rows, through a buffer.
template <class R>
bool transform_panels(const line_plan<R>& plan, place<R> from, place<R> to, index_t columns, R scale, void* work) {
  // A run counts reals, 256 floats or 128 doubles, and two of them make a complex column. The
  // copies below move whole runs, so in both arrays imaginary parts must follow their real parts
  // and columns must follow each other.
  constexpr index_t run = 1024 / sizeof(R);
  const work_array<R> buffer = make_work<R>(plan.length * run);
  const place<R> between{buffer.get(), run, 1, 2};
  // Without a buffer left starts at 0, nothing is done and the result is false. 300 columns of
  // floats are 600 reals and go in runs of 256, 256 and 88, that is 128, 128 and 44 columns.
  for (index_t left = buffer ? 2 * columns : 0; left > 0; left -= run, from.at += run, to.at += run) {
    const index_t count = std::min(run, left);
    for (index_t i = 0; i < plan.length; ++i) std::copy_n(from.at + i * from.step, count, between.at + i * run);
    // Within the buffer rows are one run apart, whatever the distance in the arrays, so the
    // columns no longer meet in the same sets. The scale is applied here, once.
    transform_lines(plan, between, between, count / 2, true, scale, work);
    for (index_t i = 0; i < plan.length; ++i) std::copy_n(between.at + i * run, count, to.at + i * to.step);
  }
  return buffer != nullptr;
}

// Out of place the input stays as it is, and the output has room for reals only. Of two dimensions its columns hold pairs of
// them meanwhile, the parts of one frequency of the first dimension. The first and the highest frequency lead to real columns:
// together they are a pair too, the first plus i times the highest.
template <class R>
int plane_to_new_reals(dfti_descriptor* d, void* input, R* output, void* work) {
  using T = std::complex<R>;
  // The steps depend on their order: the columns of the second dimension go to the output as
  // pairs, some through a small buffer, and only then does the first dimension turn each row into
  // reals in place. A status of 1 means that there was no memory.
  const dfti_descriptor* const second = d->child;
  const index_t n = d->length, m = second->length, in_step = d->input_stride, in_line = second->input_stride;
  // The highest frequency of an even length is not counted, as it travels with the first: both 7
  // and 8 have 4 columns. One vector of them at most goes through the buffer.
  const index_t step = d->output_stride, line = second->output_stride, together = std::min<index_t>(width<R>, (n + 1) / 2);
  const bool even = n % 2 == 0;
  const work_array<T> first_columns = make_work<T>(m * together);
  if (!first_columns) return 1;
  // The joined first column needs a place of its own, because the input must not change.
  dft::take_first_columns(static_cast<const T*>(input), in_step, in_line, n, m, together, first_columns.get(), together);
  const auto transform = [&](const place<R>& from, const place<R>& to, index_t lines) {
    transform_lines(complex_plan<R>(second), from, to, lines, true, second->scale<R>(true), work);
  };
  // Elements of a column are a row apart, their two parts one step apart, and columns two steps.
  // For even lengths column 0 fills reals 0 and 1, and column 1 fills 2 and 3. For odd ones column
  // 1 fills 1 and 2, and column 0 would begin at -1, before the row.
  const auto pairs = [&](index_t column) { return place<R>{output + (2 * column - !even) * step, line, step, 2 * step}; };
  const place<R> own = complex_place<R>(first_columns.get(), together, 1);
  if (even) {
    transform(own, pairs(0), together);
  } else {
    // Since column 0 has no room for two parts in an odd row, these are transformed within the
    // buffer and copied from there.
    transform(own, own, together);
    for (index_t j = 0; j < m; ++j) {  // all parts but the first column's imaginary one
      const R* const from = own.at + j * own.step;
      R* const to = output + j * line;
      to[0] = from[0];
      // Skips from[1], the imaginary part of column 0. For length 7 with 4 columns, to[0] is
      // from[0] and to[1] to to[6] are from[2] to from[7], which fills the 7 reals of the row.
      for (index_t i = 1; i < 2 * together - 1; ++i) to[i * step] = from[i + 1];
    }
  }
  const place<R> others = complex_place<R>(static_cast<T*>(input) + together * in_step, in_line, in_step);
  // This is 0 if the buffer has taken all columns, as in narrow planes.
  const index_t left = (n + 1) / 2 - together;
  // Rows of at least 8192 bytes, against 1024 bytes of buffer for each: it takes an eighth of the
  // plane at most.
  constexpr index_t shortest_for_panels = 8192 / sizeof(R);  // else their buffer would be a large part of the plane
  // Panels pay where rows share sets, and they need steps of 1 on both sides because they copy
  // runs of adjacent numbers.
  if (!rows_share_sets<R>(d) || n < shortest_for_panels || in_step != 1 || step != 1)
    transform(others, pairs(together), left);
  else if (!transform_panels(complex_plan<R>(second), others, pairs(together), left, second->scale<R>(true), work))
    return 1;
  // The columns have left every row as the first frequency, the highest if the length is even,
  // then pairs: just the permuted format, whatever the descriptor's storage. Input and output are
  // the same here.
  real_backward(real_plan<R>(d), n, frequencies<R>(dft::packed_permuted, output, n, step, line), {output, step, line}, m,
                d->scale<R>(true), work);
  return 0;
}

// Some planes take less time through a copy of their frequencies: those whose rows share sets of the cache, those of an odd
// length, whose pairs need an element more than they have, and small ones: with few columns, or with some that fill no group.
template <class R>
bool goes_through_copy(const dfti_descriptor* d) {
  constexpr index_t largest = 1 << 22, small = 1 << 18, few_columns = 8000;  // bytes
  const index_t bytes = d->elements * static_cast<index_t>(sizeof(R));
  const bool fills_groups = d->length % (2 * width<R>) == 0;
  // The size limit comes first and holds for all reasons. Below it, shared sets or an odd length
  // are enough by themselves. Otherwise the limit depends on the length: with vectors of 8
  // numbers, 48 fills groups of 16 and must stay within 8000 bytes, while 40 does not and may take
  // up to 262144.
  return bytes <= largest && (rows_share_sets<R>(d) || d->length % 2 != 0 || bytes <= (fills_groups ? few_columns : small));
}
// Puts all frequencies, transformed along the second dimension, into a copy without gaps, and
// makes the output from there in one pass. So the input is only read, and the output is written
// once, with reals.
template <class R>
int plane_through_copy(dfti_descriptor* d, void* input, R* output, void* work) {
  using T = std::complex<R>;
  const dfti_descriptor* const second = d->child;
  const index_t n = d->length, m = second->length, columns = n / 2 + 1;
  // Complex rows of n / 2 + 1 elements, each right after the one before; without memory the status
  // is 1.
  const near_work<T> spectrum(columns * m);
  T* const copy = spectrum.get();
  if (!copy) return 1;
  const auto transform = [&](const place<R>& from, const place<R>& to, index_t lines) {
    transform_lines(complex_plan<R>(second), from, to, lines, true, second->scale<R>(true), work);
  };
  const index_t in_step = d->input_stride, in_line = second->input_stride;
  const T* const from = static_cast<const T*>(input);
  // The first column and an even length's highest one lead to reals: together they are one line. In its own place the latter
  // goes along, for nothing, where that fills half a group: a part of one takes longer.
  const bool even = n % 2 == 0;
  // The number of columns to transform. With vectors of 8 numbers, length 8 has 5 columns, one
  // more than half a group, so it ends at 4 and the highest is left out. Length 14 has 8 columns
  // and takes them all. An odd length has no highest real column and keeps all of its own.
  const index_t end = even && columns % (width<R> / 2) != 0 ? n / 2 : columns, together = std::min<index_t>(width<R>, end);
  const place<R> first = complex_place<R>(copy, columns, 1);
  if (in_step == 1) {
    copy_columns(static_cast<const R*>(input), 2 * in_line, first.at, first.step, static_cast<int>(together), m);
    // The highest column comes from the input, since the copy may hold fewer columns so far. An
    // odd length has none, hence the null pointer.
    dft::join_edges(copy, columns, even ? from + n / 2 : nullptr, in_line, m, copy, columns);
  } else {
    dft::take_first_columns(from, in_step, in_line, n, m, together, copy, columns);
  }
  transform(first, first, together);
  // The columns after the first set need no joining, so they go straight from the input to the
  // copy while they are transformed. There may be none.
  transform(complex_place<R>(static_cast<T*>(input) + together * in_step, in_line, in_step),
            complex_place<R>(copy + together, columns, 1), end - together);
  half_spectrum<R> rows = frequencies<R>(dft::complex_storage, copy, n, 1, columns);
  if (even && (go_directly(n, m) || go_by_sums(n, m))) {  // these find all frequencies side by side
    // The joined line came out with the reals of the highest column as imaginary parts; they go
    // back to the position where complex storage has that frequency.
    for (index_t j = 0; j < m; ++j) copy[j * columns + n / 2] = copy[j * columns].imag();
  } else if (even) {
    // The others can take the highest frequency from where it is, the number right after the first
    // one. As that is then no imaginary part of the first, the distance to imaginary parts must be
    // 0.
    rows.last = rows.zero + 1;
    rows.end_im = 0;
  }
  real_backward(real_plan<R>(d), n, rows, {output, d->output_stride, second->output_stride}, m, d->scale<R>(true), work);
  return 0;
}

// A single column is a line of reals.
template <class R>
int column_to_new_reals(dfti_descriptor* d, void* input, R* output, void* work) {
  // Used for a first dimension of length 1, where just the second one is left to transform. As
  // this is the only pass, it applies the scales of both dimensions.
  const dfti_descriptor* const second = d->child;
  real_backward(real_plan<R>(second), second->length,
                frequencies<R>(dft::complex_storage, input, second->length, second->input_stride, 0),
                {output, second->output_stride, 0}, 1, d->scale<R>(true) * second->scale<R>(true), work);
  return 0;
}

// Of more dimensions the others are transformed in a copy without gaps.
template <class R>
int frequencies_to_new_reals(dfti_descriptor* d, void* input, void* output, index_t transforms, void* work) {
  // The two descriptors describe the same copy from both sides: into writes it by its output
  // strides, and out_of reads it by its input strides.
  spectrum_copy copy(d);
  // One copy serves all transforms in turn, so each must be finished before the next begins.
  void* const spectrum = nuq_serv_allocate(copy.elements() * 2 * sizeof(R), 64);
  if (!spectrum) return 1;
  dfti_descriptor *const into = copy.into(), *const out_of = copy.out_of();
  for (index_t i = 0; i < transforms; ++i) {
    // The last dimension goes first and brings the data into the copy, so the input is not
    // written.
    transform_dimension<R>(into, last_dimension(into), {}, moved<R>(input, i * d->input_distance, 2), side::input, spectrum,
                           side::output, true, work);
    // Stops before the last node, which is done already. Of four dimensions this takes the second
    // and the third; the first follows below, where complex elements become reals.
    for (const dfti_descriptor* node = out_of->child; node->child; node = node->child) {
      transform_dimension<R>(out_of, node, {}, spectrum, side::input, spectrum, side::input, true, work);
    }
    frequencies_to_reals<R>(out_of, {}, spectrum, moved<R>(output, i * d->output_distance, 1), work);
  }
  nuq_serv_deallocate(spectrum);
  return 0;
}

// Out of place, three dimensions or more and planes go separate ways, and planes have three ways
// of their own; in place, all dimensions are transformed where they are. In each of them the first
// dimension comes last, because after it there are no complex elements left to work on.
template <class R>
int to_reals(dfti_descriptor* d, void* input, void* output, index_t transforms, void* work) {
  if (d->rank == 1) {
    real_backward(real_plan<R>(d), d->length,
                  frequencies<R>(dft::complex_storage, input, d->length, d->input_stride, d->input_distance),
                  {static_cast<R*>(output), d->output_stride, d->output_distance}, transforms, d->scale<R>(true), work);
    return 0;
  }
  if (transform_if_small<R, true>(d, input, output, transforms)) return 0;
  if (input != output && d->rank > 2) return frequencies_to_new_reals<R>(d, input, output, transforms, work);
  // One dimension has returned above, so the child that these tests read is there. The choice is
  // the same for all transforms and matters out of place only, where just planes are left.
  const auto to_new_reals = d->length == 1            ? column_to_new_reals<R>
                            : goes_through_copy<R>(d) ? plane_through_copy<R>
                                                      : plane_to_new_reals<R>;
  for (index_t i = 0; i < transforms; ++i) {
    void *const from = moved<R>(input, i * d->input_distance, 2), *const to = moved<R>(output, i * d->output_distance, 1);
    if (input != output) {
      // A failure ends the loop, and transforms before this one stay finished in the output.
      if (const int status = to_new_reals(d, from, static_cast<R*>(to), work); status != 0) return status;
      continue;
    }
    // This must come before the second dimension, which changes the columns in place.
    if (d->rank == 2) {
      dft::complete_edges(static_cast<std::complex<R>*>(from), d->input_stride, d->child->input_stride, d->length,
                          d->child->length, {0, d->length});
    }
    for (const dfti_descriptor* node = d->child; node; node = node->child) {
      transform_dimension<R>(d, node, {}, from, side::input, from, side::input, true, work);
    }
    // Reads by the input strides, which count complex elements, and writes to the same array by
    // the output strides, which count reals.
    frequencies_to_reals<R>(d, {}, from, to, work);
  }
  return 0;
}

// Frequencies as reals, in one or two dimensions. In the second one only the first and the highest frequency of the first
// dimension are real lines; the others are pairs, hence complex.
template <class R>
struct packed_lines {
  R* at;
  // Both count reals, also where two of them form a complex element.
  index_t step, line;  // along the first and along the second dimension
  int format;

  half_spectrum<R> rows(index_t length) const { return frequencies<R>(format, at, length, step, line); }
  // Only an even length has a highest edge; for an odd one this would give the first edge again,
  // so callers must not ask for it.
  R* edge(index_t length, bool highest) const { return highest ? rows(length).last : at; }
};

// Works in place on what the first dimension has left, so the rows must be done before. Each
// column's own frequencies are written in the same format as the rows'.
template <class R>
void forward_second(dfti_descriptor* d, const packed_lines<R>& out, void* work) {
  const dfti_descriptor* const node = d->child;
  const index_t n = d->length, m = node->length;
  const R scale = node->scale<R>(false);
  // Runs once for odd and twice for even lengths. Of 8 columns two are edges and 6 form 3 pairs;
  // of 7 one is an edge and 6 form 3 pairs.
  for (int highest = 0; highest <= (n % 2 == 0); ++highest) {
    R* const edge = out.edge(n, highest);
    real_forward(real_plan<R>(node), m, {edge, out.line, 0}, frequencies<R>(out.format, edge, m, out.line, 0), 1, scale, work);
  }
  // The parts of a pair lie side by side in a row, one step apart, while the line runs down the
  // column.
  const place<R> pairs{out.rows(n).at.at, out.line, out.step, 2 * out.step};
  transform_lines(complex_plan<R>(node), pairs, pairs, (n - 1) / 2, false, scale, work);
}

// The two sides may differ in format, and edges and pairs are then found in different columns.
// Within one array the formats must agree: otherwise a line would be written over columns that are
// still to be read.
template <class R>
void backward_second(dfti_descriptor* d, const packed_lines<R>& in, const packed_lines<R>& out, void* work) {
  const dfti_descriptor* const node = d->child;
  const index_t n = d->length, m = node->length;
  const R scale = node->scale<R>(true);
  for (int highest = 0; highest <= (n % 2 == 0); ++highest) {
    real_backward(real_plan<R>(node), m, frequencies<R>(in.format, in.edge(n, highest), m, in.line, 0),
                  {out.edge(n, highest), out.line, 0}, 1, scale, work);
  }
  transform_lines(complex_plan<R>(node), place<R>{in.rows(n).at.at, in.line, in.step, 2 * in.step},
                  place<R>{out.rows(n).at.at, out.line, out.step, 2 * out.step}, (n - 1) / 2, true, scale, work);
}

template <class R, bool backward>
int packed_out(dfti_descriptor* d, void* input, void* output, index_t transforms, void* work) {
  // Packed frequencies are handled in one or two dimensions; for more, this returns before any
  // data are touched.
  if (d->rank > 2) return 1;
  const bool same = input == output;
  // In place, the input's strides and distances describe both sides, and the output's are ignored.
  const index_t out_stride = same ? d->input_stride : d->output_stride;
  const index_t out_distance = same ? d->input_distance : d->output_distance;
  const real_place<R> from{static_cast<R*>(input), d->input_stride, d->input_distance};
  const real_place<R> to{static_cast<R*>(output), out_stride, out_distance};
  // This scale belongs to the first dimension; the second takes its own from its node.
  const R scale = d->scale<R>(backward);
  if (d->rank == 1) {
    const auto half = [&](const real_place<R>& p) { return frequencies<R>(d->packed_format, p.at, d->length, p.step, p.line); };
    backward ? real_backward(real_plan<R>(d), d->length, half(from), to, transforms, scale, work)
             : real_forward(real_plan<R>(d), d->length, from, half(to), transforms, scale, work);
    return 0;
  }
  const index_t in_line = d->child->input_stride, out_line = same ? in_line : d->child->output_stride;
  for (index_t i = 0; i < transforms; ++i) {
    const packed_lines<R> in{from.at + i * from.line, from.step, in_line, d->packed_format};
    packed_lines<R> out{to.at + i * to.line, to.step, out_line, d->packed_format};
    if (backward) {
      // Between the dimensions the output has no room for more than the reals.
      if (!same) out.format = dft::packed_permuted;
      // Columns first, then rows within the output, read in the format that out has now. For
      // length 6 the permuted format takes exactly 6 numbers, where the one with zeros takes 8.
      backward_second(d, in, out, work);
      real_backward(real_plan<R>(d), d->length, out.rows(d->length), {out.at, out.step, out.line}, d->child->length, scale,
                    work);
    } else {
      // The other way round: rows go from input to output, and the columns follow within the
      // output, which has the room its own format needs.
      real_forward(real_plan<R>(d), d->length, {in.at, in.step, in.line}, out.rows(d->length), d->child->length, scale, work);
      forward_second(d, out, work);
    }
  }
  return 0;
}
// Passing the same pointer twice is what makes packed_out work in place.
template <class R, bool backward>
int packed(dfti_descriptor* d, void* data, index_t transforms, void* work) {
  return packed_out<R, backward>(d, data, data, transforms, work);
}

// The letters form the kernels' names: with s and c these are nuq_dft_xcforward,
// nuq_dft_xscforward, nuq_dft_xcsbackward, nuq_dft_xsforward and so on. Between reals and complex
// elements one function stands under both the in-place and the out-of-place name, as it gets two
// pointers anyway.
#define NUQ_WHOLE(r, c, R)                                                                                                    \
  NUQ_KERNEL(nuq_dft_x##c##forward, in_place<R, false>), NUQ_KERNEL(nuq_dft_x##c##backward, in_place<R, true>),               \
      NUQ_KERNEL(nuq_dft_x##c##forward_out, out_of_place<R, false>),                                                          \
      NUQ_KERNEL(nuq_dft_x##c##backward_out, out_of_place<R, true>), NUQ_KERNEL(nuq_dft_x##r##c##forward, to_frequencies<R>), \
      NUQ_KERNEL(nuq_dft_x##r##c##forward_out, to_frequencies<R>), NUQ_KERNEL(nuq_dft_x##c##r##backward, to_reals<R>),        \
      NUQ_KERNEL(nuq_dft_x##c##r##backward_out, to_reals<R>), NUQ_KERNEL(nuq_dft_x##r##forward, packed<R, false>),            \
      NUQ_KERNEL(nuq_dft_x##r##backward, packed<R, true>), NUQ_KERNEL(nuq_dft_x##r##forward_out, packed_out<R, false>),       \
      NUQ_KERNEL(nuq_dft_x##r##backward_out, packed_out<R, true>)

// Twelve kernels for each precision; a new one needs its entry in the macro to appear for both.
const kernel_rows rows = {NUQ_WHOLE(s, c, float), NUQ_WHOLE(d, z, double)};

}  // namespace
}  // namespace nuq::fft
