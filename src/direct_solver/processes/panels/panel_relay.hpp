#pragma once

#include <optional>

#include "direct_solver/processes/panels/node_buffers.hpp"
#include "direct_solver/processes/panels/run_progress.hpp"
#include "platform/core/processes/group.hpp"

namespace nuq::solver {

// The panels of a shared node that come before the process's own, each for some time in one of the slots.
template <class T, class I>
class passing_panels {
 public:
  static constexpr int most_slots = 8;

  passing_panels(const kept_panels<T, I>& kept, I level, I first, I end, const panel_room<T>& l, const panel_room<T>& u)
      : kept_(kept), level_(level), first_(first), l_(l), u_(u) {
    for (I s = first; s < end; ++s) {
      const I column = kept.all.first_column[s - 1], next = kept.all.first_column[s];
      l_size_ = std::max(l_size_, l_before(kept.all, next) - l_before(kept.all, column));
      u_size_ = std::max(u_size_, u_before(kept.all, next) - u_before(kept.all, column));
    }
    slots_ = static_cast<int>(std::clamp<position>(l.length / l_size_, 1, most_slots));
    if (u_size_ > 1) slots_ = static_cast<int>(std::clamp<position>(u.length / u_size_, 1, slots_));
  }

  int slots() const { return slots_; }
  int slot(I s) const { return static_cast<int>((s - first_) % slots_); }
  panel<T, I> at(I s) const {
    return panel_of(kept_.in_buffers(level_, s, l_.values + slot(s) * l_size_, u_.values + slot(s) * u_size_), s);
  }

 private:
  const kept_panels<T, I>& kept_;
  I level_, first_;
  panel_room<T> l_, u_;
  position l_size_ = 1, u_size_ = 1;
  int slots_;
};

// The way of a shared node's panels through its processes. A panel only changes later ones: so each process gets all that come
// before its own from the rank below, and passes them on to the rank above, with its own behind them. That rank needs them
// first. One thread looks after the messages whenever it has finished something else; it never waits for them here.
template <class T, class I>
class panel_relay {
 public:
  panel_relay(const process_call<T, I>& call, I level, I lowest_rank, const distributed::group& processes,
              const passing_panels<T, I>& passing, run_progress<I>& progress)
      : own_panels_(call.kept.at_level(level)),
        processes_(processes),
        rules_(call.rules),
        passing_(passing),
        progress_(progress),
        most_sent_(std::clamp(call.most_sent, 1, depth)),
        started_(progress.first() - 1),
        arrived_(started_),
        sent_(progress.own().first - 1) {
    const auto has_some = [&](int rank) { return !call.kept.shares.of(lowest_rank + static_cast<I>(rank), level).empty(); };
    for (below_ = processes.rank() - 1; below_ > 0 && !has_some(below_);) --below_;
    for (above_ = processes.rank() + 1; above_ < processes.size() && !has_some(above_);) ++above_;
  }

  void advance() {
    const I end = progress_.own().first;
    while (started_ + 1 < end && is_free(started_ + 1)) {
      ++started_;
      incoming_[passing_.slot(started_)] = each_part(
          passing_.at(started_), [&](auto* values, position count) { return processes_.start_receive(values, count, below_); });
    }
    while (arrived_ < started_ && incoming_[passing_.slot(arrived_ + 1)].is_finished()) {
      ++arrived_;
      if (passes_on()) outgoing_[passing_.slot(arrived_)] = send(passing_.at(arrived_));
      progress_.arrive(arrived_);
    }
    while (passes_on() && sent_ < progress_.own().last && progress_.is_there(sent_ + 1) &&
           is_received((sent_ + 1) % most_sent_)) {
      ++sent_;
      const I place = sent_ % most_sent_;
      own_[place] = send(sent_panels_[place].emplace(own_panels_, sent_, false));
    }
  }

  // Whether nothing is under way or to come.
  bool is_finished() {
    if (arrived_ + 1 < progress_.own().first || (passes_on() && sent_ < progress_.own().last)) return false;
    for (int i = 0; i < depth; ++i) {
      if (!outgoing_[i].is_finished() || !is_received(i)) return false;
    }
    return true;
  }

 private:
  static constexpr int depth = passing_panels<T, I>::most_slots;
  struct panel_message {
    distributed::message parts[4];
    bool is_finished() {
      return parts[0].is_finished() && parts[1].is_finished() && parts[2].is_finished() && parts[3].is_finished();
    }
  };

  bool passes_on() const { return above_ < processes_.size(); }
  // An own panel stays in memory until then.
  bool is_received(I place) {
    if (!own_[place].is_finished()) return false;
    sent_panels_[place].reset();
    return true;
  }
  // Whether the panel's slot has been left by the one before.
  bool is_free(I s) {
    const I before = s - passing_.slots();
    return before < progress_.first() || (!progress_.is_needed(before) && outgoing_[passing_.slot(s)].is_finished());
  }
  panel_message send(const panel<T, I>& p) const {
    return each_part(p, [&](auto* values, position count) { return processes_.start_send(values, count, above_); });
  }
  template <class Start>
  panel_message each_part(const panel<T, I>& p, Start&& start) const {
    panel_message all;
    all.parts[0] = start(p.values, p.height * p.width);
    if (!rules_.positive) all.parts[1] = start(p.pivots, p.width);
    if (!rules_.unsymmetric) return all;
    all.parts[2] = start(p.column_pivots, p.width);
    if (p.below() > 0) all.parts[3] = start(p.u_values, p.below() * p.width);
    return all;
  }

  factor<T, I> own_panels_;
  const distributed::group& processes_;
  const factor_rules& rules_;
  const passing_panels<T, I>& passing_;
  run_progress<I>& progress_;
  int most_sent_;
  int below_, above_;
  I started_, arrived_, sent_;
  panel_message incoming_[depth], outgoing_[depth], own_[depth];
  std::optional<held_panel<T, I>> sent_panels_[depth];
};

}  // namespace nuq::solver
