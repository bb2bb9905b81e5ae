#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>

#include "blas/scalar.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "threading/work_array.hpp"

namespace nuq {

namespace sort_line_details {

inline constexpr int most_compared = 128;

template <int rounded>
NUQ_INLINE_IN_CLONES void count_smaller(const std::int32_t* keys, int count, std::int32_t* smaller) {
  std::int32_t sums[rounded] = {};
  for (int j = 0; j < count; ++j)
    for (int i = 0; i < rounded; ++i) sums[i] += keys[j] < keys[i];
  for (int i = 0; i < rounded; ++i) smaller[i] = sums[i];
}

// How many keys are smaller than each. Both arrays have most_compared elements, of which those behind `count` mean nothing.
NUQ_PROCESSOR_CLONES inline void count_smaller_keys(const std::int32_t* keys, int count, std::int32_t* smaller) {
  if (count <= 8) return count_smaller<8>(keys, count, smaller);
  if (count <= 16) return count_smaller<16>(keys, count, smaller);
  if (count <= 32) return count_smaller<32>(keys, count, smaller);
  if (count <= 48) return count_smaller<48>(keys, count, smaller);
  if (count <= 64) return count_smaller<64>(keys, count, smaller);
  if (count <= 96) return count_smaller<96>(keys, count, smaller);
  count_smaller<most_compared>(keys, count, smaller);
}

// Memory that lines of rising length share. The shortest ones take none.
template <class X>
class line_buffer {
 public:
  // Null when memory is short.
  X* room_for(index_t count) {
    if (count <= most_compared) return few_.data();
    if (count > capacity_) {
      many_ = make_work<X>(2 * count);
      capacity_ = many_ ? 2 * count : 0;
    }
    return many_.get();
  }

 private:
  std::array<X, most_compared> few_;
  work_array<X> many_;
  index_t capacity_ = 0;
};

}  // namespace sort_line_details

// Sorts lines by index, one after the other, and the values with them. Equal indices keep their order, so that sums over them
// stay the same.
template <class T, class I>
class line_sorter {
 public:
  // Each index has `elements` values; without values there are only indices.
  void sort(I* indices, T* values, index_t length, index_t elements = 1) {
    if (std::is_sorted(indices, indices + length)) return;
    if (length <= 4) return sort_in_place(indices, values, length, elements);
    I *const old_indices = old_indices_.room_for(length), *const places = places_.room_for(length);
    T* const old_values = values ? old_values_.room_for(length * elements) : nullptr;
    if (!old_indices || !places || (values && !old_values)) return sort_in_place(indices, values, length, elements);
    std::copy_n(indices, length, old_indices);
    if (!find_places(old_indices, length, places)) return sort_in_place(indices, values, length, elements);

    for (index_t i = 0; i < length; ++i) indices[places[i]] = old_indices[i];
    if (!values) return;
    std::copy_n(values, length * elements, old_values);
    if (elements == 1)
      for (index_t i = 0; i < length; ++i) values[places[i]] = old_values[i];
    else
      for (index_t i = 0; i < length; ++i) std::copy_n(old_values + i * elements, elements, values + places[i] * elements);
  }

  // The same without memory, for when there is none: halves are sorted and merged by exchanges alone.
  static void sort_in_place(I* indices, T* values, index_t length, index_t elements = 1) {
    const auto exchange = [&](index_t i, index_t j) {
      std::swap(indices[i], indices[j]);
      if (values) std::swap_ranges(values + i * elements, values + (i + 1) * elements, values + j * elements);
    };
    for (index_t half = 1; half < length; half *= 2)
      for (index_t first = 0; first + half < length; first += 2 * half)
        merge(indices, first, first + half, std::min(first + 2 * half, length), exchange);
  }

 private:
  using offset = std::make_unsigned_t<I>;
  struct entry {
    offset key;
    I place;
  };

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

  // Where each entry goes. False when memory is short.
  bool find_places(const I* indices, index_t length, I* places) {
    constexpr bool are_keys = sizeof(I) == sizeof(std::int32_t);
    if constexpr (are_keys)
      if (length <= sort_line_details::most_compared) return compare(indices, length, places);
    I lowest = indices[0], highest = indices[0];
    for (index_t i = 1; i < length; ++i) {
      lowest = std::min(lowest, indices[i]);
      highest = std::max(highest, indices[i]);
    }
    const offset span = static_cast<offset>(highest) - static_cast<offset>(lowest);
    if (length > sort_line_details::most_compared || span > std::numeric_limits<std::int32_t>::max())
      return distribute(indices, length, lowest, span, places);
    std::int32_t keys[sort_line_details::most_compared];
    for (index_t i = 0; i < length; ++i) keys[i] = static_cast<std::int32_t>(indices[i] - lowest);
    return compare(keys, length, places);
  }

  // In vectors, comparing all entries of a short line with each other takes less time than branches that can't be foreseen.
  bool compare(const std::int32_t* keys, index_t length, I* places) {
    std::int32_t smaller[sort_line_details::most_compared];
    std::uint8_t met[sort_line_details::most_compared];
    std::fill_n(met, length, 0);
    sort_line_details::count_smaller_keys(keys, static_cast<int>(length), smaller);
    for (index_t i = 0; i < length; ++i) places[i] = smaller[i] + met[smaller[i]]++;
    return true;
  }

  // By eight bits after the other, the lowest first: each pass keeps the order that the one before has made.
  bool distribute(const I* indices, index_t length, I lowest, offset span, I* places) {
    entry* from = entries_.room_for(2 * length);
    if (!from) return false;
    entry* to = from + length;
    for (index_t i = 0; i < length; ++i)
      from[i] = {static_cast<offset>(indices[i]) - static_cast<offset>(lowest), static_cast<I>(i)};
    for (int shift = 0, bits = std::bit_width(span); shift < bits; shift += 8) {
      const auto digit = [=](const entry& e) { return e.key >> shift & 255; };
      std::array<I, 256> next{};
      for (index_t i = 0; i < length; ++i) ++next[digit(from[i])];
      I sum = 0;
      for (I& count : next) sum += std::exchange(count, sum);
      if (shift + 8 >= bits)
        for (index_t i = 0; i < length; ++i) places[from[i].place] = next[digit(from[i])]++;
      else
        for (index_t i = 0; i < length; ++i) to[next[digit(from[i])]++] = from[i];
      std::swap(from, to);
    }
    return true;
  }

  sort_line_details::line_buffer<I> old_indices_, places_;
  sort_line_details::line_buffer<T> old_values_;
  sort_line_details::line_buffer<entry> entries_;
};

}  // namespace nuq
