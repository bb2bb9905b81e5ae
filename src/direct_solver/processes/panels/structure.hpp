#pragma once

#include "direct_solver/processes/panels/kept_panels.hpp"
#include "direct_solver/processes/panels/shared_range.hpp"
#include "direct_solver/processes/panels/store.hpp"
#include "platform/core/processes/agreement.hpp"

namespace nuq::solver {

// What all processes hand over for a factorisation. Process 0 has the whole structure, the matrix and room for its own share
// of the factor; the others have the scalars and a store, and everything else becomes theirs on the way.
template <class T, class I>
struct shared_call : factor_call<T, I> {
  process_store store;
  I matrix;     // which one of those that have this structure, from 1
  bool varies;  // the blocks' sizes differ
  const I* column_panel;
  target_lists<I> targets;
  position update_count;
  tree_table<I> tree;
};

// Gives every process its part of the structure, unless all have it from an earlier factorisation.
template <class T, class I>
class structure_exchange {
 public:
  structure_exchange(shared_call<T, I>& call, const distributed::group& all)
      : call_(call), all_(all), is_root_(all.rank() == 0) {}

  // False, on all processes alike: one of them has no memory.
  [[nodiscard]] bool run() {
    is_new_ = !distributed::all_have(all_, is_root_ || call_.store.is_filled());
    if (is_new_ && !is_root_) call_.store.release(call_.matrix);
    counts_ = make_work<std::int64_t>(2 * all_.size());
    all_.broadcast(&call_.update_count, 1);
    bool has_all = counts_ != nullptr && has_records();
    each_whole([&](int place, auto& array, position length) { has_all = has_all && has(place, array, length); });
    if (!distributed::all_have(all_, has_all)) return false;
    if (is_new_) each_whole([&](int, auto& array, position length) { broadcast(array, length); });

    if (!find_shares()) return false;
    each_part([&](int place, auto& array, position length) { has_all = has_all && has(place, array, length); });
    if (!distributed::all_have(all_, has_all)) return false;
    if (is_new_) send_parts();
    return true;
  }

  // Whether the processes' stores have been filled in this call.
  bool is_new() const { return is_new_; }
  const process_tree<I>& tree() const { return tree_; }
  const process_shares<I>& shares() const { return shares_; }
  I rank() const { return static_cast<I>(all_.rank()); }

  // Hands out an array of process 0, which has as much for each column as `starts` tell: each other process gets what belongs
  // to its panels.
  template <class E, class P>
  void deal(const E* from, const P* starts, position size, E* to) const {
    for (I level = 0; level < tree_.levels(); ++level) {
      scatter(from, to + tree_.level_start(starts, rank(), level) * size, [&](I rank) {
        const supernode_range<I> share = tree_.share(rank, level);
        const position length = tree_.length(starts, share) * size;
        return std::pair(length > 0 ? (starts[call_.all.first_column[share.first - 1] - 1] - 1) * size : 0, length);
      });
    }
  }

 private:
  using store = process_store;

  // visit(place in the store, array, its length): first the arrays that every process has whole.
  template <class Visit>
  void each_whole(Visit&& visit) {
    factor<T, I>& all = call_.all;
    const position panels = all.count, order = call_.order;
    visit(store::first_column, all.first_column, panels + 1);
    visit(store::row_start, all.row_start, panels + 1);
    visit(store::column_start, all.column_start, order + 1);
    visit(store::column_panel, call_.column_panel, order);
    visit(store::update_start, call_.updates.start, panels + 1);
    visit(store::has_updates, call_.updates.has_any, panels);
    visit(store::update_source, call_.updates.source, call_.update_count);
    visit(store::update_rows, call_.updates.rows, call_.update_count);
    visit(store::target_start, call_.targets.start, panels + 1);
    visit(store::map_column_start, call_.entries.column_start, order + 1);
    visit(store::tree, call_.tree.pairs, 4 * position{call_.tree.leaves});
    if (call_.rules.unsymmetric) {
      visit(store::u_column_start, all.u_column_start, order + 1);
      visit(store::u_map_column_start, call_.entries.u_column_start, order + 1);
    }
    if (call_.varies) {
      visit(store::block_value_start, all.places.value_start, order + 1);
      visit(store::scalar_start, all.shape.start, order + 1);
    }
  }
  // Then those whose length depends on the first ones, or on the process's share.
  template <class Visit>
  void each_part(Visit&& visit) {
    factor<T, I>& all = call_.all;
    const position rows = tree_.row_count(tree_.leaves_of(rank())) + tree_.row_count(tree_.separators());
    const position targets = call_.targets.start[all.count] - 1, scalars = all.shape.before(call_.order + 1);
    visit(store::target_column, call_.targets.column, targets);
    visit(store::target_rows, call_.targets.rows, targets);
    visit(store::rows, all.rows, rows);
    if (call_.varies) visit(store::row_offset, all.places.row_offset, rows);
    visit(store::map_target, call_.entries.target, tree_.length(call_.entries.column_start, rank()));
    visit(store::pivots, all.pivots, scalars);
    if (!call_.rules.unsymmetric) return;
    visit(store::u_map_target, call_.entries.u_target, tree_.length(call_.entries.u_column_start, rank()));
    visit(store::column_pivots, all.column_pivots, scalars);
  }

