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
  Gain gain(I v) const { return gain_[place_[v]]; }

  void add(I v, Gain gain) { rise(v, gain, size_++); }
  void change(I v, Gain by) {
    const I at = place_[v];
    if (by > 0)
      rise(v, gain_[at] + by, at);
    else
      sink(v, gain_[at] + by, at);
  }
  void remove(I v) {
    const I hole = place_[v], last = heap_[--size_];
    if (last == v) return;
    const Gain gain = gain_[size_];
    if (gain > gain_[hole])
      rise(last, gain, hole);
    else
      sink(last, gain, hole);
  }

 private:
  void put(I v, Gain gain, I at) { heap_[at] = v, gain_[at] = gain, place_[v] = at; }
  void rise(I v, Gain gain, I at) {
    for (I above; at > 0 && gain_[above = (at - 1) / 2] < gain; at = above) put(heap_[above], gain_[above], at);
    put(v, gain, at);
  }
  void sink(I v, Gain gain, I at) {
    for (I child; (child = 2 * at + 1) < size_; at = child) {
      if (child + 1 < size_ && gain_[child + 1] > gain_[child]) ++child;
      if (gain_[child] <= gain) break;
      put(heap_[child], gain_[child], at);
    }
    put(v, gain, at);
  }

  I *heap_, *place_;
  Gain* gain_;  // at each place of the heap
  I size_ = 0;
};

}  // namespace nuq::solver::ordering
