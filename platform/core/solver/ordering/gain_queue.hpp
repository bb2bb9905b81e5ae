#pragma once

#include "platform/core/solver/ordering/graph.hpp"

namespace nuq::solver::ordering {

// Vertices by what moving them gains; the best stands first. The three arrays have a place for each vertex of the graph.
template <class I, class Gain = I>
class gain_queue {
 public:
  void use(I* heap, I* place, Gain* gain) { heap_ = heap, place_ = place, gain_ = gain, size_ = 0; }
  bool empty() const { return size_ == 0; }
  I best() const { return heap_[0]; }
  Gain gain(I v) const { return gain_[v]; }

  void add(I v, Gain gain) {
    gain_[v] = gain;
    rise(v, size_++);
  }
  void change(I v, Gain by) {
    gain_[v] += by;
    if (by > 0)
      rise(v, place_[v]);
    else
      sink(v, place_[v]);
  }
  void remove(I v) {
    const I hole = place_[v], last = heap_[--size_];
    if (last == v) return;
    if (gain_[last] > gain_[v])
      rise(last, hole);
    else
      sink(last, hole);
  }

 private:
  void put(I v, I at) { heap_[at] = v, place_[v] = at; }
  void rise(I v, I at) {
    for (; at > 0 && gain_[heap_[(at - 1) / 2]] < gain_[v]; at = (at - 1) / 2) put(heap_[(at - 1) / 2], at);
    put(v, at);
  }
  void sink(I v, I at) {
    for (I child; (child = 2 * at + 1) < size_; at = child) {
      if (child + 1 < size_ && gain_[heap_[child + 1]] > gain_[heap_[child]]) ++child;
      if (gain_[heap_[child]] <= gain_[v]) break;
      put(heap_[child], at);
    }
    put(v, at);
  }

  I *heap_, *place_;
  Gain* gain_;
  I size_ = 0;
};

}  // namespace nuq::solver::ordering
