#pragma once

#include <array>

#include "blas/level2/partial_sums.hpp"
#include "sparse_blas/drivers/frame.hpp"
#include "sparse_blas/span_of_indices.hpp"
#include "threading/work_array.hpp"

// Products whose entries add to rows anywhere. The last part of the work adds to y, the others have outputs of their own, which
// a second region adds to y in the order of the parts. There are as many parts as threads pay, however many of them come: equal
// calls give equal bits. Without memory for the outputs, one thread does it all.
namespace nuq::sparse_driver {

// Half of the work must pay: the outputs are cleared, and added in a region of their own.
template <class T, class I>
sized_parts parts_with_own_outputs(index_t rows, index_t entries) {
  return {sparse_gate::with_own_outputs(limits_now(), rows), bytes_of<T, I>(entries) / 2};
}

// The rows of y that some entries may add to: those that their indices name. All, where looking takes longer than a whole copy.
template <class I>
range reach_of(index_span<I> own, std::initializer_list<const I*> indices, index_t count, index_t base, index_t length) {
  if (count > length) return {0, length};
  for (const I* each : indices) own = widened(own, each, count);
  const index_t start = std::clamp<index_t>(own.lowest - base, 0, length);
  return {start, std::clamp<index_t>(own.highest - base + 1, start, length) - start};
}

// Copies of y, of which only what a part reaches is cleared and added: in a band matrix that is little. cut(parts, part) gives
// a part of the work, reach(share) the rows that it may add to, and call(share, output, is_y) does it.
template <class T, class I, class Cut, class Reach, class Call>
void with_copies(const sized_parts& work, index_t length, T* y, const Cut& cut, const Reach& reach, const Call& call) {
  const index_t parts = work.parts, copies_at_once = work.threads > 1 ? parts - 1 : 1;
  const work_array<T> copies = parts > 1 ? make_work<T>(copies_at_once * length) : nullptr;
  const work_array<range> reached = copies ? make_work<range>(parts) : nullptr;
  if (!reached) return call(cut(1, 0), y, true);
  const auto fill_copy = [&](index_t part, T* copy) {
    const range share = cut(parts, part);
    reached[part] = reach(share);
    std::fill_n(copy + reached[part].start, reached[part].length, T{});
    call(share, copy, false);
  };
  const auto add_copy = [&](range rows, index_t part, const T* copy) {
    const index_t start = std::max(rows.start, reached[part].start), end = std::min(rows.end(), reached[part].end());
    const I copy_and_y = 2, stride = static_cast<I>(length);
    if (start < end) call_part<I>(buffer_kernels<T, I>::split_par, {start, end - start}, &copy_and_y, &stride, copy, y);
  };
  if (work.threads <= 1) {
    // The same sums in the same order, with one copy that stays in the caches.
    call(cut(parts, parts - 1), y, true);
    for (index_t part = 0; part + 1 < parts; ++part) {
      fill_copy(part, copies.get());
      add_copy({0, length}, part, copies.get());
    }
    return;
  }
  run_parts(work.threads, parts, [&](index_t part) {
    part == parts - 1 ? call(cut(parts, part), y, true) : fill_copy(part, &copies[part * length]);
  });
  add_partial_sums<T>(parts, parts, length, [&](range rows) {
    for (index_t part = 0; part + 1 < parts; ++part) add_copy(rows, part, &copies[part * length]);
  });
}

// Rows of a triangle reach only the beginning of y (lower) or its end (upper), which shortens the outputs: part t has those up
// to the end of its own rows, or from their start on. The last part of a lower triangle and the first of an upper one reach all
// of y and add to it.
struct slices {
  static constexpr index_t most_parts = 1024;  // those that the table of outputs has room for

  index_t elements, chunk, parts;  // of y, of one part's rows
  bool upper;

  bool owns_y(index_t t) const { return t == (upper ? 0 : parts - 1); }
  index_t start(index_t t) const { return upper ? t * chunk : 0; }
  index_t length(index_t t) const { return owns_y(t) ? elements : upper ? elements - t * chunk : (t + 1) * chunk; }
  // Where an output begins in the one block that holds all.
  index_t place(index_t t) const { return upper ? (t - 1) * elements - chunk * (t - 1) * t / 2 : chunk * t * (t + 1) / 2; }
  index_t room() const { return place(upper ? parts : parts - 1); }
};

// call(rows, output, start, length, is_y) for each part; y has m * lb elements, of which the output holds `length` from `start`
// on.
template <class T, class I, class Call>
void with_slices(const sized_parts& work, index_t m, index_t lb, bool upper, T* y, const Call& call) {
  const index_t parts = std::min(work.parts, slices::most_parts), elements = m * lb;
  const slices cut{elements, m / std::max<index_t>(parts, 1) * lb, parts, upper};
  const work_array<T> block = parts > 1 ? make_work<T>(cut.room()) : nullptr;
  if (!block) return call(range{0, m}, y, 0, elements, true);
  std::array<const T*, slices::most_parts> outputs;
  run_parts(work.threads, parts, [&](index_t part) {
    T* output = cut.owns_y(part) ? y : &block[cut.place(part)];
    outputs[part] = output;
    call(split::last_takes_rest(m, parts, part), output, cut.start(part), cut.length(part), output == y);
  });
  // Slice s of y lacks what other parts have for it.
  const I chunk = static_cast<I>(cut.chunk), count = static_cast<I>(parts), all = static_cast<I>(elements);
  run_parts(m > 1000 ? work.threads : 1, parts - 1, [&](index_t part) {
    const I slice = static_cast<I>(part + 1);
    const I length = slice == count - 1 ? all - slice * chunk : chunk;
    if (upper)
      buffer_kernels<T, I>::split_symu_par(&length, &chunk, &slice, &all, outputs.data(), y + index_t{slice} * chunk);
    else
      buffer_kernels<T, I>::split_syml_par(&count, &chunk, &slice, &all, outputs.data(), y + part * chunk);
  });
}

}  // namespace nuq::sparse_driver
