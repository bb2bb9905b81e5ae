#pragma once

#include "platform/kernels/blas/processor_clones.hpp"
#include "sparse_handle/storage/lines.hpp"

namespace nuq {

namespace rising_details {

// How many indices aren't above the one before by `least`. The count is as wide as an index, for vectors.
template <class I>
NUQ_INLINE_IN_CLONES I count_falls(const I* indices, index_t length, I least) {
  I count = 0;
  for (index_t i = 1; i < length; ++i) count += indices[i] - least < indices[i - 1];
  return count;
}
NUQ_PROCESSOR_CLONES inline std::int32_t falls(const std::int32_t* indices, index_t length, std::int32_t least = 1) {
  return count_falls(indices, length, least);
}
NUQ_PROCESSOR_CLONES inline std::int64_t falls(const std::int64_t* indices, index_t length, std::int64_t least = 1) {
  return count_falls(indices, length, least);
}

}  // namespace rising_details

// Whether the indices of each of these lines rise: they are in order, and none comes twice, unless `least` is 0.
template <class T, class I>
bool are_rising(const line_view<T, I>& lines, range some, I least = 1) {
  if (some.length < 1) return true;
  if (!split::one_pointer(lines.starts, lines.ends)) {
    for (index_t line = some.start; line < some.end(); ++line)
      if (rising_details::falls(lines.indices + lines.first(line), lines.last(line) - lines.first(line), least) > 0)
        return false;
    return true;
  }
  // All at once, but for what lies between two lines.
  const I* const indices = lines.indices;
  const index_t start = lines.first(some.start), end = lines.last(some.end() - 1);
  I between = 0;
  for (index_t line = some.start + 1, p = lines.last(some.start); line < some.end(); ++line) {
    const index_t next = lines.ends[line] - lines.base;
    if (start < p && p < next) between += indices[p] - least < indices[p - 1];
    p = next;
  }
  return rising_details::falls(indices + start, end - start, least) == between;
}

}  // namespace nuq
