/*
 * Factors one matrix across several processes and leaves each process holding its own panels.
 * Structure and memory are settled first, because every later step exchanges messages and a
 * process that dropped out would leave the others waiting. Process 0 then lists the matrix's
 * values and deals them out, the threads of each process place them in cleared panels, and a walk
 * over the tree's levels does the arithmetic. Pivots and counts are collected on process 0 at the
 * end. The steps share call_, whose pointers lead to a process's own arrays once memory is
 * allocated, and part_, a copy made after that for the walk.
 */
#pragma once

#include "direct_solver/factor/team.hpp"
#include "direct_solver/processes/panels/levels.hpp"
#include "direct_solver/processes/panels/node_buffers.hpp"
#include "direct_solver/processes/panels/structure.hpp"

namespace nuq::solver {

// A factorisation by several processes, from the matrix on process 0 to the panels where they stay. All processes call it
// alike. A process whose memory is short tells the others before any of them waits for it.
template <class T, class I>
class shared_factorisation {
 public:
  shared_factorisation(shared_call<T, I>& call, const distributed::group& all)
      : call_(call), all_(all), structure_(call, all), is_root_(all.rank() == 0), part_{call, {}} {}

  // The same status everywhere, or the matrix's row at which it isn't positive definite. `counts` are complete on
  // process 0, and 0 on the others.
  std::int64_t run(int threads, pivot_counts& counts) {
    // A process for which the structure fails skips the agreement on memory, so structure_.run()
    // has to give the same answer everywhere.
    if (!structure_.run() || !distributed::all_have(all_, has_memory(threads))) {
      // An older structure has factors of other matrices, which stay.
      if (structure_.is_new() && !is_root_) call_.store.release(call_.matrix);
      return status::out_of_memory;
    }
    // Process 0's limits replace those of the others, before describe_storage() copies the call.
    all_.broadcast(&call_.limits.usual, 1);
    all_.broadcast(&call_.limits.least, 1);
    describe_storage();
    send_values();
    // The maps and work arrays have room for the thread count given to run(), so this count may
    // fall here but must not rise.
    threads = paying_threads_for(call_.all, static_cast<double>(call_.all.shape.size), sizeof(T), threads);
    run_team(threads, [&](int thread, int size) { assemble_share(thread, size); });
    // The values now stand in the panels. u_list_ points into the same array and is not to be used
    // from here on.
    list_.reset();

    const level_groups groups(structure_.tree(), all_);
    level_walk<T, I> walk(part_, structure_.tree(), call_.targets, call_.column_panel, groups, buffers_.l(), buffers_.u());
    std::int64_t result = distributed::agree(all_, walk.run(threads, counts));
    // This comes before the return on failure, since the sums need every process, whatever the
    // result.
    gather(counts);
    if (result <= 0) return result;
    // The failed row is counted from 1 in the factor's order. Only process 0 translates it, so 3
    // becomes permutation[2], and the others then get that number by the broadcast.
    if (is_root_ && call_.permutation != nullptr) result = call_.permutation[result - 1];
    all_.broadcast(&result, 1);
    return result;
  }

  // Where this process has its panels.
  const kept_panels<T, I>& kept() const { return part_.kept; }

 private:
  const process_tree<I>& tree() const { return structure_.tree(); }
  I rank() const { return structure_.rank(); }
  position area() const { return call_.all.shape.size * call_.all.shape.size; }
  const position* value_start() const { return call_.varies ? call_.all.places.value_start : call_.all.column_start; }
  // What one step in value_start() is worth: a single number where block sizes vary, otherwise a
  // whole block, such as 9 numbers for blocks of size 3.
  position value_size() const { return call_.varies ? 1 : area(); }

  // On processes other than 0 this also points call_ at the arrays allocated here, so it must run
  // before describe_storage(). Those for maps, work and done belong to this object and last no
  // longer than it does.
  bool has_memory(int threads) {
    const bool has_u = call_.rules.unsymmetric;
    const position l = list_length(call_.entries.column_start), u = has_u ? list_length(call_.entries.u_column_start) : 0;
    list_ = make_work<T>(l + u);
    u_list_ = list_.get() + l;
    gathered_ = make_work<I>(scalars());
    if (!list_ || !buffers_.allocate(tree(), call_.all) || !gathered_) return false;
    if (is_root_) return true;

    // One array serves two purposes, with a stretch of `order` for each thread in both halves. For
    // 4 threads and order 1000 it has 8000 places, and call_.places begins at 4000.
    maps_ = make_work<position>(2 * threads * position{call_.order});
    work_ = make_work<T>(threads * call_.work_length);
    done_ = make_work<I>(call_.all.count);
    call_.maps = maps_.get();
    call_.places = maps_.get() + threads * position{call_.order};
    call_.work = work_.get();
    call_.done = done_.get();
    return maps_ && work_ && done_ && has_factor(process_store::values, call_.all.values, value_start(), value_size()) &&
           (!has_u || has_factor(process_store::u_values, call_.all.u_values, call_.all.u_column_start, area()));
  }
  position scalars() const { return call_.all.shape.before(call_.order + 1); }
  // Process 0 needs room for the whole matrix, the others only for their share. Starts count from
  // 1: if the last is 6 and a block has 4 numbers, process 0 needs (6 - 1) * 4 = 20.
  position list_length(const I* starts) const {
    return area() * (is_root_ ? starts[call_.order] - 1 : tree().length(starts, rank()));
  }

  // An array that the store already has for this matrix is used again, old values included. A new
  // one passes to the store and outlives this object; a process without panels still asks for one
  // number.
  bool has_factor(int table, T*& values, const position* starts, position size) {
    void*& kept = static_cast<void**>(call_.store[table])[call_.matrix - 1];
    if (kept == nullptr) kept = make_work<T>(std::max<position>(tree().length(starts, rank()) * size, 1)).release();
    values = static_cast<T*>(kept);
    return values != nullptr;
  }

