#pragma once

#include <array>
#include <limits>
#include <type_traits>

#include "platform/core/solver/ordering/coarsen.hpp"
#include "platform/core/solver/ordering/refine.hpp"

namespace nuq::solver::ordering {

// Finds a light set of vertices without which a graph falls into two halves. Pairs of vertices are merged until the graph is
// small, it is cut there, and the cut is refined on the way back.
//
// Large graphs go that way back several times, each time from another cut. Only at the end is it seen which separator is the
// lightest: merged vertices tell little. It costs a fifth of the time, and saves a fifth of the work of factoring grids in
// space.
//
// There are two kinds of cut: one through few edges, which becomes a separator at the end, and one that is a separator all
// along. On grids whose points have few neighbours the second finds slanted planes, which leave better parts; elsewhere the
// weights of merged vertices mislead it, and the first is up to a third lighter. After two tries with both, only the better
// kind goes on.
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
    scratch_ = make_work<I>(2 * static_cast<std::int64_t>(g.count));
    for (work_array<side>& sides : sides_) sides = make_work<side>(g.count);
    if (!scratch_ || !sides_[0] || !sides_[1] || !vertices_.allocate(g.count) || !edges_.allocate(g.count)) return false;
    if (!coarsen(g, static_cast<I>(0.015 * total))) return false;

    // The first separators of a dissection decide most of the fill.
    const int tries = g.count < 6000 ? 1 : 8 * effort_;
    lightest_ = {std::numeric_limits<I>::max(), 0, 0};
    for (int done = 0; done < tries; ++done) {
      const bool both = done < 2;
      if (both || !through_edges_) try_once(g, vertices_, limit_, where);
      if (both || through_edges_) try_once(g, edges_, edge_limit_, where);
    }
    return true;
  }

 private:
  static constexpr int coarsest = 60;
  static constexpr int most_levels = 40;

  struct level {
    graph<I> merged;
    work_array<I> coarse_of;  // for the vertices of the level before
  };
  const graph<I>& graph_at(const graph<I>& g, int depth) const { return depth == 0 ? g : levels_[depth - 1].merged; }

  bool coarsen(const graph<I>& g, I heaviest_pair) {
    I *mate = scratch_.get(), *place = mate + g.count;
    for (depth_ = 0; depth_ < most_levels; ++depth_) {
      const graph<I>& fine = graph_at(g, depth_);
      level& next = levels_[depth_];
      if (fine.count <= coarsest) break;
      next.coarse_of = make_work<I>(fine.count);
      if (!next.coarse_of) return false;
      match(fine, heaviest_pair, random_, mate, place);
      const I count = number_pairs(fine, mate, next.coarse_of.get());
      if (count > 0.95 * fine.count) break;
      if (!contract(fine, count, mate, next.coarse_of.get(), place, next.merged)) return false;
    }
    return true;
  }

  // One cut of the smallest graph, refined up to the whole one. `where` gets it if it is the lightest so far.
  template <class Cut>
  void try_once(const graph<I>& g, Cut& cut, I limit, side* where) {
    constexpr bool through_edges = std::is_same_v<Cut, edge_cut<I>>;
    side *now = sides_[0].get(), *other = sides_[1].get();
    const graph<I>& smallest = graph_at(g, depth_);
    cut_quality<I> best{};
    for (int k = 0; k < 2 * effort_; ++k) {
      grow(smallest, other);
      if (!through_edges) make_separator(smallest, other);
      const auto quality = cut.improve(smallest, other, limit);
      if (k == 0 || quality < best) best = quality, std::swap(now, other);
    }
    // The last of these cuts wasn't always the best.
    cut.forget(smallest.count);
    for (int depth = depth_; depth-- > 0; std::swap(now, other))
      best = cut.improve_finer(graph_at(g, depth), levels_[depth].coarse_of.get(), now, other, limit);
    if (through_edges) make_separator(g, now);
    if (through_edges || depth_ == 0 || !cut.is_settled()) best = vertices_.improve(g, now, limit_);
    if (best < lightest_) {
      lightest_ = best;
      through_edges_ = through_edges;
      std::copy_n(now, g.count, where);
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
  int effort_;
  random_numbers random_;
  I limit_ = 0, edge_limit_ = 0;
  edge_cut<I> edges_;
  vertex_cut<I> vertices_;
  std::array<level, most_levels> levels_;
  int depth_ = 0;  // levels in use
  cut_quality<I> lightest_{};
  bool through_edges_ = false;  // the kind of the lightest
  work_array<I> scratch_;
  work_array<side> sides_[2];
};

}  // namespace nuq::solver::ordering
