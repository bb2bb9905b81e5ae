// Parts of equal work for the threads of a product, and the search and sorting that sparse vectors need.

#include <algorithm>
#include <limits>
#include <type_traits>
#include <utility>

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "platform/kernels/registry.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using family::graph::count;

// Each border comes as near to its share of the work as the items allow. Where items without work lie around it, any place
// among them would do; the one that also evens out the number of items is taken, for an item costs a little even so.
template <class P>
int balance(count items, int parts, const P* work_before, count* borders, count* idle) {
  const P* const end = work_before + items;
  const double total = static_cast<double>(*end) - static_cast<double>(*work_before);
  borders[0] = 0;
  for (int part = 1; part < parts; ++part) {
    const double share = static_cast<double>(part) / parts;
    const P wanted = static_cast<P>(*work_before + static_cast<P>(total * share));
    const P* near = std::lower_bound(work_before, end, wanted);
    if (near != work_before && *near - wanted > wanted - near[-1]) --near;
    const count first = std::lower_bound(work_before, near, *near) - work_before;
    const count last = std::upper_bound(near, end + 1, *near) - work_before - 1;
    borders[part] = std::clamp(static_cast<count>(static_cast<double>(items) * share), first, last);
  }
  borders[parts] = items;
  if (idle) {
    // In sums as wide as the elements, of which a register holds more.
    constexpr count stretch = 1 << 16;
    *idle = 0;
    for (count start = 0; start < items; start += stretch) {
      P found = 0;
      for (count i = start; i < std::min(start + stretch, items); ++i) found += work_before[i + 1] == work_before[i];
      *idle += static_cast<count>(found);
    }
  }
  return 0;
}

template <class I, class V>
int insertion_sort2(count length, I* keys, V* values) {
  for (count i = 1; i < length; ++i) {
    const I key = keys[i];
    const V value = values[i];
    count at = i;
    for (; at > 0 && keys[at - 1] > key; --at) {
      keys[at] = keys[at - 1];
      values[at] = values[at - 1];
    }
    keys[at] = key;
    values[at] = value;
  }
  return 0;
}

template <class I>
int insertion_sort1(count length, I* keys) {
  for (count i = 1; i < length; ++i) std::rotate(std::upper_bound(keys, keys + i, keys[i]), keys + i, keys + i + 1);
  return 0;
}

// Long lists are sorted digit by digit, from the lowest to the highest one in which keys differ: ten times as fast as by
// comparison. Row numbers of a graph differ in two digits, seldom three.
template <class I>
int sort1(count length, I* keys) {
  constexpr count shortest = 1024;
  constexpr int digit_bits = 11, digits = 1 << digit_bits;
  const work_array<I> buffer = length < shortest ? nullptr : make_work<I>(length);
  if (!buffer) {
    std::sort(keys, keys + length);
    return 0;
  }
  using bits = std::make_unsigned_t<I>;
  constexpr bits sign = bits{1} << (std::numeric_limits<bits>::digits - 1);  // flipped, negative keys come first
  bits differing = 0;
  for (count i = 0; i < length; ++i) differing |= static_cast<bits>(keys[i] ^ keys[0]);

  I *from = keys, *to = buffer.get();
  for (int shift = 0; shift < std::numeric_limits<bits>::digits; shift += digit_bits) {
    if ((differing >> shift) % digits == 0) continue;
    const auto digit = [&](I key) { return ((static_cast<bits>(key) ^ sign) >> shift) % digits; };
    count place[digits] = {};
    for (count i = 0; i < length; ++i) ++place[digit(from[i])];
    count before = 0;
    for (count& p : place) before += std::exchange(p, before);
    for (count i = 0; i < length; ++i) to[place[digit(from[i])]++] = from[i];
    std::swap(from, to);
  }
  if (from != keys) std::copy_n(from, length, keys);
  return 0;
}

template <class I, class V>
int sort2(count length, I* keys, V* values) {
  struct pair {
    I key;
    V value;
  };
  const work_array<pair> pairs = make_work<pair>(length);
  if (!pairs) return insertion_sort2(length, keys, values);
  for (count i = 0; i < length; ++i) pairs[i] = {keys[i], values[i]};
  std::sort(pairs.get(), pairs.get() + length, [](const pair& a, const pair& b) { return a.key < b.key; });
  for (count i = 0; i < length; ++i) {
    keys[i] = pairs[i].key;
    values[i] = pairs[i].value;
  }
  return 0;
}

template <class I>
count binary_search(I key, I length, const I* keys, count* place) {
  const I* const found = std::lower_bound(keys, keys + length, key);
  *place = found - keys;
  return *place < length && *found == key;
}

#define NUQ_ROWS(p, i, v)                                                                             \
  NUQ_KERNEL(nuq_graph_compute_work_balancing_def_##p##_##i##_##v, balance<token::p>),                \
      NUQ_KERNEL(nuq_graph_sort1_def_##p##_##i##_##v, sort1<token::i>),                               \
      NUQ_KERNEL(nuq_graph_sort2_def_##p##_##i##_##v, sort2<token::i, token::v>),                     \
      NUQ_KERNEL(nuq_graph_insertion_sort1_def_##p##_##i##_##v, insertion_sort1<token::i>),           \
      NUQ_KERNEL(nuq_graph_insertion_sort2_def_##p##_##i##_##v, insertion_sort2<token::i, token::v>), \
      NUQ_KERNEL(nuq_graph_binary_search_def_##p##_##i##_##v, binary_search<token::i>),

const kernel_rows rows = {NUQ_GRAPH_TUPLES(NUQ_ROWS)};

}  // namespace
}  // namespace nuq::graph
