#pragma once

#include "sparse_handle/storage/count_and_fill.hpp"
#include "sparse_handle/storage/lines.hpp"
#include "threading/paying_threads.hpp"

namespace nuq {

// A block of the transposed matrix. The elements' layout stays, so that either layout is served.
template <class T>
void transpose_block(index_t order, bool conjugated, const T* block, T* transposed) {
  for (index_t i = 0; i < order; ++i)
    for (index_t j = 0; j < order; ++j) {
      const T value = block[j * order + i];
      transposed[i * order + j] = conjugated ? conjugate(value) : value;
    }
}

template <class T, class I>
int threads_for_entries(int threads, index_t entries, index_t block_elements) {
  return paying_threads(threads, 0, 3.0 * entries * (sizeof(I) + sizeof(T) * block_elements));
}

// The same entries with lines and indices exchanged: line c of the result lists the source's lines that have index c, in their
// order. `starts` has an element more than the source's width. `counters` has room for `segments` times that width.
template <class T, class I>
void transpose_lines(const line_view<T, I>& source, bool conjugated, int threads, index_t segments, I* counters, I* starts,
                     I* indices, T* values) {
  const index_t order = source.block_size;
  const auto entries_of = [&](long segment, const auto& send) {
    source.for_each_entry(source.part(segments, segment),
                          [&](index_t line, index_t index, index_t position) { send(index, line, position); });
  };
  const auto fill = [&](line_counters<I>& lines, const auto& write_value) {
    lines.fill(entries_of, [&, base = source.base](index_t place, index_t line, index_t position) {
      indices[place] = static_cast<I>(line) + base;
      write_value(place, position);
    });
  };

  line_counters<I> lines(threads, segments, source.width, counters);
  lines.count(entries_of);
  lines.arrange(source.base, starts);
  const T* const from = source.values;
  if (!from) return fill(lines, [](index_t, index_t) {});
  if (order > 1)
    return fill(lines, [&](index_t place, index_t position) {
      transpose_block(order, conjugated, from + position * order * order, values + place * order * order);
    });
  if (is_complex<T> && conjugated)
    return fill(lines, [&](index_t place, index_t position) { values[place] = conjugate(from[position]); });
  fill(lines, [&](index_t place, index_t position) { values[place] = from[position]; });
}

}  // namespace nuq
