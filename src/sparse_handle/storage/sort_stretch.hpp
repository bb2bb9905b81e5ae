#pragma once

#include "sparse_blas/span_of_indices.hpp"
#include "sparse_handle/storage/rising.hpp"
#include "threading/work_array.hpp"

namespace nuq {

// Sorts lines that follow each other all at once: a transpose has sorted lines, and so has its own transpose. In a core's own
// cache that takes half the time of sorting each line. Equal indices keep their order.
template <class T, class I>
class stretch_sorter {
 public:
  // Some lines from the first on, few enough for the cache.
  static range stretch(const I* starts, range lines) {
    constexpr index_t at_once = 50000;
    index_t end = lines.start + 1;
    while (end < lines.end() && end - lines.start < at_once && index_t{starts[end + 1]} - starts[lines.start] <= at_once) ++end;
    return {lines.start, end - lines.start};
  }

  // `starts` has the end of each line, too. Without values there are only indices. False where nothing was done: most lines are
  // sorted, they reach more columns than they have entries, or memory is short.
  bool sort(const I* starts, range lines, I base, I* indices, T* values) {
    const index_t first = index_t{starts[lines.start]} - base, end = index_t{starts[lines.end()]} - base, count = end - first;
    if (count < 2 || rising_details::falls(indices + first, count) <= lines.length + count / 16) return false;
    const index_span<I> span = widened(index_span<I>{indices[first], indices[first]}, indices + first, count);
    const index_t width = index_t{span.highest} - span.lowest + 1;
    if (width > count || !provide(count, lines.length)) return false;

    I *const in_column = places_.get() - span.lowest, *const in_line = places_.get() + count, *const line_of = lines_.get();
    T* const moved = values_.get();
    std::fill_n(places_.get(), width, I{});
    for (index_t p = first; p < end; ++p) ++in_column[indices[p]];
    I sum = 0;
    for (index_t c = 0; c < width; ++c) sum += std::exchange(places_[c], sum);
    for (index_t line = 0; line < lines.length; ++line) {
      const index_t last = index_t{starts[lines.start + line + 1]} - base;
      index_t p = index_t{starts[lines.start + line]} - base;
      in_line[line] = static_cast<I>(p);
      for (; p < last; ++p) {
        const I place = in_column[indices[p]]++;
        line_of[place] = static_cast<I>(line);
        if (values) moved[place] = values[p];
      }
    }
    // By now each column's place is its end.
    for (index_t column = span.lowest, p = 0; column <= span.highest; ++column)
      for (const index_t last = in_column[column]; p < last; ++p) {
        const I place = in_line[line_of[p]]++;
        indices[place] = static_cast<I>(column);
        if (values) values[place] = moved[p];
      }
    return true;
  }

 private:
  bool provide(index_t entries, index_t lines) {
    if (const index_t room = entries + lines; room > room_) {
      places_ = make_work<I>(room);
      lines_ = make_work<I>(room);
      values_ = make_work<T>(room);
      room_ = places_ && lines_ && values_ ? room : 0;
    }
    return room_ > 0;
  }

  index_t room_ = 0;
  work_array<I> places_, lines_;
  work_array<T> values_;
};

}  // namespace nuq
