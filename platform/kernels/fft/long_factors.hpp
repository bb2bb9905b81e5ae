#pragma once

#include <algorithm>

#include "platform/kernels/fft/steps.hpp"

// The factors between the steps of a line. Those of long lines are made when they are needed, some at a time.
namespace nuq::fft {

// For `count` vectors, whose first roots stand `distance` apart from `position` on.
template <class R>
void make_factors(const vector_steps<R>& made, index_t first_step, index_t position, index_t distance, index_t count,
                  cvec<R>* factors) {
  root_parts<R> firsts[made_together];
  for (index_t i = 0; i < count; ++i) firsts[i] = made.roots->template parts_at<R>(position + i * distance);
  turn_steps(firsts, made.steps.data() + first_step, count, factors);
}

// Apart from the functions that use them: their buffers would widen the stack of short lines too.
template <class R, class Use>
[[gnu::noinline]] void for_made_factors(const vector_steps<R>& made, index_t column, index_t rows, const Use& use) {
  alignas(vector_bytes) cvec<R> some[made_together];
  for (index_t row = 0; row < rows; row += made_together) {
    const index_t count = std::min(made_together, rows - row);
    make_factors(made, row, column * row, column, count, some);
    use(row, count, some);
  }
}
template <class R, class Use>
[[gnu::noinline]] void for_made_combining_factors(const vector_steps<R>& made, index_t first, index_t end, const Use& use) {
  constexpr index_t w = width<R>;
  alignas(vector_bytes) cvec<R> some[made_together];
  std::complex<R> in_sequence[made_together * w];
  for (index_t k = first; k < end; k += made_together * w) {
    const index_t vectors = std::min(made_together, (end - k + w - 1) / w);
    make_factors(made, 0, k, w, vectors, some);
    store_lines(some, {reinterpret_cast<R*>(in_sequence), 2 * w, 1, 2}, vectors, w, R(1));
    use(k, std::min(vectors * w, end - k), in_sequence);
  }
}

// What a group of neighbouring columns of a line's matrix is multiplied by before it becomes rows: exp(-2 pi i column row /
// length). Calls use(row, count, factors) until all of the first `rows` rows have theirs.
template <class R, class Use>
void for_factors(const line_plan<R>& plan, index_t group, index_t rows, const Use& use) {
  const matrix_factors<R>& factors = plan.between;
  if (factors.all.empty()) return for_made_factors(factors.made, group * width<R>, rows, use);
  use(index_t{0}, rows, factors.all.data() + group * plan.columns->length);
}

// A group of columns becomes a part of groups of rows `distance` apart.
template <class R>
void columns_to_rows(const line_plan<R>& plan, index_t group, const cvec<R>* columns, index_t rows, int lines, cvec<R>* to,
                     index_t distance) {
  for_factors(plan, group, rows, [=](index_t row, index_t count, const cvec<R>* factors) {
    turn_columns(columns + row, factors, count, lines, to + row / width<R> * distance, distance);
  });
}

// Frequency k of pairs of reals and its mirror image, plan.length - k, are converted together: use(k, count, factors) for
// `count` of them. The same frequencies have the same factors where each run begins whole groups of made ones behind the first.
template <class R, class Use>
void for_combining_factors(const line_plan<R>& plan, index_t first, index_t end, const Use& use) {
  if (plan.combining.empty()) return for_made_combining_factors(plan.made_combining, first, end, use);
  use(first, end - first, plan.combining.data() + first);
}
template <class R, class Use>
void for_combining_factors(const line_plan<R>& plan, const Use& use) {
  for_combining_factors(plan, 1, plan.length / 2 + 1, use);
}

}  // namespace nuq::fft
