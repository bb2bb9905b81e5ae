#pragma once

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "sparse_blas/split.hpp"
#include "threading/team.hpp"

namespace nuq {

// Sends items to lines: every change of storage is one such sorting by line. The input is cut into segments, each with a
// counter for every line. Counted first, then summed up over lines and segments, the counters say where each segment's items of
// a line begin. So threads fill the lines without meeting, and items keep their order, however many segments there are.
//
// walk(segment, send) goes through the segment's items and calls send(line, item...) for each.
template <class I>
class line_counters {
 public:
  // A segment for each thread, but never more counters than items.
  static index_t segments(int threads, index_t lines, index_t items) {
    return std::clamp<index_t>(items / std::max<index_t>(lines, 1), 1, std::max(threads, 1));
  }

  // `memory` has an element for each line and segment.
  line_counters(int threads, index_t segments, index_t lines, I* memory)
      : threads_(threads), segments_(segments), lines_(lines), counters_(memory) {}

  template <class Walk>
  void count(const Walk& walk) {
    run_parts(threads_, segments_, [&](long segment) {
      I* const counts = of(segment);
      std::fill_n(counts, lines_, I{});
      walk(segment, [counts](index_t line, const auto&...) { ++counts[line]; });
    });
  }

  // Line i begins at starts[i], counted from `base`, of which there is one more than lines. The answer is the number of items,
  // or -1 when places don't fit the integer type.
  index_t arrange(I base, I* starts) {
    std::array<index_t, most_ranges + 1> before{};
    const index_t ranges = std::clamp<index_t>(threads_, 1, most_ranges);
    run_parts(threads_, ranges, [&](long part) {
      const range some = split::proportional(lines_, ranges, part);
      index_t sum = 0;
      for (index_t segment = 0; segment < segments_; ++segment)
        for (index_t i = some.start; i < some.end(); ++i) sum += of(segment)[i];
      before[part + 1] = sum;
    });
    for (index_t part = 0; part < ranges; ++part) before[part + 1] += before[part];
    const index_t items = before[ranges];
    if (items > std::numeric_limits<I>::max() - base) return -1;

    run_parts(threads_, ranges, [&](long part) {
      const range some = split::proportional(lines_, ranges, part);
      I place = static_cast<I>(before[part]);
      if (segments_ == 1) {  // a loop in the loop would take longer than all else
        I* const counters = counters_;
        for (index_t i = some.start; i < some.end(); ++i) {
          starts[i] = place + base;
          place += std::exchange(counters[i], place);
        }
        return;
      }
      for (index_t i = some.start; i < some.end(); ++i) {
        starts[i] = place + base;
        for (index_t segment = 0; segment < segments_; ++segment) {
          I& counter = of(segment)[i];
          const I count = counter;
          counter = place;
          place += count;
        }
      }
    });
    starts[lines_] = static_cast<I>(items) + base;
    return items;
  }

  // write(place, item...) puts an item where it belongs. What it captures by value needn't be read again for each item.
  template <class Walk, class Write>
  void fill(const Walk& walk, const Write& write) {
    run_parts(threads_, segments_, [&](long segment) {
      I* const next = of(segment);
      walk(segment, [next, write](index_t line, const auto&... item) { write(static_cast<index_t>(next[line]++), item...); });
    });
  }

 private:
  static constexpr index_t most_ranges = 64;
  I* of(index_t segment) const { return counters_ + segment * lines_; }

  int threads_;
  index_t segments_, lines_;
  I* counters_;
};

}  // namespace nuq