  void send_parts() {
    const position targets = call_.targets.start[call_.all.count] - 1;
    broadcast(call_.targets.column, targets);
    broadcast(call_.targets.rows, targets);
    send_rows(call_.all.rows);
    if (call_.varies) send_rows(call_.all.places.row_offset);
    deal(call_.entries.target, call_.entries.column_start, 1, const_cast<position*>(call_.entries.target));
    if (!call_.rules.unsymmetric) return;
    deal(call_.entries.u_target, call_.entries.u_column_start, 1, const_cast<position*>(call_.entries.u_target));
  }

  // Row lists, or what stands beside them: of the process's leaves, then of all separators.
  template <class E>
  void send_rows(const E* rows) const {
    const auto start = [&](supernode_range<I> panels) {
      return panels.empty() ? 0 : call_.all.row_start[panels.first - 1] - 1;
    };
    scatter(rows, const_cast<E*>(rows), [&](I rank) {
      const supernode_range<I> leaves = tree_.leaves_of(rank);
      return std::pair(start(leaves), tree_.row_count(leaves));
    });
    const supernode_range<I> top = tree_.separators();
    broadcast(rows + (is_root_ ? start(top) : tree_.row_count(tree_.leaves_of(rank()))), tree_.row_count(top));
  }

  // part(rank): where a process's part starts, and its length. Process 0 has everything already.
  template <class E, class Part>
  void scatter(const E* from, E* to, Part&& part) const {
    std::int64_t *const counts = counts_.get(), *const starts = counts + all_.size();
    for (int rank = 0; rank < all_.size(); ++rank) {
      const auto [start, length] = part(static_cast<I>(rank));
      starts[rank] = start;
      counts[rank] = rank == 0 ? 0 : length;
    }
    all_.scatter(from, counts, starts, is_root_ ? nullptr : to, counts[all_.rank()]);
  }
  template <class E>
  void broadcast(const E* array, position length) const {
    if (length > 0) all_.broadcast(const_cast<E*>(array), length);
  }

  template <class E>
  bool has(int place, E*& array, position length) {
    if (is_root_) return true;
    if (is_new_) call_.store[place] = make_work<std::remove_const_t<E>>(std::max<position>(length, 1)).release();
    array = static_cast<E*>(call_.store[place]);
    return array != nullptr;
  }
  // Whatever holds other things starts empty.
  bool has_records() {
    if (is_root_ || !is_new_) return true;
    const auto make = [&](int place, int words) {
      std::int64_t* const record = make_work<std::int64_t>(words).release();
      if (record != nullptr) std::fill_n(record, words, 0);
      call_.store[place] = record;
      return record != nullptr;
    };
    return make(store::sizes, store::size_count) && (!call_.varies || make(store::blocks, store::block_count));
  }

  // Every process finds the same, from the same numbers.
  bool find_shares() {
    shares_.processes = static_cast<I>(all_.size());
    shares_.leaves = call_.tree.leaves;
    work_array<I> panels = make_work<I>(shares_.panel_words(shares_.processes, shares_.leaves));
    work_array<I> ranks = make_work<I>(shares_.rank_words(shares_.leaves));
    if (!distributed::all_have(all_, panels && ranks)) return false;
    shares_.panels = panels.get();
    shares_.ranks = ranks.get();
    shares_.share_out(call_.tree, call_.all.first_column);
    tree_ = {call_.tree, shares_, call_.all};
    if (is_root_) {
      panels_ = std::move(panels);
      ranks_ = std::move(ranks);
    } else {
      keep(store::panels, panels);
      keep(store::ranks, ranks);
    }
    return true;
  }
  void keep(int place, work_array<I>& array) {
    const work_array<I> before(static_cast<I*>(call_.store[place]));
    call_.store[place] = array.release();
  }

  shared_call<T, I>& call_;
  const distributed::group& all_;
  bool is_root_;
  bool is_new_ = true;
  work_array<std::int64_t> counts_;
  work_array<I> panels_, ranks_;  // of process 0, which has no store
  process_shares<I> shares_;
  process_tree<I> tree_;
};

}  // namespace nuq::solver
