#pragma once

#include <bit>

#include "blas/round_up.hpp"
#include "platform/core/solver/ordering/graph.hpp"

namespace nuq::solver::ordering {

// A small part of a graph while its vertices are eliminated. The neighbours of each vertex are a row of bits, so that
// eliminating one takes a few operations on whole words. The part's vertices come first there, then its neighbours that have
// their places.
template <class I>
class eliminated_part {
 public:
  eliminated_part(const graph<I>& whole, const graph<I>& part, I* position)
      : whole_(whole), part_(part), position_(position), n_(part.count) {}

  // False: no memory.
  [[nodiscard]] bool make() {
    if (!find_placed()) return false;
    const std::int64_t columns = n_ + placed_count_;
    words_ = quotient_up(columns, 64);
    bits_ = make_work<word>(n_ * words_);
    weight_ = make_work<I>(columns);
    degree_ = make_work<I>(n_);
    if (!bits_ || !weight_ || !degree_) return false;
    std::copy_n(part_.weight, n_, weight_.get());
    std::transform(placed_.get(), placed_.get() + placed_count_, weight_.get() + n_, [&](I u) { return whole_.weight[u]; });
    std::fill_n(bits_.get(), n_ * words_, 0);
    for (I v = 0; v < n_; ++v) {
      for (I p = part_.start[v]; p < part_.start[v + 1]; ++p) join(v, part_.neighbour[p]);
      for_each_placed(v, [&](I u) { join(v, n_ + place_of(u)); });
      degree_[v] = weigh(v);
    }
    return true;
  }

  void eliminate_all(I end) {
    for (I next = end - n_; next < end; ++next) {
      const I v = least();
      position_[part_.label[v]] = next;
      eliminate(v);
    }
  }

 private:
  using word = std::uint64_t;
  static constexpr I gone = -1;

  template <class Visit>
  void for_each_placed(I v, const Visit& visit) const {
    const I label = part_.label[v];
    for (I p = whole_.start[label]; p < whole_.start[label + 1]; ++p)
      if (position_[whole_.neighbour[p]] >= 0) visit(whole_.neighbour[p]);
  }
  bool find_placed() {
    std::int64_t outside = 0;
    for (I v = 0; v < n_; ++v) for_each_placed(v, [&](I) { ++outside; });
    placed_ = make_work<I>(outside);
    if (!placed_) return false;
    I* last = placed_.get();
    for (I v = 0; v < n_; ++v) for_each_placed(v, [&](I u) { *last++ = u; });
    std::sort(placed_.get(), last);
    placed_count_ = std::unique(placed_.get(), last) - placed_.get();
    return true;
  }
  std::int64_t place_of(I u) const { return std::lower_bound(placed_.get(), placed_.get() + placed_count_, u) - placed_.get(); }

  word* row(I v) const { return bits_.get() + v * words_; }
  void join(I v, std::int64_t column) { row(v)[column / 64] |= word{1} << column % 64; }
  void part_from(I v, I column) { row(v)[column / 64] &= ~(word{1} << column % 64); }
  template <class Visit>
  void for_each_neighbour(I v, const Visit& visit) const {
    for (std::int64_t k = 0; k < words_; ++k)
      for (word left = row(v)[k]; left != 0; left &= left - 1) visit(static_cast<I>(64 * k + std::countr_zero(left)));
  }
  I weigh(I v) const {
    I sum = 0;
    for_each_neighbour(v, [&](I u) { sum += weight_[u]; });
    return sum;
  }

  I least() const {
    I v = gone;
    for (I u = 0; u < n_; ++u)
      if (degree_[u] != gone && (v == gone || degree_[u] < degree_[v])) v = u;
    return v;
  }
  void eliminate(I v) {
    degree_[v] = gone;
    for_each_neighbour(v, [&](I u) {
      if (u >= n_) return;
      for (std::int64_t k = 0; k < words_; ++k) row(u)[k] |= row(v)[k];
      part_from(u, v);
      part_from(u, u);
      degree_[u] = weigh(u);
    });
  }

  const graph<I>&whole_, &part_;
  I* const position_;
  const I n_;
  std::int64_t placed_count_ = 0, words_ = 0;
  work_array<I> placed_, weight_, degree_;
  work_array<word> bits_;
};

// Orders a small part of a graph, whose other neighbours all have their places: always the vertex next whose elimination joins
// the fewest others. Placed neighbours count too, or vertices beside a separator would go first and join much of it.
// position[v] of the whole graph's vertex v gets its place, up to end - 1; it is negative before. False: no memory.
template <class I>
[[nodiscard]] bool order_by_minimum_degree(const graph<I>& whole, const graph<I>& part, I end, I* position) {
  eliminated_part<I> rest(whole, part, position);
  if (!rest.make()) return false;
  rest.eliminate_all(end);
  return true;
}

}  // namespace nuq::solver::ordering
