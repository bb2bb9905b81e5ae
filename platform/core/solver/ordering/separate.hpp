#pragma once

#include "platform/core/solver/ordering/coarsen.hpp"
#include "platform/core/solver/ordering/refine.hpp"

namespace nuq::solver::ordering {

// Finds a light set of vertices without which a graph falls into two halves. Pairs of vertices are merged until the graph is
// small, several cuts are tried there, and the best is refined on the way back.
//
// Two kinds of cut take that way together, and the lighter separator wins: one through few edges, which becomes a separator at
// the end, and one that is a separator all along. On grids whose points have few neighbours the second finds slanted planes,
// which leave better parts; elsewhere the weights of merged vertices mislead it, and the first is up to a third lighter.
template <class I>
class separator_search {
 public:
  // The heavier side has at most that share of the weight. More cuts are tried if `effort` is above 1.
  separator_search(double share, int effort, std::uint64_t seed) : share_(share), effort_(effort), random_(seed) {}

  // `where` gets the side of each vertex. False: no memory.
  [[nodiscard]] bool run(const graph<I>& g, side* where) {
    if (g.count == 0) return true;
    const I total = g.total_weight();
    // What no side could hold beside others is the separator itself. Others must leave something on both sides.
    const I* heaviest = std::max_element(g.weight, g.weight + g.count);
    if (*heaviest >= 0.3 * total) {
      std::fill_n(where, g.count, left);
      where[heaviest - g.weight] = separator;
      return true;
    }
    limit_ = static_cast<I>(share_ * total);
    // Refined as a separator it may shift a little more.
    edge_limit_ = static_cast<I>((share_ - 0.05) * total);
    heaviest_pair_ = static_cast<I>(0.015 * total);
    first_cuts_ = (g.count < 3000 ? 4 : 8) * effort_;  // the first separators of a dissection decide most of the fill
    scratch_ = make_work<I>(2 * static_cast<std::int64_t>(g.count));
    trial_ = make_work<side>(g.count);
    const auto halves = make_work<side>(g.count);
    if (!scratch_ || !trial_ || !halves || !vertices_.allocate(g.count) || !edges_.allocate(g.count)) return false;
    if (!search(g, where, halves.get())) return false;
    make_separator(g, halves.get());
    const auto quality = vertices_.improve(g, halves.get(), limit_);
    if (quality < vertices_.improve(g, where, limit_)) std::copy_n(halves.get(), g.count, where);
    return true;
  }

 private:
  static constexpr int coarsest = 60;

  bool search(const graph<I>& g, side* where, side* halves) {
    if (g.count <= coarsest) return try_cuts(g, where, halves), true;
    const auto coarse_of = make_work<I>(g.count);
    if (!coarse_of) return false;
    I *mate = scratch_.get(), *place = mate + g.count;
    match(g, heaviest_pair_, random_, mate, place);
    const I count = number_pairs(g, mate, coarse_of.get());
    if (count > 0.95 * g.count) return try_cuts(g, where, halves), true;

    graph<I> coarse;
    const auto coarse_where = make_work<side>(count), coarse_halves = make_work<side>(count);
    if (!coarse_where || !coarse_halves || !contract(g, count, mate, coarse_of.get(), place, coarse)) return false;
    if (!search(coarse, coarse_where.get(), coarse_halves.get())) return false;
    for (I v = 0; v < g.count; ++v) where[v] = coarse_where[coarse_of[v]], halves[v] = coarse_halves[coarse_of[v]];
    vertices_.improve(g, where, limit_);
    edges_.improve(g, halves, edge_limit_);
    return true;
  }

  void try_cuts(const graph<I>& g, side* where, side* halves) {
    cut_quality<I> best{}, best_halves{};
    side* trial = trial_.get();
    for (int cut = 0; cut < first_cuts_; ++cut) {
      grow(g, trial);
      const auto quality = edges_.improve(g, trial, edge_limit_);
      if (cut == 0 || quality < best_halves) best_halves = quality, std::copy_n(trial, g.count, halves);
      grow(g, trial);
      make_separator(g, trial);
      const auto separator_quality = vertices_.improve(g, trial, limit_);
      if (cut == 0 || separator_quality < best) best = separator_quality, std::copy_n(trial, g.count, where);
    }
  }

  // Half of the weight around some vertex, ring by ring.
  void grow(const graph<I>& g, side* where) {
    std::fill_n(where, g.count, right);
    I* queue = scratch_.get();
    const I half = g.total_weight() / 2;
    I next = static_cast<I>(random_.below(g.count));
    for (I grown = 0, head = 0, tail = 0; grown < half; ++head) {
      if (head == tail) {
        while (where[next] == left) next = next + 1 < g.count ? next + 1 : 0;
        queue[tail++] = next;
      }
      const I v = queue[head];
      where[v] = left;
      grown += g.weight[v];
      for (I p = g.start[v]; p < g.start[v + 1]; ++p) {
        const I u = g.neighbour[p];
        if (where[u] == right) queue[tail++] = u, where[u] = separator;  // in the queue
      }
    }
    for (I v = 0; v < g.count; ++v)
      if (where[v] == separator) where[v] = right;
  }

  // The lighter shore of the border.
  void make_separator(const graph<I>& g, side* where) {
    const auto borders = [&](I v) {
      return std::any_of(g.neighbour + g.start[v], g.neighbour + g.start[v + 1], [&](I u) { return where[u] == 1 - where[v]; });
    };
    I shore[2] = {0, 0};
    for (I v = 0; v < g.count; ++v)
      if (borders(v)) shore[where[v]] += g.weight[v];
    const side lighter = shore[left] <= shore[right] ? left : right;
    for (I v = 0; v < g.count; ++v)
      if (where[v] == lighter && borders(v)) where[v] = separator;
  }

  double share_;
  int effort_, first_cuts_ = 0;
  random_numbers random_;
  I limit_ = 0, edge_limit_ = 0, heaviest_pair_ = 0;
  edge_cut<I> edges_;
  vertex_cut<I> vertices_;
  work_array<I> scratch_;
  work_array<side> trial_;
};

}  // namespace nuq::solver::ordering
