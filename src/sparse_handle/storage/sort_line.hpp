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
  // exchange(i, j) does with whatever belongs to the indices what is done with those. False without memory for a long line,
  // which is then as it was.
  template <class Exchange>
  bool sort(I* indices, index_t length, const Exchange& exchange) {
    if (std::is_sorted(indices, indices + length)) return true;
    word* const keys = room_for(length);
    if (!keys) return false;
    for (index_t i = 0; i < length; ++i) keys[i] = static_cast<word>(indices[i]) << width | static_cast<word>(i);
    std::sort(keys, keys + length);
    for (index_t i = 0; i < length; ++i) indices[i] = static_cast<I>(keys[i] >> width);
    carry_along(keys, length, exchange);
    return true;
  }

  // Needs no memory, but doesn't keep the order of equal indices.
  template <class Exchange>
  static void sort_in_place(I* indices, index_t length, const Exchange& exchange) {
    const auto exchange_both = [&](index_t i, index_t j) {
      std::swap(indices[i], indices[j]);
      exchange(i, j);
    };
    const auto sink = [&](index_t parent, index_t size) {
      for (index_t child; (child = 2 * parent + 1) < size; parent = child) {
        if (child + 1 < size && indices[child] < indices[child + 1]) ++child;
        if (indices[parent] >= indices[child]) return;
        exchange_both(parent, child);
      }
    };
    for (index_t i = length / 2; i-- > 0;) sink(i, length);
    for (index_t size = length; size-- > 1;) {
      exchange_both(0, size);
      sink(0, size);
    }
  }

 private:
  // An index and behind it the place where it stood: no two are equal.
  using word = std::conditional_t<sizeof(I) == 4, std::uint64_t, unsigned __int128>;
  static constexpr int width = 8 * sizeof(I);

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
