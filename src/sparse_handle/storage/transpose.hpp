#pragma once

#include <nuq/service.h>

#include "sparse_handle/make_handle.hpp"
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

// For entries that go to lines anywhere: threads take cache lines from each other, until the lines are so many that this is
// rare.
template <class T, class I>
int threads_for_scattering(index_t entries, index_t block_elements) {
  constexpr double shortest = 100e3;  // nanoseconds
  const double time = time_for(3.0 * entries * (sizeof(I) + sizeof(T) * block_elements));
  return nuq_core_least_share > 0 && time < shortest ? 1 : threads_that_pay_for(time, nuq_serv_get_max_threads());
}

// The same entries with lines and indices exchanged: line c of the result lists the source's lines that have index c, in their
// order. `starts` has an element more than the source's width. `counters` has room for `segments` times that width.
template <class T, class I>
void transpose_lines(const line_view<T, I>& source, bool conjugated, int threads, index_t segments, I* counters, I* starts,
                     I* indices, T* values) {
  const index_t order = source.block_size;
  const auto indices_of = [&](long segment, const auto& send) {
    const range part = source.part(segments, segment);
    if (part.length < 1) return;
    if (!split::one_pointer(source.starts, source.ends))
      return source.for_each_entry(part, [&](index_t, index_t index, index_t) { send(index); });
    const I base = source.base;  // or else read again after each count
    for (index_t p = source.first(part.start), end = source.last(part.end() - 1); p < end; ++p)
      send(static_cast<index_t>(source.indices[p]) - base);
  };
  const auto entries_of = [source, segments](long segment, const auto& send) {
    source.for_each_entry(source.part(segments, segment),
                          [=](index_t line, index_t index, index_t position) { send(index, line, position); });
  };
  const auto fill = [&](line_counters<I>& lines, const auto& write_value) {
    lines.fill(entries_of, [indices, base = source.base, write_value](index_t place, index_t line, index_t position) {
      indices[place] = static_cast<I>(line) + base;
      write_value(place, position);
    });
  };

  line_counters<I> lines(threads, segments, source.width, counters);
  lines.count(indices_of);
  lines.arrange(source.base, starts);
  const T* const from = source.values;
  if (!from) return fill(lines, [](index_t, index_t) {});
  if (order > 1)
    return fill(lines, [=](index_t place, index_t position) {
      transpose_block(order, conjugated, from + position * order * order, values + place * order * order);
    });
  if (is_complex<T> && conjugated)
    return fill(lines, [=](index_t place, index_t position) { values[place] = conjugate(from[position]); });
  fill(lines, [=](index_t place, index_t position) { values[place] = from[position]; });
}

// A record of the transpose in the same format, with sorted lines. Null when memory is short.
template <class T, class I>
record_ptr<storage_record<T, I>> transposed_copy(const storage_record<T, I>& source, bool conjugated) {
  const line_view<T, I> lines = view_of(source);
  const index_t entries = lines.entries();
  const int threads = threads_for_scattering<T, I>(entries, lines.block_elements());
  const index_t segments = line_counters<I>::segments(threads, lines.width, entries);

  auto counters = make_work<I>(segments * lines.width);
  auto starts = make_work<I>(lines.width + 1);
  auto indices = make_work<I>(entries);
  work_array<T> values;
  if (source.values) values = make_work<T>(entries * lines.block_elements());
  if (!counters || !starts || !indices || (source.values && !values)) return {};
  transpose_lines(lines, conjugated, threads, segments, counters.get(), starts.get(), indices.get(), values.get());

  storage_shape<I> shape = source;
  std::swap(shape.rows, shape.columns);
  auto result = make_storage<T, I>(shape, {std::move(starts), {}, std::move(indices), std::move(values)});
  if (result) result->sorted = true;
  return result;
}

template <class T>
void write_conjugates(const T* from, index_t count, T* to) {
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, 2.0 * count * sizeof(T));
  run_team(threads, [&](int rank, int size) {
    const range part = split::proportional(count, size, rank);
    for (index_t i = part.start; i < part.end(); ++i) to[i] = conjugate(from[i]);
  });
}

// Null when memory is short.
template <class T>
work_array<T> conjugates_of(const T* from, index_t count) {
  work_array<T> values = make_work<T>(count);
  if (values) write_conjugates(from, count, values.get());
  return values;
}

// How far the values of packed lines reach.
template <class T, class I>
index_t values_end(const storage_shape<I>& shape, const storage_arrays<T, I>& arrays) {
  return (index_t{arrays.starts[shape.lines()]} - shape.base) * shape.block_elements();
}

// After the given entries have moved. The array stays the same, as callers may have got it.
template <class T, class I>
void renew_conjugated_values(typed_handle<T, I>& handle) {
  if (!handle.conjugated_values) return;
  const storage_arrays<T, I>& given = handle.storage->given();
  write_conjugates(given.values.get(), values_end<T, I>(*handle.storage, given), handle.conjugated_values.get());
}

// The lines of a packed record with conjugated values. The index arrays stay the record's. Null when memory is short.
template <class T, class I>
record_ptr<storage_record<T, I>> with_conjugated_values(const storage_record<T, I>& record) {
  work_array<T> values = record.values ? conjugates_of(record.values.get(), values_end<T, I>(record, record)) : nullptr;
  if (record.values && !values) return {};
  auto result = make_storage<T, I>(
      record,
      {held_array<I>::borrowed(record.starts.get()), {}, held_array<I>::borrowed(record.indices.get()), std::move(values)});
  if (result) result->sorted = record.sorted;
  return result;
}

}  // namespace nuq
