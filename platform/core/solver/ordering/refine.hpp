#pragma once

#include <cstdlib>
#include <cstring>

#include "platform/core/solver/ordering/gain_queue.hpp"

namespace nuq::solver::ordering {

enum side : signed char { left = 0, right = 1, separator = 2 };

// Better is less, the first difference decides.
template <class I>
struct cut_quality {
  I excess;      // weight of the heavier side beyond the limit
  I cost;        // of the cut: its edges, or its vertices
  I difference;  // between the sides
  friend auto operator<=>(const cut_quality&, const cut_quality&) = default;
};

// What an improvement needs, for graphs of up to `count` vertices. One cut after the other may use it.
template <class I>
struct cut_memory {
  // Idle vertices lie apart from the cut, and stay out of the way when the next pass begins.
  enum state : signed char { idle, queued, moved };
  std::int64_t count = 0;
  work_array<I> numbers;
  work_array<side> earlier_side;
  work_array<state> states;

  // False: no memory.
  [[nodiscard]] bool allocate(std::int64_t vertices) {
    count = vertices;
    numbers = make_work<I>(8 * count);
    earlier_side = make_work<side>(2 * count);
    states = make_work<state>(count);
    return numbers && earlier_side && states;
  }
};

// Improves a cut by moving one vertex after another to the side where it gains most, also where that costs something at first;
// the best state is kept. What a move is, and what it gains, is up to Cut: see the two below.
template <class I, class Cut>
class refinement {
 public:
  explicit refinement(const cut_memory<I>& memory)
      : state_(memory.states.get()),
        count_(memory.count),
        numbers_(memory.numbers.get()),
        earlier_side_(memory.earlier_side.get()) {}

  cut_quality<I> improve(const graph<I>& g, side* where, I limit) {
    forget(g.count);
    return improve_known(g, where, limit);
  }
  // To improve the same cut once more would change nothing.
  bool is_settled() const { return is_settled_; }
  // Where the cut lies.
  void forget(I count) { std::fill_n(state_, count, moved); }
  // The same for the cut of a graph whose merged vertices have the sides `merged`, where this was the last cut to be improved:
  // what lay apart from it there does so here.
  cut_quality<I> improve_finer(const graph<I>& g, const I* coarse_of, const side* merged, side* where, I limit) {
    // From the end on, as no vertex has a larger number there.
    for (I v = g.count; v-- > 0;) where[v] = merged[coarse_of[v]], state_[v] = state_[coarse_of[v]];
    return improve_known(g, where, limit);
  }

 protected:
  using state = typename cut_memory<I>::state;
  static constexpr state idle = state::idle, queued = state::queued, moved = state::moved;
  // visit(v) for each vertex that isn't idle. It is so from here on, unless `visit` changes that. Most are idle: eight at a
  // time are passed over.
  template <class Visit>
  void visit_others(const Visit& visit) {
    for (I v = 0; v < graph_->count; ++v) {
      while (v + 8 <= graph_->count && are_idle(v)) v += 8;
      if (v < graph_->count && std::exchange(state_[v], idle) != idle) visit(v);
    }
  }
  bool are_idle(I first) const {  // eight of them
    std::uint64_t all;
    std::memcpy(&all, state_ + first, sizeof all);
    return all == 0;
  }

  I edge_weight(I p) const { return graph_->edge_weight ? graph_->edge_weight[p] : 1; }
  void put(I v, int new_side) {
    changed_[changes_] = v;
    earlier_side_[changes_++] = where_[v];
    weight_[where_[v]] -= graph_->weight[v];
    weight_[new_side] += graph_->weight[v];
    where_[v] = static_cast<side>(new_side);
  }

  const graph<I>* graph_;
  side* where_;
  I weight_[3], cost_;
  gain_queue<I> to_[2];  // for each side the vertices that may move there
  state* state_;

 private:
  // Longer walks through worse states find little more.
  static constexpr int patience = 50;

  cut_quality<I> improve_known(const graph<I>& g, side* where, I limit) {
    graph_ = &g, where_ = where, limit_ = limit;
    std::fill_n(weight_, 3, I{0});
    for (I v = 0; v < g.count; ++v) weight_[where[v]] += g.weight[v];
    cut_quality<I> best{};
    is_settled_ = false;
    for (int pass = 0; pass < 3 && !is_settled_; ++pass) is_settled_ = !improve_once(best, pass == 0);
    return best;
  }

  Cut& cut() { return static_cast<Cut&>(*this); }
  cut_quality<I> quality() const {
    return {std::max<I>(0, std::max(weight_[0], weight_[1]) - limit_), cost_, std::abs(weight_[0] - weight_[1])};
  }

