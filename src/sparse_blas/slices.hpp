#pragma once

#include <algorithm>
#include <utility>

#include "sparse_blas/split.hpp"

// Each term that joins a sum is rounded to the sum's digits: after millions of them single precision has lost most of theirs.
// So long sums are formed in slices, each of which begins at zero.
namespace nuq {

inline constexpr index_t slice_length = 4096;           // terms
inline constexpr index_t long_line = 4 * slice_length;  // shorter ones lose little

// The sum of term(p) over a range.
template <class T, class Term>
[[gnu::always_inline]] inline T sum_in_slices(range terms, const Term& term) {
  T sum{};
  for (index_t p = terms.start; p < terms.end();) {
    T slice{};
    for (const index_t stop = std::min(terms.end(), p + slice_length); p < stop; ++p) slice += term(p);
    sum += slice;
  }
  return sum;
}

// add(sum, p) for each term of a line. Callers who know that none of their lines is long save the look at each.
// Short lines take up to twice as long where the loop's code begins in the middle of what processors fetch at once.
template <bool may_be_long = true, class T, class Add>
[[gnu::always_inline]] inline void add_terms(index_t first, index_t last, T& sum, const Add& add) {
  if (!may_be_long || last - first <= long_line) [[likely]] {
    [[clang::code_align(32)]] for (index_t p = first; p < last; ++p)
      add(sum, p);
    return;
  }
  for (index_t p = first; p < last;) {
    T slice{};
    for (const index_t stop = std::min(last, p + slice_length); p < stop; ++p) add(slice, p);
    sum += slice;
  }
}

// Lines between their pointers. One may also be a piece of a line that begins before it, or goes on behind.
template <class I>
struct some_lines {
  const I *starts, *ends;
  range lines;
  bool begins = true, is_complete = true;

  bool may_be_long(index_t unit = 1) const {
    if (lines.length < 1) return false;
    if (split::one_pointer(starts, ends)) return index_t{starts[lines.end()]} - starts[lines.start] > long_line * unit;
    I longest = 0;
    for (index_t i = lines.start; i < lines.end(); ++i) longest = std::max<I>(longest, ends[i] - starts[i]);
    return longest > long_line * unit;
  }
  [[gnu::noinline]] bool has_long_line() const {
    bool found = false;
    if (!may_be_long()) return found;
    for_each_block(lines, 256, false, [&](range block) {
      if (found || !some_lines{starts, ends, block}.may_be_long()) return;
      for (index_t i = block.start; i < block.end() && !found; ++i) found = ends[i] - starts[i] > long_line;
    });
    return found;
  }
};

// run(some_lines) for all lines, mostly at once. Long ones come in slices, to be added to what the ones before have made.
// `unit`: the entries that stand side by side and belong to different sums. Whatever loops over entries should be a function
// that `run` calls: then it is compiled as if nothing were cut.
template <class I, class Run>
[[gnu::noinline]] void cut_some_lines(const some_lines<I>& all, index_t unit, const Run& run) {
  index_t first = all.lines.start;
  const auto run_up_to = [&](index_t end) {
    if (first < end) run(some_lines<I>{all.starts, all.ends, {first, end - first}});
  };
  for_each_block(all.lines, 256, false, [&](range block) {
    if (!some_lines<I>{all.starts, all.ends, block}.may_be_long(unit)) return;
    for (index_t i = block.start; i < block.end(); ++i) {
      const index_t start = all.starts[i], length = all.ends[i] - start;
      if (length <= long_line * unit) continue;
      run_up_to(i);
      first = i + 1;
      for_each_block({start, length}, slice_length * unit, false, [&](range slice) {
        const I bounds[] = {static_cast<I>(slice.start), static_cast<I>(slice.end())};
        run(some_lines<I>{bounds - i, bounds - i + 1, {i, 1}, slice.start == start, slice.end() == start + length});
      });
    }
  });
  run_up_to(all.lines.end());
}
template <class I, class Run>
[[gnu::always_inline]] inline void cut_long_lines(const some_lines<I>& all, const Run& run, index_t unit = 1) {
  all.may_be_long(unit) ? cut_some_lines(all, unit, run) : run(all);
}

}  // namespace nuq
