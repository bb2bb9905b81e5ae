/*
 * Copies lines that may have gaps or stand in any order into new arrays without gaps. One thread
 * sums the starts first, so that each team member knows where its lines go and none overlap.
 */
#pragma once

#include <nuq/service.h>

#include <algorithm>

#include "sparse_handle/storage/lines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq {

// New arrays in which the lines follow each other, in their order and without what lies between them. Without `starts` when
// memory is short.
template <class T, class I>
storage_arrays<T, I> packed_copy(const line_view<T, I>& source) {
  const index_t entries = source.entries(), elements = source.block_elements();
  auto starts = make_work<I>(source.lines + 1);
  auto indices = make_work<I>(entries);
  work_array<T> values;
  if (source.values) values = make_work<T>(entries * elements);
  if (!starts || !indices || (source.values && !values)) return {};

  starts[0] = source.base;
  // With base 1 and lines of 2, 0 and 3 entries, the starts become 1, 3, 3, 6.
  for (index_t i = 0; i < source.lines; ++i) starts[i + 1] = starts[i] + static_cast<I>(source.last(i) - source.first(i));
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, 2.0 * entries * (sizeof(I) + sizeof(T) * elements));
  run_team(threads, [&](int rank, int size) {
    const range lines = source.part(size, rank);
    for (index_t line = lines.start; line < lines.end(); ++line) {
      const index_t from = source.first(line), to = starts[line] - source.base, length = starts[line + 1] - starts[line];
      std::copy_n(source.indices + from, length, indices.get() + to);
      // Positions count blocks, not elements: with blocks of 2 by 2, the values of entry 3 begin
      // at 12.
      if (values) std::copy_n(source.values + from * elements, length * elements, values.get() + to * elements);
    }
  });
  return {std::move(starts), {}, std::move(indices), std::move(values)};
}

}  // namespace nuq
