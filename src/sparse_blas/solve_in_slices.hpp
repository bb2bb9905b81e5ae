#pragma once

#include "sparse_blas/frequent_places.hpp"

namespace nuq {

// A solve that takes each unknown out of the other equations as soon as it is known. Where many of them meet one equation, what
// they have made is set aside after each slice of the steps, as in add_in_slices, and comes back when its own turn has come.
// solve(steps) does some of the `order` steps: step 0 is the first row, or the last one if they don't rise. sum_at(row, j) has
// the rest of a row for each of `width` vectors.
template <class T, class Solve, class SumAt>
void solve_in_slices(index_t order, bool rising, const frequent_places& rows, index_t width, const Solve& solve,
                     const SumAt& sum_at) {
  const index_t count = rows.count();
  const work_array<T> earlier = count > 0 ? make_work<T>(count * width) : nullptr;
  if (!earlier) return solve(range{0, order});
  std::fill_n(earlier.get(), count * width, T{});
  const auto row_of = [&](index_t i) { return rising ? rows[i] : rows[count - 1 - i]; };
  const auto for_each_sum = [&](range some, const auto& use) {
    for (index_t i = some.start; i < some.end(); ++i)
      for (index_t j = 0; j < width; ++j) use(sum_at(row_of(i), j), earlier[i * width + j]);
  };
  constexpr index_t steps_a_row = 64;  // so that it costs nothing
  const index_t slice = std::max(slice_length, steps_a_row * count);
  for (index_t step = 0, next = 0, cut = slice; step < order;) {
    const auto turn = [&] { return next == count ? order : rising ? row_of(next) : order - 1 - row_of(next); };
    if (turn() == step) for_each_sum({next++, 1}, [](T& sum, const T& before) { sum += before; });
    const index_t stop = std::min({order, cut, turn()});
    solve(range{step, stop - step});
    step = stop;
    if (step < cut) continue;
    for_each_sum({next, count - next}, [](T& sum, T& before) { before += std::exchange(sum, T{}); });
    cut += slice;
  }
}

}  // namespace nuq
