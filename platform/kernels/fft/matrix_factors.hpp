#pragma once

#include <algorithm>
#include <memory>

#include "platform/kernels/fft/root_table.hpp"
#include "platform/kernels/fft/steps.hpp"

// What the columns of a line's matrix are multiplied by before they become rows: exp(-2 pi i column row / length).
namespace nuq::fft {

// Calls use(row, count, factors) for the first `rows` rows of a group of neighbouring columns, some of them at a time.
template <class R, class Use>
void for_factors(const line_plan<R>& plan, index_t group, index_t rows, const Use& use) {
  const matrix_factors<R>& factors = plan.between;
  if (!factors.all.empty()) return use(index_t{0}, rows, factors.all.data() + group * plan.columns->length);
  constexpr index_t together = 64;
  alignas(vector_bytes) cvec<R> some[together];
  root_parts<R> firsts[together];
  for (index_t row = 0; row < rows; row += together) {
    const index_t count = std::min(together, rows - row);
    for (index_t i = 0; i < count; ++i) firsts[i] = factors.roots->template parts_at<R>(group * width<R> * (row + i));
    turn_steps(firsts, factors.steps.data() + row, count, some);
    use(row, count, some);
  }
}

// A group of columns becomes a part of groups of rows `distance` apart.
template <class R>
void columns_to_rows(const line_plan<R>& plan, index_t group, const cvec<R>* columns, index_t rows, int lines, cvec<R>* to,
                     index_t distance) {
  for_factors(plan, group, rows, [=](index_t row, index_t count, const cvec<R>* factors) {
    turn_columns(columns + row, factors, count, lines, to + row / width<R> * distance, distance);
  });
}

}  // namespace nuq::fft
