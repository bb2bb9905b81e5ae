#pragma once

#include "blas/level2/partial_sums.hpp"
#include "sparse_handle/products/kernels.hpp"
#include "sparse_handle/products/own_lines.hpp"

// Products in which entries add to any place of y. One part of the lines adds to y itself, the others to copies of their own,
// which are then added to y in their order. Without memory for copies one thread does it all.
namespace nuq {

// More copies cost more time than their threads save.
inline constexpr int most_copies = 8;

// add(lines, output, is_y) adds what some of the lines contribute; it first clears its copy, or multiplies y by beta.
template <class T, class I, class Add>
void scatter_lines(int threads, const I* starts, const I* ends, index_t lines, index_t length, T* y, const Add& add) {
  const work_array<T> copies = threads > 1 ? make_work<T>((threads - 1) * length) : nullptr;
  if (!copies) return add(range{0, lines}, y, true);
  int parts = 1;
  run_team(threads, [&](int rank, int size) {
    if (rank == 0) parts = size;
    const bool is_last = rank == size - 1;
    add(line_parts<I>{size, size, nullptr, starts, ends, lines}[rank], is_last ? y : &copies[rank * length], is_last);
  });
  if (parts == 1) return;
  add_partial_sums<T>(threads, parts, length, [&](range share) {
    product_kernels<T, I>::add_copies(static_cast<I>(share.start), static_cast<I>(share.end()), static_cast<I>(length),
                                      static_cast<I>(parts - 1), copies.get(), y);
  });
}

template <class T, class I>
void clear_or_scale(bool is_y, index_t length, T beta, T* output) {
  if (!is_y)
    std::fill_n(output, length, T{});
  else if (beta != T{1})
    product_kernels<T, I>::merge_copies(0, static_cast<I>(length), static_cast<I>(length), 0, nullptr, output, T{1}, beta);
}

}  // namespace nuq