  // False: nothing better than `best`, which the first pass sets.
  bool improve_once(cut_quality<I>& best, bool is_first) {
    I* next = numbers_;
    for (gain_queue<I>& queue : to_) queue.use(next, next + count_, next + 2 * count_), next += 3 * count_;
    changed_ = next;
    changes_ = 0;
    cost_ = cut().fill_queues();
    if (is_first) best = quality();

    std::int64_t kept = 0;
    I kept_weight[3] = {weight_[0], weight_[1], weight_[2]}, kept_cost = cost_;
    for (int since = 0; since < patience; ++since) {
      const int to = choose();
      if (to < 0) break;
      const I v = to_[to].best();
      if (changes_ + 1 + graph_->start[v + 1] - graph_->start[v] > 2 * count_) break;
      cut().move(v, to);
      if (const cut_quality<I> now = quality(); now < best) {
        best = now, kept = changes_, kept_cost = cost_, since = -1;
        std::copy_n(weight_, 3, kept_weight);
      }
    }
    while (changes_ > kept) --changes_, where_[changed_[changes_]] = earlier_side_[changes_];
    std::copy_n(kept_weight, 3, weight_);
    cost_ = kept_cost;
    return kept > 0;
  }

  // The side to which the next vertex goes, -1 when none may move. The lighter side may always grow.
  int choose() const {
    const int lighter = weight_[0] <= weight_[1] ? 0 : 1, heavier = 1 - lighter;
    const bool may_grow = !to_[heavier].empty() && weight_[heavier] + graph_->weight[to_[heavier].best()] <= limit_;
    if (to_[lighter].empty()) return may_grow ? heavier : -1;
    return may_grow && to_[heavier].gain(to_[heavier].best()) > to_[lighter].gain(to_[lighter].best()) ? heavier : lighter;
  }

  I limit_;
  std::int64_t count_, changes_ = 0;
  bool is_settled_ = false;
  I* changed_;  // in this order; a vertex may change twice
  I* numbers_;
  side* earlier_side_;
};

// Two halves with few edges between them.
template <class I>
class edge_cut : public refinement<I, edge_cut<I>> {
 public:
  using refinement<I, edge_cut>::refinement;

 private:
  friend refinement<I, edge_cut>;

  // What moving v gains, and the weight of its edges to the other side.
  struct edges {
    I gain, across;
  };
  edges edges_of(I v) const {
    const side own = this->where_[v];
    I across = 0, all = 0;
    for (I p = this->graph_->start[v]; p < this->graph_->start[v + 1]; ++p) {
      const I edge = this->edge_weight(p);
      all += edge;
      across += this->where_[this->graph_->neighbour[p]] != own ? edge : 0;
    }
    return {2 * across - all, across};
  }
  I fill_queues() {
    I twice = 0;
    this->visit_others([&](I v) {
      const edges of_v = edges_of(v);
      if (of_v.across == 0) return;
      enter(v, of_v.gain);
      twice += of_v.across;
    });
    return twice / 2;
  }
  void enter(I v, I gain) {
    this->to_[1 - this->where_[v]].add(v, gain);
    this->state_[v] = this->queued;
  }
  void move(I v, int to) {
    this->cost_ -= this->to_[to].gain(v);
    this->to_[to].remove(v);
    this->state_[v] = this->moved;
    this->put(v, to);
    for (I p = this->graph_->start[v]; p < this->graph_->start[v + 1]; ++p) {
      const I u = this->graph_->neighbour[p], edge = this->edge_weight(p);
      if (this->state_[u] == this->queued) {
        const int away = 1 - this->where_[u];
        this->to_[away].change(u, away == to ? 2 * edge : -2 * edge);
      } else if (this->state_[u] == this->idle) {
        enter(u, edges_of(u).gain);
      }
    }
  }
};

// Two halves without edges between them, and a light separator. One of its vertices moves to a side and pulls its neighbours on
// the other side in.
template <class I>
class vertex_cut : public refinement<I, vertex_cut<I>> {
 public:
  using refinement<I, vertex_cut>::refinement;

 private:
  friend refinement<I, vertex_cut>;

  I fill_queues() {
    this->visit_others([&](I v) {
      if (this->where_[v] == separator) enter(v);
    });
    return this->weight_[separator];
  }
  void enter(I v) {
    I beside[3] = {0, 0, 0};
    for (I p = this->graph_->start[v]; p < this->graph_->start[v + 1]; ++p) {
      const I u = this->graph_->neighbour[p];
      beside[this->where_[u]] += this->graph_->weight[u];
    }
    for (int to : {left, right}) this->to_[to].add(v, this->graph_->weight[v] - beside[1 - to]);
    this->state_[v] = this->queued;
  }
  void change_neighbours(I v, int to, I by) {
    for (I p = this->graph_->start[v]; p < this->graph_->start[v + 1]; ++p)
      if (const I u = this->graph_->neighbour[p]; this->state_[u] == this->queued) this->to_[to].change(u, by);
  }
  void move(I v, int to) {
    const int from = 1 - to;
    for (gain_queue<I>& queue : this->to_) queue.remove(v);
    this->state_[v] = this->moved;
    this->put(v, to);
    change_neighbours(v, from, -this->graph_->weight[v]);
    for (I p = this->graph_->start[v]; p < this->graph_->start[v + 1]; ++p) {
      const I u = this->graph_->neighbour[p];
      if (this->where_[u] != from) continue;
      this->put(u, separator);
      change_neighbours(u, to, this->graph_->weight[u]);
      if (this->state_[u] != this->moved) enter(u);
    }
    this->cost_ = this->weight_[separator];
  }
};

}  // namespace nuq::solver::ordering
