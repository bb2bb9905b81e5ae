/*
 * Provides functions that compute all transforms of a record in one call, and chooses among them.
 * `choose_function` looks at rank, lengths, strides, storage and the number of transforms, and
 * stores a forward and a backward function in the record, or leaves it as it is. The functions
 * rely on what was checked there and don't check it again, so a condition relaxed in the choice
 * needs a function that can cope. They read from the input and write to what `target` gives, which
 * in place is the input itself. They return 0, except that `real_block` returns 1 if it gets no
 * work memory.
 */
#include "platform/kernels/fft/at_once.hpp"

#include <algorithm>

#include "platform/kernels/fft/short_lines.hpp"
#include "platform/kernels/fft/steps.hpp"
#include "platform/kernels/fft/sums.hpp"
#include "platform/kernels/fft/transforms.hpp"
#include "threading/near_work.hpp"

namespace nuq::fft {
namespace {

template <class R>
place<R> input_place(void* input, const dfti_descriptor* d) {
  return complex_place<R>(input, d->input_stride, d->input_distance);
}
// The output's own stride and distance hold in place as well: only the address changes.
template <class R>
place<R> output_place(void* input, void* output, const dfti_descriptor* d) {
  return complex_place<R>(target(input, output, d), d->output_stride, d->output_distance);
}

template <class R, bool backward>
int short_lines(void* input, void* output, dfti_descriptor* d) {
  transform_short_lines(static_cast<int>(d->length), input_place<R>(input, d), output_place<R>(input, output, d), d->transforms,
                        backward, d->scale<R>(backward));
  return 0;
}
// No stride is handed on, so elements must follow each other. Distances count complex elements and
// are doubled to count reals.
template <class R, bool backward>
int summed_lines(void* input, void* output, dfti_descriptor* d) {
  sum_lines(complex_plan<R>(d).sums.data(), d->length, static_cast<const R*>(input), 2 * d->input_distance,
            static_cast<R*>(target(input, output, d)), 2 * d->output_distance, d->transforms, backward, d->scale<R>(backward));
  return 0;
}
template <class R, bool backward>
int quartered_lines(void* input, void* output, dfti_descriptor* d) {
  transform_quartered_lines(static_cast<int>(d->length), input_place<R>(input, d), output_place<R>(input, output, d),
                            d->transforms, backward, d->scale<R>(backward));
  return 0;
}
template <class R, bool backward>
int folded_lines(void* input, void* output, dfti_descriptor* d) {
  transform_folded_lines(complex_plan<R>(d).fold, input_place<R>(input, d), output_place<R>(input, output, d), d->transforms,
                         backward, d->scale<R>(backward));
  return 0;
}

// Neighbouring reals are the parts of half as many complex elements. The first one becomes the first and the highest frequency,
// or is made of them.
template <class R, bool backward, bool is_folded>
int one_real_line(void* input, void* output, dfti_descriptor* d) {
  // The plan is for half the length: 16 reals are transformed as 8 complex elements.
  const line_plan<R>& plan = real_plan<R>(d);
  const index_t half = plan.length;
  const std::complex<R>* const factors = plan.combining.data() + 1;
  // Backward this is the real part of element `half`, the highest frequency. Forward the index is
  // 0 and the value isn't used.
  const R *const from = static_cast<const R*>(input), highest = from[2 * half * backward];
  R* const to = static_cast<R*>(target(input, output, d));
  auto* const elements = reinterpret_cast<std::complex<R>*>(to);
  const auto transform = [&](void* start, R scale) {
    const place<R> begin = complex_place<R>(start, 1, 0), end = complex_place<R>(to, 1, 0);
    if constexpr (is_folded)
      transform_folded_lines(plan.fold, begin, end, 1, backward, scale);
    else
      transform_quartered_lines(static_cast<int>(half), begin, end, 1, backward, scale);
  };
  // The first frequency is kept before anything is written, since in place `elements` is the
  // input. After joining, the transform runs within the output.
  if (backward) {
    const R first = from[0];
    join_frequencies(reinterpret_cast<const std::complex<R>*>(from), elements, half, 1, factors, half / 2);
    // Sum and difference undo what the forward direction does below. From the frequencies 10 and
    // -2 they make 8 and 12, twice the element 4 + 6i of the half transform, so the scale needs no
    // further factor here.
    elements[0] = {first + highest, first - highest};
    transform(to, d->scale<R>(true));
  } else {
    // Splitting a frequency into those of the even and the odd reals takes a factor of one half,
    // which is put into the scale here. The first element needs no halving, so it is doubled again
    // below.
    transform(input, d->scale<R>(false) / 2);
    // Both parts must be read before the first element is overwritten. With scale 1, the reals 1,
    // 2, 3, 4 pair up to 1 + 2i and 3 + 4i, whose sum 4 + 6i arrives halved as 2 + 3i. Doubled, it
    // gives 4 + 6 = 10 for the first and 4 - 6 = -2 for the highest frequency.
    const R re = 2 * to[0], im = 2 * to[1];
    split_frequencies(elements, half, 1, factors, half / 2);
    elements[0] = re + im;
    // This is one element beyond the half transform, so the output needs room for half + 1 complex
    // elements, in place too.
    elements[half] = re - im;
  }
  return 0;
}

// The distance counts reals on the side of the reals and complex elements on the side of the
// frequencies, so the doubling changes sides with the direction.
template <class R, bool backward>
int summed_reals(void* input, void* output, dfti_descriptor* d) {
  sum_reals(real_plan<R>(d).sums.data(), d->length, static_cast<const R*>(input), d->input_distance * (backward ? 2 : 1),
            static_cast<R*>(target(input, output, d)), d->output_distance * (backward ? 1 : 2), d->transforms, backward,
            d->scale<R>(backward));
  return 0;
}

// Of an array without gaps, lines along a dimension in whose way `inner` neighbours stand side by side.
template <class R>
void transform_across(const dfti_descriptor* node, index_t inner, index_t elements, R* from, R* to, bool backward) {
  // A set is `inner` lines whose elements stand `inner` apart. With inner = 6, a length of 4 and
  // 48 elements, sets start at 0 and 24, and each has 6 lines.
  for (index_t set = 0; set < elements; set += inner * node->length) {
    transform_short_lines(static_cast<int>(node->length), complex_place<R>(from + 2 * set, inner, 1),
                          complex_place<R>(to + 2 * set, inner, 1), inner, backward, node->scale<R>(backward));
  }
}

// The first dimension goes from input to output, and the others then work within the output. Each
// dimension applies its own scale.
template <class R, bool backward>
int complex_block(void* input, void* output, dfti_descriptor* d) {
  const index_t n = d->length, elements = d->elements;
  R* from = static_cast<R*>(input);
  R* to = static_cast<R*>(target(input, output, d));
  for (index_t i = 0; i < d->transforms; ++i, from += 2 * d->input_distance, to += 2 * d->output_distance) {
    transform_short_lines(static_cast<int>(n), complex_place<R>(from, 1, n), complex_place<R>(to, 1, n), elements / n, backward,
                          d->scale<R>(backward));
    // `inner` is the product of the lengths already done, which is the stride of the next
    // dimension only because the block has no gaps.
    index_t inner = n;
    for (const dfti_descriptor* node = d->child; node; inner *= node->length, node = node->child)
      transform_across(node, inner, elements, to, to, backward);
  }
  return 0;
}

// Rows of reals and the other dimensions of their half of the frequencies, which stand in a copy between the rows and the last
// dimension.
template <class R, bool backward>
int real_block(void* input, void* output, dfti_descriptor* d) {
  const dfti_descriptor *const second = d->child, *const last = last_dimension(d->child);
  const index_t n = d->length, columns = n / 2 + 1, elements = d->complex_elements, lines = elements / last->length;
  const int height = static_cast<int>(last->length);
  // One copy serves all transforms in turn. It holds complex elements, hence two reals for each.
  const near_work<R> copy(2 * elements);
  R* const near = copy.get();
  if (!near) return 1;
  for (index_t i = 0; i < d->transforms; ++i) {
    R* const from = static_cast<R*>(input) + i * d->input_distance * (backward ? 2 : 1);
    R* const to = static_cast<R*>(target(input, output, d)) + i * d->output_distance * (backward ? 1 : 2);
    // All in one call, unless there are gaps between planes, or threads may share these: other groups have other bits.
    const auto rows = [&](R* reals) {
      // The reals are the output when going backward, so their strides come from that side.
      const index_t row = backward ? second->output_stride : second->input_stride, count = elements / columns;
      const dfti_descriptor* const third = second->child;
      // With two dimensions there is no plane to step to: all rows go in one group and the loop
      // below runs once.
      const index_t plane = !third ? 0 : backward ? third->output_stride : third->input_stride;
      const bool have_gaps = third && plane != row * second->length;
      // The group is one plane or everything. The copy has no gaps in either case, so
      // `frequencies` moves on by whole rows of `columns` elements while `reals` moves on by the
      // stride of the planes.
      const index_t together = have_gaps || d->is_worth_threads ? second->length : count;
      R* frequencies = near;
      for (index_t done = 0; done < count; done += together, reals += plane, frequencies += together * 2 * columns)
        backward ? transform_block_rows<R>(d, frequencies, 2 * columns, reals, row, together, true)
                 : transform_block_rows<R>(d, reals, row, frequencies, 2 * columns, together, false);
    };
    // With two dimensions `second` is `last` and nothing is done here.
    const auto between = [&] {
      index_t inner = columns;
      for (const dfti_descriptor* node = second; node != last; inner *= node->length, node = node->child)
        transform_across(node, inner, elements, near, near, backward);
    };
    const R scale = last->scale<R>(backward);
    const place<R> all = complex_place<R>(near, lines, 1);
    // Forward the last dimension is the one that writes the output, backward the rows are. Either
    // way a transform's input has been read completely into the copy before its output is written,
    // which is what allows them to be the same memory.
    if (!backward) {
      rows(from);
      between();
      transform_short_lines(height, all, complex_place<R>(to, last->output_stride, 1), lines, false, scale);
      continue;
    }
    // Strides are doubled here because they count reals. For n = 8 there are 5 columns and column
    // 4 is named as that of the highest frequency; an odd n has none, and passes 0.
    if (last == second)
      transform_short_columns(height, from, 2 * last->input_stride, near, 2 * columns, columns, n % 2 == 0 ? n / 2 : 0, scale);
    else
      transform_short_lines(height, complex_place<R>(from, last->input_stride, 1), all, lines, true, scale);
    between();
    rows(to);
  }
  return 0;
}

// Whether all dimensions but the first are short, and on either side each begins where the one before has ended. Planes of
// reals may have gaps between them.
bool is_small_block(const dfti_descriptor* d, bool has_reals) {
  // Needs a second dimension, so callers must check the rank first. The length of the first one is
  // left to them.
  if (!is_short(d->child->length)) return false;
  for (const dfti_descriptor* node = d->child; node->child; node = node->child) {
    // A stride of 6 and a length of 4 ask for a next stride of 24. Gaps on the input side are
    // allowed only for reals of rank 3, where `real_block` steps from plane to plane by their
    // stride. It would not see gaps further out.
    const bool have_gaps = node->child->input_stride != node->input_stride * node->length;
    const bool go_on = node->child->output_stride == node->output_stride * node->length;
    if (!go_on || (have_gaps && !(has_reals && d->rank == 3)) || !is_short(node->child->length)) return false;
  }
  return true;
}

}  // namespace

// The method depends on length and direction alone, not on the number of rows: 8 reals go directly
// backward, but in pairs forward.
template <class R>
void transform_block_rows(const dfti_descriptor* d, const R* from, index_t from_line, R* to, index_t to_line, index_t rows,
                          bool backward) {
  const int n = static_cast<int>(d->length);
  const R scale = d->scale<R>(backward);
  n <= (backward ? 10 : 7) ? transform_direct_reals(n, from, from_line, to, to_line, rows, backward, scale)
                           : transform_row_pairs(n, from, from_line, to, to_line, rows, backward, scale);
}
// The header only declares the template, so other sources link to these two instances.
template void transform_block_rows(const dfti_descriptor*, const float*, index_t, float*, index_t, index_t, bool);
template void transform_block_rows(const dfti_descriptor*, const double*, index_t, double*, index_t, index_t, bool);

// The first case that fits wins, so the order of the tests matters. Returning without a choice
// leaves the record's functions as they were, and `has_block_rows` takes a null forward function
// to mean that there are none.
template <class R>
void choose_function(dfti_descriptor* d, bool has_reals) {
  constexpr index_t most_elements = 8192;  // more of them may be worth threads
  const auto choose = [d](dft_whole_fn* forward, dft_whole_fn* backward) {
    d->compute.of<R>(false) = forward;
    d->compute.of<R>(true) = backward;
  };
  const bool follow_each_other = d->input_stride == 1 && d->output_stride == 1;
  if (d->rank > 1) {  // whatever their number
    if (!follow_each_other || !is_small_block(d, has_reals)) return;
    const dfti_descriptor* const second = d->child;
    if (!has_reals && is_short(d->length) && second->input_stride == d->length && second->output_stride == d->length)
      choose(complex_block<R, false>, complex_block<R, true>);
    // With two dimensions the second is also the last, and `real_block` uses its stride as it is.
    // With more, the lines across the last dimension are taken as neighbours, so rows of
    // frequencies must touch.
    const bool are_dense = d->rank == 2 || second->output_stride == d->complex_length;
    if (has_reals && d->storage == dft::complex_storage && is_one_of(d->length, row_lengths()) && are_dense)
      choose(real_block<R, false>, real_block<R, true>);
    return;
  }
  // 8 transforms of 1024 elements are still taken, 9 are not.
  if (d->elements * d->transforms > most_elements) return;
  if (!has_reals) {
    if (follow_each_other && has_sums<R>(d->length) && d->transforms < many_lines)
      choose(summed_lines<R, false>, summed_lines<R, true>);
    else if (follow_each_other && is_one_of(d->length, shortest_lengths()) && d->transforms == 1)
      choose(one_short_line.of<R>(false), one_short_line.of<R>(true));
    else if (is_short(d->length))
      choose(short_lines<R, false>, short_lines<R, true>);
    else if (follow_each_other && is_quartered(d->length))
      choose(quartered_lines<R, false>, quartered_lines<R, true>);
    else if (follow_each_other && go_folded(complex_plan<R>(d).fold, d->transforms))
      choose(folded_lines<R, false>, folded_lines<R, true>);
    return;
  }
  if (d->storage != dft::complex_storage || !follow_each_other) return;
  if (go_directly(d->length, d->transforms)) return choose(direct_lines.of<R>(false), direct_lines.of<R>(true));
  if (go_by_sums(d->length, d->transforms)) return choose(summed_reals<R, false>, summed_reals<R, true>);
  // What is left pairs neighbouring reals of a single line, so an odd length gets no function.
  if (d->transforms != 1 || d->length % 2 != 0) return;
  // The half length decides, as that is what gets transformed. Whether it is folded is fixed at
  // compile time in the function chosen.
  if (is_quartered(d->length / 2))
    choose(one_real_line<R, false, false>, one_real_line<R, true, false>);
  else if (real_plan<R>(d).fold.rows > 0)
    choose(one_real_line<R, false, true>, one_real_line<R, true, true>);
}
template void choose_function<float>(dfti_descriptor*, bool);
template void choose_function<double>(dfti_descriptor*, bool);

}  // namespace nuq::fft
