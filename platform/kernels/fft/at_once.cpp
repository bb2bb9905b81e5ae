#include "platform/kernels/fft/at_once.hpp"

#include <algorithm>

#include "platform/kernels/fft/short_lines.hpp"
#include "platform/kernels/fft/steps.hpp"
#include "platform/kernels/fft/transforms.hpp"

namespace nuq::fft {
namespace {

// In place the second address may be anything.
void* target(void* input, void* output, const dfti_descriptor* d) { return d->placement == dft::in_place ? input : output; }

template <class R>
place<R> input_place(void* input, const dfti_descriptor* d) {
  return complex_place<R>(input, d->input_stride, d->input_distance);
}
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

template <class R, bool backward>
int short_reals(void* input, void* output, dfti_descriptor* d) {
  transform_short_reals(static_cast<int>(d->length / 2), static_cast<const R*>(input), d->input_distance * (backward ? 2 : 1),
                        static_cast<R*>(target(input, output, d)), d->output_distance * (backward ? 1 : 2), d->transforms,
                        backward, d->scale<R>(backward));
  return 0;
}

// Neighbouring reals are the parts of half as many complex elements. The first one becomes the first and the highest frequency,
// or is made of them.
template <class R, bool backward, bool is_folded>
int one_real_line(void* input, void* output, dfti_descriptor* d) {
  const line_plan<R>& plan = real_plan<R>(d);
  const index_t half = plan.length;
  const std::complex<R>* const factors = plan.combining.data() + 1;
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
  if (backward) {
    const R first = from[0];
    join_frequencies(reinterpret_cast<const std::complex<R>*>(from), elements, half, 1, factors, half / 2);
    elements[0] = {first + highest, first - highest};
    transform(to, d->scale<R>(true));
  } else {
    transform(input, d->scale<R>(false) / 2);
    const R re = 2 * to[0], im = 2 * to[1];
    split_frequencies(elements, half, 1, factors, half / 2);
    elements[0] = re + im;
    elements[half] = re - im;
  }
  return 0;
}

// Rows and columns of a small plane, with its half of the frequencies between them.
constexpr index_t most_frequencies = (longest_side(row_lengths()) / 2 + 1) * longest_side(short_lengths());
template <class R, bool backward>
int real_plane(void* input, void* output, dfti_descriptor* d) {
  const dfti_descriptor* const second = d->child;
  const index_t n = d->length, m = second->length, columns = n / 2 + 1;
  alignas(64) R near[2 * most_frequencies];
  for (index_t i = 0; i < d->transforms; ++i) {
    R* const from = static_cast<R*>(input) + i * d->input_distance * (backward ? 2 : 1);
    R* const to = static_cast<R*>(target(input, output, d)) + i * d->output_distance * (backward ? 1 : 2);
    const auto rows = [&](const R* start, index_t line, R* end, index_t end_line) {
      transform_row_pairs(static_cast<int>(n), start, line, end, end_line, m, backward, d->scale<R>(backward));
    };
    const R scale = second->scale<R>(backward);
    if (backward) {
      transform_short_columns(static_cast<int>(m), from, 2 * second->input_stride, near, 2 * columns, columns,
                              n % 2 == 0 ? n / 2 : 0, scale);
      rows(near, 2 * columns, to, second->output_stride);
    } else {
      rows(from, second->input_stride, near, 2 * columns);
      transform_short_lines(static_cast<int>(m), complex_place<R>(near, columns, 1),
                            complex_place<R>(to, second->output_stride, 1), columns, false, scale);
    }
  }
  return 0;
}

}  // namespace

template <class R>
void choose_function(dfti_descriptor* d, bool has_reals) {
  constexpr index_t most_elements = 8192;  // more of them may be worth threads
  const auto choose = [d](dft_whole_fn* forward, dft_whole_fn* backward) {
    d->compute.of<R>(false) = forward;
    d->compute.of<R>(true) = backward;
  };
  const bool follow_each_other = d->input_stride == 1 && d->output_stride == 1;
  if (d->elements * d->transforms > most_elements) return;
  if (d->rank == 2 && has_reals && d->storage == dft::complex_storage && follow_each_other) {
    if (is_one_of(d->length, row_lengths()) && is_short(d->child->length)) choose(real_plane<R, false>, real_plane<R, true>);
    return;
  }
  if (d->rank != 1) return;
  if (!has_reals) {
    if (is_short(d->length))
      choose(short_lines<R, false>, short_lines<R, true>);
    else if (follow_each_other && is_quartered(d->length))
      choose(quartered_lines<R, false>, quartered_lines<R, true>);
    else if (follow_each_other && go_folded(complex_plan<R>(d).fold, d->transforms))
      choose(folded_lines<R, false>, folded_lines<R, true>);
    return;
  }
  if (d->storage != dft::complex_storage || !follow_each_other || d->length % 2 != 0) return;
  if (are_short_reals(d->length, d->transforms))
    choose(short_reals<R, false>, short_reals<R, true>);
  else if (d->transforms == 1 && is_quartered(d->length / 2))
    choose(one_real_line<R, false, false>, one_real_line<R, true, false>);
  else if (d->transforms == 1 && real_plan<R>(d).fold.rows > 0)
    choose(one_real_line<R, false, true>, one_real_line<R, true, true>);
}
template void choose_function<float>(dfti_descriptor*, bool);
template void choose_function<double>(dfti_descriptor*, bool);

}  // namespace nuq::fft
