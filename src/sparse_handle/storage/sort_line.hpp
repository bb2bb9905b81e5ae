#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "blas/scalar.hpp"
#include "threading/work_array.hpp"

namespace nuq {

// Sorts lines by index, one after the other. Equal indices keep their order, so that sums over them stay the same.
template <class I>
class line_sorter {
 public:
  // exchange(i, j) does with whatever belongs to the indices what is done with those.
  template <class Exchange>
  void sort(I* indices, index_t length, const Exchange& exchange) {
    if (std::is_sorted(indices, indices + length)) return;
    word* const keys = room_for(length);
    if (!keys) return sort_in_place(indices, length, exchange);
    for (index_t i = 0; i < length; ++i) keys[i] = static_cast<word>(indices[i]) << width | static_cast<word>(i);
    std::sort(keys, keys + length);
    for (index_t i = 0; i < length; ++i) indices[i] = static_cast<I>(keys[i] >> width);
    carry_along(keys, length, exchange);
  }

  // The same without memory, for when there is none: halves are sorted and merged by exchanges alone.
  template <class Exchange>
  static void sort_in_place(I* indices, index_t length, const Exchange& exchange) {
    const auto exchange_both = [&](index_t i, index_t j) {
      std::swap(indices[i], indices[j]);
      exchange(i, j);
    };
    for (index_t half = 1; half < length; half *= 2)
      for (index_t first = 0; first + half < length; first += 2 * half)
        merge(indices, first, first + half, std::min(first + 2 * half, length), exchange_both);
  }

 private:
  // An index and behind it the place where it stood: no two are equal.
  using word = std::conditional_t<sizeof(I) == 4, std::uint64_t, unsigned __int128>;
  static constexpr int width = 8 * sizeof(I);

  // Two sorted neighbours. What is smaller in the right one changes places with what is larger in the left one, about the
  // middle of the longer; then both sides are merged for themselves.
  template <class Exchange>
  static void merge(I* indices, index_t first, index_t middle, index_t last, const Exchange& exchange) {
    if (first == middle || middle == last || indices[middle - 1] <= indices[middle]) return;
    if (last - first == 2) return exchange(first, middle);
    index_t left, right;
    if (middle - first > last - middle) {
      left = first + (middle - first) / 2;
      right = std::lower_bound(indices + middle, indices + last, indices[left]) - indices;
    } else {
      right = middle + (last - middle) / 2;
      left = std::upper_bound(indices + first, indices + middle, indices[right]) - indices;
    }
    const auto reverse = [&](index_t from, index_t to) {
      while (from < --to) exchange(from++, to);
    };
    const index_t new_middle = left + (right - middle);
    reverse(left, middle);
    reverse(middle, right);
    reverse(left, right);
    merge(indices, first, left, new_middle, exchange);
    merge(indices, new_middle, right, last, exchange);
  }

  word* room_for(index_t length) {
    if (length <= static_cast<index_t>(short_line_.size())) return short_line_.data();
    if (length > capacity_) {
      long_line_ = make_work<word>(length);
      capacity_ = long_line_ ? length : 0;
    }
    return long_line_.get();
  }

  // Place i takes what stood at the place that its key names; each cycle of such moves is a chain of exchanges.
  template <class Exchange>
  static void carry_along(word* keys, index_t length, const Exchange& exchange) {
    const auto source_of = [&](index_t i) { return static_cast<index_t>(static_cast<std::make_unsigned_t<I>>(keys[i])); };
    for (index_t start = 0; start < length; ++start)
      for (index_t place = start;;) {
        const index_t source = source_of(place);
        keys[place] = static_cast<word>(place);
        if (source == start) break;
        exchange(place, source);
        place = source;
      }
  }

  std::array<word, 128> short_line_;
  work_array<word> long_line_;
  index_t capacity_ = 0;
};

}  // namespace nuq