  void describe_storage() {
    static_cast<factor_call<T, I>&>(part_) = call_;
    // The walk gets neither entries nor permutation: the values are in place before it starts, and
    // run() translates a failed row itself.
    part_.entries = {};
    part_.permutation = nullptr;
    part_.kept = panels_kept_by(rank(), call_.all, tree(), structure_.shares());
    std::fill_n(call_.done, call_.all.count, I(0));
    part_.total_work = part_.own_work();
    if (!is_root_) keep_sizes();
  }

  // For the solves to come.
  void keep_sizes() const {
    using store = process_store;
    const store& to = call_.store;
    const supernode_range<I> own = tree().share(rank(), 0), leaves = tree().leaves_of(rank());
    // Without panels of its own at level 0, a process takes column 1, so that the reads of the
    // start tables below stay within them.
    const I column = own.empty() ? 1 : call_.all.first_column[own.first - 1];
    to.size(store::own_length) = tree().length(value_start(), own);
    to.size(store::leaf_rows) = tree().row_count(leaves);
    to.size(store::first_value) = value_start()[column - 1];
    to.size(store::first_row) = leaves.empty() ? 1 : call_.all.row_start[leaves.first - 1];
    to.size(store::pivots_diagonally) = call_.rules.pivoting != pivoting::bunch_kaufman;
    if (!call_.rules.unsymmetric) return;
    to.size(store::own_u_length) = tree().length(call_.all.u_column_start, own);
    to.size(store::first_u_value) = call_.all.u_column_start[column - 1];
  }

  // Each one goes to one process, in the order in which that process needs them.
  void send_values() {
    if (is_root_) {
      assembly<T, I>(call_.all, call_.entries, call_.permutation, call_.order, call_.rules, call_.from)
          .list(list_.get(), u_list_);
    }
    // Source and destination are the same array: the full list on process 0, room for the own
    // share on the others.
    structure_.deal(list_.get(), call_.entries.column_start, area(), list_.get());
    if (call_.rules.unsymmetric) structure_.deal(u_list_, call_.entries.u_column_start, area(), u_list_);
  }

  // Threads take panels in turn and so never write to the same one: of panels 5 to 10, the second
  // of 3 threads takes 6 and 9.
  void assemble_share(int thread, int threads) const {
    const factor<T, I>& all = call_.all;
    for (I level = 0; level < tree().levels(); ++level) {
      const supernode_range<I> share = tree().share(rank(), level);
      const factor<T, I> to = part_.kept.at_level(level);
      const auto place = [&](T* values, const position* start, const I* entry_start, const position* target, const T* list,
                             I s) {
        // Entry starts count through the whole matrix, but other processes than 0 have only their
        // own entries. A shift of 100 entries moves `target` back by 100 and, with 4 numbers to a
        // block, `list` by 400.
        const position shift = is_root_ ? 0 : tree().level_shift(entry_start, rank(), level);
        place_entries<T, I>(values, start, all.shape.size, {entry_start, target - shift, list - shift * area()},
                            all.first_column[s - 1], all.first_column[s] - 1);
      };
      for (I s = share.first + thread; s <= share.last; s += threads) {
        // The matrix's entries need not fill a panel, and a reused array still has the numbers of
        // an earlier factorisation.
        clear_columns(to, all.first_column[s - 1], all.first_column[s] - 1);
        place(to.values, to.column_start, call_.entries.column_start, call_.entries.target, list_.get(), s);
        if (!call_.rules.unsymmetric) continue;
        place(to.u_values, to.u_column_start, call_.entries.u_column_start, call_.entries.u_target, u_list_, s);
      }
    }
  }

  // Process 0 gets the pivots of all panels, since it exchanges all rows of a right-hand side.
  void gather(pivot_counts& counts) {
    std::int64_t sums[] = {counts.replaced, counts.negative, counts.positive, counts.zero, counts.infinite};
    all_.sum_at(0, sums, 5);
    counts = is_root_ ? pivot_counts{sums[0], sums[1], sums[2], sums[3], sums[4]} : pivot_counts{};
    // A positive definite factorisation has no pivots to collect.
    if (call_.rules.positive) return;
    gather(call_.all.pivots);
    if (call_.rules.unsymmetric) gather(call_.all.column_pivots);
  }
  void gather(I* pivots) {
    // Zeros stand wherever another process has the panel, so the sum merges the parts: 7 from the
    // owner and 0 from two others give 7. Pivots left in place of zeros would be added in.
    std::fill_n(gathered_.get(), scalars(), I(0));
    for (I s = 1; s <= call_.all.count; ++s) {
      if (!part_.has(s)) continue;
      const position first = call_.all.shape.before(call_.all.first_column[s - 1]);
      std::copy_n(pivots + first, call_.all.shape.before(call_.all.first_column[s]) - first, gathered_.get() + first);
    }
    all_.sum_at(0, gathered_.get(), scalars());
    if (is_root_) std::copy_n(gathered_.get(), scalars(), pivots);
  }

  shared_call<T, I>& call_;
  const distributed::group& all_;
  structure_exchange<T, I> structure_;
  bool is_root_;
  process_call<T, I> part_;

  work_array<T> list_;  // the matrix's values: of L's columns, then of U's
  T* u_list_ = nullptr;
  node_buffers<T, I> buffers_;
  work_array<I> gathered_;
  work_array<position> maps_;
  work_array<T> work_;
  work_array<I> done_;
};

}  // namespace nuq::solver
