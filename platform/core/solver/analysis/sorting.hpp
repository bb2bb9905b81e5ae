#pragma once

#include <utility>

namespace nuq::solver {

// Sorts `keys` and moves `others` in the same way. Needs no memory: short lists by insertion, long ones as a heap.
template <class I>
void sort_with(I count, I* keys, I* others) {
  if (count <= 32) {
    for (I i = 1; i < count; ++i) {
      const I key = keys[i], other = others[i];
      I j = i;
      for (; j > 0 && keys[j - 1] > key; --j) keys[j] = keys[j - 1], others[j] = others[j - 1];
      keys[j] = key;
      others[j] = other;
    }
    return;
  }
  const auto exchange = [&](I a, I b) {
    std::swap(keys[a], keys[b]);
    std::swap(others[a], others[b]);
  };
  const auto sink = [&](I root, I end) {
    for (I child; (child = 2 * root + 1) < end; root = child) {
      if (child + 1 < end && keys[child + 1] > keys[child]) ++child;
      if (keys[child] <= keys[root]) return;
      exchange(root, child);
    }
  };
  for (I root = count / 2; root-- > 0;) sink(root, count);
  for (I end = count - 1; end > 0; --end) {
    exchange(0, end);
    sink(0, end);
  }
}

}  // namespace nuq::solver
