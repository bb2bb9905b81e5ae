#pragma once

#include "blas/level2/partial_sums.hpp"
#include "sparse_blas/span_of_indices.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/products/own_lines.hpp"

// Products in which entries add to any place of y. Each part of the lines adds to a copy of its own, and the copies are then
// added to y in their order. There are as many parts as threads pay, however many of them come: equal calls give equal bits.
// Without memory for copies one thread does it all.
namespace nuq {

// More copies cost more time than their threads save.
inline constexpr int most_copies = 8;

// Copies are cleared, and added in a region of their own: that has to pay, too.
template <class T, class I>
sized_parts scattered_parts(int most, index_t entries, index_t block_elements = 1) {
  return {most, product_bytes<T, I>(entries, block_elements) / 4};
}

// A larger block isn't kept for the next call, and touching it anew takes longer than the last copies save. Where half of them
// would have to go they stay all the same.
template <class T>
int copies_worth_having(int copies, index_t length) {
  constexpr index_t kept_bytes = index_t{480} << 20;
  const index_t kept = kept_bytes / (index_t{sizeof(T)} * std::max<index_t>(length, 1));
  return kept < copies && 4 * kept >= 3 * copies ? static_cast<int>(kept) : copies;
}

template <class I>
struct scattered_lines {
  const I *starts, *ends, *indices;
  index_t base, lines, block_size;
  index_t length;  // of y

  static constexpr index_t granule = 512;  // elements that stay at hand while copies are added to them

  // The elements that lines may add to, in whole granules: their own ones, and those that their entries name. Where the
  // matrix is a band these are few, and the rest of a copy is neither cleared nor added. All, where looking doesn't pay.
  range reach(range part) const {
    if (part.length < 1) return {0, 0};
    const bool follow = split::one_pointer(starts, ends);
    if (follow && starts[part.end()] - starts[part.start] > length) return {0, length};
    index_span<I> reached{static_cast<I>(part.start + base), static_cast<I>(part.end() - 1 + base)};
    const auto look = [&](I first, I last) { reached = widened(reached, indices + (first - base), last - first); };
    if (follow)
      look(starts[part.start], starts[part.end()]);
    else
      for (index_t line = part.start; line < part.end(); ++line) look(starts[line], ends[line]);
    const index_t start = std::min((reached.lowest - base) * block_size / granule * granule, length);
    const index_t end = ((reached.highest - base + 1) * block_size + granule - 1) / granule * granule;
    return {start, std::min(end, length) - start};
  }
};

// y := beta * y + the copies, for some elements of one granule.
template <class T, class I>
void merge_granule(range elements, index_t length, const range* reaches, int parts, const T* copies, T* y, T beta) {
  const auto merge = [&](int part, I count) {
    sparse_kernel::csr_mv_merge<T, I>(static_cast<I>(elements.start), static_cast<I>(elements.end()), static_cast<I>(length),
                                      count, copies + part * length, y, T{1}, std::exchange(beta, T{1}));
  };
  for (int part = 0; part < parts; ++part)
    if (reaches[part].start <= elements.start && elements.start < reaches[part].end()) merge(part, 1);
  if (beta != T{1}) merge(0, 0);
}

// The same sums in the same order by one thread, which needs no copies: each part begins at zero in y itself. What stands there
// from earlier ones waits in `earlier` and is added afterwards.
template <class T, class I, class Add>
void scatter_alone(int parts, const scattered_lines<I>& a, T beta, T* y, T* earlier, const Add& add) {
  const I length = static_cast<I>(a.length);
  sparse_kernel::csr_mv_merge<T, I>(0, length, length, 0, nullptr, y, T{1}, beta);
  index_t first = beta == T{} ? length : 0, last = beta == T{} ? 0 : length;  // elements of y that may not be zero
  const line_parts<I> lines{1, parts, nullptr, a.starts, a.ends, a.lines};
  for (int part = 0; part < parts; ++part) {
    const range own = lines[part], reach = a.reach(own);
    const index_t from = std::max(first, reach.start), to = std::max(from, std::min(last, reach.end()));
    std::copy(y + from, y + to, earlier + from);
    std::fill(y + from, y + to, T{});
    add(own, y);
    sparse_kernel::csr_mv_merge1<T, I>(static_cast<I>(from), static_cast<I>(to), length, 1, earlier, y);
    if (reach.length > 0) first = std::min(first, reach.start), last = std::max(last, reach.end());
  }
}

// add(lines, output) adds what some of the lines contribute.
template <class T, class I, class Add>
void scatter_lines(const sized_parts& work, const scattered_lines<I>& a, T beta, T* y, const Add& add) {
  const int parts = copies_worth_having<T>(static_cast<int>(work.parts), a.length);
  if (parts > 1 && work.threads <= 1)
    if (const work_array<T> earlier = make_work<T>(a.length)) return scatter_alone(parts, a, beta, y, earlier.get(), add);
  const work_array<T> copies = parts > 1 ? make_work<T>(parts * a.length) : nullptr;
  const work_array<range> reaches = copies ? make_work<range>(parts) : nullptr;
  if (!reaches) {
    merge_granule<T, I>({0, a.length}, a.length, nullptr, 0, nullptr, y, beta);
    return add(range{0, a.lines}, y);
  }
  const line_parts<I> lines{work.threads, parts, nullptr, a.starts, a.ends, a.lines};
  run_parts(work.threads, parts, [&](long part) {
    const range own = lines[static_cast<int>(part)];
    const range reach = reaches[part] = a.reach(own);
    T* const output = &copies[part * a.length];
    std::fill_n(output + reach.start, reach.length, T{});
    add(own, output);
  });
  constexpr index_t granule = scattered_lines<I>::granule;
  add_partial_sums<T>(parts, parts, a.length, [&](range share) {
    for (index_t start = share.start, end; start < share.end(); start = end) {
      end = std::min((start / granule + 1) * granule, share.end());
      merge_granule<T, I>({start, end - start}, a.length, reaches.get(), parts, copies.get(), y, beta);
    }
  });
}

}  // namespace nuq
