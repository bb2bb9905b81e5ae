#pragma once

#include <array>
#include <atomic>
#include <limits>
#include <optional>
#include <tuple>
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
// kind goes on, also where the halves are cut. Tries don't need each other's results, so that several threads may make them.
template <class I>
class separator_search {
 public:
  // The heavier side has at most that share of the weight. More cuts are tried if `effort` is above 1. through_edges: the
  // better kind, if it is known.
  separator_search(double share, int effort, std::optional<bool> through_edges, std::uint64_t seed)
      : share_(share), effort_(effort), through_edges_(through_edges), random_(seed) {}

  // `where` gets the side of each vertex. share(count, members, step) calls step(member, k) for each k below `count`; calls at
  // the same time have different members. False: no memory.
  template <class Share>
  [[nodiscard]] bool run(const graph<I>& g, side* where, const Share& share) {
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
    if (!coarsen(g, static_cast<I>(0.015 * total))) return false;

    // The first separators of a dissection decide most of the fill.
    const int tries = g.count < 6000 ? 1 : (g.count < 16'000 ? 4 : 8) * effort_;
    const int with_both = through_edges_ ? 0 : std::min(tries, 2);
    // Together the members' memory stays small beside the factor.
    const int members = tries == 1 ? 1 : std::clamp(static_cast<int>(64e6 / g.count), 1, most_members);
    std::atomic<bool> complete{true};
    const auto make = [&](int first, int count, const auto& is_through_edges) {
      share(count, members, [&](int member, int k) {
        if (!try_once(g, members_[member], first + k, is_through_edges(k))) complete.store(false, std::memory_order_relaxed);
      });
    };
    if (!through_edges_) {
      make(0, 2 * with_both, [](int k) { return k % 2 == 1; });
      through_edges_ = lightest().through_edges;
    }
    make(2 * with_both, tries - with_both, [&](int) { return *through_edges_; });
    if (!complete) return false;
    std::copy_n(lightest().kept.get(), g.count, where);
    return true;
  }

  std::optional<bool> through_edges() const { return through_edges_; }

 private:
  static constexpr int coarsest = 60;
  static constexpr int most_levels = 40;
  static constexpr int most_members = 6;

  struct level {
    graph<I> merged;
    work_array<I> coarse_of;  // for the vertices of the level before
  };
  const graph<I>& graph_at(const graph<I>& g, int depth) const { return depth == 0 ? g : levels_[depth - 1].merged; }

  // Who makes tries, with the lightest separator among them; of equal ones the first.
  struct member {
    cut_memory<I> memory;
    work_array<side> now, other, kept;
    work_array<I> queue;
    cut_quality<I> quality{std::numeric_limits<I>::max(), 0, 0};
    int number = std::numeric_limits<int>::max();
    bool through_edges = false;

    // `kept` comes last: it tells whether all is there.
    [[nodiscard]] bool allocate(I count, I smallest) {
      return memory.allocate(count) && (queue = make_work<I>(smallest)) && (now = make_work<side>(count)) &&
             (other = make_work<side>(count)) && (kept = make_work<side>(count));
    }
    friend bool operator<(const member& a, const member& b) {
      return std::tie(a.quality, a.number) < std::tie(b.quality, b.number);
    }
  };
  const member& lightest() const { return *std::min_element(members_.begin(), members_.end()); }

  bool coarsen(const graph<I>& g, I heaviest_pair) {
    const auto scratch = make_work<I>(2 * static_cast<std::int64_t>(g.count));
    if (!scratch) return false;
    I *mate = scratch.get(), *place = mate + g.count;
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

  [[nodiscard]] bool try_once(const graph<I>& g, member& own, int number, bool through_edges) {
    if (!own.kept && !own.allocate(g.count, graph_at(g, depth_).count)) return false;
    random_numbers random = random_;
    random.skip(static_cast<std::uint64_t>(number) * cuts());
    const cut_quality<I> quality =
        through_edges ? find_cut<edge_cut<I>>(g, own, random) : find_cut<vertex_cut<I>>(g, own, random);
    if (std::tie(quality, number) < std::tie(own.quality, own.number)) {
      own.quality = quality, own.number = number, own.through_edges = through_edges;
      std::swap(own.now, own.kept);
    }
    return true;
  }
  int cuts() const { return 2 * effort_; }

  // The best of some cuts of the smallest graph, refined up to the whole one.
  template <class Cut>
  cut_quality<I> find_cut(const graph<I>& g, member& own, random_numbers& random) const {
    constexpr bool through_edges = std::is_same_v<Cut, edge_cut<I>>;
    const I limit = through_edges ? edge_limit_ : limit_;
    work_array<side>&now = own.now, &other = own.other;
    const graph<I>& smallest = graph_at(g, depth_);
    Cut cut(own.memory);
    cut_quality<I> best{};
    for (int k = 0; k < cuts(); ++k) {
      grow(smallest, random, own.queue.get(), other.get());
      if (!through_edges) make_separator(smallest, other.get());
      const auto quality = cut.improve(smallest, other.get(), limit);
      if (k == 0 || quality < best) best = quality, std::swap(now, other);
    }
    // The last of these cuts wasn't always the best.
    cut.forget(smallest.count);
    for (int depth = depth_; depth-- > 0; std::swap(now, other))
      best = cut.improve_finer(graph_at(g, depth), levels_[depth].coarse_of.get(), now.get(), other.get(), limit);
    if (through_edges) make_separator(g, now.get());
    if (through_edges || depth_ == 0 || !cut.is_settled()) best = vertex_cut<I>(own.memory).improve(g, now.get(), limit_);
    return best;
  }

  // Half of the weight around some vertex, ring by ring.
  static void grow(const graph<I>& g, random_numbers& random, I* queue, side* where) {
    std::fill_n(where, g.count, right);
    const I half = g.total_weight() / 2;
    I next = static_cast<I>(random.below(g.count));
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
  static void make_separator(const graph<I>& g, side* where) {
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
  std::optional<bool> through_edges_;
  random_numbers random_;
  I limit_ = 0, edge_limit_ = 0;
  std::array<level, most_levels> levels_;
  int depth_ = 0;  // levels in use
  std::array<member, most_members> members_;
};

}  // namespace nuq::solver::ordering
